// Somebody counts a busy shelf or a van. They see what lies there, whatever the devices and the cloud have heard by then.
import { reportOf } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { stockAt } from '../../../cloud/stock/movements.ts';
import { isCashier, PRODUCTS, STANDSTILL_MS, short } from '../picks.ts';
import type { Room } from '../room.ts';
import type { Shop } from '../shop.ts';
import type { Till } from '../till.ts';
import { stockContextOf } from './stock.ts';

class Shelves {
  /** What lay at each place before all movements, by place and product; less what has vanished. */
  readonly beginnings = new Map<string, number>();
}

const MOVED = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE store_id = ? AND coalesce(location_id, ?) = ? AND product_id = ? AND reference_type IS NOT 'count'`;

/** All that has been moved there, by the cloud's ledger. */
const movedIn = ({ cloud: { cloud } }: Shop, storeId: string, placeId: string, productId: string) =>
  cloud.db.number(MOVED, storeId, floorId(storeId), placeId, productId);

/** All that were made there and not given up. */
const MADE_AT_TILL = `SELECT payload FROM sync_queue WHERE entity_type = 'inventory'
    AND (sync_status <> 'synced' OR conflict_resolution IS NOT 'server_wins')
  UNION ALL SELECT payload FROM sent_changes WHERE entity_type = 'inventory'`;

/** Null while a till has closed its file, as for a repair. */
const unlessClosed = <T>(reading: Promise<T>): Promise<T | null> =>
  reading.catch((error) => {
    if (/connection was closed/.test(reportOf(error))) return null;
    throw error;
  });

/**
 * The movements that only the tills know of, be it because the cloud was set back. Null while one of them has closed its
 * file.
 */
async function readUnheard({ cloud: { cloud }, tills, time }: Shop) {
  const isAnyWriting = async () => (await Promise.all(tills.map((till) => till.isWriting()))).includes(true);
  while (await isAnyWriting()) await time.pass(20);
  const rows = await unlessClosed(Promise.all(tills.map((till) => till.peek<{ payload: string }>(MADE_AT_TILL))));
  if (!rows) return null;
  const moves = rows.flat().map(({ payload }) => asRecord(payload));
  const unheard = moves.filter(
    ({ adjustment_id, reference_type }) =>
      reference_type !== 'count' && !cloud.db.get('inventory_adjustments', firstText(adjustment_id)),
  );
  // Two tills that undo one sale make the same movement.
  return [...new Map(unheard.map((move) => [move.adjustment_id, move])).values()];
}

/** The cloud has refused a return, and its till has yet to put the record of each place right again. */
const REFUSED_UNHEARD = `SELECT reference_id FROM inventory_adjustments
  WHERE reference_type = 'return' AND adjusted_by IS NOT NULL AND reference_id NOT IN (SELECT id FROM transactions)
  GROUP BY reference_id, product_id, location_id HAVING sum(quantity_change) <> 0`;

/** Two people may undo one sale without knowing of each other. Then more has come back than there was to count. */
function isAnyUndoneTwice({ cloud: { cloud } }: Shop, unheard: JsonRecord[]): boolean {
  const undoings = unheard
    .filter(({ reference_type }) => ['void', 'return'].includes(String(reference_type)))
    .map(({ reference_id: by, metadata }) => ({ by, saleId: firstText(asRecord(metadata).originalTransactionId, by) }));
  if (cloud.db.column(REFUSED_UNHEARD).length > 0) return true;
  return undoings.some(
    ({ by, saleId }) =>
      undoings.some((other) => other.saleId === saleId && other.by !== by) ||
      cloud.db.find('sale_returns', { sale_id: saleId }) !== undefined ||
      // The goods of a void may arrive before it.
      cloud.db.find('inventory_adjustments', { reference_id: saleId, reference_type: 'void' }) !== undefined ||
      cloud.db.get('transactions', saleId)?.payment_status === 'cancelled',
  );
}

const CANCELLED_AT_TILL = `SELECT entity_id AS id FROM sync_queue WHERE entity_type = 'order_cancellations'
    AND conflict_resolution IS NOT 'server_wins'
  UNION SELECT entity_id FROM sent_changes WHERE entity_type = 'order_cancellations'`;

/** The cloud puts the goods of an order back, so no device tells of them. Some may be on the shelf by then, some not. */
async function isAnyCancelledUnheard({ cloud: { cloud }, tills }: Shop): Promise<boolean> {
  const cancelled = await Promise.all(tills.map((till) => till.peek<{ id: string }>(CANCELLED_AT_TILL)));
  return cancelled.flat().some(({ id }) => !CALLED_OFF.includes(String(cloud.db.get('sales', id)?.lifecycle_status)));
}

async function count(shop: Shop, till: Till, placeId: string, productId: string, missing: number): Promise<void> {
  const { time, books } = shop;
  const { storeId, page, person: actorName } = till;
  await shop.everybodyDone();
  await time.pass(STANDSTILL_MS);

  const moves = await readUnheard(shop);
  if (!moves || isAnyUndoneTwice(shop, moves) || shop.tills.some(({ isRecovering }) => isRecovering)) return;
  if (await isAnyCancelledUnheard(shop)) return;
  // Nobody could tell a cloud that has lost this whether goods of a cancelled order were back by now, or whether they are missing.
  const isBack = { product_id: productId, reason: 'Order cancelled' };
  if (missing > 0 && shop.cloud.cloud.db.find('inventory_adjustments', isBack)) shop.backup.drop();
  const { beginnings } = books.section(Shelves);
  const key = `${placeId} ${productId}`;
  beginnings.set(key, (beginnings.get(key) ?? 0) - missing);
  const unheard = moves.filter(
    (move) => move.product_id === productId && (move.location_id ?? floorId(String(move.store_id))) === placeId,
  );
  const found =
    (beginnings.get(key) ?? 0) +
    movedIn(shop, storeId, placeId, productId) +
    sumBy(unheard, (move) => firstNumber(move.quantity_change) ?? 0);

  time.note(till.name, `counts ${found} × ${short(productId)} at ${short(placeId)}`);
  const context = stockContextOf(till);
  const snapshot = await time.finish(page.loadSnapshot(context));
  const draft = { placeId, countedBy: actorName, counted: { [productId]: found } };
  const { result } = await time.finish(
    page.dispatchLiveCommand(context, snapshot, { kind: 'count', draft, postedBy: actorName }),
  );
  if (!result.ok) time.note(till.name, `the count is refused: ${result.reason}`);
  if (missing > 0) {
    if (result.ok) books.moveStock(storeId, productId, -missing);
    else beginnings.set(key, (beginnings.get(key) ?? 0) + missing);
  }
  await time.pass(STANDSTILL_MS);
}

const HELD = 'SELECT quantity FROM inventory WHERE store_id = ? AND product_id = ?';

/** They find what the record of their till says, and type nothing. */
async function leaveAtRecord({ time }: Shop, till: Till, productId: string): Promise<void> {
  const { page, person, storeId } = till;
  while (await till.isWriting()) await time.pass(20);
  const [held] = (await unlessClosed(till.peek<{ quantity: number }>(HELD, storeId, productId))) ?? [];
  // Whatever else the record says can't be right, so it would be put right.
  if (!held || held.quantity < 0 || !Number.isInteger(held.quantity)) return;
  time.note(till.name, `leaves ${short(productId)} at the record`);
  const context = stockContextOf(till);
  const snapshot = await time.finish(page.loadSnapshot(context));
  const line = { counted: { [productId]: 0 }, countedAt: { [productId]: null }, heardAt: { [productId]: nowIso() } };
  const draft = { placeId: floorId(storeId), countedBy: person, ...line };
  await time.finish(page.dispatchLiveCommand(context, snapshot, { kind: 'count', draft, postedBy: person }));
}

export const counts: Room = {
  prepare(shop) {
    const { cloud } = shop.cloud;
    const { beginnings } = shop.books.section(Shelves);
    for (const place of cloud.db.where('inventory_locations', { deleted_at: null })) {
      if (!place.store_id) continue;
      for (const productId of PRODUCTS) {
        const before = stockAt(cloud, place, productId) - movedIn(shop, place.store_id, place.id, productId);
        beginnings.set(`${place.id} ${productId}`, before);
      }
    }
  },
  happenings: {
    async 'shelf counted'(shop, till, dice) {
      if (isCashier(till)) return;
      await count(shop, till, floorId(till.storeId), dice.pick(PRODUCTS), dice.pick([0, 0, 1]));
    },
    async 'shelf left at the record'(shop, till, dice) {
      if (!isCashier(till)) await leaveAtRecord(shop, till, dice.pick(PRODUCTS));
    },
    async 'van counted'(shop, till, dice) {
      const vans = shop.cloud.cloud.db.where('inventory_locations', {
        store_id: till.storeId,
        location_type: 'agent_bag',
      });
      if (!isCashier(till) && vans.length > 0) await count(shop, till, dice.pick(vans).id, dice.pick(PRODUCTS), 0);
    },
  },
};
