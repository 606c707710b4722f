/*
 * Writes errors and notes to the console and passes them as formatted entries to appendLog, which
 * discards them here. Sync metrics take another way: they are posted through a module loaded on
 * first use, and a failure there is logged like other errors.
 */
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';

const SEPARATOR = '-'.repeat(19);

/**
 * A thrown value that isn't an Error is turned into text and has no stack. Missing parts leave no
 * blank line.
 */
function errorEntry(error: unknown, tag: string, extra?: object): string {
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
  const lines = [`[${nowIso()}] [ERROR] [${tag}] ${message}`, stack, extra && JSON.stringify(extra), SEPARATOR];
  return `${lines.filter(Boolean).join('\n')}\n`;
}

/**
 * Takes a function rather than a text so that composing happens inside attempt: JSON.stringify
 * throws on a circular extra, and that must not reach whoever is logging.
 */
async function append(compose: () => string): Promise<void> {
  await attempt('Failed to write to log file', () => loggingService.appendLog(compose()));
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
      // The import sits inside the try as well, so a chunk that fails to load is handled like a
      // failed post.
      await (await import('./sync-metrics.ts')).postSyncMetrics(payload);
    } catch (error) {
      console.warn('[loggingService] Failed to send sync metrics', error);
      await loggingService.logError(error, 'SyncMetrics');
    }
  },
};

export const logSyncMetrics = (payload: object): Promise<void> => loggingService.logSyncMetrics(payload);
