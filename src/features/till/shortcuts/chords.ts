/** Ctrl, Alt and Shift in this order, then a key code, joined by "+". */
export const DEFAULT_SHORTCUT_BINDINGS = {
  focusSearch: 'Slash',
  openCart: 'KeyC',
  clearSearchOrBack: 'Escape',
  primaryContinue: 'Enter',
  printReceipt: 'KeyP',
  selectPayment1: 'Digit1',
  selectPayment2: 'Digit2',
  selectPayment3: 'Digit3',
  selectPayment4: 'Digit4',
  selectPayment5: 'Digit5',
  selectPayment6: 'Digit6',
  selectPayment7: 'Digit7',
  selectPayment8: 'Digit8',
  selectPayment9: 'Digit9',
  forceSync: 'Ctrl+Shift+KeyS',
  openCashDrawer: 'F8',
  pauseTill: 'KeyH',
};

/** The rest of what a cashier does to a sale; no letters, which begin a search. "The line" is the one that was touched last. */
const FIXED_BINDINGS = {
  clearCart: 'Shift+Delete',
  previousLine: 'ArrowUp',
  nextLine: 'ArrowDown',
  increaseLine: 'Plus',
  decreaseLine: 'Minus',
  removeLine: 'Delete',
  showKeys: 'Question',
};

const BINDINGS = { ...DEFAULT_SHORTCUT_BINDINGS, ...FIXED_BINDINGS };

export type ShortcutId = keyof typeof BINDINGS;

export const chordOf = (id: ShortcutId): string => BINDINGS[id];

export const isBoundChord = (chord: string): boolean => Object.values(BINDINGS).includes(chord);

export const worksInTextFields = (id: ShortcutId): boolean => id === 'clearSearchOrBack' || id === 'openCashDrawer';

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/** Keys that stand twice on a keyboard, or in different places on different ones, go by what they type. */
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
  const key = KEY_BY_CHARACTER[press.key] ?? (press.code || press.key).replace(/^Numpad(?=\d)/, 'Digit');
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

export const formatChordLabel = (chord: string): string =>
  chord.replace(/\w+$/, (key) => KEY_LABELS[key] ?? key.replace(/^(Key|Digit)/, ''));
