import { confirm } from '#platform/alerts.ts';

/** Calls `leave` at once when nothing is unsaved, and otherwise only after the user agrees. */
export async function confirmLeave(
  dirty: boolean,
  leave: () => void,
  message = 'You have unsaved changes. Leave without saving?',
): Promise<void> {
  const answers = { cancelText: 'Stay', confirmText: 'Leave', destructive: true };
  if (!dirty || (await confirm('Unsaved changes', message, answers))) leave();
}
