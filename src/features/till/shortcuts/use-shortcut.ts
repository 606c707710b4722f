import { type RefObject, useEffect, useEffectEvent, useMemo } from 'react';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { hasOpenLayer, keysInRow, SCAN_MAX_GAP_MS, scanTold } from '#ui/index.ts';
import { PAYMENT_DIGITS, type ShortcutId, worksInTextFields } from './actions.ts';
import { chordOf, useShortcutBindings } from './bindings.ts';
import { chordFromKeyboardEvent, formatChordLabel } from './chords.ts';
import { isIn, isInTextField, isLetter, WORD_MAX_GAP_MS } from './typing.ts';

export interface ShortcutOptions {
  enabled?: boolean;
  allowInEditable?: boolean;
  /** For a dialog's own keys. A screen's shortcuts are off while any layer is open. */
  inDialog?: boolean;
  /** Something in that dialog, so that keys pressed in another one on top of it are left alone. */
  within?: RefObject<Element | null>;
  /** A character waits a moment, in case it is part of a scan, unless this is false. */
  waitForScan?: boolean;
  /** Digits without Ctrl or Alt are an amount, whatever has the focus. */
  digitsAreTyped?: boolean;
}

export function isInOtherDialog(target: EventTarget | null, within: ShortcutOptions['within']): boolean {
  const dialog = within && target instanceof Element && target.closest('[role=dialog], [role=alertdialog]');
  return dialog ? !dialog.contains(within.current) : false;
}

// A tapped button keeps the focus, and Enter would press it again. It gets Enter only when focused with Tab.
let focusCameByTab = false;
globalThis.window?.addEventListener('pointerdown', () => (focusCameByTab = false), true);
globalThis.window?.addEventListener('keydown', ({ key }) => (focusCameByTab ||= key === 'Tab'), true);

const pressesFocusedControl = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && focusCameByTab && isIn(target, 'button, a');

/** Whatever a character is bound to, a field that takes it comes first: an "o" in a name must not open the drawer. */
function typesIntoField(event: KeyboardEvent): boolean {
  const { key, target, ctrlKey, metaKey, altKey } = event;
  if ((key.length !== 1 && key !== 'Backspace') || ctrlKey || metaKey || altKey || !isInTextField(target)) return false;
  return !(isLetter(event) && isIn(target, '[inputmode=none]'));
}

// Letters that no field takes are a name typed in the wrong place; the amount field takes none.
const strayLetters = new Set<string>();
let strayAt = -Infinity;
let belongsToWord = false;
function forgetStrays(): void {
  strayLetters.clear();
  strayAt = -Infinity;
}
globalThis.window?.addEventListener(
  'keydown',
  (event) => {
    const { key, target, timeStamp } = event;
    if (key === 'Shift' || key === ' ') return;
    const isStray = isLetter(event) && (!isInTextField(target) || isIn(target, '[inputmode=none]'));
    const followsLetter = timeStamp - strayAt <= WORD_MAX_GAP_MS;
    // A key that was pressed twice, such as the one that prints, is no word.
    belongsToWord = key === 'Enter' ? strayLetters.size > 1 : isStray && followsLetter;
    if (!isStray) return forgetStrays();
    strayLetters.add(key);
    strayAt = timeStamp;
  },
  true,
);
globalThis.window?.addEventListener('pointerdown', forgetStrays, true);

/** A character counts unless it turns out to be the start of a scan or, for a letter, of a word. */
function unlessFollowed(isLetterKey: boolean, run: () => void, removed: AbortSignal): void {
  if (keysInRow() > 1) return;
  const waiting = new AbortController();
  const { signal } = waiting;
  function settle(counts: boolean): void {
    clearTimeout(timer);
    stopHearing();
    waiting.abort();
    if (counts && !removed.aborted) run();
  }
  const settleIn = (waitMs: number, counts: boolean) => setTimeout(settle, waitMs, counts);
  let timer = settleIn(isLetterKey ? WORD_MAX_GAP_MS : SCAN_MAX_GAP_MS, true);
  let isOnItsOwn = true;
  function onNextKey(event: KeyboardEvent): void {
    if (event.key === 'Enter') settle(isOnItsOwn);
    else if (event.key.length !== 1) return;
    else if (isOnItsOwn && keysInRow() > 1) settle(false);
    else if (isOnItsOwn && !isLetter(event)) settle(true);
    else {
      // A letter goes on the word, or begins the next customer's first code.
      isOnItsOwn = false;
      clearTimeout(timer);
      timer = settleIn(SCAN_MAX_GAP_MS, false);
    }
  }
  const stopHearing = scanTold.subscribe(() => settle(true));
  window.addEventListener('keydown', onNextKey, { capture: true, signal });
  window.addEventListener('pointerdown', () => settle(true), { capture: true, signal });
}

/** Calls `handler` with the position of the action whose key was pressed. */
function useShortcuts(ids: readonly ShortcutId[], handler: (index: number) => void, options: ShortcutOptions): void {
  const run = useEffectEvent(handler);
  const onKeyDown = useEffectEvent((event: KeyboardEvent, signal: AbortSignal) => {
    const index = ids.map(chordOf).indexOf(chordFromKeyboardEvent(event));
    const id = ids[index];
    if (!id || event.defaultPrevented || event.isComposing || useSessionLockStore.getState().isLocked) return;
    if (options.inDialog ? isInOtherDialog(event.target, options.within) : hasOpenLayer()) return;
    if (isInTextField(event.target) && !(options.allowInEditable ?? worksInTextFields(id))) return;
    if (pressesFocusedControl(event) || typesIntoField(event)) return;
    if (options.digitsAreTyped && /^Digit\d$/.test(chordFromKeyboardEvent(event))) return;

    event.preventDefault();
    if (belongsToWord) return;
    // Ignore auto-repeat, or a held key would run through the payment steps or empty the cart.
    if (event.repeat && !event.key.startsWith('Arrow')) return;
    const mayBeScanned = event.key.length === 1 && !event.ctrlKey && !event.metaKey && options.waitForScan !== false;
    if (mayBeScanned) unlessFollowed(isLetter(event) && !options.inDialog, () => run(index), signal);
    else run(index);
  });
  const { enabled = true } = options;
  useEffect(() => {
    if (!enabled) return;
    const removal = new AbortController();
    const { signal } = removal;
    window.addEventListener('keydown', (event) => onKeyDown(event, signal), { signal });
    return () => removal.abort();
  }, [enabled]);
}

export const useShortcut = (id: ShortcutId, handler: () => void, options: ShortcutOptions = {}): void =>
  useShortcuts([id], () => handler(), options);

export const usePaymentDigitShortcuts = (handler: (index: number) => void, options: ShortcutOptions = {}): void =>
  useShortcuts(PAYMENT_DIGITS, handler, { inDialog: true, ...options });

/** What to print on the control that the key presses. */
export function useShortcutLabel(id: ShortcutId): string {
  const chord = useShortcutBindings()[id];
  return useMemo(() => formatChordLabel(chord), [chord]);
}
