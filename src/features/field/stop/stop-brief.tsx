/*
 * Sums up a customer's account for the rep at the stop: what is owed, the credit terms, and the
 * latest orders, payments and charges. One local query loads it all, and runs again when the store
 * or the customer changes. Payments and charges are both ledger rows and share one renderer, while
 * orders have their own because their note carries a money label and a tone.
 */
import type { ReactNode } from 'react';
import type { Row } from '#db/schema/index.ts';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { clearingLabel } from '#services/customers/cheques/details.ts';
import type { CreditTransactionType } from '#services/customers/types.ts';
import {
  loadStopHubCustomerBrief,
  orderItemSubtitle,
  owingHeadline,
  stopHubShortId,
  stopHubWhenLabel,
} from '#services/field/stop/customer-brief.ts';
import { ListRow, LoadState, MetaTitle, moneyFigure, type PageStat, PageStats } from '#ui/index.ts';
import styles from './stop.module.css';

/**
 * Typed as a full Record, so a new transaction type fails to compile until it has a label here.
 */
const LEDGER_LABELS: Record<CreditTransactionType, string> = {
  payment: 'Payment',
  mobile_money: 'MoMo',
  cheque: 'Cheque',
  debit: 'Charge',
  credit: 'Credit',
  adjustment: 'Adjustment',
};

/**
 * Matched as text against an order's moneyLabel: 'Paid' gets no tone, and a label outside this
 * list is shown as a warning. Rewording a label at its source means rewording it here too.
 */
const SETTLED = ['Paid', 'Returned', 'Partly returned'];

/**
 * An empty list yields false, which React renders as nothing, so no title stands over a blank
 * section.
 */
const History = ({ title, rows }: { title: string; rows: ReactNode[] }) =>
  rows.length > 0 && (
    <section aria-label={title}>
      <MetaTitle as="h2">{title}</MetaTitle>
      <div className={styles.rows}>{rows}</div>
    </section>
  );

export function StopBrief({ storeId, customerId, currency }: Record<'storeId' | 'customerId' | 'currency', string>) {
  const brief = useLocalQuery((db) => loadStopHubCustomerBrief(storeId, customerId, db), [storeId, customerId]);
  // Only an adjustment keeps its sign, since it can go either way. A payment stored as -5000 cents
  // shows as 5000, while an adjustment of -5000 stays -5000.
  const ledgerRow = (row: Row<'credit_transactions'>) => (
    <ListRow
      key={row.id}
      title={LEDGER_LABELS[row.type as CreditTransactionType]}
      subtitle={stopHubWhenLabel(row.created_at)}
      {...moneyFigure(row.type === 'adjustment' ? row.amount_cents : Math.abs(row.amount_cents), currency)}
      note={clearingLabel(clearingOf(row))}
    />
  );

  return (
    <LoadState shape="figures list" of={brief}>
      {({ creditBalanceCents, creditLimitCents, paymentTermsDays, orders, payments, charges }) => {
        const { label, cents } = owingHeadline(creditBalanceCents);
        const stats: PageStat[] = [{ label, ...moneyFigure(cents, currency) }];
        // Compared with null and not by truthiness, so a credit limit of 0 is still shown as a
        // figure.
        if (creditLimitCents !== null)
          stats.push({ label: 'Credit limit', value: formatCurrency(creditLimitCents, currency) });
        if (paymentTermsDays !== null) stats.push({ label: 'Terms', value: counted(paymentTermsDays, 'day') });
        return (
          <>
            <PageStats items={stats} />
            <OlderSalesNotice from={null} />
            <History
              title="Last orders"
              rows={orders.map((order) => (
                <ListRow
                  key={order.id}
                  title={orderItemSubtitle(order.firstItemName, order.itemCount) ?? `#${stopHubShortId(order.id)}`}
                  subtitle={stopHubWhenLabel(order.placedAt)}
                  {...moneyFigure(order.totalCents, currency)}
                  note={order.moneyLabel}
                  noteTone={SETTLED.includes(order.moneyLabel) ? undefined : 'warning'}
                />
              ))}
            />
            <History title="Last payments" rows={payments.map(ledgerRow)} />
            <History title="Last charges" rows={charges.map(ledgerRow)} />
          </>
        );
      }}
    </LoadState>
  );
}
