// Every device books a delivery's short supply under one id. Where their amounts differ, the cloud's holds.
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { moveBalance } from '#services/customers/ledger/ledger.ts';
import { hasPending } from '#services/outbox/queries.ts';

/**
 * Only "adopted" has written anything. "Unchanged" means that the amounts already agreed, and then
 * the local updated_at stays as it was too.
 */
type Adoption = 'skipped' | 'unchanged' | 'adopted';

export async function adoptServerCodShortSupplyRow(serverRow: unknown, db?: LocalDb): Promise<Adoption> {
  const server = asRecord(serverRow);
  const id = firstText(server.id)?.toLowerCase();
  const saleId = firstText(server.transaction_id);
  const amount = firstNumber(server.amount_cents);
  // An amount of 0 passes, only a missing one is skipped. The id must be the one derived from the
  // sale, so other credit rows never get past here.
  if (!saleId || server.deleted_at || amount === null || id !== codShortSupplyCreditIdForSale(saleId)) return 'skipped';

  const adopt = async (db: LocalDb): Promise<Adoption> => {
    const local = await getRow('credit_transactions', id, db);
    // A local change that is still waiting to go up wins over the cloud's amount.
    if (!local || local.deleted_at || (await hasPending('credit_transactions', id, db))) return 'skipped';
    if (local.transaction_id?.trim().toLowerCase() !== saleId.toLowerCase()) return 'skipped';
    const customerId = firstText(server.customer_id);
    // Customers are compared only where both sides name one.
    if (customerId && local.customer_id && customerId !== local.customer_id) return 'skipped';
    const changes = { amount_cents: Math.round(amount), updated_at: firstText(server.updated_at) ?? nowIso() };
    // Compared after rounding: 1250.4 from the cloud leaves a local 1250 alone.
    if (local.amount_cents === changes.amount_cents) return 'unchanged';

    await updateRow('credit_transactions', id, changes, db);
    // `local` was read before the update and still holds the old amount, so the balance moves by
    // the gap alone, not by the whole amount again.
    const difference = creditRowBalanceAmount({ ...local, ...changes }) - creditRowBalanceAmount(local);
    if (local.customer_id) await moveBalance(local.customer_id, difference, changes.updated_at, db);
    return 'adopted';
  };
  // One transaction, so that the row never changes without its customer's balance.
  return withDbTransaction(adopt, { db, source: 'background-sync' });
}
