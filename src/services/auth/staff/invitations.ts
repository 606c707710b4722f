/*
 * Sends, lists, answers and cancels outlet invitations through the cloud API, asking for a token
 * before each request. The user's own invitations are cached by user and status, and callers that
 * come while a request is under way share its promise. Accepting or declining empties that cache,
 * while an outlet's list is fetched anew each time.
 */
import { nowMs, SECOND_MS } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { mirrorNewPasscode } from '../account/passcode-change.ts';
import type { RoleKey } from '../permissions/role-table.ts';
import { requireToken } from '../session/require-token.ts';
import { invalidateUserStoresCache } from '../user-stores.ts';

export interface Invitation {
  id: string;
  store_id: string;
  store_name: string;
  role: RoleKey;
  status: 'pending' | 'accepted' | 'declined' | 'cancelled' | 'expired';
  inviter_name: string | null;
  invitee_user_id: string;
  invitee_name: string | null;
  invitee_phone: string | null;
  expires_at: string;
  created_at: string;
}

/** The van stock that a new Sales Rep gets. */
export type FieldStockChoice = ({ mode: 'create'; name: string } | { mode: 'assign'; id: string }) & {
  confirm_in_use?: boolean;
};

export const requireSignIn = (purpose: string): Promise<string> =>
  requireToken(`You must be signed in to ${purpose}.`, 401);

/**
 * Counted from the arrival of the answer, not from the start of the request.
 */
const CACHE_MS = 30 * SECOND_MS;

/** By user and status. `at` is missing while the request is under way. */
const mine = new Map<string, { list: Promise<Invitation[]>; at?: number }>();

async function fetchInvitations(path: string, status?: string): Promise<Invitation[]> {
  await requireSignIn('list invitations');
  const reply = await apiClient.get<{ invitations?: Invitation[] } | null>(withQuery(path, { status }));
  // An empty reply, or one without a list, counts as no invitations.
  return reply?.invitations ?? [];
}

export const invitations = {
  async sendInvitation(
    storeId: string,
    invitation: { userId: string; role: RoleKey; field_stock?: FieldStockChoice },
    formId: string,
  ): Promise<{ invitation: Invitation }> {
    await requireSignIn('send invitations');
    return createOfForm(apiPath`/stores/${storeId}/invitations`, formId, invitation) as Promise<{
      invitation: Invitation;
    }>;
  },

  listStoreInvitations: (storeId: string, status?: string): Promise<Invitation[]> =>
    fetchInvitations(apiPath`/stores/${storeId}/invitations`, status),

  async listMyInvitations(status?: string): Promise<Invitation[]> {
    // The user id keeps the next person on a shared device from seeing the previous one's list. A
    // missing and an empty status both become `all`.
    const key = `${await secureStorage.getUserId()}:${status || 'all'}`;
    const known = mine.get(key);
    // Without `at` the age comes out as zero, so a request under way is always shared. With an
    // answer at 1,000 ms, the list is served until just before 31,000 ms, then fetched again.
    if (known && nowMs() - (known.at ?? nowMs()) < CACHE_MS) return known.list;
    const entry: { list: Promise<Invitation[]>; at?: number } = {
      list: fetchInvitations('/users/me/invitations', status),
    };
    // Stored before the await, so that a second caller finds the promise instead of sending its
    // own request.
    mine.set(key, entry);
    try {
      const list = await entry.list;
      entry.at = nowMs();
      return list;
    } catch (error) {
      // The cache may have been cleared and filled by a newer request in the meantime, and that
      // entry must survive this failure. Removing our own lets the next call try again.
      if (mine.get(key) === entry) mine.delete(key);
      throw error;
    }
  },

  /** Before a read by somebody who waits for one, and must not be shown a list from before it was made. */
  forgetMyInvitations: (): void => mine.clear(),

  async acceptInvitation(invitationId: string, passcode: string, useDefaultPasscode = false) {
    await requireSignIn('accept invitations');
    // Read before the request, so the passcode is mirrored for the user who accepted, even if
    // somebody else has signed in by the time the answer arrives.
    const userId = await secureStorage.getUserId();
    try {
      const reply = await apiClient.post<{ membership: JsonRecord; store: { id: string; name: string } }>(
        apiPath`/stores/invitations/${invitationId}/accept`,
        { passcode, useDefaultPasscode },
      );
      if (!useDefaultPasscode) await mirrorNewPasscode(userId, passcode);
      return reply;
    } finally {
      // Also after a failure: the answer alone may have been lost.
      mine.clear();
      invalidateUserStoresCache();
    }
  },

  async declineInvitation(invitationId: string): Promise<void> {
    await requireSignIn('decline invitations');
    // Clears after a failure too, since the server may have recorded the answer before the reply
    // was lost.
    await apiClient.post(apiPath`/stores/invitations/${invitationId}/decline`).finally(() => mine.clear());
  },

  async cancelInvitation(storeId: string, invitationId: string): Promise<void> {
    await requireSignIn('cancel invitations');
    await apiClient.delete(apiPath`/stores/${storeId}/invitations/${invitationId}`);
  },
};
