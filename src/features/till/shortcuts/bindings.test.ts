/*
 * Checks how chord text is normalized, which chords are refused, how clashes are settled and what
 * survives of damaged storage. The tests share one store, so it is emptied before each of them.
 */
import { beforeEach, expect, test } from 'vitest';
import { keyValueStorage } from '#platform/storage.ts';
import { chordOf, useKeyboardShortcutsStore as store } from './bindings.ts';
import { normalizeChord } from './chords.ts';

const { setBinding, resetBinding, resetAll } = store.getState();

beforeEach(resetAll);

// The last key wins in "a+F8", and modifiers alone give an empty chord.
test.each([
  ['ctrl+shift+s', 'Ctrl+Shift+KeyS'],
  ['Shift + Cmd+keys', 'Ctrl+Shift+KeyS'],
  ['option+3', 'Alt+Digit3'],
  ['/', 'Slash'],
  ['return', 'Enter'],
  ['a+F8', 'F8'],
  ['Shift', ''],
  [7, ''],
])('%s is the chord "%s"', (text, chord) => expect(normalizeChord(text)).toBe(chord));

// In turn: no key, a bare modifier, a fixed binding, the lock's key and a tender's key.
test.each(['', 'Ctrl+ShiftLeft', 'Delete', 'Ctrl+Backquote', 'Alt+2'])('"%s" cannot be bound', (chord) => {
  expect(setBinding('openCart', chord)).toEqual({ ok: false, reason: 'invalid' });
});

test('two actions never share a key: not by binding, by a swap or by a reset', () => {
  expect(setBinding('openCart', '/')).toEqual({ ok: false, reason: 'conflict', conflictWith: 'focusSearch' });
  expect(chordOf('openCart')).toBe('KeyC');
  setBinding('openCart', '/', { swap: true });
  expect(store.getState().bindings).toEqual({ openCart: 'Slash', focusSearch: 'KeyC' });
  // KeyC is held by focusSearch, so the reset swaps: both actions land on their defaults, which
  // are not stored.
  resetBinding('openCart');
  expect(store.getState().bindings).toEqual({});
});

// Version 0 passes through `migrate` and then `merge`, version 1 through `merge` alone.
test.each([0, 1])('keeps what is sound of damaged bindings of version %i', async (version) => {
  const bindings = { openCart: 'f2+F2', pauseTill: 'h', forceSync: 'Shift', printReceipt: 4, gone: 'KeyG' };
  keyValueStorage.setJson('keyboard-shortcuts-storage', { version, state: { bindings } });
  await store.persist.rehydrate();
  expect(store.getState().bindings).toEqual({ openCart: 'F2' });
});
