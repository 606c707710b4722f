// The status as plain text, for an owner to send to support.
import type { SyncActivityEntry } from './audit.ts';
import type { OutboundStatusItem, OwnerSyncStatus } from './status.ts';

/**
 * What the caller knows of the shop and the app. All of it may be missing; store, device and
 * version then print as a dash.
 */
interface ShareEnvironment {
  storeName?: string | null;
  storeId?: string | null;
  /** Ready lines, in place of the device and app lines. */
  environmentLines?: string[];
  appVersion?: string | null;
  buildNumber?: string | null;
  updateId?: string | null;
  deviceId?: string | null;
}

/** Parts that are not strings are left out. */
const texts = (...parts: unknown[]): string[] =>
  parts.filter((part) => typeof part === 'string' && part !== '') as string[];

/**
 * `||` and not `??`, so that an empty string becomes a dash too.
 */
const orDash = (value?: string | null) => value || '—';

const cut = (error: string) => error.slice(0, 120);

/**
 * Version 1.2, build 7 and update id `0123456789` give `App: 1.2 · build 7 · ota 01234567`.
 * Missing values and an `embedded` update add nothing.
 */
function appLines({ deviceId, appVersion, buildNumber, updateId }: ShareEnvironment): string[] {
  const app = texts(
    orDash(appVersion),
    buildNumber && `build ${buildNumber}`,
    updateId && updateId !== 'embedded' && `ota ${updateId.slice(0, 8)}`,
  );
  return [`Device: ${orDash(deviceId)}`, `App: ${app.join(' · ')}`];
}

function summaryLines({
  summary,
  processingDiagnostics: stuck,
  unconfirmedLocalOrphans: orphans,
}: OwnerSyncStatus): string[] {
  // The pieces bring their own spaces and marks, since they are joined with nothing between. Two
  // stuck uploads with 3 retries and no start time read “2 upload(s) stuck sending; max retries=3.
  // Peer devices…”.
  const stuckWarning = texts(
    `- WARNING: ${stuck.count} upload(s) stuck sending`,
    stuck.oldestStartedAt && ` (oldest since ${stuck.oldestStartedAt})`,
    stuck.maxRetryCount && `; max retries=${stuck.maxRetryCount}`,
    '. Peer devices will not see these sales until Sync now finishes uploading them. Do not wipe this device.',
  );
  // A count of 0 turns its warning into the number 0, which `texts` drops because it isn't a
  // string. The five plain counts stand inside strings, so they are printed even at 0.
  return texts(
    'Summary',
    `- Pending upload: ${summary.pending}`,
    `- Processing: ${summary.processing}`,
    `- Failed: ${summary.failed}`,
    `- Needs review: ${summary.needsReview}`,
    `- Synced (local tally): ${summary.synced}`,
    stuck.count && stuckWarning.join(''),
    orphans &&
      `- WARNING: ${orphans} sale(s) are marked un-uploaded but were not rung up on this device, so they are NOT being uploaded. This points at a sync bug, not a backlog — please share this report.`,
  );
}

/**
 * Empty parts vanish together with their keys, so a row that was never tried shows neither
 * `pushAttempts` nor `retries`.
 */
const uploadLine = (item: OutboundStatusItem): string =>
  texts(
    `- [${item.syncStatus}] ${item.operation} ${item.entityType} ${item.entityLabel}`,
    item.detail && `— ${item.detail}`,
    `id=${item.entityId}`,
    !item.willUpload && 'not_sent=1',
    item.retryPolicyReason && `reason=${item.retryPolicyReason}`,
    item.pushAttempts && `pushAttempts=${item.pushAttempts}`,
    item.retryCount && `retries=${item.retryCount}`,
    item.hold && `where=${item.hold.where} why=${item.hold.why}`,
    item.lastError && `err=${cut(item.lastError)}`,
    `created=${item.createdAt}`,
  ).join(' ');

/**
 * Times that were never recorded read “never”. A last failure without a time is printed without
 * the “@”.
 */
const downloadLines = ({ pull }: OwnerSyncStatus): string[] =>
  texts(
    'Waiting to download (online → device)',
    `- Last successful sync: ${pull.lastSuccessfulSyncAt ?? 'never'}`,
    `- Pull cursor (oplog watermark): ${pull.lastPullAt ?? 'never'}`,
    `- Last push: ${pull.lastPushAt ?? 'never'} (${orDash(pull.lastPushStatus)})`,
    `- Pending-pull signal: ${pull.hasPendingPullSignal ? 'yes' : 'no'}${pull.pendingPullReason ? ` (${pull.pendingPullReason})` : ''}`,
    pull.pendingPullMessage && `- Message: ${pull.pendingPullMessage}`,
    pull.lastFailureMessage && `- Last failure: ${texts(pull.lastFailureMessage, pull.lastFailureAt).join(' @ ')}`,
    `- Note: ${pull.note}`,
  );

/**
 * Only null is left out here, so a 0 is printed, unlike in the upload lines: `fail=0` can be told
 * from a figure that is not known.
 */
const activityLine = (entry: SyncActivityEntry): string =>
  texts(
    `- ${entry.timestamp} ${entry.outcome}`,
    entry.trigger && `via ${entry.trigger}`,
    entry.processed !== null && `processed=${entry.processed}`,
    entry.succeeded !== null && `ok=${entry.succeeded}`,
    entry.failed !== null && `fail=${entry.failed}`,
    entry.durationMs !== null && `${entry.durationMs}ms`,
    entry.errorMessage && `err=${cut(entry.errorMessage)}`,
  ).join(' ');

/**
 * An empty section still gets a line, so the reader sees that nothing was found.
 */
const orElse = (lines: string[], none: string) => (lines.length > 0 ? lines : [none]);

/**
 * Works from the status and environment it is given and reads nothing itself. Ready environment
 * lines take the place of the device and app lines, with a blank line before them.
 */
export function buildOwnerSyncShareText(status: OwnerSyncStatus, environment: ShareEnvironment = {}): string {
  const { storeName, storeId, environmentLines = [] } = environment;
  const sections = [
    [
      'Tavo POS — Sync Status (owner share)',
      `Generated: ${status.generatedAt}`,
      `Store: ${orDash(storeName)} (${orDash(storeId)})`,
      ...(environmentLines.length > 0 ? ['', ...environmentLines] : appLines(environment)),
    ],
    summaryLines(status),
    texts(
      'Waiting to upload (device → online)',
      ...orElse(status.outbound.map(uploadLine), '- None'),
      status.outboundTruncated && '- (list truncated)',
    ),
    downloadLines(status),
    [
      'Recent sync activity',
      ...orElse(status.activity.map(activityLine), '- No recent sync audit rows on this device'),
    ],
    ['— End —'],
  ];
  // Lines within a section are joined by one break, and sections by a blank line.
  return sections.map((lines) => lines.join('\n')).join('\n\n');
}
