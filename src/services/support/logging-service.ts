import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { API_BASE_URL, atKnownCloud } from '#platform/api-base-url.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { endRefusedSession } from '#services/auth/session/session-expiry.ts';

const SESSION_EXPIRED = 'Your session expired. Please sign in again to continue syncing changes.';
const SEPARATOR = '-'.repeat(19);

function errorEntry(error: unknown, tag: string, extra?: object): string {
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
  const lines = [`[${nowIso()}] [ERROR] [${tag}] ${message}`, stack, extra && JSON.stringify(extra), SEPARATOR];
  return `${lines.filter(Boolean).join('\n')}\n`;
}

async function append(compose: () => string): Promise<void> {
  await attempt('Failed to write to log file', () => loggingService.appendLog(compose()));
}

/** Not through the API client: metrics must not start or wait for its rate-limit cool-down. */
async function postSyncMetrics(payload: object): Promise<void> {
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

/** Nothing here fails toward its caller. */
export const loggingService = {
  async logError(error: unknown, tag = 'General', extra?: object): Promise<void> {
    console.error(`[${tag}]`, error);
    await append(() => errorEntry(error, tag, extra));
  },

  async logInfo(message: string, tag = 'General'): Promise<void> {
    console.info(`[${tag}] ${message}`);
    await append(() => `[${nowIso()}] [INFO] [${tag}] ${message}\n`);
  },

  // A page keeps no log file: the console is its log.
  appendLog: async (_line: string): Promise<void> => {},
  getLogs: async (): Promise<string> => '',
  clearLogs: async (): Promise<void> => {},
  shareLogs: async (): Promise<void> => console.warn('Log sharing is not available on web'),

  /** A record that can't be sent is dropped. */
  async logSyncMetrics(payload: object): Promise<void> {
    try {
      await postSyncMetrics(payload);
    } catch (error) {
      console.warn('[loggingService] Failed to send sync metrics', error);
      await loggingService.logError(error, 'SyncMetrics');
    }
  },
};

export const logSyncMetrics = (payload: object): Promise<void> => loggingService.logSyncMetrics(payload);
