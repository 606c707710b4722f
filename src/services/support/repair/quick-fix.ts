// The action behind each kind of quick fix.
import { isDatabaseDamaged } from '#db/damage.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { mapDeviceActionToQuickFixKind } from '#services/cloud/quick-fix.ts';
import { listOutletsSavedHere } from '#services/sync/download/store/local-status.ts';
import { healthFromHandshakeResponse } from '#services/sync/handshake/device-health.ts';
import { refreshOutletAfterProtocolChange, upgradeOutletProtocol } from '#services/sync/protocol-upgrade.ts';
import type { QuickFixKind } from '#state/quick-fix-store.ts';
import { updateAppAndWait } from './app-files.ts';
import { fixDeviceAndWait } from './fix-device.ts';
import { saveMySalesBeforeWipe } from './offline-data.ts';
import {
  failed,
  isAppTooOld,
  type OnProgress,
  type QuickFixResult,
  reporterFor,
  shakeHands,
  succeeded,
  type UntilFree,
} from './steps.ts';
import { getRecoveryRuntime } from './texts.ts';

/**
 * Without a kind, or with 'manual', the answer is refresh_device. A kind that names its action
 * comes through as it is.
 */
export const resolveManualQuickFixKind = (kind: QuickFixKind | '' | null): QuickFixKind =>
  !kind || kind === 'manual' ? 'refresh_device' : kind;

/** Null when nothing is wrong. An open outlet is refreshed all the same, as its figures may be what somebody doubts. */
async function diagnose(): Promise<QuickFixKind | null> {
  const handshake = await shakeHands();
  const { recommended_action: action } = healthFromHandshakeResponse(handshake.response, {
    localCapabilityFailed: handshake.reason === 'local_capability_failed',
    missing: handshake.localCapability?.missing,
    storageFailed: await isDatabaseDamaged(),
  });
  // An action from the health check goes first: an app that is too old decides here only when that
  // check asks for nothing.
  if (action === 'none' && isAppTooOld(handshake)) return 'update_app';
  // Null takes all three: no action, a handshake that is ok, and no open outlet. A failed
  // handshake goes on to the line below, even with no outlet open.
  if (action === 'none' && handshake.ok && !(await secureStorage.getCurrentStoreId())) return null;
  return resolveManualQuickFixKind(mapDeviceActionToQuickFixKind(action));
}

async function upgradeOutlet(report: OnProgress): Promise<QuickFixResult> {
  const storeId = await secureStorage.getCurrentStoreId();
  if (!storeId) return failed(report, 'Select an outlet first.');
  // The flag picks the phase, 'receiving' being the one that the repairs report while selling can
  // still go on.
  const outcome = await upgradeOutletProtocol(storeId, (text, tillStands) =>
    report(tillStands ? 'receiving' : 'updating_app', text),
  );
  return outcome.ok ? succeeded(report) : failed(report, outcome.error);
}

/** Without an open outlet it is every one that this device holds. */
async function refreshOutlets(report: OnProgress): Promise<QuickFixResult> {
  const openId = await secureStorage.getCurrentStoreId();
  const storeIds = openId ? [openId] : (await listOutletsSavedHere()).map(({ id }) => id);
  const saved = openId ? await saveMySalesBeforeWipe(report) : { ok: true as const };
  if (!saved.ok) return failed(report, saved.error);
  const refusals: string[] = [];
  for (const storeId of storeIds) {
    const outcome = await refreshOutletAfterProtocolChange(storeId, (text) => report('receiving', text));
    if (outcome.ok) continue;
    // An error other than a refusal ends the run at once. Outlets refreshed before it are not
    // undone, and those after it are not tried.
    if (!outcome.isRefused) return failed(report, outcome.error);
    // On a shared till some may be other people's.
    refusals.push(outcome.error);
  }
  const [refusal] = refusals;
  // Two outlets with one refusal count as done; with two refusals the first is the error shown.
  // With no outlets there is no refusal, so that succeeds too.
  return refusal && refusals.length === storeIds.length ? failed(report, refusal) : succeeded(report);
}

export async function runQuickFixAction(
  kind: QuickFixKind,
  onProgress?: OnProgress,
  untilFree?: UntilFree,
): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  // Null can only come from diagnose. It never gives 'manual' back, as resolveManualQuickFixKind
  // turns that into refresh_device.
  switch (kind === 'manual' ? await diagnose() : kind) {
    case null:
      return succeeded(report);
    case 'wait_for_owner':
      // No phase is reported and nothing on the device changes, so ok says only that no step
      // failed.
      return { ok: true, runtime: getRecoveryRuntime() };
    case 'update_app':
      return updateAppAndWait(report, untilFree);
    case 'upgrade_outlet':
      return upgradeOutlet(report);
    case 'storage_full':
      return (await import('../room.ts')).freeSpaceAndWait(report);
    case 'refresh_device':
      return refreshOutlets(report);
    // Takes 'repair_device' and every kind not named above, so a new kind without its own case
    // ends in the full repair.
    default:
      return fixDeviceAndWait(report, untilFree);
  }
}
