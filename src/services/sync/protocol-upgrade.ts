/*
 * Moves an outlet to a newer protocol in two stages: commitUpgrade empties the queue and asks the
 * cloud, then refreshAfterUpgrade downloads the outlet again. The second stage runs only after a
 * confirmed commit and first writes a recovery state. Failures in either stage come back as a
 * ProtocolOutcome instead of being thrown. refreshOutletAfterProtocolChange does the download
 * alone.
 */
import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { CURRENT_MAX_STORE_PROTOCOL_VERSION } from '#services/cloud/protocol-headers.ts';
import { invalidateBootstrapFreshness } from '#services/cloud/store-protocol.ts';
import { downloadAndBootstrapStore } from './download/store/download-store.ts';
import { flushCriticalOutboundBeforeUpgrade } from './push/flush.ts';
import {
  createUpgradeRefreshPendingState,
  getSyncRecoveryState,
  setSyncRecoveryState,
} from './recovery/recovery-state.ts';

/** `isRefused`: the cloud does not let this person into the outlet. */
type ProtocolOutcome = { ok: true } | { ok: false; error: string; isRefused?: true };

/** `tillStands`: what runs only fetches something, and people can go on selling. */
type OnProgress = (text: string, tillStands: boolean) => void;

const UPLOADS_WAITING =
  'This outlet still has sales or stock changes waiting to upload. Sync first, then try upgrading again.';
const NOT_COMMITTED = 'The outlet upgrade did not return a committed completion status. Try again.';

/**
 * The work is already running when it arrives here; this only turns its end into a value.
 * isRefused is present only for a 403, as spreading false adds no key.
 */
const outcomeOf = (work: Promise<unknown>, fallback: string): Promise<ProtocolOutcome> =>
  work.then(
    () => ({ ok: true }),
    (error) => ({
      ok: false,
      error: errorMessage(error, fallback),
      ...(hasApiStatus(error, 403) && { isRefused: true }),
    }),
  );

/**
 * A listener that throws is only logged, so a broken screen cannot break off an upgrade halfway.
 */
function report(onProgress: OnProgress | undefined, text: string, tillStands = false): void {
  try {
    onProgress?.(text, tillStands);
  } catch (error) {
    console.warn('[storeProtocol] Progress listener failed:', error);
  }
}

/** The cloud never moves an outlet whose sales and stock changes have not all arrived. */
async function commitUpgrade(storeId: string, onProgress?: OnProgress): Promise<void> {
  report(onProgress, 'Checking pending uploads…');
  // The flush has to come before the request: it sends what it can, and a single critical change
  // left over ends the upgrade here.
  const { remainingCritical } = await flushCriticalOutboundBeforeUpgrade();
  if (remainingCritical > 0) throw new UserError(UPLOADS_WAITING);

  report(onProgress, 'Upgrading this outlet…');
  const reply = await apiClient.post(apiPath`/stores/${storeId}/protocol/upgrade`, {
    max_store_protocol_version: CURRENT_MAX_STORE_PROTOCOL_VERSION,
  });
  // Only the boolean true counts. An empty reply or the text 'true' is treated as not committed,
  // and no download follows.
  if (asRecord(reply).upgrade_committed !== true) throw new UserError(NOT_COMMITTED);
}

/**
 * skipPreSync is true right after an upgrade, where commitUpgrade has just flushed the queue, and
 * false when the refresh runs alone.
 */
async function downloadAgain(storeId: string, skipPreSync: boolean): Promise<void> {
  await invalidateBootstrapFreshness(storeId);
  await downloadAndBootstrapStore(storeId, { force: true, skipPreSync });
}

async function refreshAfterUpgrade(storeId: string, onProgress?: OnProgress): Promise<void> {
  // Noted first: if the download fails, sync finishes the job later.
  await setSyncRecoveryState(storeId, createUpgradeRefreshPendingState(await getSyncRecoveryState(storeId)));
  report(onProgress, 'Refreshing outlet data on this device…', true);
  await downloadAgain(storeId, true);
}

/** Moves the outlet to the newest protocol that this build understands, and downloads it again. */
export async function upgradeOutletProtocol(storeId: string, onProgress?: OnProgress): Promise<ProtocolOutcome> {
  const committed = await outcomeOf(commitUpgrade(storeId, onProgress), 'Could not upgrade this outlet.');
  if (!committed.ok) return committed;
  // A failure from here on no longer means that the upgrade failed: the cloud has committed it,
  // and the fallback text says so.
  return outcomeOf(
    refreshAfterUpgrade(storeId, onProgress),
    'Upgrade succeeded but this device could not refresh outlet data.',
  );
}

export function refreshOutletAfterProtocolChange(storeId: string, onProgress?: OnProgress): Promise<ProtocolOutcome> {
  report(onProgress, 'Refreshing outlet data…', true);
  return outcomeOf(downloadAgain(storeId, false), 'Could not refresh outlet data.');
}
