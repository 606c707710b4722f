/*
 * Runs presses on the book menu through the selection, its label and the list scope, and checks
 * that a rep's scope stays within what a rep may list. Each case starts from an unknown parameter,
 * which must read as "All", and applies the presses in order.
 */
import { expect, test } from 'vitest';
import {
  buildOwnerBookScopeOptions,
  ownerBookSelectionFromBookParam,
  ownerBookSelectionSummaryLabel,
  ownerBookSelectionToListScope,
  toggleOwnerBookScopeSelection,
} from './owner-book.ts';

const options = buildOwnerBookScopeOptions([{ ownerUserId: 'ama', displayName: 'Ama' }]);

// 'covering:' has no matching option, so its label falls back to 'All' while its scope is still
// the covered pool customers, with a null owner.
test.each([
  [[], 'All', { ownerBook: 'book' }],
  [['mine', 'mine'], 'All', { ownerBook: 'book' }],
  [['mine', 'all'], 'All', { ownerBook: 'book' }],
  [['unclaimed'], 'Unclaimed', { ownerBook: 'unclaimed' }],
  [['covering:ama'], 'Covering Ama', { ownerBook: 'covering', coveringOwnerId: 'ama' }],
  [['covering:'], 'All', { ownerBook: 'covering', coveringOwnerId: null }],
  [['unclaimed', 'mine'], 'Unclaimed, Mine', { ownerBook: 'covering_scopes' }],
  [['mine', 'unclaimed', 'covering:ama'], 'Mine, +2 more', { ownerBook: 'covering_scopes' }],
])('a rep who presses %j reads %j and never gets the whole outlet', (pressed, summary, scope) => {
  const selection = pressed.reduce(toggleOwnerBookScopeSelection, ownerBookSelectionFromBookParam('everybody'));
  expect(ownerBookSelectionSummaryLabel(selection, options)).toBe(summary);
  expect(ownerBookSelectionToListScope(selection, 'rep')).toMatchObject({ ...scope, viewerUserId: 'rep' });
});
