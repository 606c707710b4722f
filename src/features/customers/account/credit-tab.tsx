/*
 * Shows a customer's credit account as one timeline that mixes ledger transactions with groups of
 * used credit. A local query keyed by customer id supplies both lists and the current balance; a
 * memo then adds running balances, applies the chosen filter and search text, and sorts the result
 * newest first. The same builders for words, amount and actions feed the table's cells on a wide
 * page and the cards on a narrow one, so both layouts say the same thing about an entry.
 */
import { useMemo, useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatStoreDay } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import { USED_CREDIT_LABEL, usedCreditNote } from '#services/customers/account/history-csv.ts';
import {
  CREDIT_LEDGER_FILTERS,
  filterCreditTransactions,
  withBalancesAfter,
} from '#services/customers/account/ledger-view.ts';
import { type UseCreditHistoryGroup, visibleUseCreditHistory } from '#services/customers/ledger/use-credit-history.ts';
import type { CreditTransaction, Customer } from '#services/customers/types.ts';
import {
  type Column,
  DataTable,
  EmptyState,
  LoadState,
  Money,
  NoResults,
  SearchField,
  Text,
  useMinPageWidth,
  VirtualList,
} from '#ui/index.ts';
import styles from './account.module.css';
import { readHistory } from './account-paper.ts';
import { EntryActions, EntryAmount, EntryWords } from './ledger-entry.tsx';

/** Beside the panel, a narrower window has no room for five columns. */
const TABLE_MIN_WIDTH = 1200;
/**
 * Compared with the unfiltered transaction count, so the search box does not vanish while a query
 * shrinks the list: 7 transactions hide it, 8 show it. Groups of used credit do not count towards
 * it.
 */
const SEARCH_FROM_ROWS = 8;

/**
 * Either a ledger row with its running balance or a group of used credit. The optional undefined
 * row on the second branch lets a plain truthiness test of row narrow the union.
 */
type Line = { id: string; at: string } & (
  | { row: CreditTransaction & { balanceAfterCents: number } }
  | { row?: undefined; group: UseCreditHistoryGroup }
);

interface CreditTabProps {
  customer: Customer;
  currencyCode: string;
  onChanged(): void;
}

export function CreditTab(props: CreditTabProps) {
  const { customer, currencyCode } = props;
  const [filter, setFilter] = useState('all');
  const [query, setQuery] = useState('');
  const isWide = useMinPageWidth(TABLE_MIN_WIDTH);
  const history = useLocalQuery((db) => readHistory(customer.id, db), [customer.id]);
  // Balances are worked out over the whole transaction list before filtering; the other order
  // would leave hidden rows out of the running figure. The defaults give an empty list until the
  // query has data. The credit: prefix keeps group ids apart from transaction ids, as both end up
  // in one list. For times a = 1000 and b = 2000 the comparison gives +1000, so the newer b comes
  // first; an unreadable time counts as 0 and sinks to the end.
  const lines = useMemo((): Line[] => {
    const { transactions = [], useCreditGroups = [], balanceCents = 0 } = history.data ?? {};
    const rows = filterCreditTransactions(withBalancesAfter(transactions, balanceCents), { filter, query });
    const groups = visibleUseCreditHistory(useCreditGroups, filter, query);
    return [
      ...rows.map((row) => ({ id: row.id, at: row.created_at, row })),
      ...groups.map((group) => ({ id: `credit:${group.idempotencyKey}`, at: group.createdAt, group })),
    ].sort((a, b) => (parseTimeMs(b.at) ?? 0) - (parseTimeMs(a.at) ?? 0));
  }, [history.data, filter, query]);

  // Passing day puts the date into the text, which a card needs; the table leaves it out because
  // it has a Date column.
  const words = (line: Line, day?: string) =>
    line.row ? (
      <EntryWords row={line.row} currencyCode={currencyCode} day={day} />
    ) : (
      <div className={styles.words}>
        <Text weight="semiBold">{USED_CREDIT_LABEL}</Text>
        <p className={styles.aside}>{dotted(day, usedCreditNote(line.group.saleCount))}</p>
      </div>
    );
  // A used-credit group has no row, so this yields undefined and the entry gets no buttons.
  const actions = ({ row }: Line) => row && <EntryActions row={row} {...props} />;
  const amount = (line: Line) =>
    line.row ? (
      <EntryAmount row={line.row} currencyCode={currencyCode} />
    ) : (
      <Text numeric weight="semiBold" tone="muted">
        {formatCurrency(line.group.amountCents, currencyCode)}
      </Text>
    );
  const columns: Column<Line>[] = [
    {
      key: 'date',
      label: 'Date',
      width: 84,
      render: ({ at }) => <Text tone="muted">{formatStoreDay(at) || '—'}</Text>,
    },
    {
      key: 'entry',
      label: 'Entry',
      render: (line) => (
        <div className={styles.entry}>
          {words(line)}
          {actions(line)}
        </div>
      ),
    },
    { key: 'amount', label: 'Amount', width: 152, align: 'right', render: amount },
    {
      key: 'after',
      label: 'Owes after',
      width: 132,
      align: 'right',
      // The sign is dropped from the figure and told in words: a balance of -500 shows 500 cents
      // with "in credit" below. A group has no running balance, so its cell stays empty.
      render: ({ row }) =>
        row && (
          <>
            <Money cents={Math.abs(row.balanceAfterCents)} currency={currencyCode} tone="muted" />
            {row.balanceAfterCents < 0 && <p className={styles.aside}>in credit</p>}
          </>
        ),
    },
  ];
  const card = (line: Line) => (
    <div className={styles.card}>
      {words(line, formatStoreDay(line.at) || '—')}
      {amount(line)}
      {actions(line)}
    </div>
  );

  // Both are reset because either one alone could still leave the list empty.
  function showAll() {
    setFilter('all');
    setQuery('');
  }

  return (
    <>
      <OlderSalesNotice from={null} />
      <LoadState
        shape="table"
        of={history}
        isEmpty={({ transactions, useCreditGroups }) => transactions.length + useCreditGroups.length === 0}
        empty={<EmptyState icon="wallet-outline" title="Nothing on this account yet" />}
      >
        {({ transactions }) => (
          <>
            <Chips label="Kind of entry" options={CREDIT_LEDGER_FILTERS} value={filter} onChange={setFilter} />
            {transactions.length >= SEARCH_FROM_ROWS && (
              <SearchField placeholder="Search amount, note or date" value={query} onChange={setQuery} />
            )}
            {lines.length === 0 && <NoResults onClear={showAll} />}
            {lines.length > 0 &&
              (isWide ? (
                <DataTable label="Account history" variant="list" rows={lines} columns={columns} renderCard={card} />
              ) : (
                <VirtualList surface label="Account history" rows={lines} renderRow={card} />
              ))}
          </>
        )}
      </LoadState>
    </>
  );
}
