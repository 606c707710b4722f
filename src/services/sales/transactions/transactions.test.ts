/*
 * Takes sales through recording, queueing, assigning, voiding and the arrival of the cloud's copy,
 * and checks the rows, stock and outbox that result. The tests share one stocked outlet, and their
 * exact counts hold only if a test starts without sales and with the stock in `UNTOUCHED`. Most
 * begin with `recordLocalSale(milkSale(...))`, where the argument names only what differs from a
 * plain sale of 2 cartons, 24 in stock units.
 */
import { expect, test } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { asRecord } from '#lib/values.ts';
import { saveSyncedTransaction } from '#services/sync/apply/synced-transaction.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { getTransactionsByCustomer } from '../offered.ts';
import { assignTransaction } from './assign-sale.ts';
import { recordLocalSale } from './record-sale.ts';
import { restoreNulledCashierIds } from './restore-cashiers.ts';
import { getTransaction } from './stored-sale.ts';
import type { LocalSaleInput } from './types.ts';
import { requeueTransaction } from './upload.ts';
import { voidTransaction } from './void-sale.ts';

const { db, stock, outbox } = useStockedOutlet();

/**
 * A plain sale takes 24, which leaves 76 on the floor, or 6 in the van.
 */
const UNTOUCHED = { floor: 100, warehouse: 50, van: 30 };
/**
 * The flag keeps recording from taking stock, and `deliver_later` without `stock_captured_at`
 * keeps a void from giving any back. A test that adds metadata must spread `ORDER.metadata` too,
 * or it loses the mode.
 */
const ORDER = {
  skipInventoryDeduction: true,
  fulfillmentStatus: 'placed',
  metadata: { fulfillmentMode: 'deliver_later' },
};

const rowCounts = () =>
  Promise.all(
    ['transactions', 'transaction_items', 'sales', 'sale_items', 'inventory_adjustments', 'sync_queue'].map(
      async (table) => (await db.all(`SELECT 1 FROM ${table}`)).length,
    ),
  );

test('a sale that is recorded three times, even at once, counts once', async () => {
  // Neither call waits for the other, so they overlap; the third comes when the sale is already
  // stored.
  await Promise.all([recordLocalSale(milkSale()), recordLocalSale(milkSale())]);
  await recordLocalSale(milkSale());
  // The same id with another total is no repeat, and must be refused.
  await expect(recordLocalSale(milkSale({ totalCents: 5 }))).rejects.toThrow('Another sale');

  // One row in each sale table and one stock movement, but two outbox entries, because stock
  // travels apart from its sale. The floor loses 24 once: 100 - 24 = 76.
  expect([await rowCounts(), (await stock()).floor]).toEqual([[1, 1, 1, 1, 1, 2], 76]);
  expect(await getRow('transactions', 'sale-1')).toMatchObject({ synced: 0, upload_intent: 1 });
});

test('a failure in its last step leaves nothing of a sale', async () => {
  // This hook runs before the commit, so its failure has to roll back the rows, the stock and the
  // outbox together.
  const inTransaction = () => Promise.reject(new Error('disk full'));
  await expect(recordLocalSale(milkSale({ inTransaction }))).rejects.toThrow('disk full');
  expect([await rowCounts(), await stock()]).toEqual([[0, 0, 0, 0, 0, 0], UNTOUCHED]);
});

// Each case gives its name, what differs from a plain sale, and only the places whose stock
// changes.
test.each<[string, Partial<LocalSaleInput>, object]>([
  ['the floor', {}, { floor: 76 }],
  ['the floor, whatever else is named', { metadata: { fulfillmentSourceLocationId: 'warehouse' } }, { floor: 76 }],
  [
    'the van that is named',
    { visitId: 'v', cashierId: 'ama', metadata: { fulfillmentSourceLocationId: 'van' } },
    { van: 6 },
  ],
  ["the rep's own van", { visitId: 'v' }, { van: 6 }],
  ['nowhere, for an order', { ...ORDER, visitId: 'v' }, {}],
  ['nowhere, without a product', { items: milkSale().items.map((line) => ({ ...line, productId: null })) }, {}],
])('a sale takes stock from %s, and its void puts just that back', async (_, sale, after) => {
  await recordLocalSale(milkSale(sale));
  expect(await stock()).toEqual({ ...UNTOUCHED, ...after });
  await voidTransaction('sale-1');
  expect(await stock()).toEqual(UNTOUCHED);
});

test('the void of a packed order gives the warehouse what was supplied', async () => {
  // Any `stock_captured_at` counts as packed. Without it the void would give back nothing.
  const packed = {
    stock_captured_at: 'then',
    fulfillment_source_type: 'warehouse',
    fulfillment_source_location_id: 'warehouse',
  };
  await recordLocalSale(milkSale({ ...ORDER, metadata: { ...ORDER.metadata, ...packed } }));
  // One carton of the two was supplied: 1 * 12 = 12 to give back, not 24.
  await db.run('UPDATE sale_items SET fulfilled_selected_quantity = 1');
  await voidTransaction('sale-1');
  // Recording took nothing from the warehouse, so the 12 come on top of its 50.
  expect(await stock()).toEqual({ ...UNTOUCHED, warehouse: 62 });
});

