// The cloud has ended the till's session: whoever stands there hears it at once, also in the middle of a sale.
import { beforeEach, expect, test, vi } from 'vitest';
import { watchSession } from '#services/auth/session/watch-session.ts';
import { notificationHistoryService } from '#services/messaging/notification-history.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { SESSION_EXPIRED_MESSAGE } from '../push/send.ts';
import { forceSync } from './force-sync.ts';

/**
 * The test signs in as one person, and `cloud` reaches the server side, so a session can be ended
 * there without the till taking part.
 */
const { cloud } = useSyncedDevice('akosua');
const prompt = useOnlineReconnectStore;

beforeEach(() => {
  // An EventTarget accepts listeners as the page's own document would, and both properties report
  // a page in view.
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false, visibilityState: 'visible' }));
  watchSession();
});

test('the notice does not wait for the prompt, and a sync by hand asks for the passcode', async () => {
  // The prompt is opened and dismissed first, so that its later closed state stands for a prompt
  // that somebody has put away.
  prompt.getState().open();
  prompt.getState().dismiss();
  // Only the cloud's rows go. The till still believes it is signed in until its next request is
  // refused.
  cloud.cloud.db.run('DELETE FROM sessions');
  expect(await triggerForegroundSync('schedule')).toMatchObject({ errorMessage: SESSION_EXPIRED_MESSAGE });
  await expect.poll(() => useAuthStore.getState().offlineRecoveryMessage).toMatch('Enter your passcode to sync');
  expect(prompt.getState().isOpen).toBe(false);
  await forceSync();
  expect(prompt.getState().isOpen).toBe(true);
  expect(await notificationHistoryService.getAll()).toEqual([]);
});
