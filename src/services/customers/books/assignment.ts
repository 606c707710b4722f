/*
 * Gathers reps, customers, open covers and past transfers of an outlet into plain lists, and
 * carries out covers and transfers in batches. The customer lists and their counts share
 * bookCondition, so a rep's figure and the rows behind it follow the same rule. Owners travel as
 * ids, where null means the pool, and are turned into names only when read. Both kinds of batch
 * run through applyToEach, which reports a tally instead of throwing when a single customer fails.
 */
import type { LocalDb } from '#db/types.ts';
// Moving many customers between Sales Reps and the pool.
import { errorMessage } from '#lib/values.ts';
import {
  listBookOwners,
  listColleagues,
  listLeaveOwnerIds,
  listOpenCoversForStore,
  type SalesRepOption,
} from './cover-reads.ts';
import {
  createCover,
  listOutletOwnerHistory,
  type OwnerHistoryEntry,
  START_COVER_FAILED,
  TRANSFER_FAILED,
  transferOwnership,
} from './covers.ts';
import { UNNAMED_REP } from './labels.ts';
import { type BookRow, bookCondition, countBookRows, type OwnerFilter, readBookRows } from './rows.ts';

export interface AssignmentRep extends SalesRepOption {
  /** Customers that the rep owns. */
  bookCount: number;
  /** Open covers that the rep holds. */
  coveringCount: number;
  onLeave: boolean;
}

/**
 * One row for each cover, not for each customer: someone covered by two reps appears twice, with a
 * different coverId.
 */
export interface AssignmentCover extends BookRow {
  coverId: string;
  coverRepName: string;
}

export interface AssignmentHistoryEntry {
  id: string;
  customerId: string;
  customerName: string;
  fromOwnerId: string | null;
  toOwnerId: string | null;
  fromName: string;
  toName: string;
  reason: string | null;
  createdAt: string;
}

export interface AssignmentApplyResult {
  ok: number;
  failed: number;
  lastError: string | null;
}

export const STORE_POOL_DEST: SalesRepOption = { userId: '', displayName: 'Store Pool' };

/**
 * Both the default length of a customer list and the number of past transfers asked for.
 */
export const ASSIGNMENT_LIST_LIMIT = 200;

/**
 * No id means the pool. An id that is not among the given reps reads as UNNAMED_REP, so the list
 * passed in decides who can be named.
 */
export const destDisplayName = (userId: string | null, reps: readonly SalesRepOption[]): string =>
  userId ? (reps.find((rep) => rep.userId === userId)?.displayName ?? UNNAMED_REP) : STORE_POOL_DEST.displayName;

export const countAssignmentCustomers = (storeId: string, source: OwnerFilter, db?: LocalDb): Promise<number> =>
  countBookRows(bookCondition(storeId, source), db);

export const countOpenAssignmentCovers = async (storeId: string, db?: LocalDb): Promise<number> =>
  (await listOpenCoversForStore(storeId, db)).length;

export async function listAssignmentReps(storeId: string, db?: LocalDb): Promise<AssignmentRep[]> {
  // The three reads do not depend on one another and run together; the book counts have to wait,
  // since they need the reps.
  const [reps, covers, leaveIds] = await Promise.all([
    listBookOwners(storeId, db),
    listOpenCoversForStore(storeId, db),
    listLeaveOwnerIds(storeId, db),
  ]);
  return Promise.all(
    reps.map(async (rep) => ({
      ...rep,
      bookCount: await countAssignmentCustomers(storeId, { kind: 'owner', ownerUserId: rep.userId }, db),
      coveringCount: covers.filter((cover) => cover.rep_user_id === rep.userId).length,
      onLeave: leaveIds.has(rep.userId),
    })),
  );
}

export const listAssignmentCustomers = (
  storeId: string,
  source: OwnerFilter,
  limit = ASSIGNMENT_LIST_LIMIT,
  db?: LocalDb,
) => readBookRows(bookCondition(storeId, source), { limit }, db);

export async function getAssignmentCustomer(
  storeId: string,
  customerId: string,
  db?: LocalDb,
): Promise<BookRow | null> {
  // Looks the customer up through the outlet's own condition, so an id from another store gives
  // null, not a row.
  const where = bookCondition(storeId, { kind: 'all' }, { sql: 'c.id = ?', params: [customerId] });
  return (await readBookRows(where, { limit: 1 }, db))[0] ?? null;
}

export async function listAssignmentCovers(storeId: string, db?: LocalDb): Promise<AssignmentCover[]> {
  const where = { sql: 'shown.store_id = ? AND c.deleted_at IS NULL', params: [storeId] };
  // The cast rests on perCover, the option that asks for the cover's fields beside those of the
  // customer. Dropping it would still compile but break the promise of the type.
  return (await readBookRows(where, { perCover: true }, db)) as AssignmentCover[];
}

export const historyEntry = (
  entry: OwnerHistoryEntry,
  customer: { id: string; name: string },
  reps: readonly SalesRepOption[],
): AssignmentHistoryEntry => ({
  id: entry.id,
  customerId: customer.id,
  customerName: customer.name,
  fromOwnerId: entry.from_owner,
  toOwnerId: entry.to_owner,
  fromName: destDisplayName(entry.from_owner, reps),
  toName: destDisplayName(entry.to_owner, reps),
  reason: entry.reason,
  createdAt: entry.created_at,
});

/** The latest first. */
export async function listOutletTransfers(storeId: string): Promise<AssignmentHistoryEntry[]> {
  // Names are looked up among colleagues, not among the owners of books: a rep whose last customer
  // has moved away is no longer listed there, yet still has to be named in the history.
  const [entries, reps] = await Promise.all([
    listOutletOwnerHistory(storeId, ASSIGNMENT_LIST_LIMIT),
    listColleagues(storeId),
  ]);
  return entries.map((entry) =>
    historyEntry(entry, { id: entry.customer_id ?? '', name: entry.customer_name ?? 'Customer' }, reps),
  );
}

interface Batch {
  storeId: string;
  customerIds: readonly string[];
  reason: string | null;
  onProgress?(done: number): void;
}

/** One after another; a failure is counted and the rest go on. */
async function applyToEach(batch: Batch, failure: string, apply: (customerId: string) => Promise<unknown>) {
  const result: AssignmentApplyResult = { ok: 0, failed: 0, lastError: null };
  for (const customerId of batch.customerIds) {
    try {
      await apply(customerId);
      result.ok += 1;
    } catch (error) {
      result.failed += 1;
      // Only the latest message is kept, so with several different failures the earlier ones show
      // up in the count alone.
      result.lastError = errorMessage(error, failure);
    }
    // Called after a failure as well, so the number climbs to the length of the batch. It stands
    // outside the try: an error thrown by the callback ends the batch and is not counted.
    batch.onProgress?.(result.ok + result.failed);
  }
  return result;
}

export const applyAssignmentCovers = (batch: Batch & { repUserId: string }) =>
  applyToEach(batch, START_COVER_FAILED, (id) => createCover(batch.storeId, id, batch.repUserId, batch.reason));

/**
 * A toOwnerId of null hands the customers back to the pool.
 */
export const applyAssignmentTransfers = (batch: Batch & { toOwnerId: string | null }) =>
  applyToEach(batch, TRANSFER_FAILED, (id) => transferOwnership(batch.storeId, id, batch.toOwnerId, batch.reason));
