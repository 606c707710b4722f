// A browser brings localStorage to disk up to a minute late, and a full one takes nothing. What is written here is
// read at once, like any other key, and has a copy in the database that wins at the next start when it is newer.
import { afterFrame, createChain } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import { parseJson } from '#lib/values.ts';
import { keyValueStorage } from './storage.ts';

const TAG = '[DurableStorage]';
const STAMP_PREFIX = 'saved-at:';

export interface DurableCopy {
  key: string;
  /** Null: removed. A removal has to outlive a power cut too. */
  value: string | null;
  /** Grows with every write of the key, also when the clock is set back. */
  stamp: number;
}

export interface DurableCopies {
  load(): Promise<DurableCopy[]>;
  /** All or none. */
  save(copies: DurableCopy[]): Promise<void>;
}

let copies: DurableCopies | null = null;
const unsaved = new Map<string, DurableCopy>();
/** What the page's storage had no room for. */
const overflow = new Map<string, DurableCopy>();
const inOrder = createChain();

/** Names each key whose value `restoreDurableStorage` has replaced. */
export const durableKeyRestored = createSignal<string>(TAG);

export function keepDurableCopiesIn(place: DurableCopies | null): void {
  copies = place;
  unsaved.clear();
  overflow.clear();
}

function read(key: string): DurableCopy {
  const stamp = Number(keyValueStorage.getItem(STAMP_PREFIX + key)) || 0;
  const held = overflow.get(key);
  return held && held.stamp > stamp ? held : { key, value: keyValueStorage.getItem(key), stamp };
}

function writeToPage(copy: DurableCopy): void {
  overflow.set(copy.key, copy);
  attemptSync(`${TAG} Could not store ${copy.key}`, () => {
    if (copy.value === null) keyValueStorage.removeItem(copy.key);
    else keyValueStorage.setItem(copy.key, copy.value);
    keyValueStorage.setItem(STAMP_PREFIX + copy.key, String(copy.stamp));
    overflow.delete(copy.key);
  });
}

/** Keys that change together are saved together: a sale being parked is never in both places or in none. */
const saveUnsaved = (): Promise<void> =>
  inOrder(async () => {
    const batch = [...unsaved.values()];
    if (batch.length === 0) return;
    await copies?.save(batch);
    for (const copy of batch) if (unsaved.get(copy.key) === copy) unsaved.delete(copy.key);
  });

function write(key: string, value: string | null): void {
  const before = read(key);
  // Saying the same again must not make a stale value look newer than its copy.
  if (before.value === value) return;
  const copy = { key, value, stamp: Math.max(nowMs(), before.stamp + 1) };
  writeToPage(copy);
  unsaved.set(key, copy);
  void attempt(`${TAG} No copy saved; the next change tries again`, saveUnsaved);
}

/**
 * What is written once the frame that shows it is drawn and the page has nothing else to do, or before anything else
 * happens to the storage or the page.
 */
const waiting = new Map<string, () => string>();

function writeWaiting(): void {
  const entries = [...waiting];
  waiting.clear();
  for (const [key, text] of entries) write(key, text());
}

function writeAfterFrame(key: string, text: () => string): void {
  const isScheduled = waiting.size > 0;
  waiting.set(key, text);
  // A hidden page draws no frame.
  if (!globalThis.document || document.hidden) writeWaiting();
  else if (!isScheduled) {
    // Safari has no idle callbacks.
    afterFrame(writeWaiting, globalThis.requestIdleCallback);
  }
}

globalThis.addEventListener?.('pagehide', writeWaiting);
globalThis.document?.addEventListener('visibilitychange', writeWaiting);

function readNow(key: string): string | null {
  writeWaiting();
  return read(key).value;
}

function writeNow(key: string, value: string | null): void {
  waiting.delete(key);
  writeWaiting();
  write(key, value);
}

/** Also true of a key's stamp. They outlive the database that holds their copies. */
export const isDurableEntry = (name: string): boolean =>
  name.startsWith(STAMP_PREFIX) || keyValueStorage.getItem(STAMP_PREFIX + name) !== null;

export const durableStorage = {
  getItem: readNow,
  setItem: (key: string, value: string): void => writeNow(key, value),
  removeItem: (key: string): void => writeNow(key, null),
  getJson: (key: string): unknown => parseJson(readNow(key)),
  setJson: (key: string, value: unknown): void => writeNow(key, JSON.stringify(value)),
  /** For what changes with a touch that wants its answer first. `value` may not change afterwards. */
  setJsonAfterFrame: (key: string, value: unknown): void => writeAfterFrame(key, () => JSON.stringify(value)),
  /** Ends when all that was written is on disk, and fails when it is not. Await it before a step that can't be undone. */
  saved(): Promise<void> {
    writeWaiting();
    return saveUnsaved();
  },
};

/** At the start: the newer of each key and its copy replaces the other. */
export async function restoreDurableStorage(): Promise<void> {
  writeWaiting();
  const saved = new Map((await copies?.load())?.map((copy) => [copy.key, copy]));
  const newer = [...saved.values()].filter((copy) => copy.stamp > read(copy.key).stamp);
  newer.forEach(writeToPage);
  for (const { key } of newer) durableKeyRestored.emit(key);

  for (const name of keyValueStorage.keys().filter((name) => name.startsWith(STAMP_PREFIX))) {
    const own = read(name.slice(STAMP_PREFIX.length));
    if (own.stamp > (saved.get(own.key)?.stamp ?? 0)) unsaved.set(own.key, own);
  }
  await saveUnsaved();
}
