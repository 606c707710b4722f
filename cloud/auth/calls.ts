/*
 * Declares what the sign-in and profile calls take, reply and refuse, as data without any
 * handling. Two tables, keyed by method and path, are put together from shared pieces such as
 * `tokens`, `LOGIN` and `passcodeState`, so a change to a piece reaches each call that uses it.
 * The texts in `about`, `note` and `refuses` state rules that are kept elsewhere, such as the
 * limits in `guesses.ts` and `one-time-codes.ts`, and have to be changed along with them.
 */
import { wordsOf } from '#db/schema/index.ts';
import { row } from '../contract/rows.ts';
import {
  type CallShapes,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  oneOf,
  orNull,
  record,
  refusal,
  text,
  time,
} from '../contract/words.ts';

/**
 * One number can arrive in several spellings, so it must not be compared as sent; one-time codes,
 * for example, are filed under `phoneKey(phone)`.
 */
const phone = note(text, 'E.164, or as it is dialled in its country');

/**
 * For calls that set a new passcode. Those that check an existing one take plain `text`, and
 * onboarding does too because "" has a meaning there.
 */
const passcode = note(text, 'six digits');

const storeName = { id: text, name: text };

const user = row('users');

export const passcodeState = record('PasscodeState', {
  requires_rotation: note(flag, 'a new one must be chosen'),
  version: note(integer, '0 before there is one'),
  last_rotated_at: orNull(time),
});

/**
 * A refresh replies with all of these, and the client has to store the new `refresh_token` as
 * well: the one it sent stops working after a minute.
 */
const tokens = { token: text, refresh_token: text, session_id: text };

/**
 * Kept as a plain object beside the `login` record, so that `store-login` can spread it and add
 * `store_id`.
 */
const LOGIN = {
  ...tokens,
  user,
  store: orNull(storeName),
  membershipId: orNull(text),
  passcode: passcodeState,
};

const login = record('Login', note(LOGIN, '`store` and `membershipId` are null for somebody who works nowhere.'));

/**
 * A device id can be known to others, so the id alone earns no separate tries or codes.
 * `hasSignedIn` also wants proof that this device took part in an earlier sign-in of that person.
 */
const device_secret = note(
  maybe(text),
  'random, made and kept by the device and told to nobody else; older tills send none',
);

/**
 * Repeats `MAX_WRONG_TRIES` and `TRY_WINDOW_MS` of `guesses.ts` in words. The tenth wrong try
 * already gets the 429.
 */
const WRONG_TRIES = 'After ten wrong tries in 15 minutes.';

/**
 * Shared by two paths. Somebody with two outlets who sends no `storeId` gets 409 with both as
 * `choices`, and signs in by repeating the call with one of their ids.
 */
const signInByPhone = {
  about: 'Without `storeId`, at the only outlet where they work, if there is one.',
  body: { phone, passcode: text, storeId: maybe(text), device_secret },
  reply: login,
  refuses: {
    401: 'Wrong phone number or passcode.',
    403: 'Not an active member of that outlet, as `reason` says, or its device is turned away.',
    409: refusal('They work at several outlets and named none. The client asks them, and repeats with `storeId`.', {
      user,
      choices: [{ store: { ...storeName, logo_url: orNull(text) }, role: text, memberId: text }],
    }),
    429: WRONG_TRIES,
  },
};

/**
 * `verify-passcode-reset` spreads this and then sets its own 429, which must stay after the spread
 * to win: on devices new to that person the guesses are counted on the code, without a window of
 * 15 minutes.
 */
const codeRefusals = { 400: 'The code is wrong or has expired.', 429: WRONG_TRIES };

/**
 * The life is `CODE_LIFE_MS`, counted from sending. A newer code does not end the one before it,
 * so two can be good at once.
 */
const code = note(text, 'six digits, for five minutes');

/**
 * `satisfies` checks the table against `CallShapes` but keeps the exact keys and shapes in its
 * type, which an annotation would widen.
 */
