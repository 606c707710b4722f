import { useEffect } from 'react';
import { confirm } from '#platform/alerts.ts';
import { guardLinks, router } from '#platform/navigation.ts';
import { holdPage } from '../overlays/layers.ts';

let letPageGo: (() => void) | undefined;
/** While a dialog closes that has asked already, so that its own `onClose` does not ask again. */
let hasAgreed = false;
/** By the id that marks a form's fields. */
const filledForms = new Set<string>();

const agrees = (message = 'You have unsaved changes. Leave without saving?') =>
  confirm('Unsaved changes', message, { cancelText: 'Stay', confirmText: 'Leave', destructive: true });

/** Calls `leave` at once when nothing is unsaved, and otherwise only after the user agrees. */
export async function confirmLeave(dirty: boolean, leave: () => void, message?: string): Promise<void> {
  if (dirty && !hasAgreed) {
    if (!(await agrees(message))) return;
    // The step back that may follow would be asked about once more.
    letPageGo?.();
  }
  leave();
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

/** While a screen's work is unsaved, a link to another screen and the browser's Back ask first. */
export function useConfirmLeave(dirty: boolean): void {
  useEffect(() => {
    if (!dirty) return;
    const freeLinks = guardLinks((leave) => void confirmLeave(true, leave));
    const freeBack = holdPage(() => void confirmLeave(true, router.back));
    letPageGo = freeBack;
    return () => {
      freeLinks();
      freeBack();
    };
  }, [dirty]);
}
