// Which sale a payment has paid, and with how much of it.
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { PAYMENT_SHARE_TABLES, refreshSale } from './sale-state.ts';

export type ShareTable = (typeof PAYMENT_SHARE_TABLES)[number] | 'use_credit_allocations';

/** None goes back to an earlier one. */
export const SHARE_STEPS = ['pending', 'applied', 'reversed'];

/** Of the shares of money that clears later, by how far it has come. */
export const shareStatusOf = (clearing: string): string =>
  ({ cleared: 'applied', bounced: 'reversed' })[clearing] ?? 'pending';

export function moveShare(cloud: Cloud, table: ShareTable, id: string, status: string): void {
  const share = cloud.db.get(table, id);
  if (!share || SHARE_STEPS.indexOf(status) <= SHARE_STEPS.indexOf(share.status)) return;
  save(cloud, table, { id, status });
  refreshSale(cloud, firstText((share as JsonRecord).sale_id));
}

/** Call once money that clears later has come that far, or when a payment has gone back. */
export function moveSharesOf(cloud: Cloud, credit_transaction_id: string, status: string): void {
  for (const table of PAYMENT_SHARE_TABLES)
    for (const { id } of cloud.db.where(table, { credit_transaction_id })) moveShare(cloud, table, id, status);
}
