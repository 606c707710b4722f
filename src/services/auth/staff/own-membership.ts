import { attempt } from '#lib/attempt.ts';
import { getUserStores } from '../user-stores.ts';
import { staffService } from './staff-service.ts';

/** From the cloud's list of the user's outlets; failing that, only an owner is looked up on this device. */
export async function findOwnMembershipId(storeId: string, userId: string): Promise<string | null> {
  const stores = await attempt('[PasscodeSetup] Failed to load store memberships from API', getUserStores);
  const listed = stores?.find((store) => store.id === storeId)?.membershipId;
  if (listed) return listed;
  const members = await attempt('[PasscodeSetup] Failed to resolve owner membership locally', () =>
    staffService.listMembers(storeId),
  );
  return members?.find((member) => member.userId === userId && member.role === 'owner')?.memberId ?? null;
}
