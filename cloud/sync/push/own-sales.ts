// What somebody may still send who has left an outlet, or has a job without sales by now: what they sold before. It may have
// waited on a device without a line.

import { HOUR_MS, MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, firstText } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { save } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { type Actor, can } from '../../members/access.ts';
import { isReturn, isVoided, returnedSaleId } from '../../sales/returns.ts';
import { type Operation, rowIdOf, sentRowOf } from './operation.ts';

const ORDERS = ['sales', 'orders', 'order_cancellations'];

/** The sale that a row makes, changes or belongs to. */
export function saleIdOf(operation: Operation): string | null {
  const { entityType, payload } = operation;
  const sent = sentRowOf(operation);
  if (entityType === 'transactions')
    return isReturn(sent) ? returnedSaleId(sent) : firstText(sent.id, rowIdOf(operation));
  if (ORDERS.includes(entityType)) return firstText(payload.sale_id) ?? rowIdOf(operation);
  if (entityType === 'inventory')
    return firstText(asRecord(payload.metadata).originalTransactionId, payload.reference_id);
  return firstText(payload.sale_id, payload.transaction_id);
}

/** A sale of theirs, its goods and money, and its customer, who comes first. */
export function isOfOwnSale(cloud: Cloud, seller: Actor, operation: Operation): boolean {
  const { entityType, kind } = operation;
  if (entityType === 'customers') return kind === 'create';
  const sale = cloud.db.get('transactions', saleIdOf(operation));
  const sent = sentRowOf(operation);
  if (!sale) return entityType === 'transactions' && kind !== 'delete' && !isReturn(sent);
  const isTheirs = sale.store_id === seller.store.id && [seller.userId, null].includes(sale.cashier_id);
  const undoes = entityType === 'transactions' && isVoided(sent) && !isVoided(sale);
  return isTheirs && (!undoes || can(seller, 'sales:void'));
}

/** Longer than it takes to be paid, and to hear of another job. */
const LONGEST_PAYMENT_MS = HOUR_MS;

const PAST_SQL =
  'SELECT * FROM past_rights WHERE member_id = ? AND held_until <= ? ORDER BY held_until DESC, rowid DESC';

/** A till writes a sale's goods and money right behind the sale, in one step. */
const LONGEST_STEP_MS = MINUTE_MS;

/**
 * Somebody may be given a job without sales while a customer pays. They finish that one sale, which is judged by what
 * they held as it was begun. Answers when that was, or null.
 */
export function begunMsOf(cloud: Cloud, member: Row<'store_members'>, operation: Operation, madeMs: number) {
  const { entityType, payload, clockAheadMs } = operation;
  const [past] = cloud.db.all<Row<'past_rights'>>(PAST_SQL, member.id, toIso(madeMs));
  const heldUntilMs = parseTimeMs(past?.held_until) ?? -Infinity;
  const saleId = saleIdOf(operation);
  if (!past || !saleId || madeMs - heldUntilMs > LONGEST_PAYMENT_MS) return null;
  if (past.last_sale_id !== saleId) {
    const sale = cloud.db.get('transactions', saleId);
    const saidMs = parseTimeMs(sale ? sale.created_at : payload.begun_at) ?? Infinity;
    // A sale that its device's clock had put on another day bears the cloud's time.
    const begunMs = [saidMs - clockAheadMs, ...(sale ? [saidMs] : [])].filter((ms) => ms <= heldUntilMs);
    const isNewSale = entityType === 'transactions' && !sale && !past.last_sale_id;
    const comesWithSale = entityType !== 'transactions' && sale && begunMs.some((ms) => madeMs - ms < LONGEST_STEP_MS);
    if (begunMs.length === 0 || !(isNewSale || comesWithSale)) return null;
    if (isNewSale) save(cloud, 'past_rights', { id: past.id, last_sale_id: saleId });
  }
  return heldUntilMs - 1;
}
