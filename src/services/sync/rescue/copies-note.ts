// What this database knows of the copies. The note goes with a wipe, and that is what keeps them safe: a database
// without one has not taken them in yet, and may neither clear nor overwrite them.
import { getAppState, setAppState } from '#db/app-state.ts';
import { createChain } from '#lib/async.ts';
import { md5Hex } from '#lib/seeded-ids.ts';
import { packOf, type QueueEntry } from './pack.ts';
import { clearDeviceCopies, writeCloudCopy } from './places.ts';

const KEY = 'rescue:copies';

export interface CopiesNote {
  /** The outlets under whose name copies may exist. */
  storeIds: string[];
  /** Of the queue that every place on the device holds. */
  digest: string | null;
  /** The cloud does not hold it yet. */
  lacksCloud?: boolean;
}

export const digestOf = (storeId: string, queue: QueueEntry[]): string =>
  md5Hex([storeId, ...queue.flatMap(({ id, payload }) => [id, payload])].join('\n'));

/** Backups, restores and the wipe take turns. */
export const inRescueTurn = createChain();

export async function readCopiesNote(): Promise<CopiesNote | null> {
  const text = await getAppState(KEY);
  return text ? JSON.parse(text) : null;
}

export const writeCopiesNote = (note: CopiesNote): Promise<void> => setAppState(KEY, JSON.stringify(note));

export async function noteCopiesOf(storeId: string, held: Omit<CopiesNote, 'storeIds'> = { digest: null }) {
  const known = (await readCopiesNote())?.storeIds ?? [];
  await writeCopiesNote({ storeIds: [...new Set([...known, storeId])], ...held });
}

/**
 * The cloud has no delete, and a pack left there would bring long-sent changes back at the next repair: it gets an
 * empty one. What can't be cleared now stays in the note for the next try.
 */
export async function clearCopies(): Promise<void> {
  const { storeIds = [] } = (await readCopiesNote()) ?? {};
  if (storeIds.length === 0) return;
  await writeCopiesNote({ storeIds, digest: null });
  const isDeviceClear = await clearDeviceCopies();
  const left: string[] = [];
  for (const storeId of storeIds) {
    if (!(await writeCloudCopy(await packOf(storeId))) || !isDeviceClear) left.push(storeId);
  }
  await writeCopiesNote({ storeIds: left, digest: null });
}
