/*
 * Lists the past customer moves of one store under a heading with their number. The query result
 * passes through LoadState, which has an empty state for a store without moves, and the rows then
 * appear in a table or as cards with the same three facts.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { AssignmentHistoryEntry } from '#services/customers/books/assignment.ts';
import { assignmentHistoryQuery } from '#services/customers/queries.ts';
import { type Column, DataTable, EmptyState, ListRow, LoadState, useResponsive } from '#ui/index.ts';
import { BookListHeading, TwoLines } from '../book-list-parts.tsx';
import {
  assignmentHistoryLine,
  assignmentMetaTitle,
  assignmentViewTexts,
  formatAssignmentDate,
} from './assignment-labels.ts';

/**
 * Stands outside the component because nothing in it depends on props, so the array stays the same
 * from render to render. The card further down repeats these three values by hand, and a change
 * here has to be made there too.
 */
const COLUMNS: Column<AssignmentHistoryEntry>[] = [
  { key: 'customer', label: 'Customer', flex: 2, render: (row) => <TwoLines first={row.customerName} /> },
  { key: 'move', label: 'Move', flex: 3, render: (row) => <TwoLines plain first={assignmentHistoryLine(row)} /> },
  { key: 'date', label: 'Date', width: 110, align: 'right', render: (row) => formatAssignmentDate(row.createdAt) },
];

export function TransferHistory({ storeId }: { storeId: string }) {
  const history = useCloudQuery(assignmentHistoryQuery, { storeId });
  // Only the hint needs this. The second argument of assignmentViewTexts is true for the wide
  // layout, as with the split flag in TransferView, hence the negation.
  const { isMobile } = useResponsive();
  return (
    <LoadState shape="table" of={history} empty={<EmptyState icon="time-outline" title="No transfer history yet." />}>
      {(rows) => (
        <>
          <BookListHeading
            count={assignmentMetaTitle('history', rows.length)}
            hint={assignmentViewTexts('history', !isMobile).hint}
          />
          <DataTable
            variant="list"
            label="Transfers"
            columns={COLUMNS}
            rows={rows}
            renderCard={(row) => (
              <ListRow
                title={row.customerName}
                subtitle={assignmentHistoryLine(row)}
                detail={formatAssignmentDate(row.createdAt)}
              />
            )}
          />
        </>
      )}
    </LoadState>
  );
}
