// The words and small rules of the Assignment screen.
import { formatStoreDay } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { DAY_MS, nowMs } from '#lib/time.ts';
import { dotted, firstText, statusWord } from '#lib/values.ts';
import {
  type AssignmentCover,
  type AssignmentHistoryEntry,
  destDisplayName,
  STORE_POOL_DEST,
} from '#services/customers/books/assignment.ts';
import type { SalesRepOption } from '#services/customers/books/cover-reads.ts';
import { firstNameOf, STORE_POOL_LABEL, UNNAMED_REP } from '#services/customers/books/labels.ts';
import type { BookRow, OwnerFilter } from '#services/customers/books/rows.ts';

/**
 * The order here is the order of the chips on the screen. The type below is drawn from this list,
 * so a new view also needs its texts in `VIEW_TEXTS` to compile.
 */
export const ASSIGNMENT_VIEWS = ['transfer', 'covers', 'history'] as const;
export type AssignmentView = (typeof ASSIGNMENT_VIEWS)[number];

/** A temporary cover or a permanent transfer. */
export type AssignmentMode = 'temp' | 'perm';

export const ASSIGNMENT_REASONS = [
  'Medical / Sick Leave',
  'Annual Leave / Vacation',
  'Territory Rebalance',
  'Staff Relocation',
];

/**
 * All but "open" are a number of days written as text, and `durationOptionLabel` turns them into a
 * return date with `Number`.
 */
export const ASSIGNMENT_DURATION_KEYS = ['7', '14', '30', 'open'] as const;
export type DurationKey = (typeof ASSIGNMENT_DURATION_KEYS)[number];

type Reps = readonly SalesRepOption[];

/**
 * The noun goes into the counted heading; `wide` and `phone` hold the chip and hint for each
 * width. The phone hints name other gestures, since there a cover is ended by tapping its row.
 */
const VIEW_TEXTS = {
  transfer: {
    noun: 'customer',
    wide: { chip: 'Transfer Workstation', hint: 'Select customers, then cover or transfer in the pane' },
    phone: { chip: 'Transfer', hint: 'Select customers, then Continue to cover or transfer' },
  },
  covers: {
    noun: 'active cover',
    wide: { chip: 'Active Covers', hint: 'End Cover restores the original owner' },
    phone: { chip: 'Covers', hint: 'Tap a row to End Cover' },
  },
  history: {
    noun: 'transfer',
    wide: { chip: 'History', hint: 'Permanent Transfer Audit Log' },
    phone: { chip: 'History', hint: 'Permanent transfer audit' },
  },
};

export const assignmentViewTexts = (view: AssignmentView, isWide: boolean) =>
  VIEW_TEXTS[view][isWide ? 'wide' : 'phone'];

export const assignmentMetaTitle = (view: AssignmentView, count: number): string =>
  counted(count, VIEW_TEXTS[view].noun).toUpperCase();

/**
 * Reads the view from a route parameter. Both "cover" and "covers" are accepted, and a word it
 * does not know opens the transfer view.
 */
export function parseAssignmentView(text: unknown): AssignmentView {
  const word = statusWord(text);
  if (word === 'covers' || word === 'cover') return 'covers';
  return word === 'history' ? 'history' : 'transfer';
}

/**
 * Here the word "transfer" means a permanent move, though as a view it names the whole
 * workstation. Unknown words give "temp", so a bad link never preselects a change of owner.
 */
export const parseAssignmentMode = (text: unknown): AssignmentMode =>
  ['perm', 'permanent', 'transfer'].includes(statusWord(text)) ? 'perm' : 'temp';

/**
 * A customer without an owner belongs to the pool, so null becomes the pool and not "all".
 */
export const sourceFromOwnerId = (ownerUserId: string | null): OwnerFilter =>
  ownerUserId ? { kind: 'owner', ownerUserId } : { kind: 'pool' };

/**
 * Only an owner has to be looked up among the reps. The label for "all" can be replaced, as the
 * trigger's title does with its longer wording.
 */
export function sourceDisplayName(source: OwnerFilter, reps: Reps, allLabel = 'All Reps & Pool'): string {
  if (source.kind === 'owner') return destDisplayName(source.ownerUserId, reps);
  return source.kind === 'pool' ? STORE_POOL_LABEL : allLabel;
}

export const ALL_SOURCES_LABEL = 'All Customers & Reps';

export const sourceTriggerTitle = (source: OwnerFilter, reps: Reps): string =>
  `From: ${sourceDisplayName(source, reps, ALL_SOURCES_LABEL)}`;

export const sourceTriggerSub = ({ kind }: OwnerFilter): string =>
  ({ all: 'Entire store', pool: 'Unassigned pool', owner: UNNAMED_REP })[kind];

/**
 * Owners match by name, the two fixed choices by a list of words. "unas" finds the pool through
 * "unassigned", "store" finds both fixed choices, and "pool customers" still finds the pool
 * because the query contains its kind. An empty query matches every choice, since every text
 * includes it.
 */
