// The places that an outlet's configuration is read from, each as its piece of the form.
import * as v from 'valibot';
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { isGhanaCountry, resolveOutletCountryCode } from '#lib/trade/money/tax-config.ts';
import { resolveStoreAudience } from '#lib/trade/people/store-targets.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, firstNumber, firstText, isFlagOn, isRecord, type JsonRecord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf } from '#services/cloud/reply.ts';
import { getStore } from '#services/outlets/directory.ts';
import { joinReceiptAddress } from '#services/printing/receipt/address.ts';
import { getFiscalCredentials } from '#services/sales/fiscal/fiscal-service.ts';
import { parseDeliveryPricingPolicy } from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { getStorePayoutProfile } from '#services/sales/payments/online/escrow.ts';
import { cacheGlobalPosPaymentPolicy } from '#services/sales/payments/policy/policy.ts';
import { parseRemotePosPaymentPolicy, resolveEffectiveMethods } from '#services/sales/payments/policy/policy-rules.ts';
import { amountText, EMPTY_OUTLET_FORM, MARKETPLACE_VISIBILITIES, type OutletForm } from './form.ts';
import {
  ACCOUNT_PAYMENT_OPTIONS,
  CHECKOUT_PAYMENT_OPTIONS,
  type PaymentOption,
  POS_PAYMENT_OPTIONS,
  withPolicy,
} from './payment-options.ts';
import { payoutNumberOnFile } from './payout.ts';

/**
 * The values are placed before "could not be loaded" in the message that sendWrites throws, so
 * each has to read as the subject of that sentence.
 */
export const SOURCE_NAMES = {
  shop: 'Delivery pricing and selling rules',
  fiscal: 'EVAT settings',
  payout: 'The payout profile',
  checkout: 'Marketplace checkout methods',
  tenders: 'In-store payment methods',
  catalogs: 'Catalogs',
  warehouses: 'Warehouses',
  suppliers: 'Suppliers',
  assignments: 'This outlet’s assignments',
  visibility: 'Marketplace visibility',
};

export type OutletSource = keyof typeof SOURCE_NAMES;

/** Reads sources one by one. A failed one gives null and is noted, so that nothing is ever saved over it. */
export function sourceReader() {
  // One array is shared by the reader and whoever holds it. It fills while the reads run, so it is
  // complete only once they have all settled.
  const failed: OutletSource[] = [];
  // A rejection turns into null and one entry in `failed`. An error that `work` throws before it
  // returns a promise is not caught here.
  const read = <T>(source: OutletSource, work: () => Promise<T>): Promise<T | null> =>
    work().catch((error) => {
      console.warn(`[OutletConfig] Could not load ${source}`, error);
      failed.push(source);
      return null;
    });
  return { failed, read };
}

/**
 * A record under `store` is unwrapped, and otherwise the answer itself is taken as the outlet's
 * row. A failed request rejects, since no reader stands around this call.
 */
export async function readStore(storeId: string): Promise<JsonRecord> {
  const answer = await getStore(storeId);
  return isRecord(answer.store) ? answer.store : answer;
}

/**
 * Turns the cloud's row into form fields, with a default for each missing column. The country is
 * worked out from the raw store_code, not from the '—' that stands in for a missing one. Street,
 * town and region become one line, which is why profileChanges in writes.ts clears the other two
 * columns when the address is edited.
 */
function storeFields(storeId: string, store: JsonRecord) {
  const text = (column: string) => firstText(store[column]) ?? '';
  return {
    displayName: text('name'),
    code: text('store_code') || '—',
    phone: text('phone'),
    email: text('email'),
    address: joinReceiptAddress([store.address_line1, store.city, store.state_province]) ?? '',
    audience: resolveStoreAudience(store.target) ?? 'b2c',
    storeTypeScope: text('store_type_scope'),
    openMarketId: firstText(store.open_market_id),
    countryCode: resolveOutletCountryCode({
      countryCode: text('country_code'),
      storeCode: text('store_code'),
      currencyCode: text('currency_code'),
    }),
    fulfillFromWarehouse: isFlagOn(store.fulfill_from_warehouse),
    taxRate: firstNumber(store.tax_rate) ?? 0,
    storefrontUrl: `${BUILD_SETTINGS.storefrontUrl}/s/${storeId}`,
    logoUrl: text('logo_url'),
    bannerUrl: text('banner_image_url'),
    placeholderUrl: text('placeholder_image_url'),
    currencyCode: text('currency_code') || 'GHS',
  };
}

/** The cloud's columns go before the device's, which may be old or missing. */
async function readShopSettings(storeId: string, store: JsonRecord) {
  const local = await attempt('[OutletConfig] No local settings', () => getRow('store_settings', storeId));
  // Only undefined counts as absent here, so a null policy from the cloud passes. The throw ends
  // up in the reader as a null and a failed 'shop', which keeps default rules from being saved
  // over the real ones.
  if (!local && store.delivery_pricing_policy === undefined) throw new UserError('The shop settings are unknown here.');
  // The later spread wins even where the cloud's value is null. A local column shows through only
  // when the cloud's row lacks that key.
  const settings: JsonRecord = { ...local, ...store };
  const policy = parseDeliveryPricingPolicy(settings.delivery_pricing_policy);
  const threshold = policy.free_delivery_threshold_cents;
  // A missing cap is shown as empty text and not as 0. A cap of 12.6 is shown as 13.
  const cap = firstNumber(settings.max_product_discount_percent);
  return {
    tax: asRecord(settings.tax_configuration),
    fields: {
      deliveryMode: policy.mode,
      deliveryFlatFee: amountText(policy.flat_fee_cents),
      freeDeliveryThreshold: threshold ? amountText(threshold) : '',
      maxDiscountPercent: cap === null ? '' : String(Math.round(cap)),
      blockPartnerMinimumOrder: isFlagOn(settings.block_partner_minimum_order),
      blockBusinessCreditLimit: isFlagOn(settings.block_business_credit_limit),
    },
  };
}

