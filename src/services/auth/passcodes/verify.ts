import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { StorageError } from '#db/storage-trouble.ts';
import { withUnbrickRetryBudget } from '#db/unbrick.ts';
import type { AuthUser } from '#state/auth-store.ts';
import {
  clearPasscodeLock,
  getPasscodeLockRemainingMs,
  passcodeLockKey,
  passcodeLockMessage,
  recordPasscodeFailure,
} from './lockout.ts';
import { findLocalUserIdsByPhone } from './login-phones.ts';
import { matchOfflinePasscode, type OfflinePasscodeMatch, type OfflinePasscodeQuery } from './match.ts';
import { OfflinePasscodeError } from './offline-passcode-error.ts';

function refuseWhileLocked(retryAfterMs: number): void {
  if (retryAfterMs > 0) throw new OfflinePasscodeError(passcodeLockMessage(retryAfterMs), 'locked', { retryAfterMs });
}

/** Checks a passcode against this device's hashes, under the lockout. */
export async function verifyOfflinePasscode(query: OfflinePasscodeQuery): Promise<OfflinePasscodeMatch> {
  if (!query.passcode) throw new OfflinePasscodeError('Passcode missing', 'not-found');
  const lockKey = passcodeLockKey(query.lockScope ?? 'sign-in', query);
  refuseWhileLocked(getPasscodeLockRemainingMs(lockKey));
  try {
    const match = await withUnbrickRetryBudget('passcode-unlock', () =>
      withLocalDb((db) => matchOfflinePasscode(db, query)),
    );
    clearPasscodeLock(lockKey);
    return match;
  } catch (error) {
    if (error instanceof OfflinePasscodeError && error.code === 'invalid') {
      refuseWhileLocked(recordPasscodeFailure(lockKey));
    }
    throw error;
  }
}

/** Whether somebody with this number can sign in here without a network. */
export const canSignInOffline = (phone: string): Promise<boolean> =>
  withLocalDb(async (db) => {
    const known = listOf(await findLocalUserIdsByPhone(db, phone));
    return (
      (await db.first(`SELECT 1 FROM user_passcodes WHERE passcode_hash <> '' AND user_id IN ${SQL_LIST}`, [known])) !==
      null
    );
  });

/**
 * Checks the signed-in user's passcode, and returns the refusal in place of throwing it: the passcode may have been
 * changed elsewhere, or its data be damaged, so the cloud can overrule it. A lockout that is already running is thrown,
 * and nothing overrules it.
 */
export async function findLocalRefusal(
  user: AuthUser,
  passcode: string,
): Promise<OfflinePasscodeError | StorageError | null> {
  const query = { passcode, userId: user.id, phone: user.phone, username: user.username };
  refuseWhileLocked(getPasscodeLockRemainingMs(passcodeLockKey('sign-in', query)));
  try {
    await verifyOfflinePasscode(query);
    return null;
  } catch (error) {
    if (error instanceof OfflinePasscodeError || error instanceof StorageError) return error;
    throw error;
  }
}
