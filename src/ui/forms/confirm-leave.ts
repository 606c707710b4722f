import { useEffect } from 'react';
import { confirm } from '#platform/alerts.ts';
import { guardLinks } from '#platform/navigation.ts';

/** Calls `leave` at once when nothing is unsaved, and otherwise only after the user agrees. */
export async function confirmLeave(
  dirty: boolean,
  leave: () => void,
  message = 'You have unsaved changes. Leave without saving?',
): Promise<void> {
  const answers = { cancelText: 'Stay', confirmText: 'Leave', destructive: true };
  if (!dirty || (await confirm('Unsaved changes', message, answers))) leave();
}

/** For long work beside a menu: while it is unsaved, a link to another screen asks first. */
export function useConfirmLinks(dirty: boolean): void {
  useEffect(() => (dirty ? guardLinks((leave) => void confirmLeave(true, leave)) : undefined), [dirty]);
}
