// Not all that a wipe must spare waits in the outbox: the cart, parked sales, open charges, the device's identity, photos,
// pick batches, reports, what was left on this device alone, and what a cloud that is set back would lack. A file holds them while there is no database, so that a power cut in mid-repair takes none.
import { getAppState, listAppState, setAppState, UNSENT_PREFIX } from '#db/app-state.ts';
import { databaseCopies, readDatabaseCopies } from '#db/durable-copies.ts';
import { addMissingRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { deleteAppFile, hasAppFiles, readAppFile, writeAppFile } from '#platform/app-files.ts';
import { restoreDurableStorage } from '#platform/durable-storage.ts';
import { getStoreId } from '#services/auth/store-context.ts';
import { getBootstrapMetadataKey } from '#services/cloud/bootstrap-metadata.ts';
import { readSent } from '#services/outbox/sent.ts';
import { createOutletMissingState, setSyncRecoveryState } from '../recovery/recovery-state.ts';
import { readKeptHere } from './kept-here-rows.ts';

const FILE = 'till-hand-over.json';

// A new till has nothing to take over, and its first download doesn't wait for these.
const loadPhotos = () => import('#services/catalog/images/photo-hand-over.ts');
const loadBatches = () => import('#services/sales/fulfillment/stages/batch-rows.ts');

/** A damaged database is asked for each part by itself, and may have lost it. From a sound one all must come along. */
const readerOf =
  (isDamaged: boolean) =>
  async <T>(read: () => Promise<T[]>) =>
    isDamaged ? ((await attempt('[PendingUploadsBackup] The damaged database has lost a part', read)) ?? []) : read();

/** Without them nobody could unlock the till until its outlet has been downloaded. */
const SIGN_IN_TABLES = ['users', 'user_passcodes', 'store_members'] as const;

interface HandOverOptions {
  isDamaged?: boolean;
  keepsSignIns?: boolean;
}

async function gather(db: LocalDb, { isDamaged = false, keepsSignIns = false }: HandOverOptions) {
  const read = readerOf(isDamaged);
  const [{ readWaitingPhotos }, { readUnsentBatches }] = await Promise.all([loadPhotos(), loadBatches()]);
  return {
    /** It has to be downloaded into the next database. */
    outletInUse: await getStoreId(),
    copies: await read(() => readDatabaseCopies(db)),
    unsent: await read(() => listAppState(UNSENT_PREFIX, db)),
    photos: await read(() => readWaitingPhotos(db)),
    batches: await read(() => readUnsentBatches(db)),
    keptHere: await read(() => readKeptHere(db)),
    sent: await read(() => readSent(db)),
    signIns: await Promise.all(
      (keepsSignIns ? SIGN_IN_TABLES : []).map(async (table) => ({
        table,
        rows: await read(() => db.all<JsonRecord>(`SELECT * FROM ${table}`)),
      })),
    ),
  };
}

type HandOver = Awaited<ReturnType<typeof gather>>;

/** All there is in a browser without app files. */
let inMemory: HandOver | null = null;

/** It would go with this page: until the new database has it, the old one must be able to come back. */
export const isHandOverInMemory = (): boolean => inMemory !== null;

export async function beginTillHandOver(db: LocalDb, options: HandOverOptions = {}): Promise<void> {
  const handOver = await gather(db, options);
  if (hasAppFiles()) await writeAppFile(FILE, JSON.stringify(handOver));
  else inMemory = handOver;
}

const isOutletHere = async (storeId: string, db: LocalDb): Promise<boolean> =>
  (await getAppState(getBootstrapMetadataKey(storeId), db)) !== null;

/** Of each key the newer value stays, so a file that is left over does no harm. */
export async function finishTillHandOver(): Promise<void> {
  const found = inMemory ?? parseJson(await readAppFile(FILE));
  if (!isRecord(found)) return;
  // A file of an older version names no outlet, and has no batches, sign-ins or what was left here.
  const {
    copies,
    unsent,
    photos,
    batches = [],
    signIns = [],
    keptHere = [],
    sent = [],
    outletInUse,
  } = found as Pick<HandOver, 'copies' | 'unsent' | 'photos'> & Partial<HandOver>;
  await databaseCopies.save(copies);
  await restoreDurableStorage();
  const [{ putBackWaitingPhotos }, { putBackUnsentBatches }] = await Promise.all([loadPhotos(), loadBatches()]);
  await withDbTransaction(
    async (db) => {
      for (const { key, value } of unsent) await setAppState(key, value, db);
      await putBackWaitingPhotos(photos, db);
      await putBackUnsentBatches(batches, db);
      const sentRows = { table: 'sent_changes', rows: sent } as const;
      for (const { table, rows } of [...signIns, ...keptHere, sentRows]) await addMissingRows(table, rows, db);
      if (outletInUse && !(await isOutletHere(outletInUse, db))) {
        await setSyncRecoveryState(outletInUse, createOutletMissingState(), db);
      }
    },
    { label: 'rescue:hand-over' },
  );
  inMemory = null;
  await deleteAppFile(FILE);
}
