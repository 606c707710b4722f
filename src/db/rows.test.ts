/*
 * Holds the row helpers to their promises against a test database: what a partial or repeated
 * upsert leaves behind, that a failed bulk write leaves nothing, and how values and times from
 * elsewhere are brought to one form.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { getRow, updateRow, upsertRow, upsertRows } from './rows.ts';
import { coerceRow } from './schema/coerce.ts';
import { sqliteOrderableTimestamp } from './timestamps.ts';

const db = useTestDatabase();

test('an upsert sets only the given columns, and of two rows with one key the later wins', async () => {
  await upsertRow('products', { id: 'a', name: 'Milo', sku: 'M1', price_cents: 500 });
  // The second and third rows for 'a' each start new batches. Without that, 'Newer' would join the
  // batch of 'Gari', which has the same columns, and run before 'Older'.
  await upsertRows('products', [
    { id: 'b', name: 'Gari' },
    { id: 'a', name: 'Older', price_cents: 600 },
    { id: 'a', name: 'Newer' },
    { id: 'a', barcode: '123', sku: undefined },
  ]);
  // The price stays 600 because 'Newer' gives none, and the undefined `sku` does not wipe 'M1'.
  expect(await getRow('products', 'a')).toMatchObject({ name: 'Newer', sku: 'M1', price_cents: 600, barcode: '123' });
});

test('a bulk write with one bad row writes none', async () => {
  // The two rows differ in columns and go as two statements, so it takes the transaction around
  // them to undo 'a'.
  await expect(upsertRows('products', [{ id: 'a', name: 'Milo' }, { id: 'b' }])).rejects.toThrow('NOT NULL');
  // Here no transaction is opened around the call: `runMany` itself must undo its first row.
  const insert = db.runMany('INSERT INTO products (id, name) VALUES (?, ?)', [
    ['a', 'Milo'],
    ['a', 'Twice'],
  ]);
  await expect(insert).rejects.toThrow('UNIQUE');
  expect(await getRow('products', 'a')).toBeNull();
});

test('half a key names no row', async () => {
  await expect(updateRow('inventory', { store_id: 's' }, { quantity: 0 })).rejects.toThrow('product_id and store_id');
});

test('a row from the cloud is stored by the kinds of its columns', () => {
  // `toEqual` treats an absent key and an undefined one alike, so this holds for either.
  expect(
    coerceRow('store_settings', {
      store_id: 's',
      payment_methods: ['cash'],
      offline_mode_enabled: false,
      auto_lock_minutes: '15',
      low_stock_threshold: null,
      timezone: null,
      updated_at: '2026-03-01T11:00:00+01:00',
      demo_data_cleared: 1,
      'x; DROP TABLE sales': 1,
    }),
  ).toEqual({
    store_id: 's',
    payment_methods: '["cash"]',
    offline_mode_enabled: 0,
    auto_lock_minutes: 15,
    timezone: null,
    updated_at: '2026-03-01T10:00:00.000Z',
  });
});

test('times of every form compare alike, and only a column name gets into the SQL', async () => {
  const forms = [
    '2026-03-01T10:00:00.000Z',
    '2026-03-01 10:00:00',
    '2026-03-01T10:00:00+00',
    '2026-03-01T10:00:00+0000',
  ];
  const sql = `SELECT DISTINCT ${sqliteOrderableTimestamp('t.value')} AS at FROM json_each(?) t`;
  // A form that came out differently would add a second row to the DISTINCT result.
  expect(await db.all(sql, [JSON.stringify(forms)])).toEqual([{ at: '2026-03-01 10:00:00' }]);
  for (const unsafe of ['a b', 'a.b.c', '1a'])
    expect(() => sqliteOrderableTimestamp(unsafe)).toThrow('Unsafe timestamp');
});
