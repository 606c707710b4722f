import { withLocalDb } from '#db/connection.ts';
import { withUnbrickRetryBudget } from '#db/unbrick.ts';
import {
  clearPasscodeLock,
  getPasscodeLockRemainingMs,
  passcodeLockKey,
  passcodeLockMessage,
  recordPasscodeFailure,
} from './lockout.ts';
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
