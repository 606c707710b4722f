// Tells a scan from typing, for the whole page. A code goes to the field in focus if that wants codes, else to the
// screen if that does. Everywhere else it leaves no trace: the characters are taken back and its end keys press nothing.
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { createSignal } from '#lib/signal.ts';
import { confirm } from '#platform/alerts.ts';
import { platformHooks } from '#platform/hooks.ts';
import { showWarningToast } from '#platform/toast.ts';
import { hasOpenLayer } from '../overlays/layers.ts';
import {
  BURST_KEYS,
  createScanReader,
  SCAN_MAX_GAP_MS,
  type ScanOptions,
  SHORTEST_SCAN,
  SHORTEST_WITHOUT_END,
} from './scan-reader.ts';

export interface ScanReceiver extends ScanOptions {
  onScan(code: string): void;
  /** True also hands over what is scanned while a dialog is open. */
  inDialog?: boolean;
  /** Whether a code that was scanned into a field which wants codes is meant for `onScan` all the same. */
  isMisplaced?(code: string): boolean;
}

type TextBox = HTMLInputElement | HTMLTextAreaElement;

interface TextBefore {
  text: string;
  selection: [number | null, number | null];
}

/** Put on a field, it keeps a scanned code there. */
const WANTS_CODES = '[data-wants-codes]';

const NOT_FOR_TYPING = ['button', 'checkbox', 'color', 'file', 'hidden', 'image', 'radio', 'range', 'reset', 'submit'];

const reader = createScanReader();
const receivers: ScanReceiver[] = [];
/** What the run of keys that is under way has been typed into. */
const touched = new Map<TextBox, TextBefore>();

const runBegan = createSignal('[Scans]');
/** The last keys were a scanner's. Comes before anybody gets the code. */
export const scanTold = createSignal('[Scans]');

/** How many characters have come as fast as a scanner types, the last one among them. */
export const keysInRow = (): number => reader.length;

export const isTextBox = (target: EventTarget | null): target is TextBox =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && !NOT_FOR_TYPING.includes(target.type));

/** React hears of a new value only through the event, and only if its own setter was passed by. */
function retype(box: TextBox, text: string): void {
  const { prototype } = box instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
  Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(box, text);
  box.dispatchEvent(new Event('input', { bubbles: true }));
}

function takeBack(from: ReadonlyMap<TextBox, TextBefore> = touched): void {
  for (const [box, { text, selection }] of from) {
    if (!box.isConnected || box.value === text) continue;
    retype(box, text);
    // Once React has drawn it. What was selected is replaced by the next key, as it would have been before.
    queueMicrotask(() => {
      if (document.activeElement === box && selection[0] !== null) box.setSelectionRange(...selection);
    });
  }
}

function refuse(): void {
  const canGoOn = hasOpenLayer() && receivers.length > 0;
  showWarningToast(`That looks like a barcode.${canGoOn ? ' Close this to add more items.' : ''}`);
}

let isPressingEnter = false;

/** A search looks a code up at Enter, whatever the scanner sends. */
function pressEnterIn(search: TextBox): void {
  isPressingEnter = true;
  search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true }));
  isPressingEnter = false;
}

function deliver(code: string, box: TextBox | null, receiver: ScanReceiver | undefined): void {
  burst = NO_BURST;
  if (box?.matches(WANTS_CODES) && !receiver?.isMisplaced?.(code)) {
    if (box.value !== code) retype(box, code);
    // Once React has drawn the code. A form would be sent half filled.
    if (box.matches('[type=search], [role=combobox]')) queueMicrotask(() => pressEnterIn(box));
    return;
  }
  takeBack();
  scanTold.emit();
  if (receiver) receiver.onScan(code);
  else refuse();
}

const isKnown = (code: string): boolean => platformHooks.goodsWithCode(code) !== null;

const NO_BURST = { box: null as TextBox | null, text: '', after: '' };

/** The last characters that came as fast as a scanner's. `after` is the code before them, of a scanner without end keys. */
let burst = NO_BURST;

function followBurst(key: string, box: TextBox | null): void {
  if (key === 'Backspace' || key === 'Delete') burst = NO_BURST;
  if (key.length !== 1) return;
  if (reader.length === 1) {
    const last = burst.text;
    const stoodAlone = last.length >= SHORTEST_SCAN && burst.box === box && box?.value === last && isKnown(last);
    burst = { box, text: '', after: stoodAlone ? last : '' };
  }
  // The next code takes the place of the last one in a search. This key itself is still on its way.
  if (reader.length === BURST_KEYS && burst.after && box?.type === 'search') retype(box, burst.text);
  burst.text += key;
}

