// A phone for tests: its files are real, and its downloads are real range requests.
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { copyFile, open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createSignal } from '#lib/signal.ts';
import { type AppState, type NativeFiles, type NativePlatform, setNativePlatform } from '#platform/native.ts';
import { APP_VERSION } from '#platform/version.ts';

/** Called after each piece that is written. It may wait, or throw to cut the line. */
type Line = { onBytes(written: number): unknown };

/**
 * Each download keeps its position in written, which start, resume, pause and savable share.
 * resumeData is that count as text: "4096" makes the next request ask for bytes=4096- and write
 * from there.
 */
const downloadsOver =
  (line: Line): NativeFiles['createDownload'] =>
  (download, onProgress) => {
    let written = Number(download.resumeData ?? 0);
    let stop = new AbortController();
    let running: Promise<unknown> = Promise.resolve();

    async function transfer(signal: AbortSignal) {
      const response = await fetch(download.url, { signal, headers: written ? { Range: `bytes=${written}-` } : {} });
      // Without a 206 the body is not the range that was asked for, so the count starts again and
      // the file is opened empty.
      if (response.status !== 206) written = 0;
      // A range's Content-Length counts only the rest: 4096 written and 5904 to come make 10000.
      const expected = written + Number(response.headers.get('Content-Length'));
      const file = await open(download.fileUri, written ? 'r+' : 'w');
      try {
        // Drops bytes beyond the count, so that file and position agree.
        await file.truncate(written);
        for await (const bytes of response.body ?? []) {
          signal.throwIfAborted();
          written += (await file.write(bytes, 0, bytes.length, written)).bytesWritten;
          onProgress(written, expected);
          await line.onBytes(written);
        }
        return { uri: download.fileUri };
      } finally {
        await file.close();
      }
    }
    function run() {
      stop = new AbortController();
      const { signal } = stop;
      // A stop asked for by pause or cancel ends in undefined; other failures still reach the
      // caller.
      const result = transfer(signal).catch((error) => (signal.aborted ? undefined : Promise.reject(error)));
      running = Promise.allSettled([result]);
      return result;
    }
    async function halt() {
      stop.abort();
      // running never rejects, and settles after the file is closed, so pause saves a count that
      // no longer grows.
      await running;
    }
    const savable = () => ({ ...download, resumeData: String(written) });
    return { start: run, resume: run, pause: () => halt().then(savable), cancel: halt, savable };
  };

/** Makes this process a phone until the test ends. Its installer installs nothing unless told to. */
export function startPhone(changes: Partial<NativePlatform> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'phone-'));
  const [documentFolder, cacheFolder] = [`${folder}/documents/`, `${folder}/cache/`];
  for (const each of [documentFolder, cacheFolder]) mkdirSync(each);
  // Downloads hold this very object, so a test changes line.onBytes and must not swap the object.
  const line: Line = { onBytes() {} };
  const stateChanged = createSignal<AppState>('[Phone]');
  let appState: AppState = 'active';

  const platform = {
    applicationId: null,
    extra: {},
    overTheAir: {
      isEnabled: true,
      channel: 'production',
      runtimeVersion: APP_VERSION,
      updateId: null,
      isEmbeddedLaunch: true,
      isEmergencyLaunch: false,
      manifest: null,
      check: vi.fn(async () => ({ isAvailable: false })),
      fetch: vi.fn(async () => ({ isNew: true })),
      reload: vi.fn(async () => {}),
    },
    files: {
      documentFolder,
      cacheFolder,
      async info(path) {
        const file = statSync(path, { throwIfNoEntry: false });
        return { exists: file !== undefined, size: file?.size ?? 0 };
      },
      remove: (path) => rm(path, { force: true }),
      copy: copyFile,
      // Position and length count bytes, not base64 characters: 3 and 3 give bytes 3 to 5, as four
      // characters.
      readBase64: async (path, position, length) =>
        (await readFile(path)).toString('base64', position, position + length),
      contentUri: async (path) => `content://${path}`,
      createDownload: downloadsOver(line),
    },
    getAppState: () => appState,
    onAppState: stateChanged.subscribe,
    startActivity: vi.fn<NativePlatform['startActivity']>(async () => {}),
    getInstalledVersion: vi.fn(async () => APP_VERSION),
    canOpenUrl: async () => true,
    openUrl: vi.fn<NativePlatform['openUrl']>(async () => {}),
  } satisfies NativePlatform;

  // Overrides go to the app only; the object returned below keeps the defaults.
  setNativePlatform({ ...platform, ...changes });
  // Registers with the running test, so startPhone must be called inside one.
  onTestFinished(() => {
    setNativePlatform(null);
    rmSync(folder, { recursive: true });
  });

  function setAppState(next: AppState): void {
    // Set before the signal, so a listener that asks getAppState already gets the new state.
    appState = next;
    stateChanged.emit(next);
  }
  return { ...platform, folder, line, setAppState };
}
