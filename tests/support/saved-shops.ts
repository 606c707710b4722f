// A shop in which some people have signed in: the cloud's data and their devices. All files that need the same people
// share it.
import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout } from 'node:timers/promises';
import { MINUTE_MS } from '#lib/time.ts';

const FOLDER = resolve('.cache/test-shops');
const VERSION_FILE = join(FOLDER, 'version');

/** A till that was left for long behaves otherwise than one that has just been in use. */
const MAX_AGE_MS = 15 * MINUTE_MS;

/** Waits while another test file holds the lock. It is gone with the process that holds it. */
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
export async function savedShop(name: string, make: (folder: string) => Promise<void>): Promise<string> {
  const [folder, unfinished] = [join(FOLDER, name), join(FOLDER, `${name}.unfinished`)];
  const held = await lock(join(FOLDER, `${name}.lock`));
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

/** Keeps those of the last run, if they were made just now by the same pages and the same cloud. */
export function forgetOldShops(pages: string): void {
  const hash = createHash('sha256').update(new Date().toDateString());
  const sources = globSync('{cloud,src/lib,src/db/schema,tests/support}/**/*.ts').sort();
  for (const file of [join(pages, 'service-worker.js'), ...sources]) hash.update(readFileSync(file));
  const version = hash.digest('hex');
  const isCurrent =
    existsSync(VERSION_FILE) &&
    readFileSync(VERSION_FILE, 'utf8') === version &&
    Date.now() - statSync(VERSION_FILE).mtimeMs < MAX_AGE_MS;
  if (isCurrent) return;
  rmSync(FOLDER, { recursive: true, force: true });
  mkdirSync(FOLDER, { recursive: true });
  writeFileSync(VERSION_FILE, version);
}
