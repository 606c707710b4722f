/*
 * Checks which movement the ledger repair takes as the newest for a product, and when it leaves
 * the stored figure alone. Each case starts from a stock row of 20 and a movement that left 7,
 * adds one more circumstance, and expects either the figure of the deciding movement or the
 * untouched 20.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { NewRow } from '#db/schema/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { useTestDatabase } from '#tests/database.ts';
import { readOutletStock } from '#tests/stocked-outlet.ts';
import { writeStockAuthority } from './floor-stock.ts';
import { reconcileAllFloorInventoryFromLedger } from './ledger-reconcile.ts';

const db = useTestDatabase();
const rice = { store_id: 'osu', product_id: 'rice' };

/**
 * Names no location, so it counts for the floor unless `more` says otherwise. The fixed time lets
 * two movements tie, and the one inserted later then wins.
 */
const moved = (quantity_after: number, more: Partial<NewRow<'inventory_adjustments'>> = {}) =>
  insertRow('inventory_adjustments', {
    ...rice,
    id: newSyncUuid(),
    adjustment_type: 'sale',
    quantity_after,
    created_at: '2026-03-01T10:00:00.000Z',
    ...more,
  });

/**
 * The entity id joins outlet and product with a colon, as the repair's query does when it looks
 * for unsent movements.
 */
const unsent = () =>
  insertRow('sync_queue', { id: 'op', entity_type: 'inventory', entity_id: 'osu:rice', operation: 'update' });

test.each([
  ['an older movement that came later', () => moved(9, { created_at: '2026-02-01T10:00:00.000Z' }), 7],
  ['a second movement of the same moment', () => moved(6), 6],
  ['a movement that does not count', () => moved(1, { applies_balance: 0 }), 7],
  ['a movement that names the floor', () => moved(3, { location_id: 'floor' }), 3],
  ["a van's movement", () => moved(1, { location_id: 'van' }), 7],
  ['an unsent movement', unsent, 20],
  ['stock kept by location', () => writeStockAuthority(db, 'osu', 'balances_v1'), 20],
])('a stock of 20 whose ledger says 7, with %s', async (_, arrange, expected) => {
  await insertRow('inventory', { ...rice, quantity: 20 });
  for (const code of ['floor', 'van'])
    await insertRow('inventory_locations', { id: code, store_id: 'osu', code, name: code });
  await moved(7);
  await arrange();
  // The product is scanned even where nothing is healed.
  expect(await reconcileAllFloorInventoryFromLedger(db)).toEqual({ scanned: 1, healed: Number(expected !== 20) });
  expect(await readOutletStock(db, 'osu', 'rice')).toBe(expected);
});
