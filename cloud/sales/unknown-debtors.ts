// Goods that left on the account of somebody whom nobody here knows. An honest customer may come late, from Review at a
// till. After a while the sale counts as paid in cash, and stands under Payment issues until the customer comes or
// somebody decides.

import { HOUR_MS, parseTimeMs } from '#lib/time.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { TENDER_KEYS } from './details.ts';
import { cashAtTill, leftToPay, moneyOf, refreshSale, type Sale } from './sale-state.ts';

/** `docs/cloud-contract.md` names it too. */
const CUSTOMERS_COME_WITHIN_MS = 72 * HOUR_MS;

export const isOverdue = (cloud: Cloud, debtsDueAt: string): boolean =>
  cloud.now() > (parseTimeMs(debtsDueAt) ?? Infinity) + CUSTOMERS_COME_WITHIN_MS;

function setTender(cloud: Cloud, sale: Row<'transactions'>, tender: JsonRecord, settled: boolean): void {
  const { id, payment_method, payment_status } = sale;
  const metadata = JSON.stringify({ ...omit(asRecord(sale.metadata), TENDER_KEYS), ...tender });
  const { creditCents, moneyCents } = tenderAtTill({ ...sale, metadata });
  save(cloud, 'transactions', { id, payment_method, payment_status, metadata }, { touch: true });
  save(cloud, 'sales', { id, payment_method });
  const till_status = payment_status === 'pending' ? 'pending' : 'completed';
  save(cloud, 'sale_tenders', { id, tender_cents: moneyCents, store_credit_cents: creditCents, till_status, settled });
  refreshSale(cloud, id);
}

/** A void has handed out more than the customer had paid at the till: what the sale had brought as cash, so far as anybody knew. */
function hasGoneAsCash(sale: Row<'transactions'>, noted: Row<'unknown_debtors'>): boolean {
  const { payment_method, till_status: payment_status, tender } = noted;
  const { moneyCents } = tenderAtTill({ ...sale, payment_method, payment_status, metadata: tender });
  return refundedCents({ metadata: asRecord(sale.metadata).void }, IN_CASH) > moneyCents;
}

export const isCountedAsCash = (cloud: Cloud, saleId: string): boolean =>
  cloud.db.get('unknown_debtors', saleId) !== undefined;

/** But for what they have paid since, which is expected already. */
export function countAsCash(cloud: Cloud, order: Sale): void {
  const { id, store_id } = order;
  const sale = cloud.db.get('transactions', id);
  const { isSettled, paid, received } = moneyOf(cloud, id);
  const left = leftToPay(cloud, order, paid);
  if (!sale || isCountedAsCash(cloud, id) || left <= 0) return;
  // Nobody who is here has had the store credit.
  if (isSettled && received === paid) return;
  const { payment_method, metadata } = sale;
  const till_status = cloud.db.get('sale_tenders', id)?.till_status;
  const tender = pick(asRecord(metadata), TENDER_KEYS);
  save(cloud, 'unknown_debtors', { id, store_id, payment_method, till_status, tender });
  const inCash = { payment_method: 'cash', payment_status: 'completed' };
  const splitCashReceivedCents = cashAtTill(sale) + left;
  const isPartial = splitCashReceivedCents < sale.total_cents;
  setTender(cloud, { ...sale, ...inCash }, isPartial ? { isPartial, splitCashReceivedCents } : {}, true);
}

/** The customer has come after all, or is about to pay. Once somebody has decided, nobody waits for them any more. */
export function countAsOwed(cloud: Cloud, saleId: string): void {
  const [sale, noted] = [cloud.db.get('transactions', saleId), cloud.db.get('unknown_debtors', saleId)];
  if (!sale || !noted || hasGoneAsCash(sale, noted) || !cloud.db.get('sale_tenders', saleId)?.debts_due_at) return;
  remove(cloud, 'unknown_debtors', { id: saleId });
  const { payment_method, till_status: payment_status } = noted;
  setTender(cloud, { ...sale, payment_method, payment_status }, asRecord(noted.tender), false);
}
