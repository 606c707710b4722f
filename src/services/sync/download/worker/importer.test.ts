/*
 * Tests the page's side of the importer against a stub in place of the browser's Worker, so no
 * real worker file is loaded. Each test picks how the stub behaves: it fails to load, stays silent
 * or sends one report. The downloads then have to end with the right error instead of hanging.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sharedDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { fetchPatiently } from '../receiving/patient-fetch.ts';
import { openImporter } from './importer.ts';
import type { ImporterReport } from './importer-messages.ts';

/** One whose file does not arrive, or that works on without an answer, or wants to write. */
function stubWorker(isMissing: boolean, report?: ImporterReport): void {
  class StubWorker {
    onerror?: (event: Event) => void;
    onmessage?: (event: { data: ImporterReport }) => void;
    constructor() {
      // Delayed by a timer, because the importer sets its handlers only after the constructor has
      // returned.
      if (isMissing) setTimeout(() => this.onerror?.(new Event('error')));
      if (report) setTimeout(() => this.onmessage?.({ data: report }));
    }
    postMessage() {}
    terminate() {}
  }
  vi.stubGlobal('Worker', StubWorker);
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.unstubAllGlobals());

const download = (signal?: AbortSignal) =>
  fetchPatiently('/bootstrap', {}, { signal, receive: openImporter().receive });

test('a page whose version is gone from the server must be reloaded, and may open a saved outlet meanwhile', async () => {
  stubWorker(true);
  const failure = { message: expect.stringContaining('reload this page'), statusCode: undefined };
  await expect(download()).rejects.toSatisfy((error) => error instanceof ApiError);
  await expect(download()).rejects.toMatchObject(failure);
});

test('a download that was cancelled just before its request ends at once', async () => {
  // The stub never answers, so nothing but the aborted signal can end this download.
  stubWorker(false);
  await expect(download(AbortSignal.abort())).rejects.toThrow('Aborted');
});

test('a transaction whose turn comes after the download was given up does not stay open', async () => {
  stubWorker(false, { hasRows: true });
  const importer = openImporter();
  const turn = Promise.withResolvers<void>();
  // Holds the transaction back until the test gives it its turn, as if other writers were queued
  // ahead of it.
  const transact = vi.fn((write: (db: LocalDb) => Promise<void>) => turn.promise.then(() => write(sharedDb)));
  const receiving = importer.receive('', {}, { early: { name: '', runManyLater: vi.fn(), transact } });
  await expect.poll(() => transact).toHaveBeenCalled();
  // The order matters: the importer ends first and the turn comes afterwards. The late transaction
  // then finds that its worker is no longer the current one and throws, which also rejects the
  // pending receive.
  importer.end();
  turn.resolve();
  await expect(receiving).rejects.toThrow('given up');
});
