// One customer as a viewer may see them.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { loadCustomerPartnerGroup } from '#services/partners/membership.ts';
import { canViewerOpenCustomer, listOpenCoversForCustomer } from '../books/cover-reads.ts';
import { ownerDisplayName, ownerDisplayOrPool } from '../books/labels.ts';
import { isUnclaimedCustomer } from '../books/scope.ts';
import { readBusinessProfile } from '../collecting/credit-limit.ts';
import { getCustomerById } from '../customer-list.ts';
import { survivingCustomerId } from '../server-merge.ts';
import type { Customer } from '../types.ts';

/**
 * Derived from what the reader returns, with the null taken off, so a field added there appears
 * here by itself.
 */
export type CustomerProfile = NonNullable<Awaited<ReturnType<typeof readCustomerProfile>>>;

/**
 * A contact counts as present whether its deleted_at is NULL or an empty string.
 */
const OWNER_NAME = `SELECT person.display_name AS name FROM customer_profile_contacts contact
  JOIN customer_profiles person ON person.id = contact.person_profile_id
  WHERE contact.business_profile_id = ? AND contact.role = 'owner' AND COALESCE(contact.deleted_at, '') = ''`;

async function readBusiness(customer: Customer, db?: LocalDb) {
  const known = await readBusinessProfile(customer, db);
  // The name of the linked owner contact goes before the owner_name kept with the business, which
  // serves when no such contact is found.
  const owner = await withLocalDb((db) => db.first<{ name: string | null }>(OWNER_NAME, [customer.profile_id]), db);
  return {
    type: firstText(known.business_type),
    ownerName: firstText(owner?.name, known.owner_name),
    limitCents: firstNumber(known.credit_limit_cents),
    termsDays: firstNumber(known.payment_terms_days),
  };
}

/** A rep may look at a customer of the pool, to tidy the details and claim them, but not at their account. */
export const resolveCustomerDetailMode = (jobRole: string | null, isCovering: boolean, customer: Customer) =>
  isSalesRepJob(jobRole) && !isCovering && isUnclaimedCustomer(customer) ? 'unclaimed_cleanup' : 'normal';

/** Null for a customer who is not here, is another outlet's, or stands outside a Sales Rep's book. */
export async function readCustomerProfile(storeId: string, viewerId: string, askedId: string, db?: LocalDb) {
  // An id that finds nobody may belong to a customer who was merged into another, so the survivor
  // is tried next. The result keeps askedId beside the customer, because the two ids can then
  // differ.
  const customer = (await getCustomerById(askedId, db)) ?? (await getCustomerById(survivingCustomerId(askedId), db));
  // A customer who was not found fails the first comparison too, since undefined is not the
  // storeId. Passing true lets a rep open a customer of the pool; without it the
  // "unclaimed_cleanup" mode could not be reached for them.
  if (customer?.store_id !== storeId || !(await canViewerOpenCustomer(storeId, viewerId, customer, true, db)))
    return null;
  const jobRole = await getStoreMembershipRole(storeId, viewerId, db);
  const covers = await listOpenCoversForCustomer(storeId, customer.id, db);
  // Asks whether the viewer holds one of the covers, whichever it is. The cover that is returned
  // for display is simply the first in the list, so it may be another rep's.
  const isCovering = covers.some((cover) => cover.rep_user_id === viewerId);
  const [cover] = covers;
  // Without an owner there is no user to read, and the label is made from null instead.
  const ownerId = customer.primary_owner_id;
  return {
    customer,
    askedId,
    viewerId,
    jobRole,
    mode: resolveCustomerDetailMode(jobRole, isCovering, customer),
    repName: ownerDisplayOrPool(ownerId, ownerId ? await getRow('users', ownerId, db) : null),
    cover: cover && { id: cover.id, repName: ownerDisplayName(await getRow('users', cover.rep_user_id, db)) },
    business: customer.party_type === 'business' ? await readBusiness(customer, db) : null,
  };
}

export const readPartnerGroup = (storeId: string, customerId: string, db?: LocalDb) =>
  withLocalDb((db) => loadCustomerPartnerGroup(db, { storeId, customerId }), db);