export const signInCalls = {
  'GET /healthz': { reply: { ok: flag } },
  'POST /auth/login': { ...signInByPhone, about: 'The same as `/auth/login-passcode`.' },
  'POST /auth/login-passcode': signInByPhone,
  'GET /auth/store/:code/members': {
    about: 'Who may sign in on a shared till. The code may come in any letter case, with or without its hyphens.',
    reply: { store: { name: text }, members: [{ id: text, displayName: text, role: text }] },
    refuses: { 404: 'No outlet has this code.', 429: WRONG_TRIES },
  },
  'POST /auth/store/store-login': {
    body: { member_id: text, passcode: text, device_secret },
    reply: { ...LOGIN, store_id: text },
    refuses: { 401: 'Wrong passcode.', 403: 'As for `/auth/login-passcode`.', 429: WRONG_TRIES },
  },
  'POST /auth/refresh': {
    about:
      'Each refresh token is good for one use, but for a minute the one before answers with the same new pair. An expired bearer is ignored.',
    body: { refresh_token: text },
    reply: tokens,
    refuses: { 401: 'The session is over.', 403: 'device_blocked: the session is over, and its device is blocked.' },
  },
  'POST /auth/context': {
    about: 'Binds the session to another outlet.',
    body: { store_id: text, ...leftAlone({ merchant_id: maybe(text) }) },
    reply: { token: text, store: storeName },
  },
  'POST /auth/logout': {
    about: "Ends the session of the refresh token, without one the bearer's. It never fails.",
    body: {
      refresh_token: maybe(text),
      has_unsent: note(maybe(flag), 'false: nothing that its user has done waits on the device'),
    },
  },
  'POST /auth/check-phone': { body: { phone }, reply: { available: flag } },
  'POST /auth/send-otp': {
    about: 'Texts a code of six digits.',
    body: { phone, isDemo: note(maybe(flag), 'counts only on a cloud that was started for tests') },
    reply: { retryAfterSeconds: integer },
    refuses: { 429: 'One was sent a moment ago.' },
  },
  'POST /auth/verify-otp': {
    body: { phone, code },
    reply: {
      verificationToken: note(text, 'for `/auth/register`'),
      verifiedAt: time,
      verificationExpiresAt: time,
    },
    refuses: codeRefusals,
  },
  'POST /auth/register': {
    about:
      'A user name that is taken gets digits added. A sign-up that broke off before it had a passcode goes on with its account.',
    body: {
      phone,
      username: text,
      password: text,
      otp_verification_token: text,
      email: maybe(text),
      country_code: maybe(text),
      first_name: maybe(text),
      defer_profile_completion: note(maybe(flag), 'the account is complete only after `/auth/complete-onboarding`'),
    },
    reply: login,
    refuses: { 403: 'The phone number is not verified.', 409: 'The phone number or e-mail address has an account.' },
  },
  'POST /auth/request-passcode-reset': {
    about: 'Texts a code. The answer is the same for a phone number without an account.',
    body: { phone, device_secret },
    refuses: { 429: 'One was sent a moment ago. On a device that is new to that person the wait grows.' },
  },
  'POST /auth/verify-passcode-reset': {
    body: { phone, code, device_secret },
    reply: { verification_token: text },
    refuses: { ...codeRefusals, 429: 'After ten wrong tries.' },
  },
  'POST /auth/reset-passcode': {
    about: "Ends that person's other sessions.",
    body: { phone, verification_token: text, new_passcode: passcode },
    refuses: { 400: 'The token is old, or was used.' },
  },
} satisfies CallShapes;

/**
 * Used for the list in the summary and, with an `id` added, for the reply to an upload.
 */
const document = {
  doc_type: oneOf('photo_id'),
  status: oneOf('pending', 'approved', 'rejected'),
  original_filename: orNull(text),
};

/**
 * A wrong current password or passcode is refused with 400 and not 401, so that a client does not
 * take a typing mistake for a lost session. The account kinds come from the schema through
 * `wordsOf`, so a kind added there is accepted here without an edit.
 */
export const profileCalls = {
  'GET /auth/profile': { reply: { user } },
  'PATCH /auth/profile': {
    about: 'Changes what is sent.',
    body: { username: maybe(text), email: maybe(text), first_name: maybe(text), last_name: maybe(text) },
    reply: { token: text, user },
    refuses: { 409: 'The user name or e-mail address is taken.' },
  },
  'POST /auth/complete-onboarding': {
    body: {
      firstName: text,
      passcode: note(maybe(text), 'six digits; "" keeps the one that the account has'),
      countryCode: maybe(text),
      accountKind: oneOf(...wordsOf('users', 'account_kind')),
    },
    reply: { user },
    refuses: {
      400: 'The account has no passcode, and none was sent.',
      409: 'The account has another passcode already.',
    },
  },
  'PATCH /auth/change-password': {
    body: { currentPassword: text, newPassword: note(text, 'six characters or more') },
    refuses: { 400: 'The current one is wrong.', 429: WRONG_TRIES },
  },
  'PATCH /auth/change-passcode': {
    about: "Ends that person's other sessions.",
    body: { currentPasscode: text, newPasscode: passcode },
    reply: { passcode: passcodeState },
    refuses: { 400: 'The current one is wrong, or the same as the new one.', 429: WRONG_TRIES },
  },
  'GET /auth/identity-summary': {
    reply: {
      account_kind: orNull(oneOf(...wordsOf('users', 'account_kind'))),
      documents: [document],
      has_photo_id: flag,
      can_add_unlimited_products: flag,
      personal_product_limit: note(orNull(integer), 'null for a business'),
    },
  },
  'POST /auth/identity-documents': {
    about: 'Takes the place of an earlier one.',
    body: {
      doc_type: oneOf('photo_id'),
      file_key: note(text, 'where the file was uploaded'),
      original_filename: maybe(text),
      mime_type: maybe(text),
    },
    reply: { document: { id: text, ...document } },
  },
} satisfies CallShapes;
