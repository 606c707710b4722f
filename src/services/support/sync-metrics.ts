import { API_BASE_URL, atKnownCloud } from '#platform/api-base-url.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { endRefusedSession } from '#services/auth/session/session-expiry.ts';

const SESSION_EXPIRED = 'Your session expired. Please sign in again to continue syncing changes.';

/** Not through the API client: metrics must not start or wait for its rate-limit cool-down. */
export async function postSyncMetrics(payload: object): Promise<void> {
  const token = await secureStorage.getAuthToken();
  if (!token) return;
  const { ok, status, body } = await fetch(await atKnownCloud(`${API_BASE_URL}/logs/mobile-sync`), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify({ event: 'mobile_sync_cycle', payload }),
  });
  // An answer that nobody reads keeps its request open.
  await body?.cancel();
  if (ok) return;
  // A late 401 for a token that has been replaced must not sign out whoever works now.
  if (status === 401 && token === (await secureStorage.getAuthToken())) {
    await endRefusedSession({ reason: SESSION_EXPIRED, source: 'sync-metrics', showAlert: false });
  }
  throw new Error(`HTTP error! status: ${status}`);
}
