/*
 * Requests the closing of an outlet, reads the state of that closure and cancels it. The three
 * calls wait for `requireToken` before they send anything, and check their replies against the
 * same `Reply`. None of them runs `isCloseAnswerValid`, so the caller has to do so before a
 * request.
 */
import * as v from 'valibot';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { deleteNameMatches } from '#services/catalog/products/delete-product.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';

interface Confirmation {
  typedStoreName: string;
  reason: string;
}

export interface CloseAnswer extends Confirmation {
  /** A day, like 2026-01-31. */
  removeBy: string;
}

/**
 * Counted after trimming, so spaces do not help to reach it.
 */
const REASON_MIN_LENGTH = 8;

/** In UTC, as the cloud counts. */
export const daysFromToday = (days: number): string => toIso(nowMs() + days * DAY_MS).slice(0, 10);

/** A remove-by date in the past would archive the outlet at once. */
export const isCloseAnswerValid = ({ typedStoreName, reason, removeBy }: CloseAnswer, storeName: string): boolean =>
  deleteNameMatches(typedStoreName, storeName) &&
  reason.trim().length >= REASON_MIN_LENGTH &&
  new Date(removeBy).toJSON()?.slice(0, 10) === removeBy &&
  removeBy >= daysFromToday(0);

/**
 * A missing closure is read as null, so callers have one case to test for.
 */
const Reply = v.looseObject({
  closure: v.nullish(v.looseObject({ reason: textOrNull, remove_by: textOrNull, requested_at: textOrNull }), null),
});

const bodyOf = ({ typedStoreName, reason }: Confirmation) => ({ typed_store_name: typedStoreName, reason });

export async function requestCloseOutlet(storeId: string, request: CloseAnswer) {
  await requireToken();
  // The day becomes its first moment in UTC: 2026-01-31 is sent as 2026-01-31T00:00:00.000Z. That
  // matches `daysFromToday`, which counts in UTC too.
  const body = { ...bodyOf(request), remove_by: `${request.removeBy}T00:00:00.000Z` };
  return checked(Reply, apiClient.post(apiPath`/stores/${storeId}/close`, body));
}

export async function getOutletClosure(storeId: string) {
  await requireToken();
  return checked(Reply, apiClient.get(apiPath`/stores/${storeId}/closure`));
}

export async function cancelCloseOutlet(storeId: string, confirmation: Confirmation) {
  await requireToken();
  return checked(Reply, apiClient.delete(apiPath`/stores/${storeId}/close`, bodyOf(confirmation)));
}
