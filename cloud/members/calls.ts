/*
 * Describes the calls about staff and invitations: what each takes, what it replies and when it
 * refuses. The shapes for jobs, members and van choices are shared between calls, so a change to
 * one reaches every call that uses it. `satisfies` checks both tables against `CallShapes` while
 * their exact types are kept. No call is answered here: the invitation routes, for one, hand their
 * table to `described` together with the handlers.
 */
import { wordsOf } from '#db/schema/index.ts';
import { GIVEN_JOBS } from '#lib/trade/people/rights.ts';
import { passcodeState } from '../auth/calls.ts';
import { columnsOf, row } from '../contract/rows.ts';
import {
  anything,
  asOpened,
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
 * Bodies that give a job accept one of these. The replies for permissions and invitations state
 * the role as plain text instead, which leaves room for roles such as the owner's.
 */
const JOB = oneOf(...GIVEN_JOBS);

/**
 * Being text, a passcode keeps its leading zeros: 012345 as a number would become 12345.
 */
const passcode = note(text, 'six digits');

/** Someone's passcode as devices check it offline. */
const passcodeRow = note(
  orNull(row('user_passcodes')),
  "one's own, and that of colleagues who have signed in on the device that asks; else null",
);

/**
 * A plain set of fields rather than a named record, because it is spread into other shapes: with
 * the passcode added, and with the version of the role in the reply to a change of job.
 */
const MEMBER = {
  ...columnsOf('store_members'),
  passcode_status: note(orNull(passcodeState), 'null without a passcode'),
  packs: note([{ id: text, name: text }], 'their role packs'),
  user: row('users'),
};

/**
 * The named form, for replies that carry a member whole.
 */
export const member = record('Member', MEMBER);

/** With the passcode inside, as in a snapshot. */
export const memberWithPasscode = { ...MEMBER, passcode: passcodeRow };

/**
 * The passcode lies beside the member here, while `memberWithPasscode` has it inside. Clients must
 * read each reply in its own form.
 */
const employee = { member, passcode: passcodeRow };

/**
 * What else is read depends on `mode`: `create` looks at `name`, and falls back to a standard one,
 * while `assign` needs `id`. With `confirm_in_use` the change goes through where it would
 * otherwise be refused because a van is in use or still holds stock.
 */
const fieldStock = maybe(
  note(
    {
      mode: note(maybe(oneOf('create', 'assign')), 'needed for somebody who becomes one'),
      name: note(maybe(text), 'of the new one'),
      id: note(maybe(text), 'of the one that is assigned'),
      confirm_in_use: maybe(flag),
    },
    'the Van Inventory of a Sales Rep',
  ),
);

/**
 * Shared by both ways of hiring, by inviting and by joining with a code. The code at the start of
 * the message tells a client whether to offer a restore.
 */
const ALREADY_HERE = refusal(
  'MEMBERSHIP_RESTORE_REQUIRED: a former member, who can be restored. ALREADY_MEMBER: one who works here.',
  { memberId: maybe(text) },
);

/**
 * Stands for the same refusal at leaving, removal and suspension.
 */
const NOT_FOR_OWNER = 'Not for the owner.';

/**
 * The phone is optional here, but `create-member` states it again after the spread and thereby
 * makes it required.
 */
const newEmployee = { role: JOB, phone: maybe(text), passcode: maybe(passcode), field_stock: fieldStock };

/**
 * The flag matters to whoever typed in a name and passcode: when it is true, the person goes on
 * with the ones they had, not with those just sent.
 */
const hired = {
  ...employee,
  reusedExistingUser: note(flag, 'the phone number had an account, which keeps its name and passcode'),
};

/**
 * Each key is a method and a path, in which `me` stands for the caller's own membership and
 * `:memberId` for that of somebody else. `create-member` is marked repeatable and takes an id from
 * the client, so that a request sent twice names the same member. The reply to a change of job
 * gives the version and time of the role twice, inside the member and beside it.
 */
export const staffCalls = {
  'POST /users/search-by-phone': {
    body: { phone: text },
    reply: { found: flag, user: orNull({ id: text, firstName: orNull(text), username: orNull(text) }) },
  },
  'GET /stores/:storeId/staff/me/permissions': {
    reply: {
      role: text,
      full_access: flag,
      permissions: note([text], 'complete, such as "products:read"; ["*"] for the owner, none for a team_member'),
      known: note(maybe([text]), 'every right that this cloud knows: tills judge any newer one by the job'),
    },
  },
  'GET /stores/:storeId/staff/me/status': {
    reply: { status: oneOf(...wordsOf('store_members', 'status')), storeName: text },
    refuses: { 403: 'not_member: never was one.' },
  },
  'DELETE /stores/:storeId/staff/me': {
    about: 'Leaves the outlet.',
    body: { passcode },
    reply: { memberId: text },
    refuses: { 400: 'The passcode is wrong.', 409: NOT_FOR_OWNER },
  },
  'GET /stores/:storeId/staff': { query: { include_suspended: maybe(flag) }, reply: { members: [employee] } },
  'POST /stores/:storeId/staff': {
    body: { ...newEmployee, displayName: text, username: maybe(text) },
    reply: hired,
    refuses: { 409: ALREADY_HERE },
  },
  'POST /stores/:storeId/staff/create-member': {
    about: 'Somebody without an account needs a passcode.',
    body: {
      id: note(maybe(text), 'from the client; the same again is the same member'),
      ...newEmployee,
      firstName: text,
      lastName: maybe(text),
      phone: text,
    },
    reply: hired,
    refuses: { 409: ALREADY_HERE },
    isRepeatable: true,
  },
  'PATCH /stores/:storeId/staff/:memberId/role': {
    body: {
      role: JOB,
      pack_ids: note(maybe([text]), 'all that they hold; left out: as they are'),
      role_ids: note(maybe([text]), 'micro-roles beside the packs, likewise'),
      field_stock: fieldStock,
      loaded: asOpened(),
    },
    reply: {
      member: { ...MEMBER, roleVersion: integer, roleUpdatedAt: time },
      roleVersion: integer,
      roleUpdatedAt: time,
    },
    refuses: {
      403: 'The caller does not hold such a right.',
      409: 'FIELD_STOCK_IN_USE, FIELD_STOCK_TARGET_HAS_BAG, FIELD_STOCK_NOT_EMPTY: it is asked again with `confirm_in_use`. Or it is the owner.',
    },
  },
  'PATCH /stores/:storeId/staff/:memberId/passcode': {
    about: "One's own only where there is none yet.",
    body: { passcode, requireRotation: maybe(flag) },
    reply: employee,
    refuses: {
      409: 'They had an account before and have not signed in here, or work for another business too. Or one has a passcode already.',
    },
  },
  'POST /stores/:storeId/staff/:memberId/passcode/reminder': {
    about: 'They must choose a new passcode.',
    reply: employee,
  },
  'DELETE /stores/:storeId/staff/:memberId': {
    about: 'They become "revoked". Their open visit and day end, and their van is nobody\'s.',
    refuses: { 409: NOT_FOR_OWNER },
  },
  'POST /stores/:storeId/staff/:memberId/suspend': {
    body: { reason: maybe(text) },
    refuses: { 409: NOT_FOR_OWNER },
  },
  'POST /stores/:storeId/staff/:memberId/unsuspend': { refuses: { 409: 'No longer a member.' } },
  'POST /stores/:storeId/staff/:memberId/restore': { body: { role: note(maybe(JOB), 'else the former one') } },
  'POST /stores/:storeId/audit-events': {
    about: 'At most 20. A batch may come twice: equal events are kept once.',
    body: {
      device_id: maybe(text),
      events: [{ action: text, entityType: text, entityId: maybe(text), payload: maybe(anything), occurredAt: time }],
    },
  },
} satisfies CallShapes;

/**
 * `expired` need not be what the row holds: a pending invitation is also reported so once its time
 * is up or its inviter could no longer give the job.
 */
const STATUS = oneOf('pending', 'accepted', 'declined', 'cancelled', 'expired');

/**
 * The names and the phone number are looked up when the record is made, so they show the present
 * state and not that of the day of the invitation.
 */
const invitation = record('Invitation', {
  id: text,
  store_id: text,
  store_name: text,
  role: text,
  status: STATUS,
  inviter_name: text,
  invitee_user_id: text,
  invitee_name: text,
  invitee_phone: orNull(text),
  expires_at: note(time, 'after seven days'),
  created_at: time,
});

/**
 * One shape for both sides: those sent to the caller, and those of one outlet. The filter is
 * compared with the reported status, so `pending` leaves out invitations that have run out. `as
 * const` keeps the literal types for the check below.
 */
const listed = { query: { status: maybe(STATUS) }, reply: { invitations: [invitation] } } as const;

/**
 * Cancelling, declining and accepting share this text because they pass the same test: only a
 * pending invitation can be answered.
 */
const ANSWERED = 'It has expired, or was answered.';

/**
 * Accepting and declining name no outlet in the path, since whoever answers need not work there
 * yet: the invitation is found by its id and the caller's account. Accepting brings the job that
 * was offered. Joining by code brings none, whatever `role` the body holds.
 */
export const invitationCalls = {
  'GET /users/me/invitations': listed,
  'GET /stores/:storeId/invitations': listed,
  'POST /stores/:storeId/invitations': {
    body: {
      id: note(maybe(text), 'from the client; the same again is the same invitation'),
      userId: text,
      role: JOB,
      field_stock: fieldStock,
    },
    reply: { invitation },
    refuses: { 409: ALREADY_HERE },
    isRepeatable: true,
  },
  'DELETE /stores/:storeId/invitations/:invitationId': { refuses: { 409: ANSWERED } },
  'POST /stores/invitations/:invitationId/decline': { refuses: { 409: ANSWERED } },
  'POST /stores/invitations/:invitationId/accept': {
    body: {
      passcode: note(maybe(text), "the account's own, or its first"),
      useDefaultPasscode: note(maybe(flag), 'keeps the one that the account has, unasked'),
    },
    reply: { membership: member, store: { id: text, name: text } },
    refuses: { 409: `${ANSWERED} Or the account has another passcode.` },
  },
  'POST /stores/join': {
    about: 'By the code that anybody can read in the shop: a job, and with it any right, is given afterwards.',
    body: {
      storeCode: note(text, 'such as 123-456-GH'),
      passcode,
      ...leftAlone({ role: note(maybe(text), 'of no account') }),
    },
    reply: { store: { id: text, name: text, store_code: text }, membership: memberWithPasscode },
    refuses: { 400: 'The passcode is wrong.', 404: 'No outlet has this code.', 409: ALREADY_HERE },
  },
} satisfies CallShapes;
