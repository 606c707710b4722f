import { attempt } from '#lib/attempt.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { isSixDigits } from '#services/auth/passcodes/stored-passcode.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';

interface JoinedStore {
  store: { id: string; name: string; storeCode: string | null };
  membership: JsonRecord & { passcode: unknown };
}

function groupStoreCode(typed: string): string {
  if (!typed.trim()) throw new ApiError('Store code is required');
  const groups = typed
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .match(/^(.{3})(.{3})([A-Z]{2})$/);
  if (!groups) throw new ApiError('Store code must look like 123-456-GH');
  return groups.slice(1).join('-');
}

export async function joinStoreByCode(request: {
  storeCode: string;
  passcode: string;
  role?: string;
}): Promise<JoinedStore> {
  await requireToken();
  const storeCode = groupStoreCode(request.storeCode);
  if (!isSixDigits(request.passcode)) throw new ApiError('Passcode must be a 6-digit code');
  const { store, membership } = await apiClient.post<{
    store: { id: string; name: string; store_code?: unknown };
    membership: JsonRecord;
  }>('/stores/join', { storeCode, passcode: request.passcode, role: request.role || undefined });
  return {
    store: { id: store.id, name: store.name, storeCode: firstText(store.store_code) },
    membership: { ...membership, passcode: membership.passcode ?? null },
  };
}

/** Without a passcode the account keeps its own. */
export async function joinByInvitation({ id, store_id }: Invitation, passcode?: string): Promise<void> {
  try {
    await staffService.acceptInvitation(id, passcode ?? '', passcode === undefined);
  } catch (error) {
    // When only the answer was lost, the user is in, and another try would be refused for good.
    const stores = await attempt('[Invitations] Could not look whether it was accepted', () => getUserStores());
    if (!stores?.some((store) => store.id === store_id)) throw error;
  }
}
