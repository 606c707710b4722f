// Which key does what on this device. Neither synced, nor tied to a user or an outlet.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { asRecord } from '#lib/values.ts';
import { persistStorage } from '#platform/storage.ts';
import {
  DEFAULT_SHORTCUT_BINDINGS,
  FIXED_BINDINGS,
  isShortcutActionId,
  SHORTCUT_ACTIONS,
  type ShortcutActionId,
  type ShortcutId,
} from './actions.ts';
import { isBindableChord, normalizeChord } from './chords.ts';

type Bindings = Partial<Record<ShortcutActionId, string>>;

type BindResult =
  { ok: true } | { ok: false; reason: 'invalid' } | { ok: false; reason: 'conflict'; conflictWith: ShortcutActionId };

interface KeyboardShortcutsState {
  /** Only chords that differ from the default. */
  bindings: Bindings;
  getChord(id: ShortcutActionId): string;
  findConflict(chord: string, skip?: ShortcutActionId): ShortcutActionId | null;
  /** With `swap`, the action that holds the chord gets this one's. */
  setBinding(id: ShortcutActionId, chord: string, options?: { swap?: boolean }): BindResult;
  resetBinding(id: ShortcutActionId): void;
  resetAll(): void;
}

/** The lock's keys, and Alt with a digit, which chooses a tender from inside a field. */
const HEARD_ELSEWHERE = /Backquote$|^Alt\+Digit[1-9]$/;

const isFree = (chord: string): boolean =>
  isBindableChord(chord) && !HEARD_ELSEWHERE.test(chord) && !Object.values(FIXED_BINDINGS).includes(chord);

function ownBindings(bindings: unknown): Bindings {
  const own: Bindings = {};
  for (const [id, value] of Object.entries(asRecord(bindings))) {
    const chord = normalizeChord(value);
    if (isShortcutActionId(id) && isFree(chord) && chord !== DEFAULT_SHORTCUT_BINDINGS[id]) own[id] = chord;
  }
  return own;
}

export const useKeyboardShortcutsStore = create<KeyboardShortcutsState>()(
  persist(
    (set, get) => ({
      bindings: {},
      getChord: (id) => get().bindings[id] ?? DEFAULT_SHORTCUT_BINDINGS[id],
      findConflict: (chord, skip) =>
        SHORTCUT_ACTIONS.find(({ id }) => id !== skip && get().getChord(id) === normalizeChord(chord))?.id ?? null,
      setBinding(id, chord, { swap = false } = {}) {
        if (!isFree(normalizeChord(chord))) return { ok: false, reason: 'invalid' };
        const { bindings, getChord, findConflict } = get();
        const other = findConflict(chord, id);
        if (other && !swap) return { ok: false, reason: 'conflict', conflictWith: other };
        set({ bindings: ownBindings({ ...bindings, ...(other && { [other]: getChord(id) }), [id]: chord }) });
        return { ok: true };
      },
      // Another action may hold the default by now, and two on one key would leave one of them dead.
      resetBinding: (id) => void get().setBinding(id, DEFAULT_SHORTCUT_BINDINGS[id], { swap: true }),
      resetAll: () => set({ bindings: {} }),
    }),
    {
      name: 'keyboard-shortcuts-storage',
      version: 1,
      storage: persistStorage(),
      partialize: ({ bindings }) => ({ bindings }),
      migrate: (stored) => ({ bindings: ownBindings(asRecord(stored).bindings) }),
      merge: (stored, state) => ({ ...state, bindings: ownBindings(asRecord(stored).bindings) }),
    },
  ),
);

const allChords = (own: Bindings): Record<ShortcutId, string> => ({
  ...DEFAULT_SHORTCUT_BINDINGS,
  ...FIXED_BINDINGS,
  ...own,
});

const currentChords = () => allChords(useKeyboardShortcutsStore.getState().bindings);

export const chordOf = (id: ShortcutId): string => currentChords()[id];

export const isBoundChord = (chord: string): boolean => Object.values(currentChords()).includes(chord);

export const useShortcutBindings = () => allChords(useKeyboardShortcutsStore((state) => state.bindings));
