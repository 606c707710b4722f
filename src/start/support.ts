/*
 * Feeds error reports and the support log from the signals of other services. Failed requests and
 * printer faults go straight to the log, while cycle reports, the check after a sync and dead
 * letter reports load their modules when they are needed. Error reports are also tagged with the
 * store and the device, at start if the device has an id already, and again when the store
 * changes.
 */
import { attempt } from '#lib/attempt.ts';
import { cloudKnown } from '#platform/api-base-url.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiRequestFailed } from '#services/cloud/signals.ts';
import { printerFailed } from '#services/printing/diagnostics.ts';
import { loggingService } from '#services/support/logging-service.ts';
import {
  addObservabilityBreadcrumb,
  initObservability,
  setObservabilityUserContext,
} from '#services/support/observability.ts';
import { applyHooks } from '#services/sync/apply/hooks.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';
import { syncBreadcrumbs, syncCycleEnded } from '#services/sync/signals.ts';
import { useAuthStore } from '#state/auth-store.ts';

function wireErrorReports(): void {
  // The configuration names the server for them.
  void cloudKnown.then(initObservability);
  syncBreadcrumbs.subscribe(addObservabilityBreadcrumb);
  // Reads the store at the time of the call, and creates the device id if there is none yet. That
  // is why the callers below decide when it may run.
  const tagReports = async () =>
    setObservabilityUserContext({
      storeId: useAuthStore.getState().currentStoreId,
      deviceId: await getOrCreateDeviceId(),
    });
  // A new device gets its id with the first sign-in. A browser brings what is stored to disk once a minute after the
  // first time, so a session that came second would not outlive a power cut.
  void attempt('[Observability] Reports do not name this device', async () => {
    // Only looks whether an id exists: calling tagReports without this check would create one at
    // start.
    if (await secureStorage.getDeviceFingerprint()) await tagReports();
  });
  useAuthStore.subscribe(({ currentStoreId }, before) => {
    // The auth store reports its other changes too, and those need no new tag.
    if (currentStoreId !== before.currentStoreId) void tagReports();
  });
}

export function wireSupport(): void {
  wireErrorReports();
  apiRequestFailed.subscribe(({ error, path, method }) =>
    loggingService.logError(error, 'API Request', { endpoint: path, method }),
  );
  // The code becomes part of the source label, so a code of 'offline' would be logged under
  // 'Printer:offline'.
  printerFailed.subscribe(({ code, message, detail }) => loggingService.logError(message, `Printer:${code}`, detail));
  syncCycleEnded.subscribe(async (cycle) => (await import('#services/support/cycle-reports.ts')).reportCycle(cycle));
  engineHooks.hang({
    verifyAfterSyncCycle: async (cycle) =>
      (await import('#services/sync/health/anomaly-detection.ts')).verifyAfterSyncCycle(cycle),
  });
  applyHooks.hang({
    enqueueSyncDeadLetterSupportReports: async (letters) =>
      (await import('#services/support/diagnostic-reports.ts')).enqueueSyncDeadLetterSupportReports(letters),
  });
}
