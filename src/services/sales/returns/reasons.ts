/*
 * Gets the reasons for a return from the API and keeps a copy in key-value storage for when that
 * request fails. The reply and the stored copy pass the same check, which falls back on the
 * built-in list.
 */
import * as v from 'valibot';
import { RETURN_REASONS } from '#lib/trade/orders/return-reasons.ts';
import { asRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { flag } from '#services/cloud/reply.ts';

const CACHE_KEY = 'pos:return_reasons';

const Reasons = v.array(v.looseObject({ code: v.string(), label: v.string(), is_restockable_default: flag }));

export type ReturnReason = v.InferOutput<typeof Reasons>[number];

export const defaultReturnReasons = (): ReturnReason[] => [...RETURN_REASONS];

function reasonsIn(list: unknown): ReturnReason[] {
  const { success, output } = v.safeParse(Reasons, list);
  // One malformed entry fails the whole list, and an empty list counts as none.
  return success && output.length > 0 ? output : defaultReturnReasons();
}

export const loadCachedReturnReasons = (): ReturnReason[] => reasonsIn(keyValueStorage.getJson(CACHE_KEY));

/** Never fails: a return must not wait for a list of reasons. */
export async function fetchReturnReasons(): Promise<ReturnReason[]> {
  try {
    const reply = await apiClient.get('/returns/reasons/list');
    const reasons = reasonsIn(Array.isArray(reply) ? reply : asRecord(reply).data);
    keyValueStorage.setJson(CACHE_KEY, reasons);
    return reasons;
  } catch {
    // A failed write to storage ends here too, not only a failed request.
    return loadCachedReturnReasons();
  }
}
