import { useEffect } from 'react';
import { confirm } from '#platform/alerts.ts';
import { guardLinks, router } from '#platform/navigation.ts';
import { holdPage } from '../overlays/layers.ts';

let letPageGo: (() => void) | undefined;

/** Calls `leave` at once when nothing is unsaved, and otherwise only after the user agrees. */
export async function confirmLeave(
  dirty: boolean,
  leave: () => void,
  message = 'You have unsaved changes. Leave without saving?',
): Promise<void> {
  if (dirty) {
    const answers = { cancelText: 'Stay', confirmText: 'Leave', destructive: true };
    if (!(await confirm('Unsaved changes', message, answers))) return;
    // The step back that may follow would be asked about once more.
    letPageGo?.();
  }
  leave();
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
