/*
 * Shows what a customer owes: one row for each debt line, then a footer with the balance, the
 * credit limit and the caller's next step. The rows come from a local query, while the balance,
 * limit and payment terms come from the profile passed in. Each line goes to a row that either
 * stands for an earlier balance or opens its order, and only the order rows carry a due date
 * worked out from the terms.
 */
import type { ReactNode } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatStoreDay } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { DAY_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import {
  AWAITING_CHEQUE_LINE_LABEL,
  type DebtLine,
  listCustomerDebtLines,
} from '#services/sales/allocations/debt-lines.ts';
import { isEarlierBalanceLineId } from '#services/sales/allocations/lines.ts';
import { CountBadge, EmptyState, IconButton, ListRow, LoadState, moneyFigure, Panel, Total } from '#ui/index.ts';
import { exportCreditHistory, viewOrder } from './account-paper.ts';
import { saleReference } from './allocation-lines.tsx';

export const CUSTOMER_DETAIL_CREDIT_HISTORY_LABEL = 'Credit history';

/**
 * Takes local midnight and rounds it to a whole day count. Midnight need not be an exact multiple
 * of DAY_MS, and a clock change shifts it by an hour, so without rounding the difference between
 * two days could be a fraction.
 */
const dayNumber = (ms: number): number => Math.round(new Date(ms).setHours(0, 0, 0, 0) / DAY_MS);

/** When a sale falls due under the business's terms. */
function dueNote({ createdAt }: DebtLine, termsDays: number | null | undefined) {
  // Without a readable sale time or any terms there is no due note. Terms of 0 days are still
  // terms: such a sale is due on the day it is made.
  const soldAt = parseTimeMs(createdAt);
  if (soldAt === null || termsDays == null) return {};
  // Counts calendar days, not hours. Sold on 1 March with 14 days, the result on 12 March is 3,
  // "Due in 3 days"; on 16 March it is -1, "1 day overdue".
  const days = dayNumber(soldAt) + termsDays - dayNumber(nowMs());
  if (days < 0) return { note: `${-days} ${days === -1 ? 'day' : 'days'} overdue`, noteTone: 'warning' as const };
  // Indexes 0 and 1 find their own words; from 2 upwards the lookup gives undefined and the
  // counted text takes over.
  return { note: ['Due today', 'Due tomorrow'][days] ?? `Due in ${days} days` };
}

function DebtRow({ line, currency, termsDays }: { line: DebtLine; currency: string; termsDays?: number | null }) {
  const { saleId, createdAt, paidCents, totalCents } = line;
  const waiting = line.kind === 'awaiting_cheque' ? AWAITING_CHEQUE_LINE_LABEL : null;
  const figure = moneyFigure(line.remainingCents, currency);
  // An earlier balance belongs to no order, so this row has neither an order to open nor a due
  // note, and says since when it is owed instead.
  if (isEarlierBalanceLineId(saleId)) {
    const note = createdAt && `Since ${formatStoreDay(createdAt)}`;
    return (
      <ListRow
        {...figure}
        title="Earlier balance"
        subtitle={waiting ?? 'Not on an order'}
        note={note}
        noteTone="warning"
      />
    );
  }
  const paid = `${formatCurrency(paidCents, currency)} paid of ${formatCurrency(totalCents, currency)}`;
  return (
    <ListRow
      {...figure}
      {...dueNote(line, termsDays)}
      title={`${formatStoreDay(createdAt) || '—'} · ${saleReference(saleId, line.orderNumber)}`}
      subtitle={waiting ?? (paidCents > 0 ? paid : 'Nothing paid yet')}
      onPress={() => viewOrder(saleId)}
    />
  );
}

interface OwedPanelProps {
  profile: CustomerProfile;
  currencyCode: string;
  nextStep: ReactNode;
}

/** What the balance is owed for, the balance, and taking the money. */
export function OwedPanel({ profile: { customer, business }, currencyCode, nextStep }: OwedPanelProps) {
  // Above zero the customer owes the shop; below zero the shop owes the customer. A balance of
  // -2500 is therefore shown as 2500 cents under "Store credit".
  const { id, store_id, credit_balance_cents: balance } = customer;
  const debt = useLocalQuery(
    async (db) => (await listCustomerDebtLines(store_id, id, undefined, db)).lines,
    [store_id, id],
  );
  const limit = business?.limitCents ?? null;
  // Owing exactly the limit is not over it: with a limit of 50000 cents, 50000 keeps the plain
  // tone and 50001 warns. A limit of 0 is a real limit, which is why null is tested for and not
  // falsiness.
  const isOver = limit !== null && balance > limit;
  return (
    <Panel
      title={<>Owes {Boolean(debt.data?.length) && <CountBadge count={debt.data?.length ?? 0} />}</>}
      actions={
        <IconButton
          icon="download-outline"
          label={`Download ${CUSTOMER_DETAIL_CREDIT_HISTORY_LABEL.toLowerCase()}`}
          onPress={() => exportCreditHistory(customer)}
        />
      }
      footer={
        <>
          <Total
            label={balance < 0 ? 'Store credit' : 'Owes'}
            note={limit !== null && `${isOver ? 'Over the limit of' : 'Limit'} ${formatCurrency(limit, currencyCode)}`}
            tone={isOver ? 'warning' : undefined}
            cents={Math.abs(balance)}
            currency={currencyCode}
          />
          {nextStep}
        </>
      }
    >
      <LoadState
        of={debt}
        empty={
          <EmptyState
            icon="checkmark-circle-outline"
            title="Owes nothing"
            description={balance < 0 ? `The shop owes them ${formatCurrency(-balance, currencyCode)}` : undefined}
          />
        }
      >
        {(lines) =>
          lines.map((line) => (
            <DebtRow key={line.lineKey} line={line} currency={currencyCode} termsDays={business?.termsDays} />
          ))
        }
      </LoadState>
    </Panel>
  );
}
