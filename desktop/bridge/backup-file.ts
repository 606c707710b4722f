/*
 * Keeps one backup of the uploads still pending as a text file, and writes, reads or removes it.
 * All three go through `withBackupFile`, which supplies the path and turns a thrown error into an
 * `ok: false` outcome, so callers check `ok` instead of catching.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import type { Outcome } from '#platform/bridge/payloads.ts';
import { messageOf } from '../values.ts';

/** The file lies in Documents, where neither an update nor a fresh install reaches it. */
function withBackupFile<Fields extends object>(work: (path: string) => Fields): Outcome<Fields> {
  try {
    return { ok: true, ...work(join(app.getPath('documents'), 'vUnoPOS', 'vuno-pos-pending-uploads-backup.json')) };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

export function writeBackup(contents: unknown): Outcome<{ path: string }> {
  // Refused before the disk is touched, so an empty text cannot replace a good backup.
  if (typeof contents !== 'string' || contents === '') return { ok: false, error: 'Invalid backup contents' };
  return withBackupFile((path) => {
    mkdirSync(dirname(path), { recursive: true });
    // A power cut in mid-write must leave the earlier backup whole.
    writeFileSync(`${path}.new`, contents, { flush: true });
    // The new text is flushed to disk first; the rename within one folder then swaps it in at a
    // stroke.
    renameSync(`${path}.new`, path);
    return { path };
  });
}

/**
 * No file is a success with null contents; `ok: false` means that reading failed.
 */
export const readBackup = (): Outcome<{ contents: string | null; path?: string }> =>
  withBackupFile((path) => (existsSync(path) ? { contents: readFileSync(path, 'utf8'), path } : { contents: null }));

export const clearBackup = (): Outcome =>
  withBackupFile((path) => {
    // With `force`, clearing a backup that is not there succeeds too.
    rmSync(path, { force: true });
    return {};
  });