/** A short code from a slow scanner may be an amount that a quick hand has typed. Only the cashier knows. */
function asksWhichItIs(key: string, box: TextBox | null): boolean {
  const { text } = burst;
  if ((key !== 'Enter' && key !== 'Tab') || !box?.matches('[data-money]') || burst.box !== box) return false;
  const goods = text.length >= SHORTEST_SCAN ? platformHooks.goodsWithCode(text) : null;
  if (!goods) return false;
  burst = NO_BURST;
  const before = new Map(touched);
  const question = `${text} came as fast as from a scanner, and is also the code of ${goods}.`;
  const options = { confirmText: 'An amount', cancelText: 'A barcode' };
  void confirm('An amount or a barcode?', question, options).then((isAmount) => {
    if (isAmount) return;
    takeBack(before);
    scanTold.emit();
  });
  return true;
}

let pause: ReturnType<typeof setTimeout> | undefined;

/** Some scanners send nothing behind their codes. */
function waitForPause(box: TextBox | null, receiver: ScanReceiver | undefined): void {
  const waitMs = receiver?.maxDelay ?? SCAN_MAX_GAP_MS;
  const dueAt = performance.now() + waitMs;
  pause = setTimeout(() => {
    // The page was busy, and the next keys may still be on their way to it.
    if (performance.now() - dueAt > waitMs / 2) return waitForPause(box, receiver);
    const code = reader.pause({ isKnown, ...receiver, inField: box !== null });
    if (code !== undefined) deliver(code, box, receiver);
  }, waitMs);
}

function onKeyDown(event: KeyboardEvent): void {
  const { key, target, timeStamp } = event;
  if (event.ctrlKey || event.altKey || event.metaKey || event.repeat || event.isComposing || isPressingEnter) return;
  const receiver = receivers.findLast(({ inDialog }) => inDialog || !hasOpenLayer());
  const box = isTextBox(target) ? target : null;
  // By the event's own time: a busy page gets keys late, and would split one scan in two.
  const { swallow, code } = reader.read(key, timeStamp, { isKnown, ...receiver, inField: box !== null });
  if (reader.length === 1 && key.length === 1) {
    touched.clear();
    runBegan.emit();
  }
  followBurst(key, box);
  clearTimeout(pause);
  if (reader.length >= SHORTEST_WITHOUT_END) waitForPause(box, receiver);
  const isAsked = !swallow && asksWhichItIs(key, box);
  if (!swallow && !isAsked) return;
  event.preventDefault();
  if (key.length > 1 || code !== undefined) event.stopImmediatePropagation();
  if (code !== undefined) deliver(code, box, receiver);
}

function onBeforeInput({ target }: Event): void {
  if (!isTextBox(target) || touched.has(target) || reader.length === 0) return;
  touched.set(target, { text: target.value, selection: [target.selectionStart, target.selectionEnd] });
}

// Ahead of every other listener, since this module is loaded before any screen.
globalThis.window?.addEventListener('keydown', onKeyDown, true);
globalThis.window?.addEventListener('beforeinput', onBeforeInput, true);

/** Has `receiver` get what is scanned while this screen shows, wherever the focus is. */
export function useScans(receiver: ScanReceiver, enabled = true): void {
  const latest = useRef({ ...receiver });
  useEffect(() => void Object.assign(latest.current, receiver));
  useEffect(() => {
    if (!enabled) return;
    const entry = latest.current;
    receivers.push(entry);
    return () => void receivers.splice(receivers.indexOf(entry), 1);
  }, [enabled]);
}

/** For what a field's text does not tell: `undo` gets the `value` from before a scan that was typed into it. */
export function useUndoScan<Value>(value: Value, undo: (before: Value) => void): RefObject<Value> {
  const before = useRef(value);
  const begin = useEffectEvent(() => {
    before.current = value;
  });
  const end = useEffectEvent(() => {
    if (before.current !== value) undo(before.current);
  });
  useEffect(() => {
    const subscriptions = [runBegan.subscribe(() => begin()), scanTold.subscribe(() => end())];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, []);
  return before;
}
