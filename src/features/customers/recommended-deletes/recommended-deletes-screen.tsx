/*
 * Shows a store's recommended deletes, searchable, as a table or as cards. The cloud query's
 * records become text rows, the search narrows them, and each row carries its own decision
 * buttons; a decision refreshes the same query, which brings the new queue back here. An empty
 * queue and a search without matches are separate cases: the first takes the place of the whole
 * list, the second only empties the table and offers to clear the search.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { deleteRecommendationsQuery } from '#services/customers/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  type Column,
  DataTable,
  EmptyState,
  ListRow,
  LoadState,
  NoResults,
  Page,
  Row,
  reveal,
  SearchField,
  Stack,
  StatusBadge,
  Text,
  useResponsive,
} from '#ui/index.ts';
import { BookListHeading, TwoLines } from '../book-list-parts.tsx';
import { RecommendationActions } from './recommendation-actions.tsx';
import {
  filterRecommendedDeletesBySearch,
  type RecommendationRow,
  toRecommendationRow,
} from './recommendation-labels.ts';

const NOTHING_WAITS = (
  <EmptyState
    icon="flag-outline"
    title="No recommendations"
    description="When a Sales Rep recommends a delete, it waits here until you Delete or Dismiss."
  />
);

/**
 * Long reasons wrap, even inside one unbroken word, so that none pushes the table or the card
 * wider.
 */
const Reason = ({ row }: { row: RecommendationRow }) => (
  <Text as="p" style={{ whiteSpace: 'normal', overflowWrap: 'anywhere' }}>
    {row.reason}
  </Text>
);

const columnsAt = (storeId: string): Column<RecommendationRow>[] => [
  { key: 'customer', label: 'Customer', flex: 2, render: (row) => <TwoLines first={row.customer} /> },
  { key: 'rep', label: 'Sales Rep', width: 170, render: (row) => <TwoLines plain first={row.rep} second={row.when} /> },
  { key: 'reason', label: 'Reason', flex: 3, render: (row) => <Reason row={row} /> },
  {
    key: 'actions',
    label: 'Decision',
    width: 210,
    align: 'right',
    // The cell gets the row alone, so the store comes from the enclosing function.
    render: (row) => <RecommendationActions storeId={storeId} row={row} />,
  },
];

/** Opens at a tap, so that no thumb deletes while it scrolls. */
function RecommendationCard({ storeId, row }: { storeId: string; row: RecommendationRow }) {
  // Each card keeps its own state, so several may be open at once. The reason shows in the row
  // while closed and below it once open, not in both.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <ListRow
        title={row.customer}
        subtitle={`${row.rep} · ${row.when}`}
        detail={!isOpen && row.reason}
        showChevron={!isOpen}
        onPress={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <Stack ref={reveal} gap="sm" style={{ padding: '0 16px 12px' }}>
          <Reason row={row} />
          <RecommendationActions storeId={storeId} row={row} />
        </Stack>
      )}
    </>
  );
}

function Queue({ storeId }: { storeId: string }) {
  const queue = useCloudQuery(deleteRecommendationsQuery, { storeId });
  const { isMobile } = useResponsive();
  const [search, setSearch] = useState('');
  // Empty until the query has data. The filtered rows feed the heading and the table, while the
  // badge counts the unfiltered queue: with 12 waiting and 3 matches, the badge says 12 and the
  // heading 3.
  const rows = filterRecommendedDeletesBySearch(queue.data?.map(toRecommendationRow) ?? [], search);

  return (
    <Page
      subtitle="Manager queue: customer, Sales Rep, reason, time. Delete or Dismiss."
      onBack={useSafeBackHandler()}
      onRefresh={queue.reload}
      toolbar={<SearchField placeholder="Search customer or Sales Rep…" value={search} onChange={setSearch} />}
    >
      <LoadState shape="table" of={queue} empty={NOTHING_WAITS}>
        {(pending) => (
          <>
            <Row>
              <StatusBadge tone="warning" label={`Pending · ${pending.length}`} />
            </Row>
            <BookListHeading
              count={counted(rows.length, 'recommendation').toUpperCase()}
              hint={isMobile ? 'Tap a row for Delete or Dismiss' : 'Delete removes the customer; Dismiss keeps them'}
            />
            <DataTable
              variant="list"
              label="Recommendations"
              columns={columnsAt(storeId)}
              rows={rows}
              empty={<NoResults title="Try another search term." onClear={() => setSearch('')} />}
              renderCard={(row) => <RecommendationCard storeId={storeId} row={row} />}
            />
          </>
        )}
      </LoadState>
    </Page>
  );
}

export function RecommendedDeletesScreen() {
  // Without a selected store nothing is rendered and no query is made, since `Queue` needs an id
  // from the start.
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  return storeId && <Queue storeId={storeId} />;
}
