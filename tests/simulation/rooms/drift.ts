// A till's copy goes wrong by itself. Nothing in the feed will tell it: the healers must have found it by closing time.
import { PRODUCTS } from '../picks.ts';
import type { Happening, Room } from '../room.ts';

/**
 * Each statement gets the store's id as its only parameter, hence the ?1 in them. They share one
 * transaction, so the two stock figures go wrong together or not at all.
 */
const damage =
  (what: string, statements: string[]): Happening =>
  ({ time }, till) => {
    if (!till.heals) return;
    time.note(till.name, what);
    till.isDamaged = true;
    // The write is not awaited, so the happening returns at once. A failure ends in the catch
    // below as a note instead of an unhandled rejection.
    const write = till.page.withDbTransaction(async (db) => {
      for (const sql of statements) await db.run(sql, [till.storeId]);
    });
    write.catch(() => time.note(till.name, 'is spared'));
  };

/**
 * The product's id is written into the text because damage binds nothing but the store.
 */
const FIRST_PRODUCT = `product_id = '${PRODUCTS[0]}' AND store_id = ?1`;

/**
 * A count of 40 becomes 47, and a debt of 1500 becomes 2200. The balances row moves only for the
 * floor location of a store whose stock_authority is balances_v1.
 */
export const drift: Room = {
  happenings: {
    'miscounted stock': damage('miscounts a product', [
      `UPDATE inventory SET quantity = quantity + 7 WHERE ${FIRST_PRODUCT}`,
      `UPDATE inventory_balances SET quantity_base = quantity_base + 7 WHERE ${FIRST_PRODUCT} AND location_id IN (
           SELECT id FROM inventory_locations JOIN store_settings USING (store_id)
           WHERE code = 'floor' AND stock_authority = 'balances_v1')`,
    ]),
    'miscounted debt': damage('miscounts a debt', [
      `UPDATE customers SET credit_balance_cents = credit_balance_cents + 700 WHERE id = (
           SELECT min(id) FROM customers WHERE store_id = ?1 AND credit_balance_cents > 0 AND deleted_at IS NULL)`,
    ]),
  },
};
