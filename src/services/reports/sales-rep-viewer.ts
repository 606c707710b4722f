import type { LocalDb } from '#db/types.ts';
import { UserError } from '#lib/user-error.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { lookupStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';

/** Fails rather than guess: a Sales Rep who was taken for somebody else would see all the outlet's debtors. */
export async function isViewerSalesRep(
  storeId: string,
  userId: string | null | undefined,
  db?: LocalDb,
): Promise<boolean> {
  const { role, status } = await lookupStoreMembershipRole(storeId, userId, undefined, db);
  if (status !== 'ok') throw new UserError('Your job at this outlet could not be read.');
  return isSalesRepJob(role);
}
