// A chord is Ctrl, Alt and Shift in this order, then a key code, joined by "+". Ctrl stands for Command too.

const MODIFIERS = { Ctrl: /^(ctrl|control|cmd|meta|command|cmdorctrl)$/i, Alt: /^(alt|option)$/i, Shift: /^shift$/i };

/**
 * The property name is the code that a match yields, so "/" and "slash" both become "Slash".
 */
const NAMED_KEYS = { Slash: /^(\/|slash)$/i, Escape: /^esc(ape)?$/i, Enter: /^(enter|return)$/i };

function keyCodeOf(part: string): string {
  const named = Object.entries(NAMED_KEYS).find(([, spelling]) => spelling.test(part))?.[0];
  if (named) return named;
  if (/^(digit)?\d$/i.test(part)) return `Digit${part.slice(-1)}`;
  if (/^(key)?[a-z]$/i.test(part)) return `Key${part.slice(-1).toUpperCase()}`;
  // Any other name passes through with its case unchanged, so F8 or ArrowUp must already be
  // spelled like the key code.
  return ['Space', 'Tab', 'Backspace'].find((code) => code.toLowerCase() === part.toLowerCase()) ?? part;
}

/** Empty for anything without a key. */
export function normalizeChord(text: unknown): string {
  const parts = typeof text === 'string' ? text.split('+').map((part) => part.trim()) : [];
  // The last part that is no modifier is the key: "a+F8" gives F8. Empty parts are skipped.
  const key = parts.findLast((part) => part && !Object.values(MODIFIERS).some((spelling) => spelling.test(part)));
  // Filtering MODIFIERS, not the parts, fixes the order and drops repeats: "shift+cmd+ctrl+s"
  // becomes "Ctrl+Shift+KeyS".
  const held = Object.entries(MODIFIERS).filter(([, spelling]) => parts.some((part) => spelling.test(part)));
  return key ? [...held.map(([name]) => name), keyCodeOf(key)].join('+') : '';
}

/**
 * Shift pressed alone arrives as "Shift+ShiftLeft", which is refused here along with an empty
 * chord.
 */
export const isBindableChord = (chord: string): boolean =>
  !/^$|(^|\+)(Control|Alt|Shift|Meta)(Left|Right)$/.test(normalizeChord(chord));

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/** Keys that exist twice, or move between layouts, are matched by character and not by position. */
const KEY_BY_CHARACTER: Record<string, string> = {
  '/': 'Slash',
  '?': 'Question',
  '+': 'Plus',
  '=': 'Plus',
  '-': 'Minus',
  Enter: 'Enter',
};

export function chordFromKeyboardEvent(press: KeyPress): string {
  const ctrl = press.ctrlKey || press.metaKey;
  // The character is tried first, then the position, with Numpad5 read as Digit5; a press without
  // a code falls back to its key.
  const key = KEY_BY_CHARACTER[press.key] ?? (press.code?.replace(/^Numpad(?=\d)/, 'Digit') || keyCodeOf(press.key));
  // Typing "?" may need Shift, yet must match plain "Question". With Ctrl or Alt held, Shift
  // counts, so Ctrl+Shift+KeyS stays distinct from Ctrl+KeyS.
  const ignoresShift = /^(Key.|Digit.|Plus|Minus|Slash|Question)$/.test(key) && !ctrl && !press.altKey;
  return [ctrl && 'Ctrl', press.altKey && 'Alt', press.shiftKey && !ignoresShift && 'Shift', key]
    .filter(Boolean)
    .join('+');
}

const KEY_LABELS: Record<string, string> = {
  Slash: '/',
  Question: '?',
  Escape: 'Esc',
  Delete: 'Del',
  Plus: '+',
  Minus: '−',
  ArrowUp: '↑',
  ArrowDown: '↓',
};

/**
 * Only the last part is relabelled: "Ctrl+Shift+KeyS" shows as "Ctrl+Shift+S", and an empty chord
 * as a dash.
 */
export const formatChordLabel = (chord: string): string =>
  normalizeChord(chord).replace(/\w+$/, (key) => KEY_LABELS[key] ?? key.replace(/^(Key|Digit)/, '')) || '—';
