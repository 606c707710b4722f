import { updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { statusWord } from '#lib/values.ts';
import { VOID_OF } from '#services/outbox/edit-payload.ts';
import { enqueue } from '#services/outbox/enqueue.ts';

type AllocationStatus = 'applied' | 'pending' | 'reversed';

type ShareTable = 'payment_allocations' | 'payment_balance_allocations';

const sharesOf = <T extends ShareTable>(table: T, paymentId: string, db: LocalDb) =>
  db.all<Row<T>>(`SELECT * FROM ${table} WHERE credit_transaction_id = ? AND deleted_at IS NULL`, [paymentId]);

/** Gives the shares of a payment the status, and returns the sales that they pay. `voidOf`: the sale whose void does it. */
export async function setAllocationsStatusForCreditTransaction(
  paymentId: string,
  status: AllocationStatus,
  storeId: string,
  db: LocalDb,
  voidOf?: string,
): Promise<string[]> {
  const updated_at = nowIso();
  async function save(table: ShareTable, share: Row<ShareTable>, version: number): Promise<void> {
    const changes = { status, updated_at, version };
    await updateRow(table, share.id, changes, db);
    const named = { tenant_id: storeId, [VOID_OF]: voidOf, ...('sale_id' in share && { version: 2 }) };
    const payload = { ...share, ...changes, ...named };
    await enqueue({ entityType: table, entityId: share.id, operation: 'update', payload }, db);
  }

  // A share that the cloud refused, or a manager turned into credit, does not come back when the cheque clears.
  const moves = (share: Row<ShareTable>) => status === 'reversed' || statusWord(share.status) !== 'reversed';
  const saleShares = (await sharesOf('payment_allocations', paymentId, db)).filter(moves);
  for (const share of saleShares) await save('payment_allocations', share, share.version);
  for (const share of await sharesOf('payment_balance_allocations', paymentId, db)) {
    if (statusWord(share.status) === status || !moves(share)) continue;
    await save('payment_balance_allocations', share, Math.max(1, share.version) + 1);
  }
  return [...new Set(saleShares.map((share) => share.sale_id))];
}
