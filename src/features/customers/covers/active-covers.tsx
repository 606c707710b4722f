/*
 * Lists the temporary covers of a store and ends them one at a time. Wide screens get a table with
 * a button in each row, while phones get cards that are pressed as a whole; both lead to the same
 * action. That action checks the connection, asks on a phone, ends the cover and reports the
 * outcome. The id of the cover being ended is kept apart from the action's busy flag, because only
 * its own row should show progress.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { type AssignmentCover, listAssignmentCovers } from '#services/customers/books/assignment.ts';
import { endCover } from '#services/customers/books/covers.ts';
import {
  Button,
  type Column,
  confirm,
  DataTable,
  EmptyState,
  ListRow,
  LoadState,
  Spinner,
  showErrorToast,
  showInfoToast,
  useAction,
  useResponsive,
} from '#ui/index.ts';
import { BookListHeading, TwoLines } from '../book-list-parts.tsx';
import {
  assignmentCoverSubtitle,
  assignmentMetaTitle,
  assignmentViewTexts,
  COVER_UNTIL_LABEL,
} from './assignment-labels.ts';

export function ActiveCovers({ storeId }: { storeId: string }) {
  const covers = useLocalQuery((db) => listAssignmentCovers(storeId, db), [storeId]);
  const { isMobile } = useResponsive();
  const [endingId, setEndingId] = useState<string | null>(null);

  // The connection is checked before the question, so nobody confirms something that cannot be
  // sent. The phone cards depend on this check, as only the table's button carries `needsNetwork`.
  const end = useAction(async (cover: AssignmentCover) => {
    if (!(await isOnline())) return showErrorToast('Connect to end a cover.');
    // On a phone the whole row is the button, which a scrolling thumb may hit.
    if (isMobile && !(await confirm(cover.name, assignmentCoverSubtitle(cover), { confirmText: 'End Cover' }))) return;
    // Set after the question, so a row shows no spinner while the user is still deciding or has
    // said no.
    setEndingId(cover.coverId);
    try {
      await endCover(storeId, cover.id, cover.coverId);
      showInfoToast(`Cover ended for ${cover.name}`);
    } catch (error) {
      showErrorToast(errorMessage(error, 'Failed to end cover'));
    } finally {
      // Cleared after a failure as well, or the row would go on showing progress.
      setEndingId(null);
    }
  });

  // For the table only. A phone card builds its own text from the same cover, so a change to what
  // is shown usually belongs in both.
  const columns: Column<AssignmentCover>[] = [
    { key: 'name', label: 'Customer', flex: 2, render: (row) => <TwoLines first={row.name} second={row.area} /> },
    {
      key: 'cover',
      label: 'Cover',
      flex: 3,
      render: (row) => <TwoLines plain first={assignmentCoverSubtitle(row)} second={row.coverReason} />,
    },
    { key: 'until', label: 'Until', width: 120, hideBelow: 760, render: () => COVER_UNTIL_LABEL },
    {
      key: 'action',
      label: 'Action',
      width: 140,
      align: 'right',
      // Loading marks the row at work, while `end.busy` disables the button in all rows, so a
      // second cover cannot be started from the table meanwhile.
      render: (row) => (
        <Button
          size="sm"
          variant="secondary"
          title="End Cover"
          aria-label={`End Cover for ${row.name}`}
          needsNetwork
          loading={endingId === row.coverId}
          disabled={end.busy}
          onPress={() => end.run(row)}
        />
      ),
    },
  ];

  // Rows are keyed by the cover's id, not the customer's, which is also the id that `endingId` is
  // compared with.
  return (
    <LoadState
      shape="table"
      of={covers}
      empty={<EmptyState icon="umbrella-outline" title="No active temporary covers." />}
    >
      {(rows) => (
        <>
          <BookListHeading
            count={assignmentMetaTitle('covers', rows.length)}
            hint={assignmentViewTexts('covers', !isMobile).hint}
          />
          <DataTable
            variant="list"
            label="Active covers"
            columns={columns}
            rows={rows}
            keyExtractor={(row) => row.coverId}
            renderCard={(row) => (
              <ListRow
                title={row.name}
                subtitle={assignmentCoverSubtitle(row)}
                detail={dotted(row.coverReason, COVER_UNTIL_LABEL)}
                trailing={endingId === row.coverId && <Spinner />}
                onPress={() => end.run(row)}
              />
            )}
          />
        </>
      )}
    </LoadState>
  );
}
