// Stock that moves without a sale: at a till, and in the cloud.
import { SECOND_MS } from '#lib/time.ts';
import type { BayloftLiveCommand } from '#services/bayloft/live-types.ts';
import { DEMO_BUSINESS } from '../../../cloud/demo/business.ts';
import { moveDemoStock } from '../../../cloud/demo/seed-stock.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { isCashier, newId, PRODUCTS, short } from '../picks.ts';
import type { Happening, Plan, Room } from '../room.ts';
import type { Till } from '../till.ts';

/**
 * The fresh id in `reason` makes this one movement findable. If the page is killed while the deed
 * runs, the shop looks for a row with that reason and books the movement only if the row was
 * written. A delta of 24 or 6 goes in as a restock, -1 as damage.
 */
const moveStock: Plan = async ({ page, storeId }, dice) => {
  const [productId, delta, reason] = [dice.pick(PRODUCTS), dice.pick([24, 6, -1]), newId(dice)];
  const adjustmentType = delta > 0 ? 'restock' : 'damage';
  return {
    told: `moves ${delta} × ${short(productId)}`,
    act: () => page.recordInventoryAdjustment({ storeId, productId, delta, adjustmentType, reason }),
    proof: ['SELECT 1 FROM inventory_adjustments WHERE reason = ?', reason],
    book: (books) => books.moveStock(storeId, productId, delta),
  };
};

/** As the stock screens name the till and its person. */
export const stockContextOf = ({ storeId, userId: actorUserId, person: actorName }: Till) => ({
  storeId,
  merchantId: DEMO_BUSINESS.id,
  actorUserId,
  actorName,
  // Says yes to each permission, whoever stands at the till, so `bringing` has to turn cashiers
  // away itself.
  can: () => true,
});

/**
 * Three presses on the line as it is, and a fourth after it was mended.
 */
const PRESSES = 4;

/** One paper, however often its button is pressed. The last press has a line that works. */
const bringing =
  (kind: 'receive' | 'transfer'): Happening =>
  async (shop, till, dice) => {
    // Nothing has been pressed yet, so the books need no entry.
    if (isCashier(till) || !till.line.isUp) return;
    const { time, books } = shop;
    const { storeId, page } = till;
    const [productId, key] = [dice.pick(PRODUCTS), newId(dice)];
    // Made once, outside `press`, so that each press sends the same key and the same progress. The
    // books take the 5 pieces once however many presses it took; with a new key for each press, a
    // paper whose answer was lost could not be told from a second delivery.
    const [line, paper] = [
      { productId, qty: 5 },
      { key, progress: new Map() },
    ];
    const [placeId, { warehouseId }] = [floorId(storeId), DEMO_BUSINESS];
    const supplierId = shop.cloud.cloud.db.where('suppliers', {})[0]?.id ?? '';
    const command: BayloftLiveCommand =
      kind === 'receive'
        ? { kind, input: { ...paper, referenceNumber: short(key), lines: [{ ...line, supplierId, placeId }] } }
        : { kind, input: { ...paper, fromPlaceId: warehouseId, toPlaceId: placeId, lines: [line] } };
    // Context and snapshot are fetched anew for each press, and only the command stays the same.
    const press = async () => {
      const context = stockContextOf(till);
      return (await page.dispatchLiveCommand(context, await page.loadSnapshot(context), command)).result;
    };
    for (let presses = 1; presses <= PRESSES; presses++) {
      if (presses === PRESSES) {
        till.line.mend();
        // A request may just have been told to wait for twenty seconds.
        await time.pass(30 * SECOND_MS);
        await time.finish(till.signInIfAsked());
      }
      const result = await time.finish(press());
      time.note(till.name, `${kind}s 5 × ${short(productId)} (${short(key)}): ${result.ok || result.reason}`);
      // An earlier press may have reached the cloud without an answer, so the goods are booked at
      // the first "ok" and the pressing ends there.
      if (result.ok) return books.moveStock(storeId, productId, 5);
      await time.pass(3 * SECOND_MS);
    }
    shop.problems.push(`${till.name} could not ${kind} ${short(key)} on a good line`);
  };

export const stock: Room = {
  deeds: { stock: moveStock },
  happenings: {
    'delivery received': bringing('receive'),
    'goods fetched from the warehouse': bringing('transfer'),
    'delivery booked in the cloud'({ time, books, cloud: { cloud } }, { storeId }, dice) {
      const product_id = dice.pick(PRODUCTS);
      time.note('cloud', `receives 12 × ${product_id.slice(-4)}`);
      const delivery = { product_id, quantity_change: 12, adjustment_type: 'received' };
      cloud.write(() => moveDemoStock(cloud, floorId(storeId), delivery));
      books.moveStock(storeId, product_id, 12);
    },
  },
  // An outlet keeps its stock in one of two tables.
  views: {
    stock: `SELECT i.product_id AS key, i.quantity FROM inventory i
    JOIN products p ON p.id = i.product_id AND p.deleted_at IS NULL
    JOIN store_settings ss ON ss.store_id = i.store_id AND ss.stock_authority <> 'balances_v1' WHERE i.store_id = ?1`,
    floor: `SELECT product_id AS key, quantity_base AS quantity FROM inventory_balances b
    JOIN products p ON p.id = b.product_id AND p.deleted_at IS NULL
    JOIN inventory_locations l ON l.id = b.location_id AND l.code = 'floor' AND l.store_id = ?1
    JOIN store_settings ss ON ss.store_id = ?1 AND ss.stock_authority = 'balances_v1'`,
    movement: `SELECT id AS key, product_id, quantity_change, adjusted_by FROM inventory_adjustments WHERE store_id = ?1`,
  },
  // Closing stock has to be opening stock plus what the books saw move: 40 at the opening, a
  // restock of 6 and one piece damaged make 45. The two queries ask for opposite stock
  // authorities, so the view that does not fit the outlet is empty and its loop checks nothing. A
  // product that has vanished by the closing gives undefined and is compared as such.
  audit({ storeId, books, opening, closing, compare }) {
    for (const view of ['stock', 'floor']) {
      for (const [id, { quantity }] of opening(view)) {
        const booked = Number(quantity) + books.stockChange(storeId, id);
        compare(`stock of ${id} at`, closing(view).get(id)?.quantity, booked);
      }
    }
  },
};
