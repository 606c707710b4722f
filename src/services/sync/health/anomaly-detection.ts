// After the healers have run: is anything still different from the cloud, or stuck on its way there?
import { sharedDb } from '#db/connection.ts';
import { DAY_MS, MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { outletEntered, sessionEnded } from '#services/auth/hooks.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { openRowCount } from '#services/outbox/summary.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { detectServerCatalogDrift } from '../healers/catalog-drift.ts';
import { getLastPullServerCounts, type ServerCounts } from '../healers/server-counts.ts';
import { detectServerBalancesDrift, detectServerInventoryDrift } from '../healers/stock-refresh.ts';
import { type AnomalyDetails, listAnomalyKinds } from './anomaly-rules.ts';
import { resetAnomalySnoozeHydration, useSyncAnomalyStore } from './anomaly-store.ts';

/**
 * Spaces the comparisons only while the last one found nothing. After a difference each cycle that
 * may compare does so, so that a healed one is cleared without waiting.
 */
const COMPARE_EVERY_MS = 5 * MINUTE_MS;
const STALE_AFTER_MS = DAY_MS;

/**
 * A function, so that each reset takes the time anew. With comparedAt at 0 the first comparison is
 * due at once, while pulledAt starts at the present, so a fresh session is not stale before it has
 * had a day to pull.
 */
const begin = () => ({ comparedAt: 0, pulledAt: nowMs(), agreedOn: '', differences: {} as AnomalyDetails });
let last = begin();

/**
 * What was found for one outlet or session must not be held against the next. The snooze marks go
 * too, so the stored snooze is read again for whichever outlet comes up.
 */
function forget(): void {
  last = begin();
  useSyncAnomalyStore.setState(useSyncAnomalyStore.getInitialState());
  resetAnomalySnoozeHydration();
}
sessionEnded.subscribe(forget);
outletEntered.subscribe(forget);

/**
 * Only the stock table that is canonical for the outlet is compared, and its mismatch goes under
 * the matching field. Agreement leaves false or null, which listAnomalyKinds() passes over. For
 * stock only the quantity decides: a differing row count with equal sums is not reported.
 */
async function compare(storeId: string, counts: ServerCounts): Promise<AnomalyDetails> {
  const byLocation = await isBalancesCanonical(storeId);
  const stock = await (byLocation ? detectServerBalancesDrift : detectServerInventoryDrift)(sharedDb, storeId, counts);
  const catalog = await detectServerCatalogDrift(sharedDb, storeId, counts);
  const digests = { local: catalog.localDigest, server: firstText(counts.products_id_digest) ?? '' };
  return {
    productsMismatch: catalog.serverCountMismatch && { local: catalog.localSellableCount, server: counts.products },
    productsDigestMismatch: catalog.serverDigestMismatch ? digests : null,
    [byLocation ? 'locationBalanceMismatch' : 'inventoryMismatch']: stock.serverQuantityMismatch && stock,
  };
}

/** Comparing reads whole tables, so figures that agreed are not compared again, and new ones only now and then. */
async function lookForDifferences(storeId: string, counts: ServerCounts): Promise<void> {
  const figures = JSON.stringify(counts);
  const { isAnomalyActive, setResolutionState } = useSyncAnomalyStore.getState();
  const differed = listAnomalyKinds(last.differences).length > 0;
  const isDue = msSince(last.comparedAt) >= COMPARE_EVERY_MS;
  // After agreement, the same figures are never compared again, and new ones wait until five
  // minutes have passed since the last comparison. A standing difference skips both conditions.
  if (!differed && (figures === last.agreedOn || !isDue)) return;
  // triggerAnomaly() puts this back to idle and clearAnomaly() resets it, and one of them follows
  // in the same cycle.
  if (isAnomalyActive) setResolutionState('checking');
  // A failed read is turned into a finding of its own. It counts as a difference, so the next
  // cycle that may compare tries again.
  const differences = await compare(storeId, counts).catch((error): AnomalyDetails => {
    console.warn('[SyncAnomaly] Could not read the local figures', error);
    return { localQueryFailed: true };
  });
  // The figures are remembered only if both sides agreed; the empty text equals no JSON, so a
  // difference never passes for agreement. Spreading the old value keeps pulledAt.
  last = {
    ...last,
    comparedAt: nowMs(),
    differences,
    agreedOn: listAnomalyKinds(differences).length > 0 ? '' : figures,
  };
}

export async function verifyAfterSyncCycle({
  pullSuccess,
  storeId,
}: {
  pullSuccess: boolean;
  storeId: string | null;
}): Promise<void> {
  if (!storeId) return;
  // Being offline is no anomaly, however long it lasts.
  if (pullSuccess || !(await isOnline())) last.pulledAt = nowMs();
  const summary = await countChangesWaiting({
    userId: useAuthStore.getState().user?.id ?? null,
    decidesForAll: true,
  });
  // False after a failed pull; otherwise null when the counts are older than the default five
  // minutes or belong to another outlet. Either way nothing is compared.
  const counts = pullSuccess && getLastPullServerCounts(undefined, storeId);
  // While changes wait to go up, the two sides differ for a good reason.
  if (counts && openRowCount(summary) === 0) await lookForDifferences(storeId, counts);

  // The last findings are carried along in cycles that compare nothing, so an anomaly does not
  // vanish just because changes are waiting or the pull failed. The uploads and the age of the
  // last pull are judged afresh each time.
  const details: AnomalyDetails = {
    ...last.differences,
    storeId,
    pendingErrorsCount: summary.needsReview,
    verificationStale: nowMs() - last.pulledAt > STALE_AFTER_MS,
  };
  // Read only now, since the state may have changed during the awaits above. Clearing is kept to
  // an active anomaly because it also deletes the stored snooze.
  const { isAnomalyActive, triggerAnomaly, clearAnomaly } = useSyncAnomalyStore.getState();
  if (listAnomalyKinds(details).length > 0) triggerAnomaly(details);
  else if (isAnomalyActive) clearAnomaly();
}
