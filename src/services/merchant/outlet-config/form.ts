// One outlet's configuration as it is edited. Amounts are the text that was typed.
import { plainAmount } from '#lib/money.ts';
import type { FiscalMode } from '#lib/trade/money/fiscal-mode.ts';
import type { StoreTarget } from '#lib/trade/people/store-targets.ts';
import { readMoney } from '#lib/typed-number.ts';
import type { OutletAssets } from '#services/cloud/business/outlet-assets.ts';
import { DEFAULT_DELIVERY_PRICING_POLICY } from '#services/sales/fulfillment/delivery/delivery-fee.ts';

export const MARKETPLACE_VISIBILITIES = ['public', 'ask_access', 'hidden'] as const;

export const EMPTY_OUTLET_FORM = {
  displayName: '',
  code: '',
  phone: '',
  email: '',
  address: '',
  audience: 'b2c' as StoreTarget,
  storeTypeScope: '',
  openMarketId: null as string | null,
  countryCode: '',
  fulfillFromWarehouse: false,
  catalogId: '',
  catalogListingMode: 'auto_all' as OutletAssets['catalog_listing_mode'],
  taxIncluded: false,
  taxRate: 0,
  fiscalMode: 'simulator' as FiscalMode,
  /** Only ever a newly typed key. */
  fiscalKey: '',
  fiscalTin: '',
  fiscalBranch: '',
  fiscalHasKey: false,
  /** Whether sales are stamped. An outlet can start out with taxes but without stamps. */
  fiscalEnabled: false,
  deliveryMode: DEFAULT_DELIVERY_PRICING_POLICY.mode,
  deliveryFlatFee: '0.00',
  freeDeliveryThreshold: '',
  maxDiscountPercent: '',
  blockPartnerMinimumOrder: false,
  blockBusinessCreditLimit: false,
  storefrontUrl: '',
  logoUrl: '',
  bannerUrl: '',
  placeholderUrl: '',
  payoutNetwork: 'mtn-gh',
  /** Only ever a newly typed number. */
  payoutAccountNumber: '',
  payoutAccountName: '',
  payoutId: null as string | null,
  payoutMasked: null as string | null,
  payoutStatus: null as string | null,
  currencyCode: 'GHS',
  marketplaceVisibility: 'public' as (typeof MARKETPLACE_VISIBILITIES)[number],
};

export type OutletForm = typeof EMPTY_OUTLET_FORM;

export const OUTLET_DISPLAY_NAME_MIN = 3;
export const OUTLET_DISPLAY_NAME_MAX = 255;
export const OUTLET_DISPLAY_NAME_TOO_SHORT = 'Store name must be at least 3 characters';
export const OUTLET_DISPLAY_NAME_TOO_LONG = 'Store name must be 255 characters or fewer';

export function normalizeOutletDisplayName(value: unknown): { ok: true; name: string } | { ok: false; error: string } {
  const name = String(value ?? '').trim();
  if (name.length < OUTLET_DISPLAY_NAME_MIN) return { ok: false, error: OUTLET_DISPLAY_NAME_TOO_SHORT };
  if (name.length > OUTLET_DISPLAY_NAME_MAX) return { ok: false, error: OUTLET_DISPLAY_NAME_TOO_LONG };
  return { ok: true, name };
}

export function moneyToCents(text: string): number {
  return readMoney(text).value ?? 0;
}

export const amountText = (cents: number): string => plainAmount(Math.max(0, cents));

/** An outlet's rate is stored as a fraction by some and as a percentage by others. */
export const taxRatePercent = (rate: number): number => Number((rate <= 1 ? rate * 100 : rate).toFixed(4));

export const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
