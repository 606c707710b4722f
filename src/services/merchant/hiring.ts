// Bringing somebody into an outlet's team. Each flow tells the user how it went, and is true when they are in.
import { findCountryByCode, GHANA } from '#lib/dial-codes.ts';
import { type PhoneValue, toE164 } from '#lib/phone.ts';
import { asRecord } from '#lib/values.ts';
import { acknowledge, confirm, showAlert } from '#platform/alerts.ts';
import { TEAM_MEMBER_ROLE_KEY as role } from '#services/auth/permissions/jobs.ts';
import { type StaffMember, staffMemberFromEntry } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { ApiError, apiErrorMessage, hasApiStatus } from '#services/cloud/api-error.ts';

const TRY_AGAIN = 'Something went wrong. Please try again.';

/**
 * Lets a flow tell the user and give its answer in one return statement. The alert is not waited
 * for.
 */
function say(outcome: boolean, title: string, message: string): boolean {
  showAlert(title, message);
  return outcome;
}

/** With the dial code of the outlet's own country: another's would reach a stranger's account. */
export const emptyPhoneFor = (countryCode?: string | null): PhoneValue => ({
  ...(findCountryByCode(countryCode) ?? GHANA),
  nationalNumber: '',
});

/**
 * Compares the two entries before looking at the format, so the user hears of one problem at a
 * time. “012345” passes, since the passcode stays text and keeps its leading zero; “12345” and “12
 * 456” don't.
 */
export function acceptsPasscode(passcode: string, confirmation: string): boolean {
  if (passcode !== confirmation) return say(false, 'Passcode mismatch', 'Passcodes do not match.');
  return /^\d{6}$/.test(passcode) || say(false, 'Invalid passcode', 'Passcode must be 6 digits.');
}

/**
 * A failure is shown to the user and comes back as false instead of being thrown, so callers need
 * only look at the result.
 */
export async function restoreTeamMember(storeId: string, memberId: string): Promise<boolean> {
  try {
    await staffService.restoreMember(storeId, memberId);
    return say(true, 'Member restored', 'Access has been restored for this team member.');
  } catch (error) {
    console.error('[UsersScreen] Failed to restore member', error);
    return say(false, 'Could not restore member', apiErrorMessage(error, TRY_AGAIN));
  }
}

/**
 * Tells a conflict over a former membership from other failures, and gives the id needed to
 * restore it. Both `hire` and `inviteTeamMember` use it to choose between an offer and a plain
 * error.
 */
function formerMemberId(error: unknown): string | null {
  // When the error is of another kind or status, `asRecord` receives false in place of a payload;
  // both fields are then undefined and the result is null.
  const { code, memberId } = asRecord(error instanceof ApiError && hasApiStatus(error, 409) && error.payload);
  // The status alone isn't enough, as a 409 may report some other conflict. Without a text id
  // there would be nobody to restore.
  return code === 'MEMBERSHIP_RESTORE_REQUIRED' && typeof memberId === 'string' ? memberId : null;
}

/**
 * Declining gives false without a request. Agreeing gives the outcome of the restore itself, so
 * true still means that access is back.
 */
const offerRestore = async (storeId: string, memberId: string, question: string) =>
  (await confirm('Restore existing member?', question, { confirmText: 'Restore Member' })) &&
  restoreTeamMember(storeId, memberId);

export interface MemberForm {
  firstName: string;
  lastName: string;
  phone: PhoneValue;
  passcode: string;
  confirmation: string;
}

export interface FoundUser {
  id: string;
  firstName: string | null;
  username: string;
}

/**
 * Taken from the service's own parameter, so it follows any change there. The role is left out
 * because `hire` sets it for everybody.
 */
type NewMember = Omit<Parameters<typeof staffService.createMember>[1], 'role'>;

/** Whoever has just been added still needs a job. */
export type OnHired = (member: StaffMember) => void;

/**
 * The shared end of `createTeamMember` and `addAccountToTeam`. `name` is used only in the question
 * about restoring, and `onHired` is called for a member just added, not for one restored.
 */
async function hire(storeId: string, member: NewMember, name: string, formId: string, onHired?: OnHired) {
  try {
    const made = await staffService.createMember(storeId, { ...member, role }, formId);
    const news = made.reusedExistingUser
      ? 'Existing user added to this store successfully.'
      : 'Staff member created and added successfully.';
    // Awaited so that `onHired`, which leads on to choosing a job, doesn't start while this
    // message is still pending.
    await acknowledge('Success', `${news} Without a job they can do nothing here yet.`, 'Choose their job');
    onHired?.(staffMemberFromEntry(made));
    return true;
  } catch (error) {
    console.error('[UsersScreen] Failed to create member', error);
    const former = formerMemberId(error);
    // No former membership, so nothing can be offered: the user gets the reason and the flow ends
    // with false.
    if (!former) return say(false, 'Failed', apiErrorMessage(error, 'Something went wrong.'));
    return offerRestore(storeId, former, `${name} has previous membership in this store. Restore access now?`);
  }
}

export async function createTeamMember(
  storeId: string,
  form: MemberForm,
  formId: string,
  onHired?: OnHired,
): Promise<boolean> {
  // Names are trimmed, so one made of spaces counts as missing. The passcode is taken exactly as
  // typed, and a space in it fails the six-digit check.
  const [firstName, lastName, { passcode }] = [form.firstName.trim(), form.lastName.trim(), form];
  if (!firstName || !lastName || !passcode) return say(false, 'Missing fields', 'Please fill in all fields.');
  if (!acceptsPasscode(passcode, form.confirmation)) return false;
  // The phone is turned into its international form only after the other fields have passed.
  const member = { firstName, lastName, phone: toE164(form.phone), passcode };
  return hire(storeId, member, `${firstName} ${lastName}`, formId, onHired);
}

/** Somebody who has an account keeps its name and passcode. */
export function addAccountToTeam(
  storeId: string,
  user: FoundUser,
  phone: string,
  formId: string,
  onHired?: OnHired,
): Promise<boolean> {
  // `||` and not `??`, so that an empty first name also gives way to the username.
  const firstName = user.firstName || user.username;
  // Only a first name and phone are sent. There is no passcode to check, which is why
  // `acceptsPasscode` is skipped.
  return hire(storeId, { firstName, phone }, firstName, formId, onHired);
}

/**
 * True means that the invitation was sent, or that a former member was restored instead. The
 * conflict is handled as in `hire`, but there is no `onHired`, since nobody has been added yet.
 */
export async function inviteTeamMember(storeId: string, user: FoundUser, formId: string): Promise<boolean> {
  const name = user.firstName || user.username;
  try {
    await staffService.sendInvitation(storeId, { userId: user.id, role }, formId);
    return say(true, 'Invitation sent', `${name} has been invited to this store’s team.`);
  } catch (error) {
    console.error('[UsersScreen] Failed to send invitation', error);
    const former = formerMemberId(error);
    if (!former) return say(false, 'Could not send invitation', apiErrorMessage(error, TRY_AGAIN));
    return offerRestore(storeId, former, `${name} has a previous membership in this store. Restore access now?`);
  }
}
