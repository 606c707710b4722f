// The anomaly being watched, and whether the user is told of it yet.
import { create } from 'zustand';
import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import {
  ANOMALY_DISMISS_SNOOZE_MS,
  type AnomalyDetails,
  type AnomalySeverity,
  anomalyFingerprint,
  computeAnomalySeverity,
  hasPassedAnomalyGrace,
  isAnomalySnoozed,
  isBannerSeverity,
} from './anomaly-rules.ts';
import { clearAnomalySnooze, readAnomalySnooze, writeAnomalySnooze } from './anomaly-snooze.ts';

type ResolutionState = 'idle' | 'checking' | 'in_progress' | 'success';

/**
 * Both the starting state and what clearAnomaly() puts back. Since that drops the grace start as
 * well, an anomaly that returns after being cleared waits out the whole grace again.
 */
const QUIET = {
  isAnomalyActive: false,
  isResolutionSheetVisible: false,
  anomalyDetails: null as AnomalyDetails | null,
  anomalySeverity: null as AnomalySeverity | null,
  resolutionState: 'idle' as ResolutionState,
  dismissedFingerprint: null as string | null,
  snoozedUntilMs: null as number | null,
  watchingFingerprint: null as string | null,
  watchingStoreId: null as string | null,
  graceStartedAtMs: null as number | null,
};

interface AnomalyActions {
  triggerAnomaly(details: AnomalyDetails, now?: number): void;
  clearAnomaly(): void;
  showResolutionSheet(): void;
  hideResolutionSheet(options?: { snooze?: boolean }): void;
  clearDismissSnooze(): void;
  setResolutionState(state: ResolutionState): void;
}

const SNOOZE_FAILED = '[SyncAnomaly] The stored snooze could not be reached';

/** The outlets whose stored snooze this page has read. */
const hydrated = new Set<string>();

export const resetAnomalySnoozeHydration = (): void => hydrated.clear();

/**
 * Runs beside the trigger that started it, so the sheet may already be open when the stored snooze
 * arrives.
 */
async function hydrateSnooze(storeId: string): Promise<void> {
  const stored = await attempt(SNOOZE_FAILED, () => readAnomalySnooze(storeId));
  hydrated.add(storeId);
  if (!stored) return;
  const { fingerprint, snoozedUntilMs } = stored;
  // Closes a sheet that the stored snooze covers, but never opens one. The test uses the
  // fingerprint watched at this moment, not the one from when the read began.
  useSyncAnomalyStore.setState(({ isResolutionSheetVisible: visible, watchingFingerprint }) => ({
    dismissedFingerprint: fingerprint,
    snoozedUntilMs,
    isResolutionSheetVisible: visible && !isAnomalySnoozed(watchingFingerprint, fingerprint, snoozedUntilMs),
  }));
}

export const useSyncAnomalyStore = create<typeof QUIET & AnomalyActions>((set, get) => ({
  ...QUIET,
  triggerAnomaly(details, now = nowMs()) {
    const state = get();
    const storeId = details.storeId ?? '';
    const fingerprint = anomalyFingerprint(details, storeId);
    const severity = computeAnomalySeverity(details);
    // The same kinds at the same outlet keep their start, however the counts move. Any change of
    // kinds starts the grace anew: stock that has differed for two minutes and is then joined by
    // failed uploads waits three more.
    const graceStart = (state.watchingFingerprint === fingerprint ? state.graceStartedAtMs : null) ?? now;
    const snoozed = isAnomalySnoozed(fingerprint, state.dismissedFingerprint, state.snoozedUntilMs, now);
    // Decides only whether a closed sheet opens. One that is already open stays open through later
    // triggers, unless the severity falls to info.
    const isDue = !snoozed && hasPassedAnomalyGrace(graceStart, now);
    set({
      isAnomalyActive: true,
      isResolutionSheetVisible: isBannerSeverity(severity) && (state.isResolutionSheetVisible || isDue),
      anomalyDetails: details,
      anomalySeverity: severity,
      resolutionState: 'idle',
      watchingFingerprint: fingerprint,
      watchingStoreId: storeId || state.watchingStoreId,
      graceStartedAtMs: graceStart,
    });
    // Comes after set(), because the read compares the stored snooze with the fingerprint just put
    // under watch.
    if (storeId && !hydrated.has(storeId)) void hydrateSnooze(storeId);
  },
  clearAnomaly() {
    // Taken before set(QUIET), which wipes the outlet's id that the stored snooze is deleted by.
    const storeId = get().watchingStoreId ?? '';
    hydrated.delete(storeId);
    void attempt(SNOOZE_FAILED, () => clearAnomalySnooze(storeId));
    set(QUIET);
  },
  showResolutionSheet: () => set({ isResolutionSheetVisible: true }),
  // Hiding counts as a dismissal unless the caller says otherwise. The snooze lasts four hours and
  // holds for the present fingerprint, so a new kind of difference can still open the sheet.
  hideResolutionSheet({ snooze = true } = {}) {
    set({ isResolutionSheetVisible: false });
    if (!snooze) return;
    const { anomalyDetails, watchingStoreId } = get();
    const storeId = anomalyDetails?.storeId ?? watchingStoreId ?? '';
    const fingerprint = anomalyFingerprint(anomalyDetails, storeId);
    const snoozedUntilMs = nowMs() + ANOMALY_DISMISS_SNOOZE_MS;
    set({ dismissedFingerprint: fingerprint, snoozedUntilMs });
    // Marks the outlet as read, so that a later trigger does not start a read that could put an
    // older stored snooze over this one.
    hydrated.add(storeId);
    void attempt(SNOOZE_FAILED, () => writeAnomalySnooze(storeId, { version: 1, fingerprint, snoozedUntilMs }));
  },
  // Does not open the sheet itself. The grace start is untouched, so the next trigger can open it
  // at once if the three minutes are already over.
  clearDismissSnooze() {
    const { anomalyDetails, watchingStoreId } = get();
    set({ dismissedFingerprint: null, snoozedUntilMs: null });
    void attempt(SNOOZE_FAILED, () => clearAnomalySnooze(watchingStoreId ?? anomalyDetails?.storeId ?? ''));
  },
  setResolutionState: (resolutionState) => set({ resolutionState }),
}));

// The status glyph speaks of an anomaly only while the banner does not.
useSyncAnomalyStore.subscribe(({ anomalySeverity, anomalyDetails, isResolutionSheetVisible }) => {
  // Failed uploads take precedence; every other kind, products and settings included, is passed on
  // as 'stock'.
  const kind = anomalyDetails?.pendingErrorsCount ? 'uploads' : 'stock';
  const anomaly = isBannerSeverity(anomalySeverity) && !isResolutionSheetVisible ? kind : null;
  // This runs at every change of the store, so the attention store is written only when the value
  // differs, which spares its subscribers.
  if (anomaly !== useAttentionStore.getState().anomaly) useAttentionStore.setState({ anomaly });
});