export function matchesAssignmentSourceSearch({ kind }: OwnerFilter, name: string, search: string): boolean {
  const query = statusWord(search);
  if (kind === 'owner') return name.toLowerCase().includes(query);
  const words = kind === 'all' ? 'all entire store roster customers reps' : 'store pool unassigned';
  return words.includes(query) || query.includes(kind);
}

/** A cover never goes to the pool. */
export function destinationOptions(reps: Reps, source: OwnerFilter, mode: AssignmentMode): SalesRepOption[] {
  // Leaves out reps without a user id, those who have left, and the present owner, for whom the
  // move would change nothing. With the pool or everyone as source there is no single owner to
  // leave out.
  const others = reps.filter(
    ({ userId, hasLeft }) => userId && !hasLeft && !(source.kind === 'owner' && userId === source.ownerUserId),
  );
  return mode === 'perm' ? [...others, STORE_POOL_DEST] : others;
}

export const filterAssignmentCustomersBySearch = (rows: readonly BookRow[], search: string): BookRow[] =>
  rows.filter((row) => holdsSearch(search, row.name, row.area, row.ownerName));

/**
 * Keeps the part before the slash: "Medical / Sick Leave" becomes "Medical", while "Staff
 * Relocation" has no " / " and stays whole.
 */
export const assignmentReasonChipLabel = (reason: string): string => reason.split(' / ')[0] ?? reason;

export const selectedCountLabel = (count: number): string => counted(count, 'customer');

export const checklistCountLabel = (count: number, total: number): string => `${count} of ${total} selected`;

export const assignmentContinueLabel = (count: number): string =>
  count > 0 ? `${selectedCountLabel(count)} · Continue` : 'Select customers';

export const summaryTypeLabel = (mode: AssignmentMode): string =>
  mode === 'temp' ? 'Temporary Leave Cover' : 'Permanent Ownership Transfer';

/**
 * With nothing selected the label tells what to do first, whichever the mode.
 */
export function executeButtonLabel(mode: AssignmentMode, count: number): string {
  if (count <= 0) return 'Select customers to proceed';
  return `${mode === 'temp' ? 'Start Leave Cover for' : 'Permanently Transfer'} ${counted(count, 'Customer')}`;
}

/**
 * Counts whole days from now, so a label made tomorrow shows a later date.
 */
const formatReturnDate = (days: number): string => formatStoreDay(nowMs() + days * DAY_MS);

export const durationShortLabel = (key: DurationKey): string =>
  ({ 7: '1 Week', 14: '2 Weeks', 30: '1 Month', open: 'Open' })[key];

/**
 * Only the 7 and 14 day choices name a return date, as in "1 Week (Return …)"; the month shows its
 * short label alone.
 */
export function durationOptionLabel(key: DurationKey): string {
  if (key === 'open') return 'Open (Until ended manually)';
  return key === '30'
    ? durationShortLabel(key)
    : `${durationShortLabel(key)} (Return ${formatReturnDate(Number(key))})`;
}

/** The duration sets no end: it is only told in the reason. */
export const composeCoverReason = (typed: string, duration: DurationKey): string =>
  dotted(typed.trim(), duration !== 'open' && durationShortLabel(duration));

/**
 * Gives the count, the source and target, then the kind, as in "… · Store → Rep · Cover · 2
 * Weeks". A permanent move ends in "Transfer" and ignores the duration.
 */
export function assignmentSummaryLine(move: {
  count: number;
  sourceName: string;
  targetName: string;
  mode: AssignmentMode;
  duration: DurationKey;
}): string {
  const kind = move.mode === 'temp' ? `Cover · ${durationShortLabel(move.duration)}` : 'Transfer';
  return `${selectedCountLabel(move.count)} · ${move.sourceName} → ${move.targetName} · ${kind}`;
}

/**
 * One text for every cover, so the lists show it without looking at the row.
 */
export const COVER_UNTIL_LABEL = 'Until ended';

/**
 * Compares store days, not hours, so anything dated today reads "Just now". The check on `day`
 * lets an empty date through as it is.
 */
export function formatAssignmentDate(time: string | null | undefined): string {
  const day = formatStoreDay(time);
  return day && day === formatStoreDay(nowMs()) ? 'Just now' : day;
}

/**
 * Without a covering rep the empty value itself is returned, which the checklist uses to leave out
 * the badge.
 */
export const assignmentCustomerCoverBadge = ({ coverRepName }: BookRow): string | null =>
  coverRepName && `Covered by ${firstNameOf(coverRepName)}`;

export const assignmentCoverSubtitle = (cover: AssignmentCover): string =>
  `Owner: ${cover.ownerName} → Covering: ${cover.coverRepName}`;

export const assignmentHistoryLine = ({ fromName, toName, reason }: AssignmentHistoryEntry): string =>
  dotted(`${fromName} → ${toName}`, firstText(reason));
