// Room on the disk for texts that are too large to hold in memory while they wait their turn.
import { attempt } from '#lib/attempt.ts';
import type { Shelve } from '#lib/shelved-rows.ts';
import { hasAppFiles, writeFileIn } from './app-files.ts';

export interface ScratchSpace {
  shelve: Shelve;
  /** Resolves when all but the last few texts have left the memory. */
  settled(): Promise<unknown>;
}

const TAG = '[scratchSpace]';
const WRITES_AT_ONCE = 4;

/** What a killed page left under `name` goes with the next use of that name. */
export async function withScratchSpace<T>(name: string, work: (space: ScratchSpace) => Promise<T>): Promise<T> {
  const root = hasAppFiles() ? await attempt(`${TAG} No disk`, () => navigator.storage.getDirectory()) : null;
  const folderName = `scratch-${encodeURIComponent(name)}`;
  const folder = await attempt(`${TAG} No folder`, async () => root?.getDirectoryHandle(folderName, { create: true }));
  const writes: Promise<unknown>[] = [];

  // Where the disk is full or missing, the text stays in memory.
  const put = async (text: Blob) =>
    (folder && (await attempt(`${TAG} Not written`, () => writeFileIn(folder, String(writes.length), text)))) || text;

  function shelve(text: Blob) {
    const kept = put(text);
    writes.push(kept);
    return readerOf(kept);
  }

  try {
    return await work({ shelve, settled: async () => writes.at(-WRITES_AT_ONCE) });
  } finally {
    await Promise.all(writes);
    if (folder) await attempt(`${TAG} Not removed`, async () => root?.removeEntry(folderName, { recursive: true }));
  }
}

// Outside `shelve`, so that the reader does not keep the text alive.
const readerOf = (kept: Promise<FileSystemFileHandle | Blob>) => async () => {
  const place = await kept;
  return (place instanceof Blob ? place : await place.getFile()).text();
};
