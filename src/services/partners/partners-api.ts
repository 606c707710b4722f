// Nothing here writes the device's tables: a change reaches the tills with their next sync.
import * as v from 'valibot';
import type { EnteredColumn } from '#db/schema/index.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { createOfForm } from '../cloud/once-per-form.ts';
import { dataOf, flag, listOf, numeric, textOrNull, WithId } from '../cloud/reply.ts';
import { uploadFirst } from '../outbox/upload-first.ts';

/**
 * A count or sum that the reply leaves out or sends as null reads as 0, so callers can add and
 * compare without a check.
 */
const orZero = v.nullish(numeric, 0);

/**
 * A loose object keeps fields that are not listed here, so a reply with more in it still passes.
 * The type below is inferred from this schema and shares its name, so the two cannot drift apart.
 */
const Partner = v.looseObject({
  id: v.string(),
  name: v.string(),
  kind: textOrNull,
  is_active: flag,
  active_at_outlet: flag,
  member_count: orZero,
  sub_partner_count: orZero,
  parent_partner_id: textOrNull,
  parent_name: textOrNull,
  parent_is_active: v.nullish(flag),
  uses_parent_book: flag,
  price_book_id: textOrNull,
  effective_price_book_id: textOrNull,
  notes: textOrNull,
  minimum_order_cents: orZero,
  notices: textOrNull,
});
export type Partner = v.InferOutput<typeof Partner>;

/**
 * Each field is optional because an edit sends only what changed: a missing key leaves the field
 * alone, while null clears it, as with price_book_id.
 */
export type PartnerInput = Partial<Pick<Partner, EnteredColumn<'partners'> | 'parent_partner_id'>>;

const PartnerMember = v.looseObject({
  id: v.string(),
  customer_id: textOrNull,
  profile_id: textOrNull,
  name: textOrNull,
  phone: textOrNull,
  store_name: textOrNull,
});
export type PartnerMember = v.InferOutput<typeof PartnerMember>;

const PartnerCoupon = v.looseObject({
  id: v.string(),
  code: v.string(),
  percent_off: numeric,
  is_active: flag,
  valid_from: textOrNull,
  valid_to: textOrNull,
});
export type PartnerCoupon = v.InferOutput<typeof PartnerCoupon>;

/**
 * Shared by the rows of the sales report and its grand total, so both carry the same sums.
 */
const totals = { sale_count: orZero, total_cents: orZero, discount_cents: orZero };

const PartnerSalesRow = v.looseObject({ partner_id: v.string(), partner_name: textOrNull, ...totals });
export type PartnerSalesRow = v.InferOutput<typeof PartnerSalesRow>;

const PartnerSaleLine = v.looseObject({
  sale_id: v.string(),
  sold_at: v.string(),
  partner_name: textOrNull,
  customer_name: textOrNull,
  product_name: textOrNull,
  quantity: numeric,
  unit: textOrNull,
  unit_price_cents: numeric,
  subtotal_cents: numeric,
});
export type PartnerSaleLine = v.InferOutput<typeof PartnerSaleLine>;

export interface PartnerSalesFilters {
  from?: string;
  to?: string;
  partnerId?: string;
}

/**
 * Every path in these calls starts from here, so each request names the store it is made for.
 */
const base = (storeId: string) => apiPath`/stores/${storeId}/partners`;
const one = (storeId: string, partnerId: string) => base(storeId) + apiPath`/${partnerId}`;

/**
 * Inactive partners are asked for with a 1; otherwise the parameter is null, never 0 or false.
 */
export async function listPartners(storeId: string, options: { includeInactive?: boolean; parentId?: string } = {}) {
  const query = { include_inactive: options.includeInactive ? 1 : null, parent_id: options.parentId };
  // The request starts here, but its promise goes to dataOf unawaited; failures surface at the
  // await below.
  const reply = apiClient.get(withQuery(base(storeId), query));
  return (await dataOf(v.looseObject({ partners: listOf(Partner) }), reply)).partners;
}

export const getPartner = (storeId: string, partnerId: string) =>
  dataOf(Partner, apiClient.get(one(storeId, partnerId)));

/**
 * formId stands for one opened form and must stay the same across its retries. A second call with
 * the same id gives back the partner made by the first, with any corrected fields, where a new id
 * would ask for another partner.
 */
export const createPartner = (storeId: string, input: PartnerInput, formId: string) =>
  dataOf(Partner, createOfForm(base(storeId), formId, input));

