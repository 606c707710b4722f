/*
 * Checks that the role comes from the membership row, and that a failed read rejects.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { isViewerSalesRep } from './sales-rep-viewer.ts';

const db = useTestDatabase();

test('a Sales Rep whose job cannot be read is not taken for somebody else', async () => {
  await insertRow('store_members', { id: 'm', store_id: 's', user_id: 'yaw', role: 'agent' });
  expect(await isViewerSalesRep('s', 'yaw')).toBe(true);
  // Without the table the role can't be read, and an answer of false would hide that.
  await db.run('DROP TABLE store_members');
  await expect(isViewerSalesRep('s', 'yaw')).rejects.toThrow();
});
