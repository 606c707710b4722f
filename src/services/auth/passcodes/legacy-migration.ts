import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getUserStores } from '../user-stores.ts';
import { hasPasscode } from './stored-passcode.ts';

const NOTHING = { rotated: 0, attempted: 0 };

interface Owner {
  username: string;
  userId: string;
}

async function migrate({ username, userId }: Owner): Promise<typeof NOTHING> {
  const key = `offline_passcode_${username.trim()}`;
  const passcode = username.trim() && (await secureStorage.getItem(key));
  if (!passcode) return NOTHING;
  // It may be years behind the one that was just typed.
  if (await hasPasscode(userId)) {
    await secureStorage.removeItem(key);
    return NOTHING;
  }
  if (!(await isOnline())) return NOTHING;

  const { staffService } = await import('../staff/staff-service.ts');
  const result = { ...NOTHING };
  for (const { id, role, membershipId } of await getUserStores()) {
    if (role !== 'owner' || !membershipId) continue;
    result.attempted += 1;
    const member = await attempt(`[passcodeService] Failed to migrate legacy passcode for store ${id}`, () =>
      staffService.rotatePasscode(id, membershipId, passcode),
    );
    if (member) result.rotated += 1;
  }
  if (result.rotated > 0) await secureStorage.removeItem(key);
  return result;
}

/** An older version kept an owner's passcode itself on the device. It goes, and serves an account that has none. */
export const migrateLegacyOfflinePasscodes = async (owner: Owner): Promise<typeof NOTHING> =>
  (await attempt('[passcodeService] Legacy passcode migration failed', () => migrate(owner))) ?? NOTHING;
