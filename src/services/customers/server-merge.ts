// The cloud has found that an uploaded customer is one it already knows, and has named the one that stays.
import { deleteRow, getRow, upsertRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import { tablesWith } from '#db/schema/index.ts';
import { afterCommit } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { readEarlyBalances } from './ledger/ledger.ts';

export const TABLES_FOLLOWING_A_MERGE = tablesWith('customer_id');

export async function repointCustomerRows(loserId: string, winnerId: string, db: LocalDb): Promise<void> {
  for (const table of TABLES_FOLLOWING_A_MERGE) {
    await db.run(`UPDATE ${table} SET customer_id = ? WHERE customer_id = ?`, [winnerId, loserId]);
  }
}

const winners = new Map<string, string>();

/** For an address that was opened before its customer was merged away. */
export const survivingCustomerId = (id: string): string => winners.get(id) ?? id;

/** A sale that is being rung up for the merged-away customer goes on for the winner. */
export function repointTillAfterCommit(loserId: string, winnerId: string, db: LocalDb): void {
  afterCommit(db, () => {
    winners.set(loserId, winnerId);
    void attempt('[backgroundSync] Failed to repoint the till to the merged customer', () =>
      outboxHooks.repointLiveCartAndParked(loserId, winnerId),
    );
  });
}

/** `winner` is the cloud's row, or just its id, which keeps the details stored here. Needs a transaction. */
export async function adoptMergedCustomerInDb(db: LocalDb, loserId: string, winner: JsonRecord): Promise<void> {
  const winnerId = firstText(winner.id);
  if (!loserId || !winnerId || winnerId === loserId) return;
  const [loser, known] = [await getRow('customers', loserId, db), await getRow('customers', winnerId, db)];
  // A balance moves only with ledger rows. Taking the cloud's figure would count rows not yet pulled twice.
  const early = await readEarlyBalances([winnerId], db);
  const winnerCents = known?.credit_balance_cents ?? early.get(winnerId) ?? 0;
  const credit_balance_cents = winnerCents + (loser?.credit_balance_cents ?? 0);
  const storeId = firstText(winner.store_id, winner.tenant_id);
  const row = storeId
    ? { ...winner, store_id: storeId, name: firstText(winner.name) ?? 'Unknown Customer' }
    : (known ?? loser);
  await deleteRow('customers', loserId, db);
  if (row) await upsertRow('customers', { ...coerceRow('customers', row), id: winnerId, credit_balance_cents }, db);
  await repointCustomerRows(loserId, winnerId, db);
}
