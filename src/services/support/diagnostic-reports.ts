// Files a diagnostic report: one that a user sends, or one about changes that this device could not apply.
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { getReceiptPlatformLabel } from '#services/sales/receipt-data.ts';
import { MAX_DEAD_LETTER_REPLAYS } from '#services/sync/apply/dead-letters.ts';
import type { ExhaustedLetter } from '#services/sync/apply/hooks.ts';
import { updateService } from '#services/updates/update-service.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  appendReport,
  ensureDiagnosticFlushListeners,
  findQueuedReport,
  flushDiagnosticOutbox,
} from './diagnostic-outbox.ts';
import { buildDiagnosticsBundle, shortError } from './diagnostics-bundle.ts';

export const MAX_NOTE_LENGTH = 1000;

const NO_OUTLET = 'Choose an outlet for this report (or share diagnostics if you have no outlet membership).';

/**
 * A failed listing counts as having no outlets, so a report can still be filed under a known id.
 */
const listOutlets = async () => (await attempt('[Diagnostics] Could not list the outlets', getUserStores)) ?? [];

/**
 * The id given comes first, then the outlet selected, then the one in secure storage. Without
 * these a single membership decides; with two or more the answer is null, so that no outlet is
 * guessed.
 */
export async function resolveDiagnosticReportStoreId(storeId?: string | null): Promise<string | null> {
  const known =
    firstText(storeId, useAuthStore.getState().selectedStore?.id) ??
    (await secureStorage.getCurrentStoreId().catch(() => null));
  if (known) return known;
  const [only, another] = await listOutlets();
  return only && !another ? only.id : null;
}

async function outletName(storeId: string): Promise<string | null> {
  const { selectedStore } = useAuthStore.getState();
  // The selected outlet saves a listing when it is the one asked for.
  const outlet = selectedStore?.id === storeId ? selectedStore : (await listOutlets()).find(({ id }) => id === storeId);
  return outlet?.name ?? null;
}

async function queueReport(storeId: string, note: string | null, bundle: JsonRecord, userId?: string): Promise<string> {
  // Made once per report and kept with it through its retries, so the cloud can tell a repeat from
  // a new report.
  const clientReportId = newSyncUuid();
  await appendReport({
    clientReportId,
    storeId,
    userId,
    note,
    bundle,
    deviceId: firstText(asRecord(bundle.device).deviceId),
    platform: getReceiptPlatformLabel(),
    appVersion: updateService.getVersionInfo().version,
    createdAt: nowIso(),
    attempts: 0,
    lastAttemptAt: null,
    lastError: null,
  });
  return clientReportId;
}

/**
 * Queues before it sends, so a failed call leaves the report in the outbox for a later flush. It
 * throws when no outlet can be found.
 */
export async function submitDiagnosticReport(input: { storeId?: string | null; note?: string | null } = {}) {
  ensureDiagnosticFlushListeners();
  const storeId = await resolveDiagnosticReportStoreId(input.storeId);
  if (!storeId) throw new UserError(NO_OUTLET);
  const note = firstText(input.note)?.slice(0, MAX_NOTE_LENGTH) ?? null;
  const bundle = await buildDiagnosticsBundle({ note, storeId, storeName: await outletName(storeId) });
  const clientReportId = await queueReport(storeId, note, bundle, useAuthStore.getState().user?.id);
  let flush = await flushDiagnosticOutbox();
  // A flush that was already running had not seen this report.
  if (findQueuedReport(clientReportId)?.attempts === 0) flush = await flushDiagnosticOutbox();
  // A report leaves the outbox once it was sent, so its absence means sent. The ticket can still
  // be null then.
  const queued = findQueuedReport(clientReportId) !== undefined;
  const ticket = flush.tickets[clientReportId] ?? null;
  return { queued, sent: !queued, clientReportId, pendingCount: flush.remaining, ticket };
}

export async function enqueueSyncDeadLetterSupportReports(rows: ExhaustedLetter[]): Promise<void> {
  const storeId = useAuthStore.getState().selectedStore?.id;
  // Nothing is queued for an empty list, without a selected outlet or offline.
  if (rows.length === 0 || !storeId || !(await isOnline())) return;
  ensureDiagnosticFlushListeners();
  const note = `Auto: ${rows.length} sync dead-letter row(s) exhausted after ${MAX_DEAD_LETTER_REPLAYS} online replay attempts.`;
  // Carries just these fields of a row, with the error shortened.
  const syncDeadLettersExhausted = rows.map((row) => ({
    id: row.id,
    table: row.table_name,
    operation: row.operation,
    lastError: shortError(row.error_message),
    replayCount: row.replay_count,
  }));
  // No user is passed, so no ticket is kept on the device for this report. The rows are added on
  // top of what buildDiagnosticsBundle returns.
  await queueReport(storeId, note, { ...(await buildDiagnosticsBundle({ note })), syncDeadLettersExhausted });
  await flushDiagnosticOutbox();
}
