/*
 * Lists the customers of a store's Sales Reps from the local database, narrowed by owner chip and
 * search text. One state object holds what is asked for, and changing it makes the query read
 * again; the answer brings the rows together with the chips, the total and whether more remain.
 * Scrolling to the end raises the limit and so asks for a longer list, not for a separate next
 * page. Table rows and cards open the same customer page.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { knownCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { CUSTOMER_COVER_BADGE } from '#services/customers/books/labels.ts';
import { listManagerRepBook } from '#services/customers/books/rep-book.ts';
import { type BookRow, parseOwnerFilter } from '#services/customers/books/rows.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  type Column,
  DataTable,
  EmptyState,
  ListRow,
  LoadState,
  Money,
  moneyFigure,
  NoResults,
  Page,
  PageHeaderActions,
  Row,
  SearchField,
  StatusBadge,
  Text,
  useResponsive,
} from '#ui/index.ts';
import { BookListHeading, TwoLines } from '../book-list-parts.tsx';
import { OwnerChipStrip } from '../owner-book/owner-chip-strip.tsx';
import {
  coveringLine,
  mobileOwnerCoverSubtitle,
  ordersCountLabel,
  repCustomersDueTone,
  repCustomersMetaTitle,
  repCustomersOwnerBadgeTone,
} from './rep-book-labels.ts';

/**
 * Both the first limit and the step by which it grows: 50, then 100, then 150.
 */
const PAGE_SIZE = 50;

const openCustomer = ({ id }: BookRow) => router.push({ pathname: '/customer/[id]', params: { id } });

const columnsIn = (currency: string): Column<BookRow>[] => [
  {
    key: 'name',
    label: 'Customer',
    flex: 3,
    render: (row) => <TwoLines first={row.name} second={phoneText(row.phone)} />,
  },
  {
    key: 'owner',
    label: 'Sales Rep',
    flex: 3,
    // The owner badge shows on each row. A covered row adds a second, which falls back to the
    // general cover label if the covering rep has no name.
    render: (row) => (
      <Row wrap gap="xs">
        <StatusBadge label={row.ownerName} tone={repCustomersOwnerBadgeTone(row)} />
        {row.isCovered && <StatusBadge label={coveringLine(row.coverRepName) ?? CUSTOMER_COVER_BADGE} tone="warning" />}
      </Row>
    ),
  },
  { key: 'area', label: 'Territory', flex: 2, render: (row) => row.area ?? '—' },
  {
    key: 'orders',
    label: 'Orders',
    width: 120,
    align: 'right',
    hideBelow: 800,
    render: (row) => ordersCountLabel(row.orderCount) ?? '—',
  },
  {
    key: 'due',
    label: 'Due',
    width: 150,
    align: 'right',
    // Zero and less both read as paid, so a balance below 0 is not shown as a negative due.
    render: ({ dueCents }) => (
      <Text tone={repCustomersDueTone(dueCents)}>
        {dueCents > 0 ? <Money cents={dueCents} currency={currency} /> : 'Paid'}
      </Text>
    ),
  },
];

/**
 * Figure, tone and note all hang on the due being above 0. A paid customer gets no figure, since
 * spreading `false` adds no props. The badge stays general here; the subtitle names the covering
 * rep when there is a name.
 */
function CustomerCard({ row, currency }: { row: BookRow; currency: string }) {
  const owes = row.dueCents > 0;
  return (
    <ListRow
      {...(owes && moneyFigure(row.dueCents, currency))}
      valueTone={repCustomersDueTone(row.dueCents)}
      note={owes ? 'Due' : 'Paid'}
      title={row.name}
      titleBadge={row.isCovered && <StatusBadge label={CUSTOMER_COVER_BADGE} tone="warning" />}
      subtitle={mobileOwnerCoverSubtitle(row)}
      detail={ordersCountLabel(row.orderCount)}
      onPress={() => openCustomer(row)}
    />
  );
}

function RepCustomers({ storeId, currency }: { storeId: string; currency: string }) {
  const { isMobile } = useResponsive();
  // One object, so that filter, text and limit change in one update and the query sees no mix of
  // old and new.
  const [{ filterKey, query, limit }, setAsked] = useState({ filterKey: 'all', query: '', limit: PAGE_SIZE });
  const book = useLocalQuery(
    (db) => listManagerRepBook(storeId, { filter: parseOwnerFilter(filterKey), query, limit }, db),
    [storeId, filterKey, query, limit],
  );
  // A changed question starts over at 50 rows: after scrolling to 150, typing one letter asks for
  // 50 again. Callers pass along the half they do not change, so picking a chip keeps the search
  // text and typing keeps the chip.
  const narrow = (key: string, text: string) => setAsked({ filterKey: key, query: text, limit: PAGE_SIZE });

  return (
    <Page
      subtitle="Manager book of Sales Rep customers. Cover and store-pool stay on this grid — not the Customers tab."
      onBack={useSafeBackHandler()}
      toolbar={
        <SearchField
          placeholder="Search customer, phone, area…"
          value={query}
          onChange={(text) => narrow(filterKey, text)}
        />
      }
      actions={
        <PageHeaderActions
          actions={[
            {
              key: 'assignment',
              label: 'Assignment',
              icon: 'umbrella-outline',
              onPress: () => router.push('/store/cover-customers'),
            },
          ]}
        />
      }
    >
      <LoadState shape="table" of={book}>
        {({ rows, chips, totalCount, hasMore }) => (
          <>
            <OwnerChipStrip
              accessibilityLabel="Sales Rep"
              chips={chips}
              selectedKey={filterKey}
              onSelect={({ key }) => narrow(key, query)}
            />
            <BookListHeading
              count={repCustomersMetaTitle(totalCount)}
              hint={isMobile ? 'Tap a row to open the customer' : 'Primary owner, cover, and territory'}
            />
            <DataTable
              variant="list"
              label="Rep Customers"
              columns={columnsIn(currency)}
              rows={rows}
              empty={
                query.trim() ? (
                  <NoResults title="No customers match." onClear={() => narrow('all', '')} />
                ) : (
                  <EmptyState icon="people-outline" title="No customers yet." />
                )
              }
              onRowPress={openCustomer}
              onEndReached={() => hasMore && !book.loading && setAsked({ filterKey, query, limit: limit + PAGE_SIZE })}
              renderCard={(row) => <CustomerCard row={row} currency={currency} />}
            />
          </>
        )}
      </LoadState>
    </Page>
  );
}

export function RepCustomersScreen() {
  // The key makes another store a fresh screen, so that the filter, search text and limit of the
  // first store are not carried over to the next.
  const store = useAuthStore((auth) => auth.selectedStore);
  return store && <RepCustomers key={store.id} storeId={store.id} currency={knownCurrency(store.currency_code)} />;
}
