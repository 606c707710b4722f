// A first guess, for the support team, at what a diagnostic report is about.
import { MINUTE_MS, parseTimeMs } from '#lib/time.ts';
import { MAX_PUSH_ATTEMPTS } from '#services/outbox/rules.ts';

/**
 * The counts and the report time are required; most other signals may be absent, and an absent one
 * counts as not raised.
 */
export interface DiagnosticTriageInput {
  generatedAt: string;
  lastSuccessfulSyncAt?: string | null;
  pending: number;
  processing: number;
  failed: number;
  needsReview: number;
  stuckProcessing: number;
  maxPushAttempts: number;
  outboundReasons: (string | null)[];
  unconfirmedOrphans: number;
  anomalyActive?: boolean;
  handshakeBlockSync?: boolean;
  handshakeRecommendedAction?: string | null;
  handshakeReason?: string | null;
  handshakeCapturedAt?: string | null;
  persistenceState?: string;
  runtimeTarget?: string;
  circuitOpen?: boolean;
  syncInProgress?: boolean;
  networkOnline?: boolean | null;
  authMode?: string | null;
  ownerSnapshotFailed?: boolean;
}

type Likely = 'healthy' | 'temporal' | 'needs_attention' | 'unclear';
type Confidence = 'high' | 'medium' | 'low';

/**
 * A row with one of these reasons waits for a person, so it outranks the reasons that are retried.
 */
const TERMINAL_REASONS = ['needs_review', 'non_retriable', 'version_conflict'];

/**
 * Callers write reasons as `condition && text`; the filter drops those whose condition did not
 * hold, and the order of the rest is kept.
 */
function verdict(likely: Likely, confidence: Confidence, reasons: (string | false | undefined)[], nextStep: string) {
  return { likely, confidence, reasons: reasons.filter((reason) => typeof reason === 'string'), nextStep };
}

/**
 * Null means that the handshake has nothing to say and the next judge decides. `age` is the
 * minutes since the last successful sync.
 */
function judgeHandshake(input: DiagnosticTriageInput, age: number | null) {
  const { handshakeBlockSync: blocks, handshakeRecommendedAction: action, handshakeReason: reason } = input;
  // These two actions ask for a fix on the device, so a later sync does not cancel them.
  const wantsFix = action === 'repair_device' || action === 'update_app';
  const [syncedAt, capturedAt] = [parseTimeMs(input.lastSuccessfulSyncAt), parseTimeMs(input.handshakeCapturedAt)];
  const syncedSince = syncedAt !== null && capturedAt !== null && syncedAt >= capturedAt;
  // A warning captured 20 minutes ago with a sync 10 minutes ago is superseded. With the last sync
  // 60 minutes old or more, the block stands again.
  const superseded = blocks && !wantsFix && syncedSince && age !== null && age < 60;
  const { pending, processing, failed, needsReview, unconfirmedOrphans, stuckProcessing } = input;
  // Used only to tell an empty queue from one with work in it, so a row counted under two headings
  // does no harm.
  const open = pending + processing + failed + needsReview + unconfirmedOrphans + stuckProcessing;

  if (superseded && open === 0 && !input.anomalyActive) {
    return verdict(
      'healthy',
      'high',
      [`A later successful sync with a clear queue superseded the earlier ${reason || 'handshake'} warning.`],
      'No repair is needed unless the warning returns after the next sync.',
    );
  }
  // A superseded warning with work still open ends here too: with 1 pending row and a sync 10
  // minutes ago, judgeProgress then answers `temporal`.
  if (!wantsFix && (!blocks || superseded)) return null;
  const blocking = `Handshake is blocking sync on this till${reason ? ` (${reason})` : ''}.`;
  return verdict(
    'needs_attention',
    'high',
    [action && action !== 'none' ? `Handshake recommended ${action}.` : blocking],
    'Open Quick Fix on this till. Do not wipe if the outbound queue still has sales.',
  );
}

function judgeRefusals({ outboundReasons, needsReview, maxPushAttempts }: DiagnosticTriageInput) {
  // The Set removes repeats, so two `non_retriable` and one `needs_review` are listed once each. A
  // null reason becomes an empty string, which is not on the list.
  const terminal = [...new Set(outboundReasons)].filter((reason) => TERMINAL_REASONS.includes(reason ?? ''));
  const isParked = needsReview > 0 || terminal.length > 0;
  const isExhausted = maxPushAttempts >= MAX_PUSH_ATTEMPTS;
  // Comes before the check on attempts, so a row at the limit because of a server fault is still
  // reported as temporary. A parked row takes precedence over both.
  if (!isParked && outboundReasons.includes('server_fault')) {
    return verdict(
      'temporal',
      'medium',
      ['Outbound row(s) failed on a server-engine error and will retry automatically after cooldown.'],
      'Wait for the next automatic retry after the API is repaired. Do not tap Keep server.',
    );
  }
  if (!isParked && !isExhausted) return null;
  return verdict(
    'needs_attention',
    'high',
    [
      needsReview > 0 && `${needsReview} outbound row(s) need review (conflict or non-retriable).`,
      terminal.length > 0 && `Terminal retry reasons: ${terminal.join(', ')}.`,
      isExhausted && `A row has ${maxPushAttempts} server rejections (poison / dead-letter).`,
    ],
    'Inspect Needs review on the source till. Retry only rows without a terminal reason. Do not reinstall.',
  );
}

/**
 * Checks go from the sales at risk to the general setting, and the first hit is the only one
 * reported.
 */
