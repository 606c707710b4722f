// @vitest-environment happy-dom
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setPendingSaleGuard } from '#services/till/session/pending-sale.ts';
import { apkUpdateService } from '#services/updates/native/index.ts';
import { resetDevice } from '#tests/device.ts';
import { startPhone } from '#tests/phone.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { UpdateOverlays } from './update-overlays.tsx';

// The backup before an update answers at once that it succeeded, so these tests do not depend on
// it.
vi.mock('#services/sync/rescue/backup.ts', () => ({ backupPendingUploadsBeforeUpdate: async () => ({ ok: true }) }));

/**
 * Retries until the text turns up, so the promise has to be awaited.
 */
const sees = (text: string) => expect.poll(() => document.body.textContent).toContain(text);

/**
 * The title must match in full, so "Update" does not find "Update now". The banner and the card
 * both have an "Update" button; taking the last one presses the card's once it is open.
 */
function press(title: string): void {
  const buttons = [...document.querySelectorAll('button')];
  buttons.findLast((button) => button.textContent === title)!.click();
}

/**
 * Rendering is not wrapped in `act`, so nothing is on the page yet when this returns, and the
 * tests poll for what they expect.
 */
function mount(): void {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<UpdateOverlays />);
  onTestFinished(() => root.unmount());
}

test('on a phone the banner applies an update that comes over the air', async () => {
  resetDevice(() => ({}));
  const { overTheAir } = startPhone();
  // The release policy names no version here, so the update comes from this check alone. The
  // banner then gets no handler from `UpdateOverlays`, and its press applies the update directly.
  overTheAir.check.mockResolvedValue({ isAvailable: true });
  mount();

  await sees('is ready to install');
  press('Update');
  await expect.poll(() => overTheAir.reload).toHaveBeenCalled();
});

test('on a phone the banner opens the card, which tells of a failed download and tries again', async () => {
  resetDevice(({ path }) => (path.startsWith('/version') ? { version: '9.0.0', releaseNotes: 'Faster' } : {}));
  startPhone({ installSource: 'sideload' });
  // The first download fails and the second succeeds. The spy replaces the whole method, so no
  // download status is reported either.
  vi.spyOn(apkUpdateService, 'downloadAndInstall')
    .mockResolvedValueOnce({ success: false, error: 'Connection reset' })
    .mockResolvedValueOnce({ success: true });
  mount();

  await sees('v9.0.0 is ready to install');
  press('Update');
  await sees('Faster');
  press('Update');
  await sees('Connection reset');
  // With no failed or paused status to go by, Retry returns to the prompt. That is why the release
  // notes show again and Update is pressed a second time.
  press('Retry');
  await sees('Faster');
  press('Update');
  await sees('Follow the installer');
});

test('on a phone people sell on while a compulsory update is fetched, and it waits for their sale', async () => {
  resetDevice(({ path }) => (path.startsWith('/version') ? { version: '9.0.0', forceUpdate: true } : {}));
  startPhone({ installSource: 'sideload' });
  await pretendSignedIn();
  // `arrived` stands for the end of the download, which lets the test begin a sale before the
  // install is due.
  const [arrived, install] = [Promise.withResolvers<void>(), vi.fn()];
  // Calls `beforeInstall` between download and install, which is the step that must hold the
  // install back.
  vi.spyOn(apkUpdateService, 'downloadAndInstall').mockImplementation(async (_check, _onProgress, beforeInstall) => {
    await arrived.promise;
    await beforeInstall?.();
    install();
    return { success: true };
  });
  mount();

  await sees('Update to keep selling');
  press('Update now');
  await sees('Keep working meanwhile');
  press('Keep working meanwhile');
  await expect.poll(() => document.body.textContent).not.toContain('Update to keep selling');
  setPendingSaleGuard(true);
  arrived.resolve();
  // The wait looks again every 250 ms, so 600 ms leaves room for more than one look. An install
  // that ignored the sale would have happened by then.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(install).not.toHaveBeenCalled();
  setPendingSaleGuard(false);
  // Once the guard is off, the next look lets the install through.
  await expect.poll(() => install).toHaveBeenCalled();
});
