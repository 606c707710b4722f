// Retries parked changes after a pull. One that must still wait is skipped, and uses up no attempt.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { type Row, type TableName, tableOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import type { Applier, ApplyContext } from './applier.ts';
import {
  findProvisional,
  findWaits,
  openApplyContext,
  prepareChange,
  type ReadyChange,
  withoutOlder,
  writeChanges,
} from './apply-change.ts';
import { normalizeOplogChange } from './change.ts';
import { MAX_DEAD_LETTER_REPLAYS, PROVISIONAL, pendingLocalReason, SAVED_SINCE } from './dead-letters.ts';
import { applyHooks, type ExhaustedLetter } from './hooks.ts';
import { APPLIERS } from './tables/index.ts';

const REPLAYS_PER_PASS = 100;

type Letter = Row<'sync_dead_letters'>;

interface DueLetter {
  letter: Letter;
  applier?: Applier;
  change?: ReadyChange | null;
  /** Something unsent is laid over it, so it is written again once that is sent. */
  isProvisional?: boolean;
}

export interface DeadLetterReplayResult {
  attempted: number;
  replayed: number;
  failed: number;
  exhausted: number;
  skippedOffline: boolean;
  replayedTables: TableName[];
}

const NOTHING: DeadLetterReplayResult = {
  attempted: 0,
  replayed: 0,
  failed: 0,
  exhausted: 0,
  skippedOffline: false,
  replayedTables: [],
};

const NOT_REPLAYED = 'Replay skipped or deferred';

/**
 * Changes of a table that this build does not know are left to a later one. An older build may have given them up,
 * though nothing was wrong with them.
 */
const IS_REPLAYED = `table_name IN ${SQL_LIST} AND (replay_count < ? OR (id LIKE 'quarantine:%' AND error_message = '${NOT_REPLAYED}'))`;

const replayed = (): SqlParams => [listOf(APPLIERS.keys()), MAX_DEAD_LETTER_REPLAYS];

const readLetters = (db: LocalDb) =>
  db.all<Letter>(`SELECT * FROM sync_dead_letters WHERE ${IS_REPLAYED} ORDER BY created_at, rowid`, replayed());

const isDeferredStock = (letter: Letter) => letter.error_message?.startsWith(pendingLocalReason('inventory', ''));

async function findDue(letters: Letter[], context: ApplyContext): Promise<DueLetter[]> {
  const due: DueLetter[] = [];
  for (const [table, ofTable] of Map.groupBy(letters, (letter) => letter.table_name)) {
    const applier = APPLIERS.get(table);
    if (!applier) {
      due.push(...ofTable.map((letter) => ({ letter })));
      continue;
    }
    const opened = ofTable.map((letter) => {
      const change = normalizeOplogChange({ ...asRecord(letter.payload), table, operation: letter.operation });
      return { letter, applier, change: prepareChange(applier, change, letter.created_at) };
    });
    const changes = opened.flatMap(({ change }) => change ?? []);
    const waitOf = await findWaits(applier, changes, context);
    const isProvisional = findProvisional(applier, context);
    due.push(
      ...opened.flatMap((entry): DueLetter[] => {
        const { letter, change } = entry;
        if (isDeferredStock(letter) || !change) return [entry];
        if (waitOf(change)) return [];
        if (!isProvisional(change.data)) return [entry];
        // All others were written when they came.
        return letter.error_message === SAVED_SINCE ? [{ ...entry, isProvisional: true }] : [];
      }),
    );
  }
  return due.slice(0, REPLAYS_PER_PASS);
}

