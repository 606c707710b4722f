// Goods that left on the account of somebody whom nobody here knows. An honest customer may come late, from Review at a
// till. After a while the sale counts as paid in cash, and stands under Payment issues until the customer comes or
// somebody decides.

import { HOUR_MS, parseTimeMs } from '#lib/time.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { TENDER_KEYS } from './details.ts';
import { moneyOf, refreshSale } from './sale-state.ts';

/** `docs/cloud-contract.md` names it too. */
const CUSTOMERS_COME_WITHIN_MS = 72 * HOUR_MS;

export const isOverdue = (cloud: Cloud, debtsDueAt: string): boolean =>
  cloud.now() > (parseTimeMs(debtsDueAt) ?? Infinity) + CUSTOMERS_COME_WITHIN_MS;

function setTender(cloud: Cloud, sale: Row<'transactions'>): void {
  const { id, payment_method, payment_status, metadata } = sale;
  const { creditCents, moneyCents } = tenderAtTill(sale);
  save(cloud, 'transactions', { id, payment_method, payment_status, metadata }, { touch: true });
  save(cloud, 'sales', { id, payment_method });
  const till_status = payment_status === 'pending' ? 'pending' : 'completed';
  save(cloud, 'sale_tenders', { id, tender_cents: moneyCents, store_credit_cents: creditCents, till_status });
  refreshSale(cloud, id);
}

export function countAsCash(cloud: Cloud, saleId: string): void {
  const sale = cloud.db.get('transactions', saleId);
  if (!sale || cloud.db.get('unknown_debtors', saleId)) return;
  // They have paid since, and that money is expected already.
  const money = moneyOf(cloud, saleId);
  if (money.isSettled || money.paid >= sale.total_cents) return;
  const { payment_method, metadata } = sale;
  save(cloud, 'unknown_debtors', {
    id: saleId,
    store_id: sale.store_id,
    payment_method,
    till_status: cloud.db.get('sale_tenders', saleId)?.till_status,
    tender: pick(asRecord(metadata), TENDER_KEYS),
  });
  const paid = { payment_method: 'cash', payment_status: 'completed' };
  setTender(cloud, { ...sale, ...paid, metadata: JSON.stringify(omit(asRecord(metadata), TENDER_KEYS)) });
}

/** The customer has come after all, and owes it. */
export function countAsOwed(cloud: Cloud, saleId: string): void {
  const [sale, noted] = [cloud.db.get('transactions', saleId), cloud.db.get('unknown_debtors', saleId)];
  if (!sale || !noted) return;
  const metadata = JSON.stringify({ ...asRecord(sale.metadata), ...asRecord(noted.tender) });
  remove(cloud, 'unknown_debtors', { id: saleId });
  setTender(cloud, { ...sale, payment_method: noted.payment_method, payment_status: noted.till_status, metadata });
}