function judgeLocalData({ unconfirmedOrphans, anomalyActive, persistenceState, runtimeTarget }: DiagnosticTriageInput) {
  const attention = (reason: string, nextStep: string) => verdict('needs_attention', 'medium', [reason], nextStep);
  if (unconfirmedOrphans > 0) {
    return attention(
      `${unconfirmedOrphans} local sale(s) look unsynced but have no upload marker (possible phantom backlog).`,
      'Do not wipe. Confirm upload_intent / outbox on this till; integrity runner should retire orphans.',
    );
  }
  if (anomalyActive) {
    return attention(
      'Post-sync count mismatch is still active on this till.',
      'Compare payload.sync.anomaly with a later Sync now. Marketplace order counts are not a mismatch.',
    );
  }
  // Refused storage raises attention only in a browser tab. The desktop app gets it as a side note
  // to a healthy verdict in judgeProgress.
  if (persistenceState !== 'denied' || runtimeTarget !== 'web-browser') return null;
  return attention(
    'Browser refused persistent storage — unsynced sales can be evicted.',
    'Move the orders station to the desktop app or Android. This is not an API outage.',
  );
}

/** Reached only when no row is parked and the local data is sound. */
function judgeProgress(input: DiagnosticTriageInput, age: number | null) {
  const { pending, failed, stuckProcessing, authMode } = input;
  // False for a till with no known sync time, whatever the window.
  const syncedWithin = (minutes: number) => age !== null && age < minutes;
  // Failed rows count as a passing problem only within 30 minutes of a good sync; the other three
  // signals do so at any age.
  if (input.circuitOpen || input.syncInProgress || stuckProcessing > 0 || (failed > 0 && syncedWithin(30))) {
    return verdict(
      'temporal',
      'medium',
      [
        input.syncInProgress && 'A sync cycle is in progress.',
        input.circuitOpen && 'Circuit breaker is open (recent transport failures; will retry).',
        stuckProcessing > 0 && `${stuckProcessing} row(s) stuck in processing — next cycle should reclaim them.`,
        failed > 0 && `${failed} failed row(s) have no terminal reason — likely a network blip or quit mid-cycle.`,
      ],
      'Ask them to sign back in and wait one successful sync. If the same rows remain, then treat as needs attention.',
    );
  }
  if (pending > 0 && failed === 0 && syncedWithin(15)) {
    return verdict(
      'temporal',
      'medium',
      [`${pending} item(s) waiting to upload after a recent successful sync.`],
      'These should flush on the next cycle. No backend change unless they are still pending after Sync now.',
    );
  }
  // Exactly 1440 minutes is not yet too old: with 3 pending rows that falls through to `unclear`,
  // and 1441 gets here.
  if (age !== null && age > 1440 && pending + failed > 0) {
    return verdict(
      'needs_attention',
      'medium',
      [`Last successful sync was ${age} minutes ago and the outbox is not empty.`],
      'Confirm API host/environment and socket. Then Sync now on the source till.',
    );
  }
  // An unknown age passes, so a till with an empty queue and no recorded sync is healthy. One that
  // last synced an hour or more ago is not vouched for and goes on to `unclear`.
  if (pending + failed === 0 && (age === null || age < 60)) {
    return verdict(
      'healthy',
      'medium',
      [
        'Outbound queue is clear and there is no active sync anomaly.',
        input.persistenceState === 'denied' &&
          input.runtimeTarget === 'web-desktop-host' &&
          'The desktop app’s persistent-storage request was denied. That is usually a missing permission of its web session, not lost data; restarting the desktop app helps.',
      ],
      'This report is likely a false alarm, a recovered blip, or a misunderstanding. Ask what they expected to see.',
    );
  }
  const hints = [
    input.networkOnline === false && 'Till was offline when the report was built.',
    (authMode === 'offline' || authMode === 'reauth_required') && `Auth mode is ${authMode}.`,
    failed > 0 && `${failed} failed outbound row(s) without a clear terminal reason.`,
    pending > 0 && `${pending} pending upload(s).`,
  ];
  // Reached when nothing above fits, which makes this judge the one that does not return null. The
  // stock sentence fills in when there is no hint, so the reasons are not left empty.
  return verdict(
    'unclear',
    'low',
    hints.some(Boolean) ? hints : ['Not enough signal to classify this as an incident.'],
    'Use outbound errors, last successful sync, and API host before paging backend. One store only usually means device-local.',
  );
}

/**
 * Built once and reused, so its `reasons` array is shared between reports and must not be changed
 * in place.
 */
const UNREADABLE = verdict(
  'unclear',
  'low',
  ['Could not read the local sync snapshot while building this report.'],
  'Treat counts as incomplete. Ask the till to open Sync status and send a second report.',
);

export function buildDiagnosticTriage(input: DiagnosticTriageInput) {
  const { pending, processing, failed, needsReview, unconfirmedOrphans } = input;
  const [from, to] = [parseTimeMs(input.lastSuccessfulSyncAt), parseTimeMs(input.generatedAt)];
  // Null when either time is missing or cannot be parsed. A sync time later than the report, as
  // with a clock that was changed, gives 0 rather than a negative age. Rounding makes 90 seconds 2
  // minutes.
  const age = from === null || to === null ? null : Math.max(0, Math.round((to - from) / MINUTE_MS));
  // The first judge that does not return null wins, so the order is the ranking: handshake,
  // refused rows, local data, progress. A failed snapshot skips them all, because zeros from an
  // unread queue would look like a healthy till.
  const judged = input.ownerSnapshotFailed
    ? UNREADABLE
    : (judgeHandshake(input, age) ?? judgeRefusals(input) ?? judgeLocalData(input) ?? judgeProgress(input, age));
  // The raw counts and age go along with the verdict even when the snapshot failed, so the reader
  // can weigh the guess against them.
  return {
    heuristic: true,
    ...judged,
    lastSuccessfulSyncAgeMinutes: age,
    counts: { pending, processing, failed, needsReview, unconfirmedOrphans },
  };
}
