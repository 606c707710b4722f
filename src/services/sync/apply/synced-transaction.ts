import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { applySyncedTransactionRows } from './tables/sales.ts';

/** Keeps the cloud's copy of one transaction. The caller has made sure that no change of it is still unsent. */
export const saveSyncedTransaction = (transaction: JsonRecord, items: JsonRecord[], db?: LocalDb): Promise<void> =>
  withDbTransaction((db) => applySyncedTransactionRows(db, [{ ...transaction, items }], nowIso()), {
    db,
    source: 'background-sync',
    label: `saveSyncedTransaction:${transaction.id}`,
  });
