/*
 * Checks how a download fails when its worker cannot load or its signal is already aborted. The
 * real importer runs over a stubbed Worker, which either reports an error or stays silent.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiError } from '#services/cloud/api-error.ts';
import { openImporter } from './importer.ts';
import { fetchPatiently } from './patient-fetch.ts';

/** One whose file does not arrive, or that works on without an answer. */
function stubWorker(isMissing: boolean): void {
  class StubWorker {
    onerror?: (event: Event) => void;
    constructor() {
      // Deferred, because the importer can set onerror only after the constructor has returned.
      if (isMissing) setTimeout(() => this.onerror?.(new Event('error')));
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
  stubWorker(false);
  // An aborted signal fires no second abort event, so a listener alone would wait forever for this
  // silent worker.
  await expect(download(AbortSignal.abort())).rejects.toThrow('Aborted');
});
