// What several test files use and only one of them makes: the first that needs it.
import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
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

/** Returns the folder that the first caller's `make` has filled. In a long run it is made again from time to time. */
export async function madeOnce(name: string, make: (folder: string) => Promise<void>): Promise<string> {
  const [shelf, unfinished] = [join(SHELF, name), join(SHELF, `${name}.unfinished`)];
  const held = await lock(join(SHELF, `${name}.lock`));
  try {
    mkdirSync(shelf, { recursive: true });
    const madeAt = Math.max(0, ...readdirSync(shelf).map(Number));
    // An older one stays: others may still copy from it.
    if (Date.now() - madeAt < MAX_AGE_MS) return join(shelf, String(madeAt));
    rmSync(unfinished, { recursive: true, force: true });
    mkdirSync(unfinished);
    await make(unfinished);
    const folder = join(shelf, String(Date.now()));
    renameSync(unfinished, folder);
    return folder;
  } finally {
    held.close();
  }
}

/** Keeps what the last run has made of the same sources. */
export function clearShelf(pages: string): void {
  const hash = createHash('sha256').update(new Date().toDateString());
  const sources = globSync('{cloud,src,tests/support,tests/pages}/**/*.{ts,tsx,css}').sort();
  // The service worker names the version of all pages.
  for (const file of [join(pages, 'service-worker.js'), ...sources]) hash.update(readFileSync(file));
  const version = hash.digest('hex');
  if (existsSync(VERSION_FILE) && readFileSync(VERSION_FILE, 'utf8') === version) return;
  rmSync(SHELF, { recursive: true, force: true });
  mkdirSync(SHELF, { recursive: true });
  writeFileSync(VERSION_FILE, version);
}
