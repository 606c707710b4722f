// The cart, the parked sales and the device's identity have their safe copies in the database. A file holds those
// while there is none, or a power cut in mid-repair could take a sale that was parked a moment before.
import { databaseCopies, readDatabaseCopies } from '#db/durable-copies.ts';
import type { LocalDb } from '#db/types.ts';
import { parseJson } from '#lib/values.ts';
import { deleteAppFile, hasAppFiles, readAppFile, writeAppFile } from '#platform/app-files.ts';
import { restoreDurableStorage } from '#platform/durable-storage.ts';

const FILE = 'till-hand-over.json';

export async function beginTillHandOver(db: LocalDb): Promise<void> {
  if (hasAppFiles()) await writeAppFile(FILE, JSON.stringify(await readDatabaseCopies(db)));
}

/** Of each key the newer value stays, so a file that is left over does no harm. */
export async function finishTillHandOver(): Promise<void> {
  const copies = parseJson(await readAppFile(FILE));
  if (!Array.isArray(copies)) return;
  await databaseCopies.save(copies);
  await restoreDurableStorage();
  await deleteAppFile(FILE);
}
