// Where a user lands after signing in.
import { isMerchantHomeRole } from './paths.ts';

type Text = string | null;

export interface StoreMembershipSummary {
  id: string;
  name: string;
  role: string;
  merchantId?: Text;
  storeCode?: Text;
  logoUrl?: Text;
  platformChannelId?: Text;
  target?: string[] | null;
}

export interface MerchantMembership {
  id: string;
  isOwner?: boolean;
  memberRoleKey?: Text;
}

export type PostLoginDestination =
  | { type: 'account-home' | 'outlet-picker' | 'merchant-picker' }
  | { type: 'waiting-room' | 'merchant-home'; merchantId: Text }
  | { type: 'auto-enter'; store: StoreMembershipSummary };

interface StoreRow extends Omit<StoreMembershipSummary, 'name' | 'role'> {
  name?: Text;
  role?: Text;
  merchant_id?: Text;
  store_code?: Text;
}

/**
 * A camelCase field wins over its snake_case twin, and `??` passes over only null and undefined,
 * so an empty `merchantId` is kept as it is. Name and role use `||`, so there an empty string
 * takes the default too.
 */
export const toStoreMembershipSummaries = (rows: readonly StoreRow[]): StoreMembershipSummary[] =>
  rows.map((row) => ({
    id: row.id,
    name: row.name || 'Outlet',
    role: row.role || 'cashier',
    merchantId: row.merchantId ?? row.merchant_id ?? null,
    storeCode: row.storeCode ?? row.store_code ?? null,
    logoUrl: row.logoUrl ?? null,
    platformChannelId: row.platformChannelId ?? null,
    target: row.target ?? null,
  }));

/**
 * Stores with a null or empty id add nothing, because `flatMap` flattens the empty array away. The
 * set keeps the order of first appearance, so `[0]` is the business of the earliest store that has
 * one.
 */
const merchantIdsOf = (stores: readonly { merchantId?: Text }[]) => [
  ...new Set(stores.flatMap((store) => store.merchantId || [])),
];

type Workplace = { merchantId?: Text; role?: string };

/** Those of a business that the user runs, if there is one: elsewhere they only work. */
export function whereAtHome<Place extends Workplace>(stores: readonly Place[]): readonly Place[] {
  const home = new Set(merchantIdsOf(stores.filter((store) => isMerchantHomeRole(store.role))));
  // Outlets are kept by business, not by role: whoever is owner at one outlet of m1 and cashier at
  // another keeps both, and loses a cashier job at m2. With no home business the list comes back
  // whole.
  return home.size > 0 ? stores.filter(({ merchantId }) => merchantId && home.has(merchantId)) : stores;
}

/** The preferred one if it is there, else the user's own, else one that they run. */
export function pickDefaultMerchantId(stores: readonly Workplace[], preferredId?: Text): Text {
  // For somebody who runs nothing, `whereAtHome` returns all stores, so the last resort is the
  // first business they work for. Null is left only when no store names a business.
  const own = merchantIdsOf(stores.filter(({ role }) => role === 'owner'));
  return (
    merchantIdsOf(stores).find((id) => id === preferredId) ?? own[0] ?? merchantIdsOf(whereAtHome(stores))[0] ?? null
  );
}

export function resolvePostLoginDestination(
  stores: readonly StoreMembershipSummary[],
  merchants: readonly MerchantMembership[] = [],
): PostLoginDestination {
  const [first] = stores;
  if (!first) {
    // Without an outlet, only a membership that is neither ownership nor a home role leads to the
    // waiting room, and the first such one names the business.
    const employer = merchants.find((merchant) => !merchant.isOwner && !isMerchantHomeRole(merchant.memberRoleKey));
    return employer ? { type: 'waiting-room', merchantId: employer.id } : { type: 'account-home' };
  }
  if (!stores.some((store) => isMerchantHomeRole(store.role))) {
    return stores.length === 1 ? { type: 'auto-enter', store: first } : { type: 'outlet-picker' };
  }
  const ids = merchantIdsOf(stores);
  // Every business counts here, also one where the user only works: owner at m1 and cashier at m2
  // gives the picker.
  return ids.length > 1 ? { type: 'merchant-picker' } : { type: 'merchant-home', merchantId: ids[0] ?? null };
}
