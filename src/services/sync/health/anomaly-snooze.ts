// A dismissed anomaly stays quiet across a restart.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { asRecord } from '#lib/values.ts';

export const ANOMALY_SNOOZE_KEY_PREFIX = 'sync:anomaly_snooze:';

/**
 * The stored form. Raise the version when its meaning changes: the parser drops rows of any other
 * version.
 */
interface AnomalySnooze {
  version: 1;
  fingerprint: string;
  snoozedUntilMs: number;
}

export const anomalySnoozeKeyForStore = (storeId: string): string => ANOMALY_SNOOZE_KEY_PREFIX + storeId;

/**
 * Whatever is not a version 1 record with a fingerprint and a finite time counts as no snooze, so
 * a damaged row lets the anomaly speak. A time stored as text is refused too, as Number.isFinite()
 * does not convert. An expired snooze is still returned; isAnomalySnoozed() judges the time.
 */
export function parsePersistedAnomalySnooze(text: string | null): AnomalySnooze | null {
  const { version, fingerprint, snoozedUntilMs } = asRecord(text);
  if (version !== 1 || typeof fingerprint !== 'string' || !fingerprint) return null;
  return Number.isFinite(snoozedUntilMs) ? { version, fingerprint, snoozedUntilMs: Number(snoozedUntilMs) } : null;
}

export const readAnomalySnooze = async (storeId: string): Promise<AnomalySnooze | null> =>
  storeId ? parsePersistedAnomalySnooze(await getAppState(anomalySnoozeKeyForStore(storeId))) : null;

/**
 * Without an outlet nothing is stored, since the key would be the bare prefix.
 */
export async function writeAnomalySnooze(storeId: string, snooze: AnomalySnooze): Promise<void> {
  if (storeId) await setAppState(anomalySnoozeKeyForStore(storeId), JSON.stringify(snooze));
}

export async function clearAnomalySnooze(storeId: string): Promise<void> {
  if (storeId) await deleteAppState(anomalySnoozeKeyForStore(storeId));
}
