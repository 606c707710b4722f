/*
 * Loads the real entry module with a handler registration that throws, and checks that the user
 * sees the message and the process exits with code 1.
 */
import { app, dialog } from 'electron';
import { expect, test, vi } from 'vitest';

vi.mock('electron', () => ({
  app: {
    commandLine: { appendSwitch() {} },
    requestSingleInstanceLock: () => true,
    whenReady: async () => {},
    on() {},
    exit: vi.fn(),
  },
  dialog: { showErrorBox: vi.fn() },
}));
vi.mock('electron-updater', () => ({}));
vi.mock('./diagnostics/file-log.ts');
vi.mock('./diagnostics/error-reports.ts');
vi.mock('./bridge/handlers.ts', () => ({
  registerIpcHandlers() {
    throw new Error('A file is missing.');
  },
}));

test('a start that fails before the window opens says why and ends the process', async () => {
  await import('./main.ts');
  // The import returns before the start has failed, because that happens in a promise chain nobody
  // awaits.
  await expect.poll(() => app.exit).toHaveBeenCalledWith(1);
  expect(dialog.showErrorBox).toHaveBeenCalledWith('Tavo POS could not start', 'A file is missing.');
});
