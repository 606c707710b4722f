// The state of this device, for support. It names nobody: no tokens, no customers, no payloads.
import { reportOf } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { type JsonRecord, truncate } from '#lib/values.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { getDeviceIdentity } from '#platform/device-identity.ts';
import { getStoragePersistenceSnapshot } from '#platform/storage-persistence.ts';
import { getBackgroundSyncConfig } from '#services/outbox/schedule.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { getPrinterDiagEvents } from '#services/printing/diagnostics.ts';
import { getPrinters } from '#services/printing/printer-list.ts';
import { breakerWaitMs } from '#services/sync/engine/circuit-breaker.ts';
import { getSyncLeaderStatusSnapshot } from '#services/sync/engine/leader.ts';
import { getLastSchemaHandshakeSnapshot } from '#services/sync/handshake/snapshot.ts';
import { useSyncAnomalyStore } from '#services/sync/health/anomaly-store.ts';
import { getDiagnosticsSnapshot } from '#services/sync/health/diagnostics.ts';
import {
  getOwnerSyncStatusSnapshot,
  type OutboundStatusItem,
  type OwnerSyncStatus,
} from '#services/sync/health/status.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getDeviceStorageSnapshot } from './device-storage.ts';
import { collectSupportEnvironment } from './environment.ts';
import { buildDiagnosticTriage } from './triage.ts';

/**
 * Who the bundle is about. A storeId given here wins over the store selected in the auth state,
 * and its name then comes from storeName alone, null if that is missing. Without a storeId, both
 * id and name come from the selected store.
 */
export interface BundleSubject {
  note: string | null;
  storeId?: string | null;
  storeName?: string | null;
}

/**
 * Caps the uploads written out in the bundle, not those that triage weighs: with 45 outbound
 * items, 30 are listed while maxPushAttempts and outboundReasons still cover all 45.
 */
const LISTED_UPLOADS = 30;

/**
 * Null stays null and an empty text stays empty; anything else is cut with a limit of 240.
 */
export const shortError = (message: string | null): string | null => message && truncate(message, 240);

/** A report is needed most when something is broken, so a section that fails only says why. */
async function section<T>(gather: () => T | Promise<T>): Promise<T | { error: string }> {
  try {
    // The await has to stay inside the try: returning the bare promise would let a rejection pass
    // the catch and fail the whole bundle. Since gather is also called in here, a synchronous
    // reader such as readPrinting is covered too.
    return await gather();
  } catch (error) {
    return { error: reportOf(error) };
  }
}

/**
 * Picks fields by name instead of spreading the item, so a field added to OutboundStatusItem stays
 * out of the bundle until someone lists it here. The raw error goes through shortError.
 */
const uploadFacts = (item: OutboundStatusItem) => ({
  entityType: item.entityType,
  entityId: item.entityId,
  operation: item.operation,
  syncStatus: item.syncStatus,
  pushAttempts: item.pushAttempts,
  retryPolicyReason: item.retryPolicyReason,
  lastError: shortError(item.rawError),
  createdAt: item.createdAt,
});

/**
 * Flattens the outbox status into the inputs for triage. A null status means that the section
 * failed; the counts then fall back to 0, and ownerSnapshotFailed is what tells this from a queue
 * that is really empty. The leading 0 in Math.max matters for an empty list, which would otherwise
 * give -Infinity; attempts of 2 and 5 give 5.
 */
const outboxSignals = (status: OwnerSyncStatus | null) => ({
  ...(status?.summary ?? { pending: 0, processing: 0, failed: 0, needsReview: 0 }),
  ownerSnapshotFailed: status === null,
  lastSuccessfulSyncAt: status?.pull.lastSuccessfulSyncAt,
  stuckProcessing: status?.processingDiagnostics.count ?? 0,
  maxPushAttempts: Math.max(0, ...(status?.outbound.map((item) => item.pushAttempts) ?? [])),
  outboundReasons: status?.outbound.map((item) => item.retryPolicyReason) ?? [],
  unconfirmedOrphans: status?.unconfirmedLocalOrphans ?? 0,
});

async function readDevice() {
  const { deviceId, fingerprint, label } = await getDeviceIdentity();
  // The fingerprint stands in when deviceId is null or undefined, so support still has something
  // to tell devices apart by.
  return { deviceId: deviceId ?? fingerprint, label };
}

/**
 * Copies three named fields of each printer, which keeps its other settings out of the bundle.
 */
const readPrinting = () => ({
  printers: getPrinters().map(({ name, isDefault, connectionFailures }) => ({ name, isDefault, connectionFailures })),
  events: getPrinterDiagEvents(),
});

export async function buildDiagnosticsBundle({ note, storeId, storeName }: BundleSubject): Promise<JsonRecord> {
  // Both stores are read before the first await, so the session and anomaly parts show the moment
  // the bundle was asked for, even if the user switches store while the rest is gathered.
  const { user, selectedStore, authMode } = useAuthStore.getState();
  const { isAnomalyActive, anomalySeverity, anomalyDetails } = useSyncAnomalyStore.getState();
  // These three run side by side. The two wrapped in section resolve to an object with an error
  // key on failure, hence the 'error' in … checks further down before their fields are used.
  const [supportEnvironment, status, persistence] = await Promise.all([
    collectSupportEnvironment(),
    section(getOwnerSyncStatusSnapshot),
    section(getStoragePersistenceSnapshot),
  ]);
  // Taken once and passed to triage too, so that the bundle and its verdict carry the same time.
  // The handshake, health and breaker values are likewise read once here and used in both places,
  // so the two can't disagree.
  const generatedAt = nowIso();
  const handshake = getLastSchemaHandshakeSnapshot();
  const health = syncEvents.getState();
  const circuitOpen = breakerWaitMs() > 0;
  // The awaits inside this literal run one after another, in the order written. URL.canParse
  // guards the host because new URL throws on a malformed address; the host is then null.
  return {
    generatedAt,
    note,
    environment: { environment: 'production', host: URL.canParse(API_BASE_URL) ? new URL(API_BASE_URL).host : null },
    store: storeId ? { id: storeId, name: storeName ?? null } : { id: selectedStore?.id, name: selectedStore?.name },
    session: { userId: user?.id, role: user?.role, authMode, openStoreId: selectedStore?.id },
    device: await section(readDevice),
    supportEnvironment,
    persistence,
    storage: await section(getDeviceStorageSnapshot),
    printing: await section(readPrinting),
    sync: {
      status:
        'error' in status ? status : { ...status, outbound: status.outbound.slice(0, LISTED_UPLOADS).map(uploadFacts) },
      figures: await section(getDiagnosticsSnapshot),
      health,
      schedule: getBackgroundSyncConfig(),
      circuitOpen,
      leader: await section(getSyncLeaderStatusSnapshot),
      handshake,
      anomaly: { active: isAnomalyActive, severity: anomalySeverity, details: anomalyDetails },
    },
    triage: buildDiagnosticTriage({
      ...outboxSignals('error' in status ? null : status),
      generatedAt,
      anomalyActive: isAnomalyActive,
      handshakeBlockSync: handshake?.blockSync,
      handshakeRecommendedAction: handshake?.recommendedAction,
      handshakeReason: handshake?.reason,
      handshakeCapturedAt: handshake?.capturedAt,
      persistenceState: 'error' in persistence ? 'unknown' : persistence.state,
      runtimeTarget: supportEnvironment.runtimeTarget,
      circuitOpen,
      syncInProgress: health.isSyncing,
      networkOnline: supportEnvironment.networkOnline,
      authMode,
    }),
  };
}
