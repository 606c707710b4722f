// Everything that floats stands in one pile. Escape and the browser's Back reach only what lies on top.
//
// Back needs a history entry to use up. The whole pile shares one spare entry at the page's own address, with
// the router's state copied into it. It cannot be taken away without a navigation that might overtake the
// router's, so it stays for the next dialog, and a Back that finds nothing to close passes through it. A page that
// replaces this one takes the place of the spare entry only, and the one under it is put right on the way back.
import { createSignal } from '#lib/signal.ts';

export interface Layer {
  dismiss(): void;
  closeOnEscape: boolean;
  closeOnBrowserBack: boolean;
}

const SPARE_MARK = '__vunoModalDismiss';
/** A Back that arrives this soon was meant for what was open before. */
const GRACE_MS = 120;

const pile: Array<Layer & { openedAt: number }> = [];
/** The address of the spare entry while the history rests on it, and of the one under it. */
let spareAddress: string | null = null;
let underSpare: string | null = null;
/** The address that the last step through the history came from, where the browser tells. */
let leftAddress: string | null = null;
let topAtPress: Layer | undefined;
/** A page with unsaved work, which Back reaches once nothing floats over it. */
let heldPage: (typeof pile)[number] | undefined;

/** The last layer has gone, or the page's work is saved or given up. */
export const pageUncovered = createSignal<void>('[Layers]');

const isOnSpareEntry = () => Boolean(history.state?.[SPARE_MARK]);

function noteSpareEntry(): void {
  spareAddress = isOnSpareEntry() ? location.href : null;
  underSpare = spareAddress && history.state[SPARE_MARK];
}

const topForBack = () => pile.findLast((layer) => layer.closeOnBrowserBack) ?? heldPage;

function keepSpareEntry(): void {
  if (!topForBack()) return;
  if (!isOnSpareEntry()) history.pushState({ ...history.state, [SPARE_MARK]: location.href }, '');
  noteSpareEntry();
}

function onPopState(event: PopStateEvent): void {
  const usedUpSpare =
    !isOnSpareEntry() && underSpare === location.href && (leftAddress ?? spareAddress) === spareAddress;
  if (usedUpSpare) {
    // The page did not change, so the router need not hear of it.
    event.stopImmediatePropagation();
    if (spareAddress !== underSpare) history.replaceState(history.state, '', spareAddress);
  }
  noteSpareEntry();

  const top = topForBack();
  // Past its spare entry, the held page has been left already, such as by a save that goes back.
  if (top === heldPage && !usedUpSpare) return;
  if (top) {
    if (performance.now() - top.openedAt >= GRACE_MS) top.dismiss();
    setTimeout(keepSpareEntry);
  } else if (usedUpSpare) {
    history.back();
  }
}

function onKeyDown(event: KeyboardEvent): void {
  const top = pile.at(-1);
  if (!top || event.key !== 'Escape' || event.isComposing || event.ctrlKey || event.altKey || event.metaKey) return;
  if (!top.closeOnEscape) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (!event.repeat) top.dismiss();
}

function noteTopAtPress(): void {
  topAtPress = pile.at(-1);
}

/** For a click on a backdrop. The press that has just closed a list must not close the sheet under it too. */
export function dismissPressedLayer(): void {
  if (topAtPress === pile.at(-1)) topAtPress?.dismiss();
}

// Ahead of the router, which must not hear of a Back that is used up here.
globalThis.window?.addEventListener('popstate', onPopState, true);
globalThis.window?.addEventListener('keydown', onKeyDown, true);
globalThis.window?.addEventListener('pointerdown', noteTopAtPress, true);
globalThis.window?.navigation?.addEventListener('currententrychange', (event) => {
  leftAddress = event.from.url;
  if (event.navigationType !== 'traverse') noteSpareEntry();
});

/** Lays `layer` on top; the returned function takes it away. */
export function openLayer(layer: Layer): () => void {
  const entry = { ...layer, openedAt: performance.now() };
  pile.push(entry);
  keepSpareEntry();
  return () => {
    pile.splice(pile.indexOf(entry), 1);
    if (pile.length === 0) pageUncovered.emit();
  };
}

/** Has the browser's Back call `ask` instead of leaving the page, until the returned function is called. */
export function holdPage(ask: () => void): () => void {
  const held = { dismiss: ask, closeOnEscape: false, closeOnBrowserBack: true, openedAt: 0 };
  heldPage = held;
  keepSpareEntry();
  return () => {
    if (heldPage !== held) return;
    heldPage = undefined;
    if (pile.length === 0) pageUncovered.emit();
  };
}

/** For what would open by itself over a half-filled page. */
export const isPageHeld = (): boolean => heldPage !== undefined;

/** For a screen's own shortcuts and scanners, which must rest while something lies over it. */
export const hasOpenLayer = (): boolean => pile.length > 0;
