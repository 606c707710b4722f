// What sync has to tell. It works the same whether or not anybody listens.
import { createSignal } from '#lib/signal.ts';
import type { SyncCycleResult } from '#services/outbox/cycle-result.ts';

const TAG = '[backgroundSync]';

export interface Breadcrumb {
  category: string;
  message: string;
  level?: 'info' | 'warning';
  data?: object;
}

interface EndedCycle {
  result: SyncCycleResult;
  storeId: string | null;
  /** False after most quiet cycles: a listener that calls the cloud (metrics, heartbeat) sits those out. */
  mayCall: boolean;
}

/** For the error reports. */
export const syncBreadcrumbs = createSignal<Breadcrumb>(TAG);

/** For the notification history's debug list. */
export const syncDebugEvents = createSignal<{ title: string; body: string; data?: object }>(TAG);

export const syncCycleEnded = createSignal<EndedCycle>(TAG);

export const addBreadcrumb = syncBreadcrumbs.emit;

export const addDebugEvent = (title: string, body: string, data?: object): void =>
  syncDebugEvents.emit({ title, body, data });
