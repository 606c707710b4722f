/*
 * Reads the viewer's role in a store from the local database and, for a sales rep, the owners and
 * customers they cover, then turns that into filter chips and a current filter. A result counts
 * only while its store and user ids match the ones asked for; until then the role is unresolved
 * and the book is empty. The choice is kept in state as it was picked, and the filter handed out
 * is derived from it, so it follows the role once that is known.
 */
import { useMemo, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import {
  type CoveringOwner,
  listCoveredCustomerIds,
  listCoveringOwners,
} from '#services/customers/books/cover-reads.ts';
import {
  buildOwnerBookChips,
  coerceSalesRepOwnerBookFilter,
  type OwnerBookChip,
  ownerBookFilterKey,
  parseOwnerBookFilter,
} from '#services/customers/books/owner-book.ts';

type MaybeId = string | null | undefined;

/**
 * Shared by every render without a book, so `coveringOwners` keeps its identity and the memo on it
 * holds. Its array and set must not be changed in place.
 */
const NO_BOOK = { jobRole: null, coveringOwners: [] as CoveringOwner[], coveredCustomerIds: new Set<string>() };

async function loadBook(storeId: MaybeId, userId: MaybeId, db?: LocalDb) {
  if (!storeId || !userId) return NO_BOOK;
  const jobRole = await getStoreMembershipRole(storeId, userId, db);
  // Anyone but a rep keeps their role with empty cover, and the two cover reads are skipped.
  if (!isSalesRepJob(jobRole)) return { ...NO_BOOK, jobRole };
  const [coveringOwners, coveredCustomerIds] = await Promise.all([
    listCoveringOwners(storeId, userId, db),
    listCoveredCustomerIds(storeId, userId, db),
  ]);
  return { jobRole, coveringOwners, coveredCustomerIds };
}

const filterOf = (book: string | null | undefined) => parseOwnerBookFilter(book, { hideStoreWideAll: true });

/** The viewer's job and the parts of their book. List nothing before `roleResolved`: a rep would see the whole outlet. */
export function useCustomerOwnerBook(storeId: MaybeId, userId: MaybeId, initialBook?: string | null) {
  const { data, error, reload } = useLocalQuery(
    async (db) => ({ storeId, userId, book: await loadBook(storeId, userId, db) }),
    [storeId, userId],
  );
  // What was read for the person who had the till before says nothing about this one.
  const book = data && data.storeId === storeId && data.userId === userId ? data.book : undefined;
  const { jobRole, coveringOwners, coveredCustomerIds } = book ?? NO_BOOK;
  const isSalesRep = isSalesRepJob(jobRole);
  const chips = useMemo(() => (isSalesRep ? buildOwnerBookChips(coveringOwners) : []), [isSalesRep, coveringOwners]);
  const [chosen, setFilter] = useState(() => filterOf(initialBook));
  // Derived and not stored: a filter picked before the role is known still passes through the
  // coercion when the viewer turns out to be a rep.
  const filter = useMemo(() => (isSalesRep ? coerceSalesRepOwnerBookFilter(chosen) : chosen), [isSalesRep, chosen]);

  return {
    jobRole,
    isSalesRep,
    roleResolved: book !== undefined,
    error,
    coveringOwners,
    coveredCustomerIds,
    chips,
    filter,
    selectedKey: ownerBookFilterKey(filter),
    setFilter,
    selectChip: (chip: OwnerBookChip) => setFilter(filterOf(chip.key)),
    reload,
  };
}
