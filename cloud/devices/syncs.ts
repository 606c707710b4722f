// How far each device had come with an outlet when it last spoke to the cloud.

import { DAY_MS, parseTimeMs } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { signedInSinceMs } from '../members/sign-ins.ts';
import { findDevice } from './admission.ts';

const idOf = (cloud: Cloud, storeId: string): string => `${cloud.deviceKey}:${storeId}`;

export function lastSyncOf(cloud: Cloud, storeId: string) {
  const {
    made_after_ms = 0,
    heard_ms = 0,
    unsent_since_ms = 0,
  } = cloud.db.get('device_syncs', idOf(cloud, storeId)) ?? {};
  return { madeAfterMs: made_after_ms, heardMs: heard_ms, unsentSinceMs: unsent_since_ms };
}

/** Nobody works offline on a till before their first sign-in there, which takes a network. A client may name no till. */
export const firstSeenMs = (cloud: Cloud, storeId: string): number =>
  parseTimeMs(findDevice(cloud, storeId, cloud.deviceKey ?? '')?.created_at) ?? cloud.now();

/** Whoever works, by its author: everybody may read the ids of the outlet's devices, also of those that lie in a drawer. */
const begunMs = (cloud: Cloud, storeId: string): number =>
  signedInSinceMs(cloud, cloud.deviceKey, cloud.userId ?? '', storeId);

/**
 * Up to then the device had sent all that was made on it. That an upload does not get through, although it is in touch, is
 * believed for a day.
 */
export function sentUntilMs(cloud: Cloud, storeId: string): number {
  const { madeAfterMs, unsentSinceMs } = lastSyncOf(cloud, storeId);
  const dayAgoMs = cloud.now() - DAY_MS;
  const isDoubted = unsentSinceMs > 0 && unsentSinceMs < dayAgoMs;
  return Math.max(madeAfterMs || firstSeenMs(cloud, storeId), begunMs(cloud, storeId), isDoubted ? dayAgoMs : 0);
}

/** What held before then, the device can't go by: it has heard better, or was not there yet. */
export const heardSinceMs = (cloud: Cloud, storeId: string): number =>
  Math.max(lastSyncOf(cloud, storeId).heardMs || firstSeenMs(cloud, storeId), begunMs(cloud, storeId));

/**
 * A device sends all that it has before it asks for news, at `askedMs`, or says that an upload did not get through.
 * Nobody gains by a lie: they could as well have kept the device off the network.
 */
export function noteNews(cloud: Cloud, storeId: string, askedMs: number, hasUnsent: boolean): void {
  const { madeAfterMs, unsentSinceMs } = lastSyncOf(cloud, storeId);
  const made_after_ms = hasUnsent ? madeAfterMs : Math.max(madeAfterMs, askedMs);
  const heard_ms = cloud.now();
  const unsent_since_ms = hasUnsent ? unsentSinceMs || heard_ms : 0;
  if (cloud.deviceKey)
    save(cloud, 'device_syncs', { id: idOf(cloud, storeId), made_after_ms, heard_ms, unsent_since_ms });
}

export function noteNewestRow(cloud: Cloud, storeId: string, made_after_ms: number): void {
  const isNewer = made_after_ms > lastSyncOf(cloud, storeId).madeAfterMs;
  if (cloud.deviceKey && isNewer) save(cloud, 'device_syncs', { id: idOf(cloud, storeId), made_after_ms });
}
