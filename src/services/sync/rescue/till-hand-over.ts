// Not all that a wipe must spare is in the outbox: the cart, parked sales, open charges, the device's identity, photos,
// pick batches and reports that wait. A file holds them while there is no database, so that a power cut in mid-repair takes none.
import { listAppState, setAppState, UNSENT_PREFIX } from '#db/app-state.ts';
import { databaseCopies, readDatabaseCopies } from '#db/durable-copies.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { isRecord, parseJson } from '#lib/values.ts';
import { deleteAppFile, hasAppFiles, readAppFile, writeAppFile } from '#platform/app-files.ts';
import { restoreDurableStorage } from '#platform/durable-storage.ts';
import { putBackUnsentBatches, readUnsentBatches } from '#services/sales/fulfillment/batch-rows.ts';

const FILE = 'till-hand-over.json';

const loadPhotos = () => import('#services/catalog/images/photo-hand-over.ts');

const gather = async (db: LocalDb) => ({
  copies: await readDatabaseCopies(db),
  unsent: await listAppState(UNSENT_PREFIX, db),
  photos: await (await loadPhotos()).readWaitingPhotos(db),
  batches: await readUnsentBatches(db),
});

type HandOver = Awaited<ReturnType<typeof gather>>;

/** All there is in a browser without app files. */
let inMemory: HandOver | null = null;

export async function beginTillHandOver(db: LocalDb): Promise<void> {
  const handOver = await gather(db);
  if (hasAppFiles()) await writeAppFile(FILE, JSON.stringify(handOver));
  else inMemory = handOver;
}

/** Of each key the newer value stays, so a file that is left over does no harm. */
export async function finishTillHandOver(): Promise<void> {
  const found = inMemory ?? parseJson(await readAppFile(FILE));
  if (!isRecord(found)) return;
  // A file of an older version has no batches.
  const { copies, unsent, photos, batches = [] } = found as Omit<HandOver, 'batches'> & Partial<HandOver>;
  await databaseCopies.save(copies);
  await restoreDurableStorage();
  const { putBackWaitingPhotos } = await loadPhotos();
  await withDbTransaction(
    async (db) => {
      for (const { key, value } of unsent) await setAppState(key, value, db);
      await putBackWaitingPhotos(photos, db);
      await putBackUnsentBatches(batches, db);
    },
    { label: 'rescue:hand-over' },
  );
  inMemory = null;
  await deleteAppFile(FILE);
}
