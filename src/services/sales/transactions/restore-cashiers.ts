import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';

/** It runs after every pull, so it looks only at what a pull is likely to have touched. */
const LOOK_BACK_MS = 7 * DAY_MS;

const METADATA = jsonOrEmpty('t.metadata');

// An order may be unassigned on purpose. A sale that was handed over at the till had a cashier, and stays theirs.
const LOST_CASHIERS = `SELECT t.id, ${METADATA} ->> 'cashier_id' AS cashier
  FROM transactions t LEFT JOIN sales s ON s.id = t.id
  WHERE t.store_id IN (SELECT id FROM stores) AND t.created_at >= ?
    AND (COALESCE(t.cashier_id, '') = '' OR (s.id IS NOT NULL AND COALESCE(s.cashier_id, '') = ''))
    AND ${METADATA} ->> '$.source.fulfillment_mode' = 'take_now' AND cashier <> ''`;

/** Gives sales that a pull left without a cashier the one that their checkout named. */
export async function restoreNulledCashierIds(): Promise<number> {
  const since = toIso(nowMs() - LOOK_BACK_MS);
  const lost = await withLocalDb((db) => db.all<{ id: string; cashier: string }>(LOST_CASHIERS, [since]));
  if (lost.length === 0) return 0;
  const tables = ['transactions', 'sales'] as const;
  const values = lost.map(({ cashier, id }) => [cashier, id]);
  await withDbTransaction(
    async (db) => {
      for (const table of tables) {
        await db.runMany(`UPDATE ${table} SET cashier_id = ? WHERE id = ? AND COALESCE(cashier_id, '') = ''`, values);
      }
    },
    { source: 'background-sync', reason: 'restore-cashiers' },
  );
  return lost.length;
}
