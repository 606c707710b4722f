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
    unheard_since_ms = 0,
  } = cloud.db.get('device_syncs', idOf(cloud, storeId)) ?? {};
  return {
    madeAfterMs: made_after_ms,
    heardMs: heard_ms,
    unsentSinceMs: unsent_since_ms,
    unheardSinceMs: unheard_since_ms,
  };
}

const ownId = (cloud: Cloud, storeId: string, userId: string | null): string => `${idOf(cloud, storeId)}:${userId}`;

/**
 * Up to then this person had sent all that they had made on the device: what a colleague sends there, or says of it, tells nothing
 * of what waits for them. Undefined where they have yet to.
 */
export const ownSentUntilMs = (cloud: Cloud, storeId: string, userId: string): number | undefined =>
  cloud.db.get('device_syncs', ownId(cloud, storeId, userId))?.made_after_ms || undefined;

const HEARD_UNTIL = `SELECT max(heard_ms) FROM device_syncs
  WHERE (id = @device OR id > @device || ':' AND id < @device || ';') AND heard_ms BETWEEN 1 AND @until`;

/** When anybody has asked there for news last by then. Whoever signs in next sends what waits before they ask. */
export const heardUntilMs = (cloud: Cloud, storeId: string, until: number): number | undefined =>
  cloud.db.number(HEARD_UNTIL, { device: idOf(cloud, storeId), until }) || undefined;

function noteOwn(cloud: Cloud, storeId: string, { sentMs = 0, heardMs = 0, hasSold = false }): void {
  const id = ownId(cloud, storeId, cloud.userId);
  const known = cloud.db.get('device_syncs', id);
  const made_after_ms = Math.max(known?.made_after_ms ?? 0, sentMs);
  const heard_ms = Math.max(known?.heard_ms ?? 0, heardMs);
  const sold_ms = hasSold ? cloud.now() : known?.sold_ms;
  if (cloud.deviceKey && made_after_ms + heard_ms > 0)
    save(cloud, 'device_syncs', { id, made_after_ms, heard_ms, sold_ms });
}

const SOLD_HERE = `SELECT substr(id, length(@device) + 2) AS userId, sold_ms AS atMs FROM device_syncs
  WHERE id > @device || ':' AND id < @device || ';' AND sold_ms > @since`;

/** Who has lately sold on the device, and when last. Whoever sets up somebody's phone, or agrees to a price there, has not. */
export const soldHere = (cloud: Cloud, storeId: string, sinceMs: number): { userId: string; atMs: number }[] =>
  cloud.db.all(SOLD_HERE, { device: idOf(cloud, storeId), since: Math.max(sinceMs, cloud.now() - 30 * DAY_MS) });

/** A device that is in touch sends what it has and asks for news. That only one of the two gets through is believed for a day. */
function doubtedMs(cloud: Cloud, sinceMs: number): number {
  const dayAgoMs = cloud.now() - DAY_MS;
  return sinceMs > 0 && sinceMs < dayAgoMs ? dayAgoMs : 0;
}

/** Nobody works offline on a till before their first sign-in there, which takes a network. A client may name no till. */
export const firstSeenMs = (cloud: Cloud, storeId: string): number =>
  parseTimeMs(findDevice(cloud, storeId, cloud.deviceKey ?? '')?.created_at) ?? cloud.now();

/** Whoever works, by its author: everybody may read the ids of the outlet's devices, also of those that lie in a drawer. */
const begunMs = (cloud: Cloud, storeId: string, workerId?: string | null): number =>
  signedInSinceMs(cloud, cloud.deviceKey, workerId ?? cloud.userId ?? '', storeId);

/** Up to then the device had sent all that was made on it. */
export function sentUntilMs(cloud: Cloud, storeId: string): number {
  const { madeAfterMs, unsentSinceMs } = lastSyncOf(cloud, storeId);
  const sentMs = madeAfterMs || firstSeenMs(cloud, storeId);
  return Math.max(sentMs, begunMs(cloud, storeId), doubtedMs(cloud, unsentSinceMs));
}

/** When the device has heard of the outlet last. */
export function newsMsOf(cloud: Cloud, storeId: string): number {
  const { heardMs, unheardSinceMs } = lastSyncOf(cloud, storeId);
  return Math.max(heardMs || firstSeenMs(cloud, storeId), doubtedMs(cloud, unheardSinceMs));
}

/**
 * What held before then, the device can't go by: it has heard better, or was not there yet. `workerId`: who has worked there, if
 * that need not be whose request it is.
 */
export const heardSinceMs = (cloud: Cloud, storeId: string, workerId?: string | null): number =>
  Math.max(cloud.heardMs ?? newsMsOf(cloud, storeId), begunMs(cloud, storeId, workerId));

/**
 * A device sends all that it has before it asks for news, at `askedMs`, or says that an upload did not get through.
 * Nobody gains by a lie: they could as well have kept the device off the network. `hasUnsent` is null where it says neither.
 */
export function noteNews(cloud: Cloud, storeId: string, askedMs: number, hasUnsent: boolean | null): void {
  const { madeAfterMs, unsentSinceMs } = lastSyncOf(cloud, storeId);
  const made_after_ms = hasUnsent === false ? Math.max(madeAfterMs, askedMs) : madeAfterMs;
  const heard_ms = cloud.now();
  noteOwn(cloud, storeId, { sentMs: hasUnsent === false ? askedMs : 0, heardMs: heard_ms });
  const unsent_since_ms = hasUnsent === null ? unsentSinceMs : hasUnsent ? unsentSinceMs || heard_ms : 0;
  if (cloud.deviceKey)
    save(cloud, 'device_syncs', {
      id: idOf(cloud, storeId),
      made_after_ms,
      heard_ms,
      unsent_since_ms,
      unheard_since_ms: 0,
    });
}

/** `newestMs`: when the newest row of an upload was made. `hasSold`: its sender, and no colleague whose sales had waited there. */
export function noteUpload(cloud: Cloud, storeId: string, newestMs: number, hasSold: boolean): void {
  noteOwn(cloud, storeId, { sentMs: newestMs, hasSold });
  const { madeAfterMs, unheardSinceMs } = lastSyncOf(cloud, storeId);
  if (!cloud.deviceKey || (newestMs <= madeAfterMs && unheardSinceMs)) return;
  const made_after_ms = Math.max(madeAfterMs, newestMs);
  const unheard_since_ms = unheardSinceMs || cloud.now();
  save(cloud, 'device_syncs', { id: idOf(cloud, storeId), made_after_ms, unheard_since_ms });
}
