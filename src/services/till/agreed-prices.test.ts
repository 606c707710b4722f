/*
 * Checks which roles may approve a price, with a user and membership seeded into a test database.
 */
import { beforeEach, expect, test } from 'vitest';
import { seedOfflineMembershipsForUser, seedOfflinePasscodeAfterLogin } from '#services/auth/passcodes/seed.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { approveWithPasscode } from './agreed-prices.ts';

useTestDatabase();
beforeEach(resetDevice);

test.each([
  ['manager', true],
  ['owner', true],
  ['cashier', false],
  ['agent', false],
])("a %s's right passcode approves a price: %s", async (role, approves) => {
  // The passcode is right in each case, so a refusal can only come from the role.
  const user = { id: 'ama', username: 'ama', phone: '+233244000001', role };
  await seedOfflinePasscodeAfterLogin({ user, passcode: '111111' });
  await seedOfflineMembershipsForUser('ama', [{ id: 's1', name: 'Shop', membershipId: 'm1', role }]);
  // Left unawaited so that a refusal reaches `rejects` below instead of throwing here.
  const answer = approveWithPasscode('s1', 'm1', '111111');
  if (approves) expect(await answer).toMatchObject({ approverUserId: 'ama' });
  else await expect(answer).rejects.toThrow('Only an owner or manager');
});