/** `loaded` is what the form showed of them. */
export const updatePartner = (
  storeId: string,
  partnerId: string,
  changes: Omit<PartnerInput, 'parent_partner_id'> & { loaded?: Partial<PartnerInput> },
) => dataOf(Partner, apiClient.patch(one(storeId, partnerId), changes));

/**
 * `loaded` is the partner as the caller last saw it and travels with the request; it may be left
 * out.
 */
export const deletePartner = (storeId: string, partnerId: string, loaded?: Partner) =>
  dataOf(WithId, apiClient.delete(one(storeId, partnerId), { loaded }));

/**
 * Switches the partner at this one store. Its general is_active is a different field, changed
 * through updatePartner.
 */
export const setPartnerActiveAtOutlet = (storeId: string, partnerId: string, is_active: boolean) =>
  dataOf(Partner, apiClient.put(`${one(storeId, partnerId)}/outlet`, { is_active }));

/**
 * Without thisOutletOnly the parameter is null, and the list is not narrowed to this store.
 */
export async function listPartnerMembers(storeId: string, partnerId: string, { thisOutletOnly = false } = {}) {
  const path = withQuery(`${one(storeId, partnerId)}/members`, { this_outlet: thisOutletOnly ? 1 : null });
  return (await dataOf(v.looseObject({ members: listOf(PartnerMember) }), apiClient.get(path))).members;
}

export async function addPartnerMember(
  storeId: string,
  partnerId: string,
  customerId: string | null,
  { move, profileId }: { move?: boolean; profileId?: string | null } = {},
) {
  // A customer made on this device may still be waiting to be uploaded. The card has to go first,
  // because the request below refers to it by id.
  if (customerId) await uploadFirst(['customers'], [customerId]);
  // Null and empty ids become undefined, which JSON leaves out of the body. `move` is sent as true
  // only when asked for; without it, a customer who is in another partner is refused with a
  // conflict, which membershipConflictFromError recognises.
  const body = { move: move === true, customer_id: customerId || undefined, profile_id: profileId || undefined };
  return dataOf(PartnerMember, apiClient.post(`${one(storeId, partnerId)}/members`, body));
}

/**
 * Takes the id of the membership, not that of the customer.
 */
export const removePartnerMember = (storeId: string, partnerId: string, memberId: string) =>
  dataOf(WithId, apiClient.delete(one(storeId, partnerId) + apiPath`/members/${memberId}`));

/** `available_coupons` are the business's that no partner holds. */
export const getPartnerBenefits = (storeId: string, partnerId: string) =>
  dataOf(
    v.looseObject({ coupons: listOf(PartnerCoupon), available_coupons: listOf(PartnerCoupon) }),
    apiClient.get(`${one(storeId, partnerId)}/benefits`),
  );

/**
 * formId works as it does for createPartner: a repeated press, even with a corrected percentage,
 * goes under the same id.
 */
export const createPartnerCoupon = (
  storeId: string,
  partnerId: string,
  input: Pick<PartnerCoupon, 'code' | 'percent_off' | 'valid_from' | 'valid_to'>,
  formId: string,
) => dataOf(PartnerCoupon, createOfForm(`${one(storeId, partnerId)}/benefits/coupons`, formId, input));

/**
 * Builds one function per action. Attaching and detaching differ only in the last part of the
 * path, and both return the coupon as it then stands.
 */
const couponCall = (action: string) => (storeId: string, partnerId: string, couponId: string) =>
  dataOf(PartnerCoupon, apiClient.post(one(storeId, partnerId) + apiPath`/benefits/coupons/${couponId}/${action}`, {}));

export const attachPartnerCoupon = couponCall('attach');
export const detachPartnerCoupon = couponCall('detach');

/**
 * Builds the request for both sales views, so the report and its lines take the same filters and
 * cover the same sales when given the same ones.
 */
const getSales = (storeId: string, view: string, { from, to, partnerId }: PartnerSalesFilters) =>
  apiClient.get(withQuery(`${base(storeId)}/sales/${view}`, { from, to, partner_id: partnerId }));

/**
 * With no filters, neither the period nor the partner is limited by the request.
 */
export const getPartnerSalesReport = (storeId: string, filters: PartnerSalesFilters = {}) =>
  dataOf(
    v.looseObject({ rows: listOf(PartnerSalesRow), totals: v.looseObject(totals) }),
    getSales(storeId, 'report', filters),
  );

export const getPartnerSalesLines = (storeId: string, filters: PartnerSalesFilters = {}) =>
  dataOf(v.looseObject({ lines: listOf(PartnerSaleLine) }), getSales(storeId, 'lines', filters));
