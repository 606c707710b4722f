// After a cycle the device tells the cloud how its sync fares.
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { noteAcceptedUpload } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import type { SyncCycleResult } from '#services/outbox/cycle-result.ts';
import { isLocalSchemaFaultStuck } from '#services/outbox/schema-faults.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { anomalyValuesPayload, listAnomalyKinds } from './anomaly-rules.ts';
import { useSyncAnomalyStore } from './anomaly-store.ts';

/**
 * The stored details count only while the anomaly is active, and an empty list of kinds is sent as
 * null.
 */
export function buildSyncHealthDivergenceFields() {
  const { isAnomalyActive, anomalyDetails } = useSyncAnomalyStore.getState();
  const details = isAnomalyActive ? anomalyDetails : null;
  const kinds: string[] = listAnomalyKinds(details);
  const values = anomalyValuesPayload(details);
  return {
    divergence_kinds: kinds.length > 0 ? kinds : null,
    last_digest_client: values?.lastDigestClient ?? null,
    last_digest_server: values?.lastDigestServer ?? null,
  };
}

/**
 * The outbox summary is preferred. If it can't be read, the figures of the cycle stand in and the
 * review count is 0.
 */
async function readCounts(cycle: SyncCycleResult) {
  const summary = await getSummary().catch(() => null);
  const pending = summary ? summary.pending + summary.processing : Math.max(0, cycle.queueDepthAfter);
  // Failed uploads that need no review still count as waiting. With 3 pending, 1 processing and 5
  // failed, 2 of these for review, `pending_count` is 4 and `waiting_count` is 4 + 3 = 7.
  return {
    pending_count: pending,
    failed_count: summary?.failed ?? cycle.failed,
    waiting_count: pending + (summary ? Math.max(0, summary.failed - summary.needsReview) : 0),
    needs_review_count: summary?.needsReview ?? 0,
  };
}

/** Null when the device has no id to give. */
export async function buildSyncHealthHeartbeat(cycle: SyncCycleResult) {
  const device_id = await getOrCreateDeviceId().catch(() => null);
  if (!device_id) return null;
  // A cycle whose message starts with “Pull failed” does not count as a push by its status alone;
  // it needs at least one upload that succeeded.
  const wentThrough = ['success', 'partial'].includes(cycle.status) && !cycle.errorMessage?.startsWith('Pull failed');
  const divergence = buildSyncHealthDivergenceFields();
  // If the check itself fails, the fault counts as absent and the heartbeat still goes out.
  if (await isLocalSchemaFaultStuck().catch(() => false)) {
    divergence.divergence_kinds = [...(divergence.divergence_kinds ?? []), 'schema_fault_stuck'];
  }
  return {
    device_id,
    last_push_at: wentThrough || cycle.succeeded > 0 ? cycle.timestamp : null,
    last_pull_at: cycle.pullSuccess ? cycle.timestamp : null,
    last_error: cycle.errorMessage ?? null,
    ...(await readCounts(cycle)),
    ...divergence,
  };
}

/**
 * Never rejects: whatever fails on the way is only logged. Nothing is sent without a current store
 * or a device id, and the upload is noted as accepted only after the post has succeeded.
 */
export async function reportSyncHealthHeartbeat(cycle: SyncCycleResult): Promise<void> {
  try {
    if (!(await secureStorage.getCurrentStoreId())) return;
    const heartbeat = await buildSyncHealthHeartbeat(cycle);
    if (!heartbeat) return;
    await apiClient.post('/sync/health/heartbeat', heartbeat);
    // A till without sales has nothing else to send.
    await noteAcceptedUpload();
  } catch (error) {
    console.warn('[sync-health-heartbeat] Failed to report cycle heartbeat', error);
  }
}
