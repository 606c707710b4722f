// A void that the cloud has refused. What it did to the stock and the account went up beside it, and is undone with it.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { updateRow } from '#db/rows.ts';
import { isTableName, type Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { keptFromVoidIdForSale, returnCreditTakenBackId, voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { VOID_PARTS } from '#lib/trade/money/ledger-rows.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { countPurchaseAgain } from '#services/customers/ledger/purchases.ts';
import { takeBackUnsentMovement } from '#services/inventory/unsent-stock.ts';
import { VOID_OF } from '#services/outbox/edit-payload.ts';
import { markServerWins } from '#services/outbox/marks.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { standingReturnsOf } from '#services/sales/money-back/standing-returns.ts';
import { openApplyContext, writeServerRows } from '../apply/apply-change.ts';
import { findParkedRow } from '../apply/dead-letters.ts';
import { applierOf } from '../apply/tables/index.ts';

/** It travels as its sale does. A return that was undone also says "cancelled". */
export function isVoid(entityType: string, payload: JsonRecord | null): boolean {
  const { payment_status, metadata } = asRecord(payload?.transaction);
  return entityType === 'transactions' && CALLED_OFF.includes(payment_status) && asRecord(metadata).type !== 'return';
}

const PARTS = `${SQL_OPEN} AND ((entity_type = 'credit_transactions' AND entity_id IN ${SQL_LIST})
  OR payload ->> '$.${VOID_OF}' = ?2
  OR (entity_type = 'inventory' AND payload ->> '$.reference_type' = 'void' AND payload ->> '$.reference_id' = ?2))`;

async function ledgerIdsOf(saleId: string, db: LocalDb): Promise<string[]> {
  const returns = await standingReturnsOf(saleId, db);
  return [
    ...VOID_PARTS.map((part) => voidReversalIdForSale(saleId, part)),
    keptFromVoidIdForSale(saleId),
    ...returns.map(({ id }) => returnCreditTakenBackId(id)),
  ];
}

/** The sale stands here again as it does in the cloud, which sends its copy after it has refused the void. */
export async function undoVoid({ id, customer_id, total_cents }: Row<'transactions'>, db: LocalDb): Promise<void> {
  const [transaction, sale] = [await findParkedRow(db, 'transactions', id), await findParkedRow(db, 'sales', id)];
  if (!transaction || !sale) throw new UserError('This phone has yet to hear how the sale stands online. Sync first.');
  const parts = await selectOutboxRows(PARTS, [listOf(await ledgerIdsOf(id, db)), id], db);
  await markServerWins(
    parts.map((part) => part.id),
    null,
    db,
  );
  for (const part of parts) if (part.entity_type === 'inventory') await takeBackUnsentMovement(part, db);
  for (const { entity_type: table, entity_id } of parts) {
    const share = isTableName(table) && table.endsWith('allocations') && (await findParkedRow(db, table, entity_id));
    if (share) await writeServerRows(db, table, [share]);
  }
  const entries = parts.filter((part) => part.entity_type === 'credit_transactions');
  const removed = entries.map(({ entity_id }) => ({ id: entity_id, deleted_at: nowIso() }));
  await applierOf('credit_transactions').remove(removed, await openApplyContext(db));
  if (customer_id) await countPurchaseAgain(customer_id, total_cents, db);
  // The void has left its version alone, and a copy of the same one would pass for known.
  await updateRow('sales', id, { version: 0 }, db);
  await writeServerRows(db, 'transactions', [transaction]);
  await writeServerRows(db, 'sales', [sale]);
}
