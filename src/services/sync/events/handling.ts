// What all handlers of the cloud's events share: when one may write, and the pull that follows every event.
import { localDataEvents } from '#db/events.ts';
import { coerceValue } from '#db/schema/coerce.ts';
import type { TableName } from '#db/schema/index.ts';
import { tableOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { debounce } from '#lib/async.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isEnginePaused, isSyncPaused } from '#services/outbox/sync-pause.ts';
import { isSyncInProgress, requestSync } from '#services/outbox/triggers.ts';
import { addDebugEvent } from '../signals.ts';
import { socketService } from '../socket/socket-service.ts';
import { syncForEvent } from '../socket/sync-for-event.ts';

export const TAG = '[RealtimeSync]';

const PULL_AFTER_MS = 300;
/** The events of a long upload at another till come without a pause. */
const PULL_AT_THE_LATEST_MS = 2000;

export const note = (title: string, body: string, data?: object): void =>
  addDebugEvent(`socket:${title}`, body, { deviceId: socketService.getDeviceId(), ...data });

export const currentStoreId = (): Promise<string | null> => secureStorage.getCurrentStoreId().catch(() => null);

/** The feed has the last word, whether or not the event was written. A burst of events shares one pull. */
export const schedulePullAfterSocketEvent = debounce(
  (reason: string) => {
    console.info(`${TAG} Triggering pull after socket event`, reason);
    addDebugEvent('socket:pull', reason);
    syncForEvent().catch((error) => console.warn(`${TAG} Pull after socket failed`, error));
  },
  PULL_AFTER_MS,
  PULL_AT_THE_LATEST_MS,
);

/** A cycle may be applying older rows or newer ones; a pause means a download, or a tab that has let go of the file. */
export function mayWrite(): boolean {
  if (isSyncPaused() || isEnginePaused()) return false;
  if (!isSyncInProgress()) return true;
  console.info(`${TAG} Sync in progress, skipping direct write`);
  // The cycle may have read the feed already.
  requestSync();
  return false;
}

export const announce = (reason: string, tables: readonly string[]): void =>
  localDataEvents.emit({ tables, source: 'realtime-sync', reason: `socket:${reason}` });

/** Events are written in the order they came, each whole or not at all. `write` returns the tables it changed. */
export async function writeEvent(
  event: string,
  write: (db: LocalDb) => Promise<readonly TableName[] | undefined>,
): Promise<void> {
  if (!mayWrite()) return;
  const tables = await withDbTransaction(async (db) => (mayWrite() ? write(db) : []), { label: `socket:${event}` });
  announce(event, tables ?? []);
}

/** Logs why an event is left to the pull. */
export const leaveToPull = (why: string, facts?: object): undefined => void console.info(`${TAG} ${why}`, facts ?? '');

/** An event that was slow on the line, and that a pull has overtaken. */
export const isOvertaken = (stored: { version?: number | null } | null, ...versions: unknown[]): boolean =>
  (firstNumber(...versions) || Infinity) < (stored?.version ?? 0);

/** Those of `columns` that the event carries, as they are stored. Null gives a column that takes none its default. */
export function carriedColumns(table: TableName, columns: readonly string[], changes: JsonRecord) {
  const carried = Object.entries(tableOf(table).columns)
    .filter(([name]) => columns.includes(name) && changes[name] !== undefined)
    .map(([name, { spec }]) => {
      const fallback = spec.kind === 'flag' ? 0 : typeof spec.default === 'symbol' ? undefined : spec.default;
      return [name, coerceValue(spec.kind, changes[name]) ?? fallback ?? (spec.nullable ? null : undefined)] as const;
    });
  return Object.fromEntries(carried.filter(([, value]) => value !== undefined));
}

const STAMPS = ['id', 'version', 'created_at', 'updated_at'];

/**
 * Whether writing `columns` of an event gives the cloud's whole row of that version. Any other event is left to the
 * pull: an edit sends the whole row by its version, so it would undo whatever the row lacks.
 */
export function makesRowWhole(
  table: TableName,
  columns: readonly string[],
  changes: JsonRecord,
  stored: { version?: number | null },
  version: number | null,
): boolean {
  const isUnwritten = (name: string) => name in tableOf(table).columns && ![...columns, ...STAMPS].includes(name);
  // A row without a version was made here, and is the cloud's first.
  return version === (stored.version ?? 1) + 1 && !Object.keys(changes).some(isUnwritten);
}
