/*
 * Drives confirmClose and the installer against the real dialog store, while the outbox count, the
 * sign-out and the till save are mocks. The clock is fake, so a test starts a close, moves time to
 * a chosen moment, reads the dialog and then answers it through the store. The sale guard and the
 * dialog store are shared by the tests. The close helper therefore sets the guard anew at each
 * call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { enableCustomerDisplay } from '#services/till/customer-display.ts';
import { setPendingSaleGuard } from '#services/till/session/pending-sale.ts';
import { confirmClose } from './confirm-close.ts';
import { installDesktopHostLifecycle } from './lifecycle.ts';
import { useDesktopHostQuitConfirmStore } from './quit-confirm-store.ts';
import type { OutboxCounts } from './quit-reasons.ts';

/**
 * Vitest lifts vi.mock above the imports, so a mock that its factory uses must be hoisted as well,
 * or it would be read before it exists.
 */
const countChangesWaiting = vi.hoisted(() => vi.fn<() => Promise<OutboxCounts>>());
vi.mock('#services/outbox/whole-changes.ts', () => ({ countChangesWaiting }));
const signOutOnQuit = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('#services/auth/session/shutdown.ts', () => ({ signOutOnAppQuit: signOutOnQuit }));
const flushTillPersist = vi.hoisted(() => vi.fn());
vi.mock('#services/till/session/persistence.ts', () => ({ flushTillPersist }));

/**
 * This is the getter itself and not a snapshot. Zustand replaces its state on each set, so a test
 * has to call it again to see a change.
 */
const dialog = useDesktopHostQuitConfirmStore.getState;
const labels = () => dialog().reasons.map(({ label }) => label);

/**
 * Returns the pending answer, so that the caller can move the clock first. A later call swaps the
 * mock, but a count already under way keeps its own outbox and delay.
 */
function close(outbox: OutboxCounts, { countedAfterMs = 0, sale = false } = {}) {
  setPendingSaleGuard(sale);
  countChangesWaiting.mockImplementation(() => sleep(countedAfterMs).then(() => outbox));
  return confirmClose();
}

beforeEach(() => {
  vi.useFakeTimers();
  signOutOnQuit.mockClear();
});
afterEach(() => void vi.unstubAllGlobals());

// In the first case min(3, 5) gives 3 to review and leaves 0 waiting. In the third, -1 counts as
// 0, and of 2 failed one needs a review, which leaves 1 waiting.
test.each([
  [{ failed: 3, needsReview: 5 }, ['3 changes need a review']],
  [{ pending: 1, processing: 1 }, ['2 items waiting to sync']],
  [{ pending: -1, failed: 2, needsReview: 1 }, ['1 item waiting to sync', '1 change needs a review']],
])('with %j in the outbox the user is asked, and may stay signed in', async (outbox, reasons) => {
  const answer = close(outbox);
  await vi.advanceTimersByTimeAsync(1);
  expect(labels()).toEqual(reasons);
  dialog().resolve(false);
  expect(await answer).toBe(false);
  expect(signOutOnQuit).not.toHaveBeenCalled();
});

// A count after 100 ms beats the 700 ms wait, so no dialog appears. One after 2000 ms finds the
// dialog open and loading, and closes it with a yes.
test.each([
  [100, false],
  [2000, true],
])('an empty outbox counted after %i ms closes the window by itself', async (countedAfterMs, shown) => {
  const answer = close({}, { countedAfterMs });
  await vi.advanceTimersByTimeAsync(700);
  expect(dialog()).toMatchObject({ visible: shown, loading: shown });
  await vi.advanceTimersByTimeAsync(2000);
  expect([await answer, dialog().visible]).toEqual([true, false]);
  expect(signOutOnQuit).toHaveBeenCalledOnce();
});

test('a count left over from an earlier question does not close the window on an open sale', async () => {
  void close({}, { countedAfterMs: 2000 });
  await vi.advanceTimersByTimeAsync(700);
  dialog().resolve(false);

  // The clock stands at 700 ms here. Moving it by 2000 passes the moment when the first, empty
  // count lands, and the dialog must still show the sale. The second count lands 5000 ms after
  // this call.
  const answer = close({ pending: 1 }, { countedAfterMs: 5000, sale: true });
  await vi.advanceTimersByTimeAsync(2000);
  expect(labels()).toEqual(['Active sale in progress']);
  await vi.advanceTimersByTimeAsync(3000);
  expect(labels()).toEqual(['Active sale in progress', '1 item waiting to sync']);
  dialog().resolve(true);
  expect(await answer).toBe(true);
});

test('staying on the till brings back the customer display', async () => {
  const openCustomerDisplay = vi.fn(async () => ({ ok: true }));
  const getCustomerDisplayInfo = async () => ({ hasSecondary: true });
  const host = { isDesktopHost: true, getCustomerDisplayInfo, openCustomerDisplay, pushCustomerDisplayState: vi.fn() };
  vi.stubGlobal('desktopHostAPI', host);
  await enableCustomerDisplay();
  // Wipes the calls made while the display was first enabled, so that the poll below counts only
  // the reopening.
  openCustomerDisplay.mockClear();

  const answer = close({ pending: 1 });
  await vi.advanceTimersByTimeAsync(1);
  dialog().resolve(false);
  expect(await answer).toBe(false);
  await expect.poll(() => openCustomerDisplay).toHaveBeenCalledOnce();
});

test('a till that cannot be saved does not trap the user', async () => {
  // The save comes before any question, so its failure ends the close with a yes and the test need
  // not answer a dialog.
  flushTillPersist.mockRejectedValueOnce(new Error('disk full'));
  expect(await close({ pending: 1 })).toBe(true);
  expect(signOutOnQuit).toHaveBeenCalledOnce();
});

test('the host is listened to once, and again after uninstalling', () => {
  let listening = 0;
  const listen = () => {
    listening++;
    return () => listening--;
  };
  vi.stubGlobal('desktopHostAPI', { isDesktopHost: true, onBeforeClose: listen, onMenuAction: listen });
  const uninstall = installDesktopHostLifecycle();
  // The second install gets a function that does nothing, so calling it at once must leave both
  // listeners of the first in place.
  installDesktopHostLifecycle()();
  expect(listening).toBe(2);
  uninstall();
  expect(listening).toBe(0);
  installDesktopHostLifecycle();
  expect(listening).toBe(2);
});
