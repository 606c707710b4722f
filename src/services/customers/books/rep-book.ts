/*
 * Builds one page of customers for managers, together with the filter chips above it. The filter
 * and search text become one condition that both the count and the page use, while the chips come
 * from separate reads of the whole store. Those reads supply the owners, including the ones who
 * have left, who counts as on leave, and whether any customer is unowned.
 */
import type { LocalDb } from '#db/types.ts';
// The managers' view of all the reps' customers.

import { CONTACT_COLUMNS, matching } from '../customer-list.ts';
import { listBookOwners, listLeaveOwnerIds, type SalesRepOption } from './cover-reads.ts';
import { firstNameOf, STORE_POOL_LABEL } from './labels.ts';
import {
  type BookRow,
  bookCondition,
  countBookRows,
  countUnownedBookCustomers,
  type OwnerFilter,
  ownerFilterKey,
  readBookRows,
} from './rows.ts';

export type ManagerRepBookChip = OwnerFilter & { key: string; label: string };

export interface ManagerRepBookPage {
  rows: BookRow[];
  totalCount: number;
  hasMore: boolean;
  chips: ManagerRepBookChip[];
}

/**
 * Column names as SQL sees them: the queries that take this condition must join under the aliases
 * c and institution.
 */
const SEARCHED = ['c.name', 'c.phone', ...CONTACT_COLUMNS, 'institution.name'];

const chipOf = (filter: OwnerFilter, label: string): ManagerRepBookChip => ({
  ...filter,
  key: ownerFilterKey(filter),
  label,
});

/**
 * Having left wins over being on leave, so one chip never carries both marks.
 */
function ownerChipLabel({ displayName, hasLeft }: SalesRepOption, onLeave: boolean): string {
  if (hasLeft) return `${firstNameOf(displayName)} (left)`;
  return firstNameOf(displayName) + (onLeave ? ' (leave)' : '');
}

/**
 * Sorted by the full name though the chip shows the first name, and on a copy, so the caller's
 * list keeps its order.
 */
function buildManagerRepBookChips(reps: SalesRepOption[], leaveIds: Set<string>, includePool: boolean) {
  return [
    chipOf({ kind: 'all' }, 'All'),
    ...reps
      .toSorted((a, b) => a.displayName.localeCompare(b.displayName))
      .map((rep) => chipOf({ kind: 'owner', ownerUserId: rep.userId }, ownerChipLabel(rep, leaveIds.has(rep.userId)))),
    ...(includePool ? [chipOf({ kind: 'pool' }, STORE_POOL_LABEL)] : []),
  ];
}

export async function listManagerRepBook(
  storeId: string,
  options: { filter?: OwnerFilter; limit?: number; offset?: number; query?: string } = {},
  db?: LocalDb,
): Promise<ManagerRepBookPage> {
  const { filter = { kind: 'all' }, limit = 50, offset = 0, query = '' } = options;
  const where = bookCondition(storeId, filter, matching(SEARCHED, query.trim()));
  const [totalCount, rows, reps, leaveIds, unowned] = await Promise.all([
    countBookRows(where, db),
    readBookRows(where, { limit, offset }, db),
    listBookOwners(storeId, db),
    listLeaveOwnerIds(storeId, db),
    countUnownedBookCustomers(storeId, db),
  ]);
  // Counted over the store and not over the filtered rows, so the pool chip does not vanish when a
  // search or another chip is active.
  const chips = buildManagerRepBookChips(reps, leaveIds, unowned > 0);
  // At offset 50 with 50 rows of 120, 100 < 120 means more; at offset 100 with the last 20, 120 <
  // 120 is false.
  return { rows, totalCount, hasMore: offset + rows.length < totalCount, chips };
}
