import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getBootstrapMetadata } from '#services/cloud/bootstrap-metadata.ts';
import type { AuthStoreState } from '#state/auth-store.ts';
import { authHooks } from '../hooks.ts';
import { loadSelectedStore } from '../selected-store.ts';
import { type ConvergenceContext, getTransientCriticalConvergenceWarning } from './convergence-warning.ts';

/** How long to wait before the sync continues in the background. */
const CONVERGENCE_WAIT_MS = 8 * SECOND_MS;

type OutletState = Pick<AuthStoreState, 'selectedStore' | 'currentStoreId' | 'cachedStoreIds'>;

/** Null: the user is signed in without an outlet. */
export async function rememberOutlet(userId: string, storeId: string | null): Promise<void> {
  if (storeId) {
    await secureStorage.setCurrentStoreIdForUser(userId, storeId);
    await secureStorage.addStoreIdForUser(userId, storeId);
  } else {
    await secureStorage.clearCurrentStoreIdForUser(userId);
    await secureStorage.clearLegacyGlobalStoreId();
  }
}

/** The outlet that the user last worked in, else the first they opened on this device. */
export async function restoreUserStoreState(userId: string | null): Promise<OutletState> {
  const cachedStoreIds = await secureStorage.getStoreIdsForUser(userId);
  const last = await secureStorage.getCurrentStoreIdForUser(userId);
  const currentStoreId = cachedStoreIds.find((id) => id === last) ?? cachedStoreIds[0] ?? null;
  // Requests take their outlet from secure storage, so it must name the one on the screen.
  if (userId && currentStoreId !== last) await rememberOutlet(userId, currentStoreId);
  if (!currentStoreId) return { selectedStore: null, currentStoreId, cachedStoreIds };
  const row = await attempt('[AuthStore] Failed to read local store while restoring session', () =>
    loadSelectedStore(currentStoreId),
  );
  return { selectedStore: row ?? null, currentStoreId, cachedStoreIds };
}

/** A `stores` row is no proof of a download: sign-in creates one too, without any products. */
export const isOutletDownloaded = async (storeId: string | null): Promise<boolean> =>
  storeId !== null && (await getBootstrapMetadata(storeId)) !== null;

/** Brings the outlet up to date before work begins; returns the result as fields of the auth store. */
export async function runCriticalConvergence(storeId: string | null, context: ConvergenceContext) {
  const stillRunning = { warning: getTransientCriticalConvergenceWarning(context), lastCriticalConvergenceAt: null };
  const outcome =
    storeId && (await isOnline())
      ? await attempt('[AuthStore] Critical convergence failed', () =>
          withTimeoutOr(authHooks.converge(storeId, context), CONVERGENCE_WAIT_MS, stillRunning),
        )
      : null;
  return {
    offlineRecoveryMessage: outcome?.warning ?? null,
    criticalConvergenceWarning: outcome?.warning ?? null,
    lastCriticalConvergenceAt: outcome?.lastCriticalConvergenceAt ?? null,
  };
}
