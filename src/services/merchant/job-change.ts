// Changing a member's job and role packs, from the outlet's team or from the business's.
import { attempt } from '#lib/attempt.ts';
import { confirm, showAlert } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import {
  isBareTeamMemberRole,
  isSalesRepJob,
  jobBlurb,
  jobLabel,
  jobWithPacksLabel,
  STORE_JOB_KEYS,
} from '#services/auth/permissions/jobs.ts';
import { isStoreJob, type RoleKey } from '#services/auth/permissions/role-table.ts';
import type { FieldStockChoice } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { fieldStockQuestion, isFieldStockConfirmError } from '#services/inventory/field-stock-api.ts';
import { type MerchantRole, rolePackService } from './role-packs.ts';

/**
 * The ids are sent in this order, but `saveJobChange` ignores the order when it looks for a
 * change.
 */
export interface JobAssignment {
  roleKey: RoleKey;
  /** In the order they were ticked. */
  packIds: string[];
}

/**
 * `filter` makes a new array, so the sort leaves the caller's `personas` as they were.
 */
export function jobOptions(personas: readonly MerchantRole[]) {
  const jobs = personas
    .filter(({ role_kind, role_key }) => role_kind !== 'micro' && isStoreJob(role_key))
    .sort((a, b) => a.sort_order - b.sort_order);
  // With no usable persona, also after a failed load, the built-in store jobs are offered. Their
  // null `display_name` makes the label come from `jobLabel`.
  const offered = jobs.length > 0 ? jobs : STORE_JOB_KEYS.map((role_key) => ({ role_key, display_name: null }));
  return offered.map(({ role_key: id, display_name }) => ({
    id,
    label: display_name || jobLabel(id),
    meta: jobBlurb(id),
  }));
}

/**
 * The members come from the cloud again: the device's copy knows no packs, and a save from it would take them all away.
 * `packs` is undefined when they could not be loaded.
 */
export async function loadJobChoices({ merchantId, storeId }: { merchantId: string | null; storeId: string }) {
  // The members are read without `attempt`, so their failure rejects the whole load. Without a
  // `merchantId` both lists are empty and nothing is asked for, which makes `packs` [] and not
  // undefined.
  const [members, personas, packs] = await Promise.all([
    staffService.fetchMembersFromServer(storeId, { refreshLocal: false }),
    merchantId ? attempt('[JobChange] Failed to load the jobs', () => rolePackService.listRoles(merchantId)) : [],
    merchantId ? attempt('[JobChange] Failed to load the packs', () => rolePackService.listPacks(merchantId)) : [],
  ]);
  // Missing personas may become [] because `jobOptions` has its own fallback. `packs` stays
  // undefined, so that a failed load is not taken for a business without packs.
  return { members, personas: personas ?? [], packs };
}

/**
 * `confirmedAs` replaces the job's label in the success message, but only for a Sales Rep saved
 * after the van question. The cast lets the other set of words hold null, which keeps the label.
 */
export const OUTLET_JOB_WORDS = {
  saved: 'Role updated',
  failed: 'Could not change role',
  log: '[UsersScreen] Failed to change role',
  confirmedAs: 'an agent' as string | null,
};

export const MERCHANT_JOB_WORDS: typeof OUTLET_JOB_WORDS = {
  saved: 'Job updated',
  failed: 'Could not change job',
  log: '[MerchantTeam] Failed to change job',
  confirmedAs: null,
};

interface JobChange {
  member: StaffMember;
  assignment: JobAssignment;
  van: FieldStockChoice | null;
  /** Those on offer. */
  packs: readonly { id: string; name: string }[];
}

/**
 * Makes the order irrelevant: ['b', 'a'] and ['a', 'b'] both give 'a,b'. `toSorted` copies, so the
 * ids that are sent keep their order. Duplicates are not merged.
 */
const asSet = (ids: string[]) => ids.toSorted().join();

/** Tells the user how it went. True when the editor may close. */
export async function saveJobChange(
  { member, assignment, van, packs }: JobChange,
  words = OUTLET_JOB_WORDS,
): Promise<boolean> {
  const { roleKey, packIds } = assignment;
  function refuse(title: string, message: string): false {
    showAlert(title, message);
    return false;
  }

  // Asked first, so nobody answers questions for a save that cannot be sent.
  if (!(await isOnline())) return refuse('Offline', 'Connect to change a job.');
  const name = member.displayName || member.username;
  // Packs alone can give a bare member something to do, so the question comes only without any.
  // Declining keeps the editor open with no further message.
  if (isBareTeamMemberRole(roleKey) && packIds.length === 0) {
    const question = 'They can sign in here, but not sell, count or see anything.';
    const answers = { confirmText: 'Leave without a job', cancelText: 'Choose a job', prefersCancel: true };
    if (!(await confirm(`Leave ${name} without a job?`, question, answers))) return false;
  }
  // With the same role and packs nothing is sent and no message appears, yet the editor may close.
  // A `van` chosen on its own does not count as a change.
  if (roleKey === member.role && asSet(packIds) === asSet(member.packs.map(({ id }) => id))) return true;
  const toRep = isSalesRepJob(roleKey);
  // Only a member who becomes a Sales Rep needs a van choice here. One who already is a rep can
  // change packs without it.
  if (toRep && !isSalesRepJob(member.role) && !van) {
    return refuse('Van Inventory required', 'Create new Van Inventory or assign existing before saving a Sales Rep.');
  }

  // Only packs on offer are named. An id in `packIds` that is not among them is still sent, but is
  // missing from the message.
  const label = jobWithPacksLabel(
    roleKey,
    packs.filter(({ id }) => packIds.includes(id)),
  );
  async function send(field_stock: Partial<FieldStockChoice> | undefined, job: string): Promise<boolean> {
    try {
      // The role and packs from before the change go along as `loaded`, next to the new ones.
      const loaded = { role: member.role, pack_ids: member.packs.map(({ id }) => id) };
      await staffService.changeRole(member.storeId, member.memberId, roleKey, { packIds, field_stock, loaded });
    } catch (error) {
      console.error(words.log, error);
      // A van error leads to the question once. The second `send` carries `confirm_in_use`, so the
      // same error then ends in the alert and cannot ask for ever.
      if (!isFieldStockConfirmError(error) || field_stock?.confirm_in_use) {
        return refuse(words.failed, apiErrorMessage(error, 'Something went wrong.'));
      }
      const agreed = await confirm('Van Inventory is in use', fieldStockQuestion(error), { confirmText: 'Continue' });
      // Also asked when a Sales Rep with a loaded van gets another job: there is no choice to repeat then.
      return agreed && send({ ...field_stock, confirm_in_use: true }, (toRep && words.confirmedAs) || label);
    }
    showAlert(words.saved, `${name} is now ${job}.`);
    return true;
  }
  // A van choice left over from an earlier pick is dropped when the job is not Sales Rep.
  return send((toRep && van) || undefined, label);
}
