// What the till's keys do.

/** In the order of the editor's sections. */
export const SHORTCUT_CATEGORY_LABELS = {
  store: 'Store',
  cartCheckout: 'Cart & Checkout',
  payment: 'Payment',
  receipt: 'Receipt',
  system: 'System',
};

/**
 * Read with digit minus one, so digit 3 takes PLACES[2], "third"; it needs a word for each digit
 * mapped below.
 */
const PLACES = ['first', 'second', 'third', 'fourth', 'fifth', 'sixth', 'seventh', 'eighth', 'ninth'];

/**
 * Both `as const` keep the ids literal: digit 3 gives the type and value "selectPayment3", bound
 * to "Digit3". Without them `id` would widen to string, and ShortcutActionId with it.
 */
const PAYMENT_ACTIONS = ([1, 2, 3, 4, 5, 6, 7, 8, 9] as const).map(
  (digit) =>
    ({
      id: `selectPayment${digit}`,
      label: `Select payment method ${digit}`,
      description: `Choose the ${PLACES[digit - 1]} enabled payment method`,
      category: 'payment',
      defaultChord: `Digit${digit}`,
    }) as const,
);

/**
 * Runs from digit 1 to 9, so the index is the digit minus one.
 */
export const PAYMENT_DIGITS = PAYMENT_ACTIONS.map(({ id }) => id);

/**
 * The order here is the order of rows within a category in the editor. No two defaults may be the
 * same, nor equal a chord in FIXED_BINDINGS, because one press must mean one action.
 */
const ACTIONS = [
  {
    id: 'focusSearch',
    label: 'Focus product search',
    description: 'Jump to the product search field on the Store screen',
    category: 'store',
    defaultChord: 'Slash',
  },
  {
    id: 'openCart',
    label: 'Open cart',
    description: 'Open the cart from the Store screen',
    category: 'store',
    defaultChord: 'KeyC',
  },
  {
    id: 'clearSearchOrBack',
    label: 'Clear search / Back / Dismiss',
    description: 'Clear Store search, go back from cart/checkout, or dismiss checkout overlays',
    category: 'cartCheckout',
    defaultChord: 'Escape',
    allowInEditable: true,
  },
  {
    id: 'primaryContinue',
    label: 'Continue / Confirm',
    description: 'Store/cart → Checkout, open payment from checkout, first payment method, or Done on receipt',
    category: 'cartCheckout',
    defaultChord: 'Enter',
  },
  {
    id: 'printReceipt',
    label: 'Print / share receipt',
    description: 'Print the receipt (or share PDF in digital mode)',
    category: 'receipt',
    defaultChord: 'KeyP',
  },
  {
    id: 'loadOnlinePayments',
    label: 'Load online payment methods',
    description: 'Request online payment methods on the payment screen',
    category: 'payment',
    defaultChord: 'KeyL',
  },
  ...PAYMENT_ACTIONS,
  {
    id: 'forceSync',
    label: 'Force sync now',
    description: 'Send and fetch all changes now (also in the desktop app’s menu)',
    category: 'system',
    defaultChord: 'Ctrl+Shift+KeyS',
  },
  {
    id: 'openCashDrawer',
    label: 'Open cash drawer (No Sale)',
    description: 'Pulse the cash drawer without a sale (permission-gated)',
    category: 'store',
    defaultChord: 'F8',
    allowInEditable: true,
  },
  {
    id: 'pauseTill',
    label: 'Pause current sale',
    description: 'Park the live cart and start a new sale on this device',
    category: 'cartCheckout',
    defaultChord: 'KeyH',
  },
] as const;

/**
 * Taken from the table, so a new entry extends this union and the records keyed by it.
 */
export type ShortcutActionId = (typeof ACTIONS)[number]['id'];

export interface ShortcutAction {
  id: ShortcutActionId;
  label: string;
  description: string;
  /**
   * An entry whose category has no label fails to compile where ACTIONS is assigned to
   * SHORTCUT_ACTIONS.
   */
  category: keyof typeof SHORTCUT_CATEGORY_LABELS;
  /**
   * Must be spelled as normalizeChord returns it, "Ctrl+Shift+KeyS" and not "shift+ctrl+s",
   * because findConflict compares it as it stands with a normalized chord.
   */
  defaultChord: string;
  /**
   * Left out counts as false.
   */
  allowInEditable?: boolean;
}

/** Those that the user may rebind. */
export const SHORTCUT_ACTIONS: readonly ShortcutAction[] = ACTIONS;

/**
 * Object.fromEntries forgets which keys it was given, so the cast restores them; it holds because
 * each action in the table adds its own id.
 */
const byId = <T>(pick: (action: ShortcutAction) => T) =>
  Object.fromEntries(SHORTCUT_ACTIONS.map((action) => [action.id, pick(action)])) as Record<ShortcutActionId, T>;

export const SHORTCUT_ACTION_BY_ID = byId((action) => action);

export const DEFAULT_SHORTCUT_BINDINGS = byId((action) => action.defaultChord);

/**
 * Own keys only: with `in`, an inherited name such as "toString" in stored bindings would pass for
 * an action.
 */
export const isShortcutActionId = (id: string): id is ShortcutActionId => Object.hasOwn(SHORTCUT_ACTION_BY_ID, id);

/** The rest of what a cashier does to a sale; no letters, which begin a search. "The line" is the one that was touched last. */
export const FIXED_BINDINGS = {
  clearCart: 'Shift+Delete',
  previousLine: 'ArrowUp',
  nextLine: 'ArrowDown',
  increaseLine: 'Plus',
  decreaseLine: 'Minus',
  removeLine: 'Delete',
  showKeys: 'Question',
};

export type ShortcutId = ShortcutActionId | keyof typeof FIXED_BINDINGS;

/**
 * A fixed binding stops at the first test and gives false, so Delete or an arrow keeps its normal
 * use in a field. That test also narrows the id for the lookup.
 */
export const worksInTextFields = (id: ShortcutId): boolean =>
  isShortcutActionId(id) && SHORTCUT_ACTION_BY_ID[id].allowInEditable === true;

/**
 * The chords here are display text that the editor prints as it stands. Changing one alters what
 * is shown, not which key is heard.
 */
export const FIXED_SHORTCUT_INFO = [
  { label: 'Session lock (hold)', chord: '` (hold 3s)', description: 'Hold Backquote to lock the POS session' },
  { label: 'Session lock (instant)', chord: 'Ctrl+`', description: 'Lock the POS session immediately' },
  {
    label: 'USB barcode scanner',
    chord: 'Scan (no focus needed)',
    description: 'Keyboard-wedge scanners work anywhere on Store — adds the product default sell unit (not remappable)',
  },
];
