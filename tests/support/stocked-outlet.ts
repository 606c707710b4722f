/*
 * Gives tests a small, known stock situation and ways to read back what became of it. The hook
 * seeds the local database before each test and returns readers that query the balance and queue
 * tables directly, while the two helpers at the end go through the app's own stock readers. A test
 * usually takes the default milk sale, overrides the fields it cares about, and compares the
 * result with the seeded amounts.
 */
import { beforeEach } from 'vitest';
import { getLocalDb } from '#db/connection.ts';
import { insertRow, upsertRows } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { writeStockAuthority } from '#services/inventory/floor-stock.ts';
import type { LocalSaleInput } from '#services/sales/transactions/types.ts';
import { readBalances, readOutletStocks } from '../../src/services/inventory/stock-rows.ts';
import { useTestDatabase } from './database.ts';
import { resetDevice } from './device.ts';

/** The outlet "adum" on a fresh device: 100 of milk on its floor, 50 in the warehouse and 30 in the van of "kofi". */
export function useStockedOutlet() {
  const db = useTestDatabase();
  beforeEach(async () => {
    resetDevice();
    await insertRow('stores', { id: 'adum' });
    await insertRow('products', { id: 'milk', name: 'Milk', store_id: 'adum' });
    await upsertRows('inventory_locations', [
      { id: 'floor', store_id: 'adum', code: 'floor' },
      { id: 'van', store_id: 'adum', location_type: 'agent_bag', assigned_user_id: 'kofi' },
      { id: 'warehouse', location_type: 'warehouse' },
    ]);
    // The keys are the location ids inserted above, so `van: 30` becomes a row of 30 milk at
    // location `van`. The warehouse belongs to no store, yet its balance row still carries `adum`.
    const balances = Object.entries({ floor: 100, warehouse: 50, van: 30 });
    await upsertRows(
      'inventory_balances',
      balances.map(([location_id, quantity_base]) => ({
        product_id: 'milk',
        store_id: 'adum',
        location_id,
        quantity_base,
      })),
    );
    await writeStockAuthority(await getLocalDb(), 'adum', 'balances_v1');
  });

  return {
    db,
    async stock(): Promise<Record<string, number>> {
      // Keyed by location alone, which suits a single product: with a second one on the floor, the
      // later row would replace the earlier.
      const rows = await db.all<{ location_id: string; quantity_base: number }>('SELECT * FROM inventory_balances');
      return Object.fromEntries(rows.map((row) => [row.location_id, row.quantity_base]));
    },
    async outbox() {
      // SQLite promises no order without ORDER BY, and tests compare this as a list.
      const rows = await db.all<{ entity_type: string; payload: string }>('SELECT * FROM sync_queue ORDER BY rowid');
      return rows.map((row) => ({ type: row.entity_type, payload: JSON.parse(row.payload) }));
    },
  };
}

/** Two cartons of twelve, for cash. */
export const milkSale = (changes: Partial<LocalSaleInput> = {}): LocalSaleInput => ({
  transactionId: 'sale-1',
  storeId: 'adum',
  cashierId: 'kofi',
  subtotalCents: 8333,
  taxCents: 1667,
  totalCents: 10000,
  paymentMethod: 'cash',
  paymentStatus: 'completed',
  items: [
    {
      productId: 'milk',
      productName: 'Milk',
      quantity: 2,
      conversionFactor: 12,
      unitPriceCents: 5000,
      subtotalCents: 10000,
    },
  ],
  createdAt: nowIso(),
  updatedAt: nowIso(),
  ...changes,
});

/**
 * A product without a balance row reads as 0, just like one that is sold out.
 */
export const readBalance = async (db: LocalDb, productId: string, locationId: string): Promise<number> =>
  (await readBalances(db, locationId, [productId])).get(productId) ?? 0;

/**
 * Takes the store before the product, the reverse of `readBalance`; both are strings, so the
 * compiler won't notice a swap.
 */
export const readOutletStock = async (db: LocalDb, storeId: string, productId: string): Promise<number> =>
  (await readOutletStocks(db, storeId, [productId])).get(productId) ?? 0;
