import { useEffectEvent, useLayoutEffect } from 'react';
import { sleep } from '#lib/async.ts';
import { confirm } from '#platform/alerts.ts';
import { giveUpPage, guardPage, isReloadingByItself, router } from '#platform/navigation.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { holdPage } from '../overlays/layers.ts';

/** While a dialog closes that has asked already, so that its own `onClose` does not ask again. */
let hasAgreed = false;
/** By the id that marks a form's fields. */
const filledForms = new Set<string>();

const agrees = (message = 'You have unsaved changes. Leave without saving?') =>
  confirm('Unsaved changes', message, { cancelText: 'Stay', confirmText: 'Leave', destructive: true });

/** For a dialog or a step of a page. Calls `leave` at once when nothing is unsaved, else after the user agrees. */
export async function confirmLeave(dirty: boolean, leave: () => void, message?: string): Promise<void> {
  if (!dirty || hasAgreed || (await agrees(message))) leave();
}

/** Has the dialog around the form ask before it closes. */
export function noteFilledForm(id: string): () => void {
  filledForms.add(id);
  return () => void filledForms.delete(id);
}

/** Closes a dialog, after a question if a form within it would be missed. */
export async function confirmClose(dialog: HTMLElement | null, close: () => void): Promise<void> {
  const fields = dialog?.querySelectorAll<HTMLElement>('[data-form]') ?? [];
  if (![...fields].some((field) => filledForms.has(field.dataset.form ?? ''))) return close();
  if (!(await agrees())) return;
  hasAgreed = true;
  try {
    close();
  } finally {
    hasAgreed = false;
  }
}

interface Unsaved {
  /** In place of the usual question. */
  message?: string;
  /** Whether it would be missed at this moment; always, unless given. */
  isMissed?(): boolean;
}

/** What is unsaved on the page in view. */
const unsaved = new Set<Unsaved>();
let releaseBack: (() => void) | undefined;

function letPageGo(): void {
  unsaved.clear();
  guardPage(undefined);
  releaseBack?.();
  releaseBack = undefined;
}

const findMissed = () => [...unsaved].find(({ isMissed }) => isMissed?.() ?? true);

async function askToLeave(leave: () => unknown, mayStay = false): Promise<void> {
  if (findMissed()) {
    // A page that has just been saved or cleared may not have been drawn again.
    await sleep(0);
    const missed = findMissed();
    if (missed && !(await agrees(missed.message))) return;
    if (missed && !mayStay) giveUpPage();
  }
  if (!mayStay) letPageGo();
  await leave();
}

function keepUnsaved(event: Event): void {
  if (!isDesktopHost() && !isReloadingByItself() && (filledForms.size > 0 || findMissed())) event.preventDefault();
}
// For a reload and a closed tab, where the browser asks in its own words. The desktop host would not ask, but stay.
globalThis.window?.addEventListener('beforeunload', keepUnsaved);
// From the splash script, which takes a new version up when nothing is lost by it.
globalThis.window?.addEventListener('may-reload', keepUnsaved);

/** While a page's work is unsaved, every way out of it asks first: its own Back, a link and the browser's Back. */
export function useConfirmLeave(dirty: boolean, { message, isMissed }: Unsaved = {}): void {
  const isStillMissed = useEffectEvent(() => isMissed?.() ?? true);
  useLayoutEffect(() => {
    if (!dirty) return;
    const entry = { message, isMissed: () => isStillMissed() };
    unsaved.add(entry);
    guardPage(askToLeave);
    releaseBack ??= holdPage(() => void askToLeave(router.back));
    return () => {
      if (unsaved.delete(entry) && unsaved.size === 0) letPageGo();
    };
  }, [dirty, message]);
}
