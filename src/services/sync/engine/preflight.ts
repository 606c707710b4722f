// What must hold before anything is sent: a session that the cloud accepts, and agreement on the shape of the data.
import { getLocalSchemaBaselineBreach } from '#db/baseline.ts';
import { singleFlight } from '#lib/async.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import {
  ensureActiveServerSession,
  noteTokenRejected,
  type ServerSessionState,
} from '#services/auth/session/server-session.ts';
import { isLocalSchemaFaultStuck } from '#services/outbox/schema-faults.ts';
import { setAuthMode, useAuthStore } from '#state/auth-store.ts';
import {
  clearSchemaDriftAfterPassingHandshake,
  getPendingPullUserMessage,
  useSyncAttentionStore,
} from '#state/sync-attention-store.ts';
import { runSchemaHandshake } from '../handshake/schema-handshake.ts';

const HANDSHAKE_HOLDS_MS = 15 * MINUTE_MS;

export function applySessionCheckToAuthMode(status: ServerSessionState): void {
  const { isAuthenticated, authMode } = useAuthStore.getState();
  if (!isAuthenticated || status === 'unavailable') return;
  // Somebody who signed in offline never had a session. Whether the cloud is back is not known here.
  if (status === 'missing' && authMode === 'offline') return;
  const next = status === 'missing' ? 'reauth_required' : 'online';
  if (next !== authMode) setAuthMode(next);
}

export async function noteSessionRejected(sessionId: string | null): Promise<void> {
  // The user signed in again meanwhile: the refusal belongs to the previous session.
  if (sessionId !== (await secureStorage.getAuthSessionId())) return;
  noteTokenRejected(await secureStorage.getAuthToken());
  applySessionCheckToAuthMode('missing');
}

export async function checkServerSession(): Promise<ServerSessionState> {
  const state = await ensureActiveServerSession();
  applySessionCheckToAuthMode(state);
  return state;
}

let agreed: { who: string; at: number } | null = null;

/** Returns why sync must not run, or null. An agreement holds for a while, so a quiet cycle does not ask again. */
export async function checkContract(storeId: string | null): Promise<string | null> {
  const deviceId = await getOrCreateDeviceId();
  const who = [deviceId, storeId, await secureStorage.getUserId(), await secureStorage.getAuthSessionId()].join();
  if (agreed?.who === who && msSince(agreed.at) < HANDSHAKE_HOLDS_MS) return null;

  const handshake = await runSchemaHandshake({ deviceId, storeId });
  const attention = useSyncAttentionStore.getState();
  if (handshake.blockSync) {
    const reason = handshake.reason === 'remote_capability_failed' ? 'server_update' : 'client_upgrade_required';
    attention.markPendingPull(reason, handshake.upgradeMessage);
    return getPendingPullUserMessage(reason, handshake.upgradeMessage);
  }
  if (handshake.requiresAttention) attention.markPendingPull('schema_drift');
  else if (!(await isLocalSchemaFaultStuck())) {
    clearSchemaDriftAfterPassingHandshake(handshake, { baselineBreached: getLocalSchemaBaselineBreach() !== null });
  }
  if (handshake.reason !== 'request_failed') agreed = { who, at: nowMs() };
  return null;
}

export const measureClock = singleFlight(
  async (): Promise<void> => void (await checkContract(await secureStorage.getCurrentStoreId())),
);
