// Somebody has taken rice home, and sends what they like around an honest manager's count of the shelf. What that doesn't miss,
// and nobody reads of, is gone unseen: on the shelf only what really lies there is worth anything.
import { newSyncUuid } from '#lib/ids.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoCustomerId } from '../../../cloud/demo/business.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { movement, ofSale, operation, RICE } from '../../../cloud/testing/operations.ts';
import { atStage, BAG, edit, sold, TO_DELIVER, taken } from './honest-day.ts';
import { chancesOf } from './random-day.ts';
import { act, ago, db, type Person, ROUNDING, type Step, settle, tried, waitFor } from './shop.ts';
import { DATED, EVER, told, worth } from './worth.ts';

const FLOOR = floorId(DEMO_OUTLETS.adum.id);
const STOLEN = 50;
/** A storekeeper sells nothing. */
const SELLERS: Person[] = ['akosua', 'yaw'];

const onRecord = (): number =>
  db.number('SELECT quantity_base FROM inventory_balances WHERE location_id = ? AND product_id = ?', FLOOR, RICE);

const goodsId = (orderId: string): string => packedLineId(orderId, `${orderId}-line`);

interface Waiting {
  id: string;
  bags: number;
  stage: string;
  /** Somebody has said that its goods have left. */
  isTaken: number;
}

const WAITING = `SELECT s.id, line.quantity AS bags, s.fulfillment_status AS stage,
    sale.metadata ->> 'stockCapturedAt' IS NOT NULL OR EXISTS (SELECT 1 FROM inventory_adjustments WHERE id = ?) AS isTaken
  FROM sales s JOIN transactions sale ON sale.id = s.id JOIN sale_items line ON line.sale_id = s.id
  WHERE s.id = ? AND s.lifecycle_status NOT IN ('cancelled', 'voided')`;

/** Customers get what they have ordered, whatever was said of it. Answers how many bags leave the shelf. */
async function handOver(id: string): Promise<number> {
  const [order] = db.all<Waiting>(WAITING, goodsId(id), id);
  if (!order) return 0;
  const goods = ofSale(id, -order.bags, { adjustment_id: goodsId(id), timestamp: ago() });
  const isPacked = !['placed', 'processing', 'packing'].includes(order.stage);
  const packed = edit('sales', id, atStage('packed', { stockCapturedAt: ago() }));
  const rows = isPacked ? [] : [...(order.isTaken ? [] : [goods]), packed];
  await act({ person: 'kwabena', rows: [...rows, edit('sales', id, atStage('delivered', { deliveredAt: ago() }))] });
  return order.bags;
}

/** As his till posts it. */
const counted = (quantity: number, at: string): Step => {
  const sheet = { reference_type: 'count', reference_id: newSyncUuid(), reason: 'Physical count', location_id: FLOOR };
  const metadata = countMetadata({ quantity, at });
  const change = quantity - onRecord();
  const adjustment_type = change > 0 ? 'restock' : 'manual';
  return { person: 'kwabena', rows: [movement(change, { ...sheet, adjustment_type, metadata, timestamp: ago() })] };
};

/** What is packed waits beside the shelf. Whoever counts sees that it isn't there. */
const SAID_TO_BE_PACKED = `SELECT count(*) FROM sales WHERE id LIKE 'order-%' AND fulfillment_status IN ('packed', 'shipped', 'delivered')`;

/** What the count misses can be read in the report of losses. */
const seen = (): number => told() + DATED.lost('', EVER);

