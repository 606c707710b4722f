// How far each device had come with an outlet when it last spoke to the cloud.

import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';

const idOf = (cloud: Cloud, storeId: string): string => `${cloud.deviceKey}:${storeId}`;

export function lastSyncOf(cloud: Cloud, storeId: string) {
  const { made_after_ms = 0, heard_ms = 0 } = cloud.db.get('device_syncs', idOf(cloud, storeId)) ?? {};
  return { madeAfterMs: made_after_ms, heardMs: heard_ms };
}

/**
 * A device sends all that it has before it asks for news, at `askedMs`, or says that an upload did not get through.
 * Nobody gains by a lie: they could as well have kept the device off the network.
 */
export function noteNews(cloud: Cloud, storeId: string, askedMs: number, hasUnsent: boolean): void {
  const { madeAfterMs } = lastSyncOf(cloud, storeId);
  const made_after_ms = hasUnsent ? madeAfterMs : Math.max(madeAfterMs, askedMs);
  if (cloud.deviceKey) save(cloud, 'device_syncs', { id: idOf(cloud, storeId), made_after_ms, heard_ms: cloud.now() });
}

export function noteNewestRow(cloud: Cloud, storeId: string, made_after_ms: number): void {
  const isNewer = made_after_ms > lastSyncOf(cloud, storeId).madeAfterMs;
  if (cloud.deviceKey && isNewer) save(cloud, 'device_syncs', { id: idOf(cloud, storeId), made_after_ms });
}
