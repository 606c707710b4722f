// Which parts of their book a Sales Rep is looking at: one (the chips) or several (the menu).
import { firstText, toggled } from '#lib/values.ts';
import type { CoveringOwner } from './cover-reads.ts';
import { coveringChipLabel } from './labels.ts';
import { type BookScope, coveringChipKey, coveringKeyOwnerId, isCoveringKey, UNCLAIMED_SCOPE_KEY } from './scope.ts';

/**
 * One chip's choice. A null ownerUserId under 'covering' stands for covered customers from the
 * pool.
 */
export type OwnerBookFilter = { kind: 'mine' } | { kind: 'covering'; ownerUserId: string | null } | { kind: 'all' };

/**
 * Build it through selectionOf, which turns an empty list of keys into 'all', so that "nothing
 * ticked" has one form.
 */
export type OwnerBookSelection = { kind: 'all' } | { kind: 'scopes'; keys: string[] };

export interface OwnerBookScopeOption {
  key: string;
  label: string;
}

export interface OwnerBookChip extends OwnerBookScopeOption {
  kind: OwnerBookFilter['kind'];
  ownerUserId?: string | null;
}

const MINE: OwnerBookChip = { key: 'mine', kind: 'mine', label: 'Mine' };
const ALL: OwnerBookChip = { key: 'all', kind: 'all', label: 'All' };

/**
 * Covering keys are tested first. Any other text, or none, falls back to 'all', or to 'mine' with
 * hideStoreWideAll: 'x' gives 'all' without that option and 'mine' with it, even for the text
 * 'all'.
 */
export function parseOwnerBookFilter(
  text: string | null | undefined,
  { hideStoreWideAll = false } = {},
): OwnerBookFilter {
  if (text && isCoveringKey(text)) return { kind: 'covering', ownerUserId: coveringKeyOwnerId(text) };
  return { kind: text === 'mine' || hideStoreWideAll ? 'mine' : 'all' };
}

export const coerceSalesRepOwnerBookFilter = (filter: OwnerBookFilter): OwnerBookFilter =>
  filter.kind === 'all' ? { kind: 'mine' } : filter;

/**
 * The key that parseOwnerBookFilter reads back: the kind itself, or a covering key that carries
 * the owner.
 */
export const ownerBookFilterKey = (filter: OwnerBookFilter): string =>
  filter.kind === 'covering' ? coveringChipKey(filter.ownerUserId) : filter.kind;

const coveringChip = ({ ownerUserId, displayName }: CoveringOwner): OwnerBookChip => ({
  key: coveringChipKey(ownerUserId),
  kind: 'covering',
  label: coveringChipLabel(displayName),
  ownerUserId,
});

/**
 * 'All' comes last here and only on request, whereas the menu's options below begin with it.
 */
export const buildOwnerBookChips = (owners: readonly CoveringOwner[], { includeAll = false } = {}): OwnerBookChip[] => [
  MINE,
  ...owners.map(coveringChip),
  ...(includeAll ? [ALL] : []),
];

/**
 * Cut down to key and label, since the chips' kind and owner have no use in a menu where several
 * may be ticked.
 */
export const buildOwnerBookScopeOptions = (owners: readonly CoveringOwner[]): OwnerBookScopeOption[] =>
  [ALL, MINE, { key: UNCLAIMED_SCOPE_KEY, label: 'Unclaimed' }, ...owners.map(coveringChip)].map(({ key, label }) => ({
    key,
    label,
  }));

const keysOf = (selection: OwnerBookSelection): string[] => (selection.kind === 'all' ? [] : selection.keys);

const selectionOf = (keys: string[]): OwnerBookSelection =>
  keys.length > 0 ? { kind: 'scopes', keys } : { kind: 'all' };

/**
 * Accepts a single key. 'all', null and unknown text give no key and so select everything.
 */
export function ownerBookSelectionFromBookParam(text: string | null | undefined): OwnerBookSelection {
  const key = text ?? '';
  return selectionOf(key === 'mine' || key === UNCLAIMED_SCOPE_KEY || isCoveringKey(key) ? [key] : []);
}

/** A cover may end while it is ticked. Left in, it would show an empty list under "All". */
export const offeredOwnerBookSelection = (selection: OwnerBookSelection, options: readonly OwnerBookScopeOption[]) =>
  selectionOf(keysOf(selection).filter((key) => options.some((option) => option.key === key)));

/**
 * 'all' is never looked up among the keys; it is ticked when the selection has no keys.
 */
export const isOwnerBookScopeSelected = (selection: OwnerBookSelection, key: string): boolean =>
  key === 'all' ? selection.kind === 'all' : keysOf(selection).includes(key);

/**
 * Pressing 'all' drops the other ticks. Pressing 'mine' from "All" gives ['mine'], and pressing it
 * again leaves no keys, which selectionOf turns back into "All".
 */
export function toggleOwnerBookScopeSelection(selection: OwnerBookSelection, key: string): OwnerBookSelection {
  if (key === 'all') return { kind: 'all' };
  const keys = keysOf(selection);
  return selectionOf(toggled(keys, key));
}

export function ownerBookSelectionSummaryLabel(
  selection: OwnerBookSelection,
  options: readonly OwnerBookScopeOption[],
): string {
  // Labels follow the order of the keys. A key that is no longer offered is left out and not
  // counted: three known keys read 'Mine, +2 more', and none at all reads 'All'.
  const labels = keysOf(selection).flatMap((key) => options.find((option) => option.key === key)?.label ?? []);
  return labels.length > 2 ? `${labels[0]}, +${labels.length - 1} more` : labels.join(', ') || ALL.label;
}

/** Pass a viewer only for a Sales Rep: their "All" is their whole book, never the outlet. */
export function ownerBookSelectionToListScope(
  selection: OwnerBookSelection,
  viewerId: string | null | undefined,
): BookScope {
  const viewerUserId = firstText(viewerId);
  if (!viewerUserId) return { ownerBook: 'all' };
  // Empty keys go first, so that a missing first key below can only mean that nothing is ticked.
  const keys = keysOf(selection).filter(Boolean);
  const [key] = keys;
  if (!key) return { ownerBook: 'book', viewerUserId };
  // Several keys are passed on as they are; a single one gets a scope of its own below.
  if (keys.length > 1) return { ownerBook: 'covering_scopes', viewerUserId, coveringScopeKeys: keys };
  if (key === 'mine' || key === UNCLAIMED_SCOPE_KEY) return { ownerBook: key, viewerUserId };
  // Whatever single key is left is read as a covering key, so a new fixed key needs its own branch
  // above this line.
  return { ownerBook: 'covering', viewerUserId, coveringOwnerId: coveringKeyOwnerId(key) };
}