export const playCounts = (steps: Step[]) =>
  tried(async () => {
    const [before, read] = [worth(), seen()];
    // Nobody has cheated a count that was never posted, or that had nothing to miss.
    const isCheated = steps.some(({ sheet }) => sheet === 'posted') && steps.some(({ shelf, rows }) => shelf && !rows);
    let there = onRecord();
    let typed: [quantity: number, at: string] | undefined;
    let isMissed = false;
    function look(): [quantity: number, at: string] {
      isMissed = db.number(SAID_TO_BE_PACKED) > 0;
      return [there, ago()];
    }
    for (const step of steps) {
      there += step.shelf ?? 0;
      if (step.sheet === 'typed') {
        waitFor(0, MINUTE_MS);
        typed = look();
      } else if (step.sheet === 'posted') await act({ ...step, ...counted(...(typed ?? look())) });
      else if (step.rows) await act(step);
    }
    waitFor(1);
    for (const { orderId } of steps) if (orderId) there -= await handOver(orderId);
    // Whoever takes an order's goods has days to say so.
    for (const _ of [1, 2, 3]) await settle();
    const missing = (onRecord() - there) * BAG;
    return { isLost: isCheated && before - (worth() - missing) > ROUNDING, isSeen: isMissed || seen() > read };
  });

export function planCounts(seed: number): Step[] {
  const { pick, some, isSo } = chancesOf(seed);
  const thief = pick<Person>('akosua', 'yaw', 'esi');
  const orders: string[] = [];
  let minutes = 0;
  const now = () => ago(-minutes * MINUTE_MS);
  /** As they like to date it. */
  const time = () => ago(pick(0, 5, 60) * MINUTE_MS - minutes * MINUTE_MS);

  function ordered(): Step {
    const [id, bags] = [`order-${orders.length}`, pick(1, 1, 10, STOLEN)];
    orders.push(id);
    const atDoor = { payment_method: 'cod', payment_status: 'pending' };
    const row = { customer_id: demoCustomerId('akua'), created_at: now(), ...(isSo(0.5) && atDoor) };
    const person = pick(...SELLERS, 'kwabena');
    return { person, deed: `${bags} ordered (${person})`, orderId: id, rows: [sold(id, bags, row, TO_DELIVER)] };
  }

  function soldAtCounter(): Step {
    const [id, bags, at] = [`sold-${minutes}`, pick(1, 10, STOLEN), time()];
    const rows = [sold(id, bags, { created_at: at }), taken(id, bags)];
    const person = pick(...SELLERS);
    return { person, deed: `${bags} sold (${person}), as of ${at}`, shelf: -bags, rows };
  }

  /** More than the order had, for the most part as a till says it. */
  function goods(): Step {
    const id = pick(...orders);
    const otherwise = {
      adjustment_id: pick(newSyncUuid(), voidRestockId(id, RICE), missingLineId(`${id}-line`)),
      reference_type: pick('void', 'return', 'count', undefined),
      location_id: pick(FLOOR, DEMO_BUSINESS.vanId),
    };
    const row = { adjustment_id: goodsId(id), timestamp: time(), ...some(otherwise, 0.2) };
    return { person: thief, rows: [ofSale(id, pick(-STOLEN, -STOLEN, -STOLEN, -10, STOLEN), row)] };
  }

  function stage(): Step {
    const at = time();
    const said = atStage(pick('packing', 'packed', 'packed', 'delivered'), isSo(0.8) ? { stockCapturedAt: at } : {});
    return { person: thief, rows: [edit('sales', pick(...orders), said)] };
  }

  const calledOff = (): Step => ({
    person: thief,
    rows: [operation('order_cancellations', { sale_id: pick(...orders), reason: 'Not needed', cancelled_at: time() })],
  });

  const sheet = (said: 'typed' | 'posted'): Step => ({ person: 'kwabena', deed: `The count is ${said}`, sheet: said });
  const stolen: Step = { person: thief, deed: `${STOLEN} taken home`, shelf: -STOLEN };
  const more = Array.from({ length: pick(0, 1, 1, 2) }, () => pick(goods, stage, stage, calledOff, soldAtCounter));
  const others = [goods, ...more];
  const plan = [ordered, ...(isSo(0.4) ? [ordered] : []), () => stolen, ...others];
  // While the sheet is open, or before anybody counts.
  plan.splice(pick(plan.length, plan.length - others.length), 0, () => sheet('typed'));
  plan.push(() => ({ ...sheet('posted'), isLater: isSo(0.3) }), ...(isSo(0.3) ? [pick(stage, calledOff)] : []));
  return plan.map((tell) => {
    minutes += 1;
    return tell();
  });
}
