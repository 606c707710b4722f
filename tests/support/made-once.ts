// What several test files use and only one of them makes: the first that needs it.
import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout } from 'node:timers/promises';
import { MINUTE_MS } from '#lib/time.ts';

const SHELF = resolve('.cache/made-once');
const VERSION_FILE = join(SHELF, 'version');

/** A till that was left for long behaves otherwise than one that has just been in use. */
const MAX_AGE_MS = 15 * MINUTE_MS;

/** Waits while another file holds the lock. It ends with the process that holds it. */
async function lock(file: string): Promise<DatabaseSync> {
  const lock = new DatabaseSync(file);
  for (;;) {
    try {
      lock.exec('BEGIN EXCLUSIVE');
      return lock;
    } catch (error) {
      if (!String(error).includes('database is locked')) throw error;
      await setTimeout(100);
    }
  }
}

/** Returns the folder that the first caller's `make` has filled. */
export async function madeOnce(name: string, make: (folder: string) => Promise<void>): Promise<string> {
  const [folder, unfinished] = [join(SHELF, name), join(SHELF, `${name}.unfinished`)];
  const held = await lock(join(SHELF, `${name}.lock`));
  try {
    if (existsSync(folder)) return folder;
    rmSync(unfinished, { recursive: true, force: true });
    mkdirSync(unfinished);
    await make(unfinished);
    renameSync(unfinished, folder);
    return folder;
  } finally {
    held.close();
  }
}

/** Keeps what the last run has made if that was just now, of the same sources. */
export function clearShelf(pages: string): void {
  const hash = createHash('sha256').update(new Date().toDateString());
  const sources = globSync('{cloud,src,tests/support,tests/pages}/**/*.{ts,tsx,css}').sort();
  // The service worker names the version of all pages.
  for (const file of [join(pages, 'service-worker.js'), ...sources]) hash.update(readFileSync(file));
  const version = hash.digest('hex');
  const isCurrent =
    existsSync(VERSION_FILE) &&
    readFileSync(VERSION_FILE, 'utf8') === version &&
    Date.now() - statSync(VERSION_FILE).mtimeMs < MAX_AGE_MS;
  if (isCurrent) return;
  rmSync(SHELF, { recursive: true, force: true });
  mkdirSync(SHELF, { recursive: true });
  writeFileSync(VERSION_FILE, version);
}
