import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getUserStores } from '../user-stores.ts';

const NOTHING = { rotated: 0, attempted: 0 };

async function migrate(username: string): Promise<typeof NOTHING> {
  const key = `offline_passcode_${username}`;
  const passcode = username && (await secureStorage.getItem(key));
  if (!passcode || !(await isOnline())) return NOTHING;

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

/** An older version kept an owner's passcode itself on the device. It moves to the server and is then removed. */
export const migrateLegacyOfflinePasscodes = async ({ username }: { username: string }): Promise<typeof NOTHING> =>
  (await attempt('[passcodeService] Legacy passcode migration failed', () => migrate(username.trim()))) ?? NOTHING;