test('a void closes both rows once, and leaves out what was returned before', async () => {
  await recordLocalSale(milkSale({ notes: 'Gift' }));
  // Both returns are inserted as bare rows, so they move no stock themselves. Only the first
  // counts, since the second was refused.
  const metadata = JSON.stringify({ type: 'return', returnedItems: [{ productId: 'milk', baseQuantity: 4 }] });
  await insertRow('transactions', { id: 'r1', store_id: 'adum', payment_ref: 'sale-1', metadata });
  await insertRow('transactions', {
    id: 'r2',
    store_id: 'adum',
    payment_ref: 'sale-1',
    metadata,
    outcome: 'refused',
  });
  await voidTransaction('sale-1', 'Wrong item');

  await expect(voidTransaction('sale-1')).rejects.toThrow('Transaction already voided');
  await expect(voidTransaction('none')).rejects.toThrow('Transaction not found');
  // The void gives back 24 - 4 = 20, and 76 + 20 = 96. Had the refused return counted too, it
  // would be 92.
  expect((await stock()).floor).toBe(96);
  expect(await getRow('sales', 'sale-1')).toMatchObject({ lifecycle_status: 'voided', synced: 0 });
  const upload = (await outbox()).at(-1)?.payload;
  expect(upload.transaction).toMatchObject({ payment_status: 'cancelled', notes: 'Gift | Voided: Wrong item' });
  // With the key of the sale, the cloud would answer the void with its first answer.
  expect(upload).not.toHaveProperty('idempotency_key');
});

test('a sale that lost its outbox entry is queued again exactly as it was, and only then', async () => {
  await recordLocalSale(milkSale(ORDER));
  const first = await outbox();
  expect(first).toMatchObject([
    { payload: { idempotency_key: 'sale-1', items: [{ quantity: 2, base_quantity: 24 }] } },
  ]);
  await db.run('DELETE FROM sync_queue');

  // The calls run one after another. The second finds the entry of the first and adds none, yet
  // still answers true because the sale exists.
  const answers = [
    await requeueTransaction('sale-1'),
    await requeueTransaction('sale-1'),
    await requeueTransaction('none'),
  ];
  expect([answers, await outbox()]).toEqual([[true, true, false], first]);
});

test.each([
  ['placed', 'processing'],
  ['packed', 'packed'],
])('an order that is %s is %s once assigned', async (fulfillmentStatus, stage) => {
  await recordLocalSale(milkSale({ ...ORDER, fulfillmentStatus, customerId: 'esi' }));
  await assignTransaction('sale-1', 'ama');

  const [stored] = await getTransactionsByCustomer('esi');
  expect(asRecord(stored?.metadata)).toMatchObject({
    fulfillmentStatus: stage,
    fulfillment_status: stage,
    assignedTo: 'ama',
  });
  const [, assignment, ...others] = await outbox();
  // New rows have version 1, so that is the version this change builds on.
  expect(assignment).toMatchObject({ type: 'sales', payload: { cashier_id: 'ama', base_version: 1 } });
  expect(assignment?.payload).not.toHaveProperty('shipping_cents');
  expect(others).toEqual([]);
});

test('a till sale gets its lost cashier back; an order stays unassigned', async () => {
  await recordLocalSale(milkSale({ metadata: { cashier_id: 'kofi' } }));
  await recordLocalSale(
    milkSale({ ...ORDER, transactionId: 'order', metadata: { ...ORDER.metadata, cashier_id: 'kofi' } }),
  );
  // Only the `sales` row loses its cashier. The `transactions` row keeps its own, so the search
  // has to notice either gap.
  for (const id of ['sale-1', 'order']) await updateRow('sales', id, { cashier_id: null });

  // The second run finds nothing, because the first has filled the gap.
  expect([await restoreNulledCashierIds(), await restoreNulledCashierIds()]).toEqual([1, 0]);
  expect(await db.all('SELECT id FROM sales WHERE cashier_id IS NULL')).toEqual([{ id: 'order' }]);
});

test("the cloud's copy marks a sale as uploaded, keeps its partner and names its lines", async () => {
  await recordLocalSale(milkSale({ partnerId: 'knust' }));
  // The null partner must not wipe the local one, and the line comes without a name or base
  // quantity, which have to be filled in.
  await saveSyncedTransaction({ id: 'sale-1', store_id: 'adum', partner_id: null }, [
    { id: 'l', product_id: 'milk', quantity: 1 },
  ]);
  const stored = await getTransaction('sale-1');
  expect(stored).toMatchObject({ synced: 1, upload_intent: 0, partner_id: 'knust' });
  expect(stored?.items.at(-1)).toMatchObject({ id: 'l', product_name: 'Milk', base_quantity: 1 });
});

test('cartons and loose tins of one product both leave its stock, beside other products', async () => {
  const loose = { productId: 'milk', productName: 'Milk', quantity: 0.5, unitPriceCents: 0, subtotalCents: 0 };
  await recordLocalSale(milkSale({ items: [loose, { ...loose, productId: 'gari' }, ...milkSale().items] }));
  const floor = "SELECT quantity_base AS left FROM inventory_balances WHERE location_id = 'floor' ORDER BY product_id";
  // Gari sorts before milk. The loose line has no factor, so it counts 0.5: milk is 100 - 24 - 0.5
  // = 75.5, and gari may fall below zero.
  expect(await db.all(floor)).toEqual([{ left: -0.5 }, { left: 75.5 }]);
});
