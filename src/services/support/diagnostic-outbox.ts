// Diagnostic reports wait here until the cloud has them. None is ever given up.
import * as v from 'valibot';
import { deleteAppState, getAppState, setAppState, UNSENT_PREFIX } from '#db/app-state.ts';
import { singleFlight } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { DAY_MS, MINUTE_MS, msSince, nowIso, nowMs, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import { asRecord, asRecords, firstText, type JsonRecord, truncate } from '#lib/values.ts';
import { isOnline, subscribeToNetworkStatus } from '#platform/network.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';

export interface QueuedReport {
  clientReportId: string;
  storeId: string;
  /** Whoever gets the ticket. Nobody does for a report that the till sends by itself. */
  userId?: string | null;
  note: string | null;
  /** Null when it is kept in the database. */
  bundle: JsonRecord | null;
  deviceId: string | null;
  platform: string;
  appVersion: string | null;
  createdAt: string;
  attempts: number;
  lastAttemptAt: string | null;
  lastError: string | null;
}

const OUTBOX_KEY = 'support:diagnostic_outbox';
const LAST_TICKET_KEY = 'support:last_ticket';
const SHOWN_MS = 7 * DAY_MS;
const bundleKey = (id: string) => `${UNSENT_PREFIX}diagnostic_bundle:${id}`;

/**
 * The page's storage is small and the cart lives in it, so bundles beyond this many characters go to the database.
 * The first few stay out of it: a broken database is what they may be about.
 */
const PAGE_STORAGE_BUDGET = 100_000;

const NO_RECEIPT = { report: { id: null, ticket: null } };
const Receipt = v.fallback(v.object({ report: v.object({ id: textOrNull, ticket: textOrNull }) }), NO_RECEIPT);

// Each change reads and writes the entry without an await in between, so none loses another's report.
const readOutbox = () => asRecords(keyValueStorage.getJson(OUTBOX_KEY)) as unknown as QueuedReport[];
const changeOutbox = (change: (reports: QueuedReport[]) => QueuedReport[]) =>
  keyValueStorage.setJson(OUTBOX_KEY, change(readOutbox()));

export const getDiagnosticOutboxCount = async (): Promise<number> => readOutbox().length;

/** So that a report which went up later has a number to quote too, for those days in which somebody may ask for it. */
export function getLastTicket(userId: string): string | null {
  const last = asRecord(keyValueStorage.getJson(LAST_TICKET_KEY));
  const age = nowMs() - (parseTimeMs(last.at) ?? 0);
  return last.userId === userId && Math.abs(age) < SHOWN_MS ? firstText(last.ticket) : null;
}

export const findQueuedReport = (id: string): QueuedReport | undefined =>
  readOutbox().find((report) => report.clientReportId === id);

export async function appendReport(report: QueuedReport): Promise<void> {
  const fits = JSON.stringify([...readOutbox(), report]).length <= PAGE_STORAGE_BUDGET;
  if (!fits) await setAppState(bundleKey(report.clientReportId), JSON.stringify(report.bundle));
  changeOutbox((reports) => [...reports, fits ? report : { ...report, bundle: null }]);
}

function isDue({ attempts, lastAttemptAt }: QueuedReport): boolean {
  const last = parseTimeMs(lastAttemptAt);
  return msSince(last) >= Math.min(MINUTE_MS, 5 * SECOND_MS * attempts);
}

/** Returns the ticket, where the cloud gives one. */
async function send(report: QueuedReport): Promise<string | null> {
  const body = {
    client_report_id: report.clientReportId,
    client_note: report.note,
    device_id: report.deviceId,
    platform: report.platform,
    app_version: report.appVersion,
    payload: report.bundle ?? asRecord(await getAppState(bundleKey(report.clientReportId))),
  };
  const headers = { 'X-Store-Id': report.storeId, 'X-Tenant-Id': report.storeId };
  try {
    // A report left by somebody from another outlet must not raise "no permission" at each retry.
    const reply = apiClient.post('/support/diagnostic-reports', body, headers, { suppressPermissionDenied: true });
    const { id, ticket } = (await checked(Receipt, reply)).report;
    const digits = id?.replaceAll('-', '') ?? '';
    return firstText(ticket) ?? (digits.length >= 8 ? `DR-${digits.slice(0, 8).toUpperCase()}` : null);
  } catch (error) {
    if (hasApiStatus(error, 409, 200)) return null;
    throw error;
  }
}

export const flushDiagnosticOutbox = singleFlight(async () => {
  const tickets: Record<string, string> = {};
  let sent = 0;
  for (const report of (await isOnline()) ? readOutbox().filter(isDue) : []) {
    const id = report.clientReportId;
    try {
      const ticket = await send(report);
      if (ticket) tickets[id] = ticket;
    } catch (error) {
      const lastError = truncate(reportOf(error), 240);
      const failed = { ...report, attempts: report.attempts + 1, lastAttemptAt: nowIso(), lastError };
      changeOutbox((reports) => reports.map((each) => (each.clientReportId === id ? failed : each)));
      continue;
    }
    sent += 1;
    changeOutbox((reports) => reports.filter((each) => each.clientReportId !== id));
    const { userId } = report;
    if (userId && tickets[id]) keyValueStorage.setJson(LAST_TICKET_KEY, { ticket: tickets[id], userId, at: nowIso() });
    if (!report.bundle)
      await attempt('[Diagnostics] Failed to delete a sent bundle', () => deleteAppState(bundleKey(id)));
  }
  return { sent, remaining: readOutbox().length, tickets };
});

const flushQuietly = () => attempt('[Diagnostics] Failed to send reports', flushDiagnosticOutbox);
const flushWhenVisible = () => document.visibilityState === 'visible' && flushQuietly();
let unsubscribe: (() => void) | null = null;

export function ensureDiagnosticFlushListeners(): void {
  if (unsubscribe) return;
  unsubscribe = subscribeToNetworkStatus((status) => status.isOnline && flushQuietly());
  globalThis.document?.addEventListener('visibilitychange', flushWhenVisible);
}

export function stopDiagnosticFlushListeners(): void {
  unsubscribe?.();
  unsubscribe = null;
  globalThis.document?.removeEventListener('visibilitychange', flushWhenVisible);
}
