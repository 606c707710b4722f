// Offered to callers to come: joining an outlet by its code, and the devices that work there.
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { isSixDigits } from '#services/auth/passcodes/stored-passcode.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';

/**
 * Needs a signed-in member, and fails before the request without one. A 404 reads as an outlet
 * without devices and gives an empty list; other failures reach the caller.
 */
export async function getAuthorizedDevices(storeId: string): Promise<JsonRecord[]> {
  await requireToken();
  try {
    return asRecords(asRecord(await apiClient.get(apiPath`/stores/${storeId}/devices`)).devices);
  } catch (error) {
    if (hasApiStatus(error, 404)) return [];
    throw error;
  }
}

/**
 * The shape handed to callers: `store_code` from the cloud becomes `storeCode`, null when it holds
 * no text.
 */
interface JoinedStore {
  store: { id: string; name: string; storeCode: string | null };
  membership: JsonRecord & { passcode: unknown };
}

/**
 * Accepts the code however it was spaced or cased: "123 456 gh" is stripped to 123456GH and comes
 * back as 123-456-GH. The first six places may be letters too, but the last two must be letters.
 */
function groupStoreCode(typed: string): string {
  if (!typed.trim()) throw new ApiError('Store code is required');
  const groups = typed
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .match(/^(.{3})(.{3})([A-Z]{2})$/);
  if (!groups) throw new ApiError('Store code must look like 123-456-GH');
  // The first item of a match is the whole text, so only the three groups after it are joined.
  return groups.slice(1).join('-');
}

export async function joinStoreByCode(request: {
  storeCode: string;
  passcode: string;
  role?: string;
}): Promise<JoinedStore> {
  // Token, store code and passcode are checked in this order, and nothing is posted until all
  // three pass.
  await requireToken();
  const storeCode = groupStoreCode(request.storeCode);
  if (!isSixDigits(request.passcode)) throw new ApiError('Passcode must be a 6-digit code');
  const { store, membership } = await apiClient.post<{
    store: { id: string; name: string; store_code?: unknown };
    membership: JsonRecord;
  }>('/stores/join', { storeCode, passcode: request.passcode, role: request.role || undefined });
  // The passcode is set to null where the answer has none, so the key is there in either case.
  return {
    store: { id: store.id, name: store.name, storeCode: firstText(store.store_code) },
    membership: { ...membership, passcode: membership.passcode ?? null },
  };
}

/** A failure never forces a full download: only the user can ask for one. */
export const shouldForceOutletDownload = (options: { userRequestedRefresh?: unknown } = {}): boolean =>
  options.userRequestedRefresh === true;