/**
 * `global` may be missing, null or a list. readCheckout treats the first two like an empty list.
 */
const Checkout = v.looseObject({ global: v.nullish(v.array(v.string())), effective: listOf(v.string()) });

/**
 * Marks each known checkout option with what is allowed and what is in effect. An empty `global`
 * allows cod alone, and an empty `effective` means everything that is allowed. With null and []
 * both lists are therefore ['cod'].
 */
export async function readCheckout(storeId: string, variant: string): Promise<PaymentOption[]> {
  const path = apiPath`/stores/${storeId}/marketplace-checkout-payment-methods?variant=${variant}`;
  const { global, effective } = await checked(Checkout, apiClient.get(path));
  const allowed = global?.length ? global : ['cod'];
  return CHECKOUT_PAYMENT_OPTIONS.map((each) => withPolicy(each, allowed, effective.length > 0 ? effective : allowed));
}

/** What both outlet screens edit. */
export async function readOutletBasics(storeId: string, store: JsonRecord, { read }: ReturnType<typeof sourceReader>) {
  // These fields come first because the country decides whether fiscal credentials are asked for,
  // and the audience is the variant of the checkout request.
  const fields = storeFields(storeId, store);
  // The reads run side by side. Each goes through `read`, so a failing one yields null and the
  // others still reach the form. Outside Ghana the fiscal place is null too, but without an entry
  // in `failed`.
  const [shop, credentials, payout, checkout] = await Promise.all([
    read('shop', () => readShopSettings(storeId, store)),
    isGhanaCountry(fields.countryCode) ? read('fiscal', () => getFiscalCredentials(storeId)) : null,
    read('payout', () => getStorePayoutProfile(storeId)),
    read('checkout', () => readCheckout(storeId, fields.audience)),
  ]);
  const tax = shop?.tax ?? {};
  // Later entries win: defaults, then the outlet's own columns, then the shop rules. If the shop
  // read failed, spreading undefined adds nothing and the defaults stay. For taxIncluded one set
  // flag among the four is enough.
  const form: OutletForm = {
    ...EMPTY_OUTLET_FORM,
    ...fields,
    ...shop?.fields,
    taxIncluded: [tax.taxes_enabled, tax.tax_included, credentials?.enabled, store.tax_included].some(isFlagOn),
    fiscalMode: credentials?.mode ?? 'simulator',
    fiscalTin: credentials?.tin ?? '',
    fiscalBranch: credentials?.branch ?? '',
    fiscalHasKey: credentials?.has_key ?? false,
    fiscalEnabled: credentials?.enabled ?? false,
    payoutNetwork: payout?.mobile_network ?? 'mtn-gh',
    payoutAccountName: payout?.account_name ?? '',
    payoutId: firstText(payout?.id),
    payoutMasked: payoutNumberOnFile(payout),
    payoutStatus: payout?.verification_status ?? null,
  };
  // Fills the gaps of each tax line. A line of code 'vat' and rate 15 with no name gets code
  // 'VAT', name 'vat' and counts as enabled, because only an explicit false switches it off.
  const taxLines = asRecords(tax.components).map((line) => ({
    code: (firstText(line.code) ?? '').toUpperCase(),
    name: firstText(line.name, line.code) ?? 'Tax',
    rate_percent: firstNumber(line.rate_percent) ?? 0,
    enabled: line.enabled !== false,
  }));
  // When the methods could not be read, cod alone is shown in their place. The failed 'checkout'
  // source then stops a save that would change them.
  const payments = checkout ?? CHECKOUT_PAYMENT_OPTIONS.map((each) => withPolicy(each, ['cod'], ['cod']));
  return { store, form, taxLines, payments };
}

/**
 * `global` and `store` are not declared, but looseObject lets undeclared keys through, and
 * readTenders needs both. A strict object schema would break it.
 */
const Tenders = v.looseObject({ effective: listOf(v.string()), ledger_enabled: listOf(v.string()) });

export async function readTenders(storeId: string) {
  const answer = await checked(Tenders, apiClient.get(apiPath`/stores/${storeId}/pos-payment-methods`));
  const policy = parseRemotePosPaymentPolicy(answer.global);
  // Keeping the policy on the device may fail without losing the answer. A failed request or an
  // ill-formed reply still rejects.
  await attempt('[OutletConfig] Could not keep the tender policy', () => cacheGlobalPosPaymentPolicy(policy));
  // The cloud's list is used when it has entries. An empty one is replaced by what the policy and
  // the outlet's own choice give together.
  const effective = answer.effective.length > 0 ? answer.effective : resolveEffectiveMethods(policy, answer.store);
  // Keeps the ids on both lists, in the policy's order: ['a', 'b'] against ['b', 'c'] leaves
  // ['b'].
  const onAccount = policy.ledger_enabled.filter((id) => answer.ledger_enabled.includes(id));
  return {
    posPayments: POS_PAYMENT_OPTIONS.map((each) => withPolicy(each, policy.global_enabled, effective)),
    accountPayments: ACCOUNT_PAYMENT_OPTIONS.map((each) => withPolicy(each, policy.ledger_enabled, onAccount)),
  };
}

/**
 * A missing or unknown value reads as 'public'. A failed request rejects instead, so it is not
 * mistaken for that default.
 */
export async function readVisibility(storeId: string) {
  const answer = asRecord(await apiClient.get(apiPath`/stores/${storeId}/marketplace-visibility`));
  return MARKETPLACE_VISIBILITIES.find((each) => each === answer.marketplace_visibility) ?? 'public';
}
