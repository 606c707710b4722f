// Texts and digests that a device and the cloud can each compute from their own rows, and compare.
import { sha256Hex } from '#lib/ids.ts';
import { firstNumber, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';

type Rows = readonly JsonRecord[];

export interface CatalogListing {
  id?: unknown;
  is_active?: unknown;
  sell_options?: Rows;
  price_tiers?: Rows;
  uom_stacks?: Rows;
}

/**
 * The order is part of the text: moving, adding or removing a name changes the digest of each
 * outlet that has settings.
 */
export const STORE_SETTINGS_DIGEST_FIELDS = [
  'tax_configuration',
  'max_product_discount_percent',
  'payment_methods',
  'pos_payment_methods',
  'marketplace_checkout_payment_methods',
  'delivery_pricing_policy',
  'currency_code',
  'stock_authority',
  'low_stock_threshold',
  'low_stock_alert_enabled',
] as const;

/**
 * Lets a 0/1 column agree with a boolean. Only false, 0, null and undefined give '0'; the text '0'
 * gives '1'.
 */
const flag = (value: unknown): string => (value === false || value === 0 || value == null ? '0' : '1');

const number = (value: unknown): string => String(firstNumber(value) ?? '');

/**
 * Halves round up, so 10.5 gives '11'. A missing value goes through as NaN, which `number` turns
 * into an empty text and not into 0.
 */
const integer = (value: unknown): string => number(Math.round(firstNumber(value) ?? Number.NaN));

/**
 * The plain sort compares code units, so the order does not depend on a device's language. Repeats
 * are kept on purpose of the count: a doubled row must show.
 */
export const canonicalizeMembershipIds = (ids: readonly unknown[]): string =>
  ids
    .map((id) => String(id ?? ''))
    .filter(Boolean)
    .sort()
    .join('\n');

export const membershipIdDigest = (ids: readonly unknown[]): string => sha256Hex(canonicalizeMembershipIds(ids));

/** The same for a structure and for its JSON text, whatever the order of the keys. */
export function stableStringify(value: unknown): string {
  // Only text in braces or brackets is parsed, so '12' stays as it is. Text that fails to parse is
  // returned unchanged, and plain strings get no quotes.
  if (typeof value === 'string') {
    const parsed = /^(\{.*\}|\[.*\])$/s.test(value.trim()) ? parseJson(value) : undefined;
    return parsed === undefined ? value : stableStringify(parsed);
  }
  if (typeof value === 'boolean') return flag(value);
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`;
  if (!isRecord(value)) return number(value);
  // Keys are sorted at each depth by the recursion. A key with a null value still appears, as
  // `"k":`, so it differs from a key that is absent.
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableStringify(value[key])}`);
  return `{${members.join(',')}}`;
}

/**
 * Rows are sorted after they become text, so the order in which a query returns them does not
 * matter. A null field reads 'null' here, unless the caller has already turned it into an empty
 * text.
 */
const items = (rows: Rows | undefined, fields: (row: JsonRecord) => unknown[]): string =>
  (rows ?? [])
    .map((row) => fields(row).map(String).join(':'))
    .sort()
    .join(',');

/**
 * Prices are rounded to whole cents, but quantities and conversion factors keep their fractions.
 * The position of each part carries its meaning, so a missing list still leaves its empty place
 * between tabs.
 */
export const projectCatalogValueLine = (listing: CatalogListing): string =>
  [
    listing.id,
    flag(listing.is_active),
    items(listing.sell_options, (option) => [option.uom_id, flag(option.is_active), integer(option.sell_price_cents)]),
    items(listing.price_tiers, (tier) => [
      tier.id,
      tier.uom_id,
      number(tier.min_quantity),
      integer(tier.unit_price_cents),
      tier.channel,
      tier.store_id ?? '',
    ]),
    items(listing.uom_stacks, (stack) => [stack.id, stack.uom_id, number(stack.conversion_factor)]),
  ].join('\t');

export const projectCatalogValueLines = (listings: readonly CatalogListing[]): string[] =>
  listings
    .filter((listing) => listing.id)
    .map(projectCatalogValueLine)
    .sort();

/**
 * Whole lines take the place of ids here. None is lost as empty, because each holds tabs.
 */
export const catalogValueDigest = (listings: readonly CatalogListing[]): string =>
  membershipIdDigest(projectCatalogValueLines(listings));

/**
 * Settings that the two sides may hold in different types, such as '4.6' and 5, which both become
 * '5'. The other fields go through `stableStringify`.
 */
const SETTING_TEXTS: Record<string, (value: unknown) => string> = {
  low_stock_alert_enabled: flag,
  max_product_discount_percent: integer,
  low_stock_threshold: integer,
};

export function projectStoreSettingsLine(settings: JsonRecord | null | undefined): string {
  // No settings at all give an empty text, which the digest then drops. An empty record is
  // different: it still gives all its `field=` parts.
  if (!settings) return '';
  const itemOf = (field: string) => `${field}=${(SETTING_TEXTS[field] ?? stableStringify)(settings[field])}`;
  return STORE_SETTINGS_DIGEST_FIELDS.map(itemOf).join('\t');
}

export const storeSettingsDigest = (settings: JsonRecord | null | undefined): string =>
  membershipIdDigest([projectStoreSettingsLine(settings)]);
