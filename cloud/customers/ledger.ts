import { movesBalanceSql } from '#lib/trade/ledger-rows.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';

export type LedgerRow = Row<'credit_transactions'>;

export const balanceOf = (cloud: Cloud, customerId: string): number =>
  cloud.db.number(
    `SELECT sum(amount_cents) FROM credit_transactions t WHERE customer_id = ? AND ${movesBalanceSql('t')}`,
    customerId,
  );

/** The customer's row follows each ledger row, also when the balance stays the same. */
export function saveLedgerRow(cloud: Cloud, patch: Patch<'credit_transactions'>): LedgerRow {
  const row = save(cloud, 'credit_transactions', patch);
  if (cloud.db.get('customers', row.customer_id)) {
    save(
      cloud,
      'customers',
      { id: row.customer_id, credit_balance_cents: balanceOf(cloud, row.customer_id) },
      { touch: true },
    );
  }
  return row;
}
