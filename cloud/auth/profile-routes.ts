/*
 * Lets signed-in users read and change their own account: details, password, passcode and identity
 * documents. The handlers take the user from the caller and not from the body. Where a current
 * password or passcode is asked for, judgeTry rules on it before the new one is written. Answers
 * that show the user or the passcode status are read after the write, so they carry the new state.
 */
import { wordsOf } from '#db/schema/index.ts';
import { firstText } from '#lib/values.ts';
import { type Call, described, withAccount } from '../core/call.ts';
import { pick, pickTyped, requireOneOf, requireText } from '../core/input.ts';
import { conflict, invalid } from '../core/refusal.ts';
import { create, remove } from '../core/rows.ts';
import { wire } from '../core/wire.ts';
import { saveOwnDetails } from '../members/names.ts';
import { isPassword, setPassword, userWith } from './accounts.ts';
import { profileCalls } from './calls.ts';
import { judgeTry } from './guesses.ts';
import { isPasscode, passcodeStatus, requirePasscode, setPasscode, settleFirstPasscode } from './passcodes.ts';
import { accessToken } from './sessions.ts';

const PERSONAL_PRODUCT_LIMIT = 10;

const TAKEN = { username: 'This user name is already taken.', email: 'This e-mail address is already in use.' };

/**
 * Reads the row again on each call, so a handler must call it after saving to answer with the new
 * details.
 */
const userOf = ({ cloud, caller }: Call) => wire(cloud.db, 'users', { id: caller.userId });

export const profileRoutes = described(profileCalls, {
  'GET /auth/profile': withAccount((call) => ({ user: userOf(call) })),

  'PATCH /auth/profile': withAccount((call) => {
    const { cloud, body, caller } = call;
    // Both fields are checked before anything is saved, so a taken e-mail address does not leave a
    // new user name behind. Sending one's own present value is no conflict, as the holder is then
    // the caller.
    for (const field of ['username', 'email'] as const) {
      const wanted = firstText(body[field]);
      const holder = wanted ? userWith(cloud, field, wanted) : undefined;
      if (holder && holder.id !== caller.userId) throw conflict(TAKEN[field]);
    }
    const username = firstText(body.username) ?? undefined;
    saveOwnDetails(cloud, caller.userId, { ...pickTyped(body, ['email', 'first_name', 'last_name']), username });
    return { token: accessToken(cloud, caller), user: userOf(call) };
  }),

  'POST /auth/complete-onboarding': withAccount((call) => {
    const { cloud, body, caller } = call;
    // Somebody without a passcode has to send one here, because settleFirstPasscode then demands
    // six digits. Somebody who has one may leave it out, but if it is sent it must match the
    // stored one.
    if (body.passcode || !cloud.db.get('user_passcodes', caller.userId)) settleFirstPasscode(call);
    saveOwnDetails(cloud, caller.userId, {
      first_name: requireText(body, 'firstName'),
      country_code: firstText(body.countryCode) ?? undefined,
      account_kind: requireOneOf(body, 'accountKind', wordsOf('users', 'account_kind')),
      must_complete_profile: false,
    });
    return { user: userOf(call) };
  }),

  'PATCH /auth/change-password': withAccount((call) => {
    const { cloud, body, caller } = call;
    const isRight = isPassword(cloud, caller.userId, requireText(body, 'currentPassword'));
    // The current password is judged before the new one is even read from the body, so a wrong
    // guess learns nothing about the new one and changes nothing.
    judgeTry(call, caller.userId, isRight, invalid('currentPassword', 'That password is not right.'));
    setPassword(cloud, caller.userId, requireText(body, 'newPassword', 6));
  }),

  'PATCH /auth/change-passcode': withAccount((call) => {
    const { cloud, body, caller } = call;
    // Checked before the judging, so a malformed new passcode is refused without counting as a
    // try.
    const passcode = requirePasscode(body, 'newPasscode');
    // A change whose answer was lost is sent again, and by then the new passcode is the current one.
    const isRight = [body.currentPasscode, passcode].some((typed) => isPasscode(cloud, caller.userId, typed));
    judgeTry(call, caller.userId, isRight, invalid('currentPasscode', 'That passcode is not right.'));
    // Compares the two typed values, not the stored one, so a repeat gets through. Going from
    // 111111 to 222222, the repeat still names 111111 as current; 222222 matches the stored hash,
    // differs from 111111, and is set once more.
    if (passcode === body.currentPasscode)
      throw invalid('newPasscode', 'Choose a passcode that differs from the current one.');
    setPasscode(cloud, caller.userId, passcode, caller);
    return { passcode: passcodeStatus(cloud, caller.userId) };
  }),

  'GET /auth/identity-summary': withAccount((call) => {
    const documents = call.cloud.db.where('identity_documents', { user_id: call.caller.userId });
    const { account_kind } = userOf(call);
    // Only a rejected photo ID does not count. One that still waits for a decision does.
    const has_photo_id = documents.some(({ doc_type, status }) => doc_type === 'photo_id' && status !== 'rejected');
    // For an account that is not a business the limit stays 10 even with a photo ID, so a reader
    // must look at can_add_unlimited_products as well.
    return {
      account_kind,
      documents: documents.map((document) => pick(document, ['doc_type', 'status', 'original_filename'])),
      has_photo_id,
      can_add_unlimited_products: account_kind === 'business' || has_photo_id,
      personal_product_limit: account_kind === 'business' ? null : PERSONAL_PRODUCT_LIMIT,
    };
  }),

  'POST /auth/identity-documents': withAccount(({ cloud, body, caller }) => {
    // A new document takes the place of the earlier ones instead of joining them.
    remove(cloud, 'identity_documents', { user_id: caller.userId });
    const document = create(cloud, 'identity_documents', {
      ...pick(body, ['original_filename', 'mime_type']),
      user_id: caller.userId,
      doc_type: requireOneOf(body, 'doc_type', ['photo_id']),
      file_key: requireText(body, 'file_key'),
    });
    return { document: pick(document, ['id', 'doc_type', 'status', 'original_filename']) };
  }),
});
