/*
 * Lets the user choose a source and tick the customers to move. Rows and their total are loaded
 * for the source, then narrowed in memory by the search. The ticks, search and source live in the
 * shared `assignment`, so they are not lost when the rows change, and the footer comes from the
 * caller. Results are tied to the source they were loaded for, which keeps late or old rows from
 * being ticked under another.
 */
import { type ReactNode, useMemo } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { dotted } from '#lib/values.ts';
import {
  ASSIGNMENT_LIST_LIMIT,
  countAssignmentCustomers,
  listAssignmentCustomers,
} from '#services/customers/books/assignment.ts';
import { ALL_ROWS, type BookRow, ownerFilterKey } from '#services/customers/books/rows.ts';
import {
  Checkbox,
  ListPane,
  ListRow,
  LoadState,
  NoResults,
  SearchField,
  StatusBadge,
  Text,
  VirtualList,
} from '#ui/index.ts';
import {
  assignmentCustomerCoverBadge,
  checklistCountLabel,
  filterAssignmentCustomersBySearch,
} from './assignment-labels.ts';
import styles from './covers.module.css';
import { SourcePicker } from './source-picker.tsx';
import type { Assignment } from './use-assignment.ts';

/**
 * The label makes the whole row a target for its checkbox, so a tap on the name ticks it too. The
 * owner is named only when all sources are listed, as otherwise it would be the same on each row.
 */
function ChecklistRow({ customer, assignment }: { customer: BookRow; assignment: Assignment }) {
  const ticked = assignment.selectedIds.has(customer.id);
  const cover = assignmentCustomerCoverBadge(customer);
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: its checkbox is in the row
    <label className={styles.tickRow}>
      <ListRow
        dense
        leading={
          <Checkbox aria-label={customer.name} checked={ticked} onChange={(on) => assignment.tick([customer.id], on)} />
        }
        title={customer.name}
        titleBadge={cover && <StatusBadge tone="warning" label={cover} />}
        subtitle={dotted(customer.area, assignment.source.kind === 'all' && customer.ownerName)}
        selected={ticked}
      />
    </label>
  );
}

interface CustomerChecklistProps {
  storeId: string;
  assignment: Assignment;
  footer: ReactNode;
}

export function CustomerChecklist({ storeId, assignment, footer }: CustomerChecklistProps) {
  const { source, selectedIds, search, setSearch, tick } = assignment;
  // A search looks past the first rows, or those after them could never be moved.
  const limit = search.trim() ? ALL_ROWS : ASSIGNMENT_LIST_LIMIT;
  const sourceKey = ownerFilterKey(source);
  // Typing further letters does not load again: only going between a blank and a filled search
  // changes the limit. The source's key travels with the rows, so the check below can tell whose
  // they are.
  const customers = useLocalQuery(
    async (db) => ({
      sourceKey,
      rows: await listAssignmentCustomers(storeId, source, limit, db),
      total: await countAssignmentCustomers(storeId, source, db),
    }),
    [storeId, sourceKey, limit],
  );
  // The rows of the source before must not be ticked under this one's name.
  const data = customers.data?.sourceKey === sourceKey ? customers.data : undefined;
  // While rows for a new source are on their way this is empty, which also disables the checkbox
  // that ticks all.
  const shown = useMemo(() => filterAssignmentCustomersBySearch(data?.rows ?? [], search), [data, search]);
  const shownIds = shown.map(({ id }) => id);
  // Counts ticks among the shown rows only. With 5 shown, 2 ticked gives the mixed state and 5 a
  // full tick. The hint counts every selected customer instead, also those the search hides.
  const tickedCount = shownIds.filter((id) => selectedIds.has(id)).length;

  // Stands outside the load state, so the source and search stay within reach while rows load or
  // none are found. The source is locked during a move, or it could change under the customers
  // being moved.
  const header = (
    <>
      <SourcePicker
        source={source}
        roster={assignment.roster}
        disabled={assignment.execute.busy}
        onChoose={assignment.chooseSource}
      />
      <SearchField washed placeholder="Search customer or area" value={search} onChange={setSearch} />
      <div className={styles.tickAll}>
        <Checkbox
          label="Select Customers to Move"
          hint={checklistCountLabel(selectedIds.size, data?.total ?? 0)}
          disabled={shown.length === 0}
          checked={tickedCount > 0 && tickedCount === shown.length}
          indeterminate={tickedCount > 0 && tickedCount < shown.length}
          onChange={(on) => tick(shownIds, on)}
        />
      </div>
    </>
  );

  // Empty is judged by the total, not by the shown rows: a source without customers gets the
  // message here, while a search without matches gets the list's own, with a way to clear it.
  return (
    <ListPane header={header} footer={footer}>
      <LoadState
        of={{ ...customers, data }}
        isEmpty={({ total }) => total === 0}
        empty={source.kind === 'owner' ? 'No customers currently owned by this rep.' : 'No customers yet.'}
      >
        {({ rows, total }) => (
          <>
            <VirtualList
              label="Customers"
              rows={shown}
              rowHeight={56}
              empty={<NoResults title="No customers match." onClear={() => setSearch('')} />}
              renderRow={(customer) => <ChecklistRow customer={customer} assignment={assignment} />}
            />
            {rows.length < total && (
              <Text as="p" variant="sm" tone="muted" className={styles.more}>
                These are the first {rows.length} of {total}. Search to find the others.
              </Text>
            )}
          </>
        )}
      </LoadState>
    </ListPane>
  );
}
