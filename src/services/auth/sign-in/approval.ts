import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import type { OfflinePasscodeQuery } from '../passcodes/match.ts';
import { OfflinePasscodeError } from '../passcodes/offline-passcode-error.ts';
import { seedOfflinePasscodeAfterLogin } from '../passcodes/seed.ts';
import { verifyOfflinePasscode } from '../passcodes/verify.ts';
import { revokeServerSession } from '../session/server-session.ts';
import { requestMemberLogin } from './credentials.ts';

const FIRST_TIME_OFFLINE = 'Connect to the internet once: the first approval on this device needs it.';

/** The cloud checks it, and this device keeps the hash for the next time. The session that this opens is closed again. */
async function approveForTheFirstTime(memberId: string, passcode: string): Promise<string> {
  const reply = await requestMemberLogin(memberId, passcode).catch((error) => {
    throw hasApiStatus(error, 401)
      ? new OfflinePasscodeError('Incorrect passcode. Please try again.', 'invalid')
      : error;
  });
  const { user, store, membershipId, token, refresh_token } = reply;
  await seedOfflinePasscodeAfterLogin({ user, passcode, store, membershipId, passcodeMeta: reply.passcode });
  void attempt("[Approval] Failed to close the approver's session", () => revokeServerSession(token, refresh_token));
  return user.id;
}

/** The id of the user whose passcode it is. Somebody whom this device has never seen is asked for at the cloud. */
export async function verifyApproval(
  query: OfflinePasscodeQuery & { memberId: string; storeId: string },
): Promise<string> {
  try {
    return (await verifyOfflinePasscode({ ...query, lockScope: 'approval' })).user.id;
  } catch (error) {
    if (!(error instanceof OfflinePasscodeError) || error.code !== 'not-found') throw error;
    if (!(await isOnline())) throw new OfflinePasscodeError(FIRST_TIME_OFFLINE, 'not-found');
    return approveForTheFirstTime(query.memberId, query.passcode);
  }
}
