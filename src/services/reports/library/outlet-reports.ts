// The cloud's reports on what is out of the ordinary at one outlet.
import * as v from 'valibot';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull, textOrNull } from '#services/cloud/reply.ts';

export type DayRange = { from?: string; to?: string };

const ListingException = v.looseObject({ timing: textOrNull, reason: textOrNull });

const ListingExceptions = v.looseObject({
  rows: listOf(
    v.looseObject({ id: v.string(), kind: textOrNull, created_at: textOrNull, exceptions: listOf(ListingException) }),
  ),
});

export const listListingExceptions = async (storeId: string, signal?: AbortSignal) =>
  (
    await checked(
      ListingExceptions,
      apiClient.get(apiPath`/stores/${storeId}/listing-exceptions`, undefined, { signal }),
    )
  ).rows;

/**
 * Timing is tested before reason, so 'never_listed' with 'product_inactive' reads as not listed at
 * this outlet. Null and unknown values end at the last sentence, so a new code from the cloud
 * still gets a text.
 */
export function describeListingException({ timing, reason }: v.InferOutput<typeof ListingException>): string {
  if (timing === 'sold_before_delist') return 'Sold before the product was turned off here.';
  if (timing === 'never_listed') return 'This product was not listed at this outlet.';
  if (reason === 'off_catalog') return 'This product is not on this outlet’s catalog.';
  return reason === 'product_inactive'
    ? 'This product is paused for every outlet.'
    : 'This line was outside the listing.';
}

/**
 * A missing or malformed is_old_price becomes false, so that flag alone cannot make the whole
 * report fail.
 */
const AgreedLine = v.looseObject({
  sale_id: v.string(),
  sold_at: textOrNull,
  product_name: textOrNull,
  quantity: numeric,
  unit: textOrNull,
  public_unit_price_cents: numericOrNull,
  unit_price_cents: numeric,
  unit_cost_cents: numericOrNull,
  approver_name: textOrNull,
  is_old_price: v.fallback(v.boolean(), false),
  cashier_name: textOrNull,
  given_away_cents: numeric,
});
export type AgreedLine = v.InferOutput<typeof AgreedLine>;

/**
 * Both levels may be null or absent, so that an empty reply passes the check and the function
 * below can report it with its own error.
 */
const AgreedPrices = v.nullish(
  v.looseObject({
    data: v.nullish(v.looseObject({ rows: listOf(AgreedLine), totals: v.looseObject({ given_away_cents: numeric }) })),
  }),
);

/**
 * Without a range, from and to go to the query as undefined. Callers get the rows together with
 * their totals and need no null check, because a reply without data throws.
 */
export async function getAgreedPricesReport(storeId: string, { from, to }: DayRange = {}, signal?: AbortSignal) {
  const path = withQuery(apiPath`/stores/${storeId}/agreed-prices/report`, { from, to });
  const reply = await checked(AgreedPrices, apiClient.get(path, undefined, { signal }));
  if (!reply?.data) throw new ApiError('Agreed prices report response was empty');
  return reply.data;
}

/**
 * A value that cannot be read becomes null, so one bad figure leaves the rest of the comparison
 * usable.
 */
const figure = v.fallback(numericOrNull, null);

/**
 * Each key of sides is an arbitrary string and its value may be null, so a reader has to expect
 * both an absent side and an empty one.
 */
const ComparedRecord = v.looseObject({
  title: v.string(),
  sku: textOrNull,
  details: listOf(v.looseObject({ field: v.string(), book: textOrNull })),
  sides: v.record(
    v.string(),
    v.nullable(v.looseObject({ amount_cents: figure, status: textOrNull, quantity: figure })),
  ),
});
export type ComparedRecord = v.InferOutput<typeof ComparedRecord>;

const Comparison = v.looseObject({
  books: v.array(v.looseObject({ id: v.string(), title: v.string() })),
  records: listOf(ComparedRecord),
});

/**
 * The range argument is required here, unlike in the agreed prices report, though either end may
 * be left out.
 */
export const getSalesComparison = (storeId: string, { from, to }: DayRange, signal?: AbortSignal) =>
  checked(
    Comparison,
    apiClient.get(withQuery(apiPath`/stores/${storeId}/sales-comparison`, { from, to }), undefined, { signal }),
  );
