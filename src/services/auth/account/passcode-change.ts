// Whatever changes a passcode at the server also changes what this device accepts offline.
import { withLocalDb } from '#db/connection.ts';
import { deleteRow } from '#db/rows.ts';
import type { WordOf } from '#db/schema/index.ts';
import { attempt } from '#lib/attempt.ts';
import { getDeviceSecret } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { upsertLocalUserRow } from '../passcodes/local-users.ts';
import { clearPasscodeLocksFor } from '../passcodes/lockout.ts';
import { findLocalUserIdsByPhone } from '../passcodes/login-phones.ts';
import { isSixDigits, type PasscodeMeta, storePasscode } from '../passcodes/stored-passcode.ts';
import { requireToken } from '../session/require-token.ts';

const MIRROR_FAILED = '[AuthService] Failed to mirror the new passcode locally:';

/**
 * With a null user id nothing is written. A local failure ends in `attempt` under the
 * `MIRROR_FAILED` text, because the server has already taken the passcode by then and its success
 * must still reach the caller.
 */
export async function mirrorNewPasscode(userId: string | null, passcode: string, meta?: PasscodeMeta): Promise<void> {
  if (userId) await attempt(MIRROR_FAILED, () => withLocalDb((db) => storePasscode(db, userId, passcode, meta)));
}

export async function updatePasscode(change: { currentPasscode: string; newPasscode: string }): Promise<void> {
  await requireToken('Not authenticated', 401);
  // The id is read before the request, so the passcode is filed under the person who asked even if
  // the signed-in user changes while the reply is on its way.
  const userId = await secureStorage.getUserId();
  const reply = await apiClient.patch<{ passcode?: PasscodeMeta } | null>('/auth/change-passcode', change);
  // The reply may be null or lack `passcode`; spreading undefined adds nothing.
  // `requires_rotation: false` comes last so that it wins over whatever the server's record says.
  await mirrorNewPasscode(userId, change.newPasscode, { ...reply?.passcode, requires_rotation: false });
}

/** Where this person has signed in before, no stranger's tries hold them up. */
const deviceProof = () => ({ device_secret: getDeviceSecret() ?? undefined });

export async function requestPasscodeReset(phone: string): Promise<void> {
  await apiClient.post('/auth/request-passcode-reset', { phone, ...deviceProof() });
}

export const verifyPasscodeReset = (phone: string, code: string): Promise<{ verification_token?: string }> =>
  apiClient.post('/auth/verify-passcode-reset', { phone, code, ...deviceProof() });

/** The old passcode stops working here at once; the next online sign-in seeds the new one. */
export async function resetPasscode(reset: {
  phone: string;
  verificationToken: string;
  newPasscode: string;
}): Promise<void> {
  const { phone, verificationToken, newPasscode } = reset;
  // A refusal throws here, before any local step, so the locks and the stored passcode stay as
  // they were.
  await apiClient.post('/auth/reset-passcode', {
    phone,
    verification_token: verificationToken,
    new_passcode: newPasscode,
  });
  clearPasscodeLocksFor({ phone });
  await attempt(MIRROR_FAILED, () =>
    withLocalDb(async (db) => {
      // One phone can belong to several local users, so the row of each is deleted. No match means
      // no deletion.
      for (const userId of await findLocalUserIdsByPhone(db, phone)) await deleteRow('user_passcodes', userId, db);
    }),
  );
}

interface OnboardingAnswers {
  firstName: string;
  /** An empty string keeps the account's passcode. */
  passcode: string;
  countryCode?: string;
  accountKind?: WordOf<'users', 'account_kind'>;
}

export async function completeOnboarding(answers: OnboardingAnswers): Promise<{ user: AuthUser }> {
  await requireToken('Not authenticated', 401);
  // The default follows the spread, so an `accountKind` that is present but undefined also becomes
  // 'personal'.
  const body = { ...answers, accountKind: answers.accountKind ?? 'personal' };
  const reply = await apiClient.post<{ user: AuthUser }>('/auth/complete-onboarding', body);
  await attempt(MIRROR_FAILED, () =>
    withLocalDb(async (db) => {
      // The user comes from the reply, not from the answers, and both local rows share that id.
      await upsertLocalUserRow(db, reply.user);
      // An answer that is not six digits, such as an empty one, leaves the stored passcode alone.
      if (isSixDigits(answers.passcode)) await storePasscode(db, reply.user.id, answers.passcode);
    }),
  );
  return reply;
}
