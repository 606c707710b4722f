// Room that belongs to the next sales. On a full disk it gives way in the middle of a write, so that none of them fails.
import { attemptSync } from '#lib/attempt.ts';
import { storageRoot } from './pool-files.ts';
import type { SyncFile, SyncFileHandle } from './sync-file.ts';

const FILE = 'room-for-sales';
const RESERVE_BYTES = 8 * 1024 * 1024;
const STEP_BYTES = 1024 * 1024;

/** A sale takes less than one. */
const FEWEST_FREE_PAGES = 100;
const GROW_AHEAD = `
  BEGIN IMMEDIATE;
  CREATE TABLE room_for_sales (filler);
  INSERT INTO room_for_sales VALUES (zeroblob(${4 * 1024 * 1024}));
  DROP TABLE room_for_sales;
  COMMIT;`;

let held: SyncFile | null = null;
let isSpent = false;

/** Only an open file can give way at once. */
export async function holdReserve(create = false): Promise<void> {
  const open = async () => {
    const file = (await (await storageRoot()).getFileHandle(FILE, { create })) as SyncFileHandle;
    return file.createSyncAccessHandle();
  };
  // Before the first one is laid by there is none, and a killed tab may still have it.
  held ??= await open().catch(() => null);
}

export function letGoOfReserve(): void {
  held?.close();
  held = null;
}

/** The browser gives the room back at the close, not before. */
function giveUp(): void {
  held?.truncate(0);
  letGoOfReserve();
}

/** False when there is none left. */
export function spendReserve(): boolean {
  if (!held?.getSize()) return false;
  giveUp();
  isSpent = true;
  return true;
}

/** True once after it was spent. */
export function noticeSpentReserve(): boolean {
  const wasSpent = isSpent;
  isSpent = false;
  return wasSpent;
}

interface GrowingFile {
  exec(sql: string): void;
  prepare(sql: string): { first(values: []): object | null };
  inTransaction(): boolean;
}

/** Browsers lend a file more room only in pieces as large as the file itself, so it grows ahead of the sales. */
function growAhead(file: GrowingFile): boolean {
  const enough = `SELECT 1 FROM pragma_freelist_count WHERE freelist_count >= ${FEWEST_FREE_PAGES}`;
  if (file.prepare(enough).first([])) return true;
  attemptSync('[DB] No room to grow ahead', () => file.exec(GROW_AHEAD));
  if (!file.inTransaction()) return file.prepare(enough).first([]) !== null;
  file.exec('ROLLBACK');
  return false;
}

const isWhole = (): boolean => (held?.getSize() ?? 0) >= RESERVE_BYTES;

/** Written, not only claimed: a disk lends a hole to anybody. */
async function fill(): Promise<boolean> {
  await holdReserve(true);
  const step = new Uint8Array(STEP_BYTES).fill(1);
  attemptSync('[DB] No room for a reserve', () => {
    while (held && !isWhole()) {
      if (held.write(step, { at: held.getSize() }) < STEP_BYTES) throw new Error('The disk is full');
    }
  });
  if (isWhole()) return true;
  giveUp();
  return false;
}

/** False when the disk lacks room for it. */
export async function layByReserve(file: GrowingFile): Promise<boolean> {
  // It is not to be spent on this.
  letGoOfReserve();
  const hasGrown = growAhead(file);
  await holdReserve();
  if (isWhole()) return hasGrown;
  // What lies in the log still has to find room in the file.
  file.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  return (await fill()) && hasGrown;
}
