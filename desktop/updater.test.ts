/*
 * Tests the updater against fakes for Electron, the update client, the request bridge and the
 * window. Registered handlers land in a map and page statuses in a list, so a test can act as the
 * page and read what it was told. Handlers are registered once for all tests, while the statuses
 * are emptied before each. Fake timers stand for the waiting.
 */
import { autoUpdater } from 'electron-updater';
import { beforeEach, expect, test, vi } from 'vitest';
import { checkForUpdatesAndTell, registerUpdateHandlers, setupAutoUpdater } from './updater.ts';

/**
 * Vitest moves `vi.mock` calls above the imports, so whatever their factories use has to be
 * hoisted as well.
 */
const { handlers, statuses } = vi.hoisted(() => ({ handlers: new Map(), statuses: [] as unknown[] }));
const showMessageBox = vi.hoisted(() => vi.fn());
vi.mock('electron', () => ({ app: { isPackaged: true, getVersion: () => '1.0.0' }, dialog: { showMessageBox } }));
vi.mock('electron-updater', async () => {
  // Imported inside the factory for the same reason. A real emitter lets the updater's `on` chain
  // work and lets a test emit the client's events.
  const { EventEmitter } = await import('node:events');
  return { autoUpdater: Object.assign(new EventEmitter(), { checkForUpdates: vi.fn() }) };
});
// `set` takes channel and handler in the same order as `handleRequest`; it must be bound, since
// `Map` methods fail without their map.
vi.mock('./bridge/requests.ts', () => ({ handleRequest: handlers.set.bind(handlers) }));
vi.mock('./window/current.ts', () => ({
  getMainWindow: () => ({}),
  sendToPage: (_channel: string, status: unknown) => statuses.push(status),
}));

const feed = vi.mocked(autoUpdater.checkForUpdates);
const check = () => handlers.get('app:check-for-updates')();
vi.useFakeTimers();
registerUpdateHandlers();
// Empties the array in place, because the mock keeps pushing to this very one.
beforeEach(() => void statuses.splice(0));

test('the first check comes after 5 s, and its result can be copied to the page', async () => {
  const updateInfo: any = { version: '2.0.0', releaseNotes: 'Faster' };
  feed.mockImplementation(async (): Promise<any> => {
    autoUpdater.emit('update-available', updateInfo);
    // `structuredClone` throws on a promise, so the test fails if `downloadPromise` is passed on
    // to the page.
    return { isUpdateAvailable: true, updateInfo, downloadPromise: Promise.resolve([]) };
  });
  // A loading page gets no "idle" status, which keeps the list empty until the check.
  setupAutoUpdater({ webContents: { isLoading: () => true } } as any);
  await vi.advanceTimersByTimeAsync(4999);
  expect(statuses).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(statuses).toEqual([{ status: 'available', source: 'desktop-host', ...updateInfo }]);

  expect(structuredClone(await check())).toEqual({ ok: true, result: { isUpdateAvailable: true, updateInfo } });
});

test('a feed that hangs ends in an error, not in "checking"', async () => {
  feed.mockReturnValue(new Promise(() => {}));
  const reply = check();
  await vi.advanceTimersByTimeAsync(40_000);

  const error = 'Update check timed out after 40s';
  expect(await reply).toEqual({ ok: false, error });
  expect(statuses).toEqual([{ status: 'error', error, source: 'desktop-host' }]);
});

test('the menu answers who asks, unless the till does', async () => {
  feed
    .mockResolvedValueOnce({ isUpdateAvailable: true } as any)
    .mockResolvedValueOnce({ isUpdateAvailable: false } as any);
  feed.mockRejectedValueOnce(new Error('Offline'));
  for (const _ of ['found', 'newest', 'offline']) await checkForUpdatesAndTell();
  // Three checks give two boxes: the found release shows none.
  expect(showMessageBox.mock.calls.map(([, { message }]) => message)).toEqual([
    'You have the newest version.',
    'The newest version could not be looked up.',
  ]);
});
