/*
 * Checks that a follower tells of a write only when one of its own reads has used the table, and
 * never of a table it was told to leave.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { createFollower } from './following.ts';
import { insertRow, updateRow } from './rows.ts';

useTestDatabase();

test('an answer that is kept hears of writes to what it was made of, also while it was read, and of no others', async () => {
  const follower = createFollower(['products']);
  const told: string[][] = [];
  follower.changed.subscribe(({ tables }) => told.push(tables));
  await insertRow('customers', { id: 'ama', store_id: 'adum', name: 'Ama' });
  await follower.read(async (db) => {
    await db.all(
      'SELECT c.name FROM customers c LEFT JOIN partners p ON p.id = c.id LEFT JOIN products g ON g.id = c.id',
    );
    await updateRow('customers', 'ama', { name: 'Ama B.' });
  });
  // The insert of `ama` came before any read and stays untold. The update came during one, so it
  // is held back and told when that read ends.
  expect(told).toEqual([['customers']]);
  await insertRow('products', { id: 'milk', name: 'Milk' });
  await insertRow('partners', { id: 'kofi', merchant_id: 'm', name: 'Kofi' });
  expect(told).toEqual([['customers'], ['partners']]);
});