/** The device has had a newer state of the row since, from an upload's answer or an event. */
async function isOutdated(db: LocalDb, applier: Applier, change: ReadyChange): Promise<boolean> {
  const { data, operation, entity_id } = change;
  if (applier.ageColumn) return (await withoutOlder(applier, [change], db)).length === 0;
  // The outlet's stock has staleness rules of its own, and its times may come from this device's clock.
  if (operation === 'delete' || applier.findProvisional) return false;
  const key = tableOf(applier.table).primaryKey;
  const where = key.map((column) => `${column} = ?`).join(' AND ');
  const values = key.length === 1 ? [entity_id] : key.map((column) => firstText(data[column]));
  const local = await db.first<{ version?: number | null; updated_at?: string | null }>(
    `SELECT * FROM ${applier.table} WHERE ${where}`,
    values,
  );
  const version = firstNumber(data.version);
  if (version !== null && local?.version != null) return version < local.version;
  return (parseTimeMs(data.updated_at) ?? Infinity) < (parseTimeMs(local?.updated_at) ?? 0);
}

/** Returns the tables that changed. */
async function replay({ letter, applier, change }: DueLetter, context: ApplyContext): Promise<readonly TableName[]> {
  if (isDeferredStock(letter)) return [];
  if (!applier || !change) throw new Error(NOT_REPLAYED);
  if (await isOutdated(context.db, applier, change)) return [];
  // The letter may be of another outlet than the one that is open now.
  await writeChanges(applier, [change], {
    ...context,
    storeId: firstText(change.data.store_id, change.data.tenant_id) ?? context.storeId,
  });
  return [applier.table, ...applier.touches];
}

/** Returns the letter when this failure was its last and nobody has heard of it yet. */
async function recordFailure(db: LocalDb, letter: Letter, error_message: string): Promise<ExhaustedLetter[]> {
  const { id, table_name, operation, support_reported_at } = letter;
  const replay_count = letter.replay_count + 1;
  const isExhausted = replay_count >= MAX_DEAD_LETTER_REPLAYS;
  await db.run(
    'UPDATE sync_dead_letters SET replay_count = ?, error_message = ?, support_reported_at = ? WHERE id = ?',
    [replay_count, error_message, support_reported_at ?? (isExhausted ? nowIso() : null), id],
  );
  return isExhausted && !support_reported_at ? [{ id, table_name, operation, error_message, replay_count }] : [];
}

async function replayDeadLetters(
  db: LocalDb,
  exhausted: ExhaustedLetter[],
  options?: { hasMore: boolean },
): Promise<DeadLetterReplayResult> {
  const context = await openApplyContext(db, null, options);
  const due = await findDue(await readLetters(db), context);
  const tables: TableName[] = [];
  let failed = 0;
  for (const entry of due) {
    try {
      tables.push(...(await replay(entry, context)));
    } catch (error) {
      failed += 1;
      exhausted.push(...(await recordFailure(db, entry.letter, reportOf(error))));
      continue;
    }
    await db.run(
      entry.isProvisional
        ? `UPDATE sync_dead_letters SET error_message = '${PROVISIONAL}' WHERE id = ?`
        : 'DELETE FROM sync_dead_letters WHERE id = ?',
      [entry.letter.id],
    );
  }
  const counts = { attempted: due.length, replayed: due.length - failed, failed, exhausted: exhausted.length };
  return { ...NOTHING, ...counts, replayedTables: [...new Set(tables)] };
}

/** `hasMore`: the cloud has further changes to send. */
export async function replayDeadLettersIfOnline(options?: { hasMore: boolean }): Promise<DeadLetterReplayResult> {
  if (!(await isOnline())) return { ...NOTHING, skippedOffline: true };
  const anyLetter = `SELECT 1 FROM sync_dead_letters WHERE ${IS_REPLAYED} LIMIT 1`;
  if (!(await withLocalDb((db) => db.first(anyLetter, replayed())))) return NOTHING;

  const exhausted: ExhaustedLetter[] = [];
  const result = await withDbTransaction((db) => replayDeadLetters(db, exhausted, options), {
    label: 'pull:replayDeadLetters',
  });
  if (exhausted.length > 0) {
    await applyHooks
      .enqueueSyncDeadLetterSupportReports(exhausted)
      .catch((error) => console.warn('[backgroundSync] Failed to enqueue exhausted DLQ support report', error));
  }
  return result;
}
