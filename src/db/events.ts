import { createSignal } from '#lib/signal.ts';
import { nowIso } from '#lib/time.ts';
import type { LocalDb } from './types.ts';

export type LocalDataSource = 'local-write' | 'background-sync' | 'bootstrap' | 'realtime-sync';

interface LocalDataChange {
  tables: readonly string[];
  source: LocalDataSource;
  reason: string;
  /** The handle that was given to whoever wrote. */
  by?: LocalDb;
  [detail: string]: unknown;
}

export interface LocalDataEvent extends LocalDataChange {
  tables: string[];
  timestamp: string;
}

const changes = createSignal<LocalDataEvent>('[LocalDataEvents]');

/** Says after each commit which tables were written; screens then read again. */
export const localDataEvents = {
  emit(change: LocalDataChange): void {
    const tables = [...new Set(change.tables)].filter(Boolean);
    if (tables.length > 0) changes.emit({ ...change, tables, timestamp: nowIso() });
  },
  subscribe: changes.subscribe,
};
