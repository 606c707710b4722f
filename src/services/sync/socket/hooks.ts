/*
 * Gives socket code two reporting callbacks, for breadcrumbs and debug events, whose defaults do
 * nothing until createHooks is given others.
 */
import { createHooks } from '#lib/hooks.ts';
import type { JsonRecord } from '#lib/values.ts';

interface Breadcrumb {
  category: string;
  message: string;
  level: 'info' | 'warning';
  data?: JsonRecord;
}

export const socketHooks = createHooks({
  /** For the error reports. */
  addBreadcrumb: (_breadcrumb: Breadcrumb): void => {},
  /** For the notification history. */
  addDebugEvent: (_event: { title: string; body: string; data: JsonRecord }): void => {},
});
