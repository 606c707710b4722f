import { attempt } from '#lib/attempt.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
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
