/*
 * Creates businesses and outlets together with the rows that they need from the start, and shapes
 * a store for replies. A business gets its role definitions at once. An outlet's store row comes
 * first, because its settings, locations and owner's membership are all built from it. Store codes
 * are drawn at random and looked up until an unused one turns up.
 */
import { randomFraction } from '#lib/ids.ts';
import { GHANA_TAXES } from '#lib/trade/money/ghana-taxes.ts';
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { JOBS } from '#lib/trade/people/rights.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, slugOf } from '../core/input.ts';
import { create, save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { addMember, roleDefinitionId } from '../members/members.ts';
import { MICRO_ROLE_NAMES } from '../members/rights.ts';
import { createOutletLocations } from '../stock/locations.ts';

type Store = Row<'stores'>;

export const STORE_PROTOCOL_VERSION = 1;

const SETTINGS_SHOWN_WITH_STORE = [
  'tax_configuration',
  'delivery_pricing_policy',
  'max_product_discount_percent',
  'block_partner_minimum_order',
  'block_business_credit_limit',
];

/**
 * Hyphens and case do not count, nor do spaces in the code asked for: "123 456 gh" finds
 * "123-456-GH". A deleted outlet no longer holds its code.
 */
export const storeByCode = (cloud: Cloud, code: string): Store | undefined =>
  cloud.db.first(
    "SELECT * FROM stores WHERE upper(replace(store_code, '-', '')) = ? AND deleted_at IS NULL",
    code.replace(/[\s-]/g, '').toUpperCase(),
  );

export function unusedStoreCode(cloud: Cloud, countryCode: string): string {
  // Gives 100 to 999, so there are always three digits: a fraction of 0 gives 100, and 0.999 gives
  // 100 + 899.
  const digits = () => 100 + Math.floor(randomFraction() * 900);
  const code = `${digits()}-${digits()}-${countryCode.toUpperCase()}`;
  return storeByCode(cloud, code) ? unusedStoreCode(cloud, countryCode) : code;
}

/**
 * Only the listed settings join the store's own columns; others, such as receipt_template, are
 * left out.
 */
export const storeRecord = (cloud: Cloud, id: string): JsonRecord => ({
  ...wire(cloud.db, 'stores', { id }),
  ...pick(wire(cloud.db, 'store_settings', { store_id: id }), SETTINGS_SHOWN_WITH_STORE),
});

/**
 * Works as a list of what may be shown: a new store column stays out of the sign until it is named
 * here.
 */
const SIGN = [
  'id',
  'name',
  'store_code',
  'merchant_id',
  'logo_url',
  'country_code',
  'currency_code',
  'timezone',
  'target',
];

/** What anybody in the shop can see of it. */
export const storeSign = (cloud: Cloud, id: string): JsonRecord => pick(storeRecord(cloud, id), SIGN);

/**
 * The position in this list is saved as sort_order, so jobs come before micro roles.
 */
const ROLES = [
  ...Object.entries(JOBS).map(([role_key, { title }]) => ({ role_key, display_name: title, role_kind: 'job' })),
  ...Object.entries(MICRO_ROLE_NAMES).map(([role_key, display_name]) => ({
    role_key,
    display_name,
    role_kind: 'micro',
  })),
];

function nameRoles(cloud: Cloud, merchant_id: string): void {
  for (const [sort_order, role] of ROLES.entries()) {
    // The id follows from the business and the role key, so a second run finds the role that is
    // there. Existing definitions are left as they are, and only missing ones are added.
    const id = roleDefinitionId(merchant_id, role.role_key);
    if (!cloud.db.get('role_definitions', id))
      save(cloud, 'role_definitions', { ...role, id, merchant_id, sort_order });
  }
}

/** Businesses that are older than a job can give it too. */
export function nameNewRoles(cloud: Cloud): void {
  for (const { id } of cloud.db.where('merchants', {})) nameRoles(cloud, id);
}

export function createBusiness(cloud: Cloud, business: Patch<'merchants'> & { name: string }): Row<'merchants'> {
  // A slug passed in wins over the one made from the name.
  const merchant = create(cloud, 'merchants', { slug: slugOf(business.name), ...business });
  nameRoles(cloud, merchant.id);
  return merchant;
}

export function taxConfiguration({ tax_rate, country_code }: Pick<Store, 'tax_rate' | 'country_code'>): JsonRecord {
  // Rounding removes the noise of binary fractions, as 0.07 * 100 gives 7.000000000000001. The
  // exact comparison with 20 below depends on it.
  const rate_percent = Number((tax_rate * 100).toFixed(4));
  // Ghana's own components are used only at 20 or 0 percent; another rate there becomes a single
  // VAT line. At 0 they are still listed, with taxes_enabled false.
  const hasGhanaTaxes = country_code === 'GH' && (rate_percent === 20 || rate_percent === 0);
  return {
    taxes_enabled: tax_rate > 0,
    tax_included: true,
    jurisdiction: country_code,
    default_tax_rate: tax_rate,
    components: hasGhanaTaxes ? GHANA_TAXES : [{ code: 'VAT', name: 'VAT', rate_percent, enabled: true }],
  };
}

/** An outlet with all that it has from the start: settings, a floor, an isolation depot and its owner. */
export function createOutlet(
  cloud: Cloud,
  outlet: Patch<'stores'> & { owner_id: string },
  options: { settings?: Patch<'store_settings'>; ownerMemberId?: string } = {},
): Store {
  // The outlet's values come after the defaults, so a key passed as null or undefined replaces the
  // default too. Callers must leave such keys out.
  const store = create(cloud, 'stores', {
    country_code: 'GH',
    timezone: 'Africa/Accra',
    tax_included: true,
    ...outlet,
  });
  // Reads from the created store, not from the argument, so the defaults above reach the tax
  // configuration and timezone. Settings given by the caller come last and win.
  save(cloud, 'store_settings', {
    store_id: store.id,
    receipt_template: { header: store.name, footer: 'Thank you. Come again!' },
    tax_configuration: taxConfiguration(store),
    payment_methods: methodsOffered('till'),
    delivery_pricing_policy: { mode: 'manual', flat_fee_cents: 0, free_delivery_threshold_cents: null },
    currency_code: store.currency_code,
    timezone: store.timezone,
    stock_authority: 'balances_v1',
    store_protocol_version: STORE_PROTOCOL_VERSION,
    ...options.settings,
  });
  createOutletLocations(cloud, store);
  addMember(cloud, { id: options.ownerMemberId, store_id: store.id, user_id: outlet.owner_id, role: 'owner' });
  return store;
}
