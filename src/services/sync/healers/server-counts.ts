// The cloud's own figures for an outlet, which the device compares its copy with.
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';

/** Any figure may be missing. */
export type ServerCounts = JsonRecord;

let lastPull: { counts: ServerCounts; at: number; storeId?: string } | null = null;

export function setLastPullServerCounts(counts: ServerCounts | null | undefined, storeId?: string): void {
  if (counts) lastPull = { counts, at: nowMs(), storeId };
}

/** Name the outlet, and those of another one are not returned. */
export function getLastPullServerCounts(maxAgeMs = 5 * MINUTE_MS, storeId?: string | null): ServerCounts | null {
  if (!lastPull || msSince(lastPull.at) > maxAgeMs) return null;
  return storeId && lastPull.storeId && storeId !== lastPull.storeId ? null : lastPull.counts;
}

export function clearLastPullServerCounts(): void {
  lastPull = null;
}

/** Null when the cloud has none to give; throws when it can't be asked. */
export async function fetchServerCounts(storeId: string): Promise<ServerCounts | null> {
  const headers = { 'X-Store-Id': storeId, 'X-Tenant-Id': storeId };
  const counts = asRecord(await apiClient.get('/sync/counts', headers, { skipSessionInvalidation: true }));
  return Object.keys(counts).length > 0 ? counts : null;
}
