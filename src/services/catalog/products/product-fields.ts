// From what a form says about a product to its columns. A field that is left out gives no column.
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { parseStoreInstant, storeLocalDayBounds } from '#lib/calendar/index.ts';
import type { DateInput } from '#lib/dates.ts';
import { toIso } from '#lib/time.ts';
import { discountAfter, type ProductPrices, priceLessPercent } from '#lib/trade/money/product-prices.ts';
import { UserError } from '#lib/user-error.ts';
import { withEach } from '#lib/values.ts';
import { normalizeExpiresOn, normalizeExpiryKind } from './expiry.ts';
import { PRODUCT_TEXTS, type ProductColumn, type ProductFields } from './product-columns.ts';

type Columns = Partial<Row<'products'>>;

/**
 * Undefined means the field was not mentioned and stays undefined. Null is passed on to `read`,
 * since it can mean that the value is to be cleared.
 */
const ifGiven = <Value, Result>(value: Value | undefined, read: (value: Value) => Result) =>
  value === undefined ? undefined : read(value);

/**
 * Turns a plain date into the first or last moment of that day in the store's zone. Where the day
 * follows UTC, an end of 2027-03-06 becomes 2027-03-06T23:59:59.999Z. Null and empty give no
 * bound.
 */
export function discountBound(value: DateInput | null, edge: 'start' | 'end', timeZone?: string | null): string | null {
  if (value === null || value === '') return null;
  const instant = parseStoreInstant(value);
  // Read as "no date", a mistyped end would let the discount run for ever.
  if (!instant) throw new UserError(`The discount's ${edge} date cannot be read.`);
  // A value that already has a time, or is not a string, is kept as that exact instant and not
  // widened to the day.
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value.trim())) return instant.toISOString();
  const { startIso, endExclusiveIso } = storeLocalDayBounds(value.trim(), timeZone);
  // The day's bound is exclusive, but the stored end is inclusive, hence one millisecond less.
  return edge === 'start' ? startIso : toIso(Date.parse(endExclusiveIso) - 1);
}

/** The discount as it is stored. A price that was typed beside a percentage is what the till charges. */
function discountOf({ discountPriceCents, discountPercentage, priceCents }: ProductFields, stored: ProductPrices) {
  // When both are given, the percentage is kept only if it leads to the typed price. At 4000 with
  // 15 percent, 3400 agrees and the percentage stays; with 3500 it is dropped and the fixed price
  // holds. A price in the same edit is used before the stored one.
  const isTyped = discountPriceCents && discountPercentage;
  const isOfPercentage =
    discountPriceCents === priceLessPercent(priceCents ?? stored.price_cents, discountPercentage ?? 0);
  return discountAfter(stored, {
    price_cents: priceCents,
    discount_price_cents: discountPriceCents,
    discount_percentage: isTyped && !isOfPercentage ? null : discountPercentage,
  });
}

/**
 * A chosen category counts as set by hand, with full confidence. Null or an empty string puts the
 * product back to pending and clears the traces of the earlier choice.
 */
export const classificationOf = (subcategoryId: string | null | undefined, now: string): Columns => ({
  taxonomy_leaf_id: subcategoryId || null,
  classification_status: subcategoryId ? 'manual' : 'pending',
  classification_source: subcategoryId ? 'manual' : null,
  classification_confidence: subcategoryId ? 1 : null,
  classified_at: subcategoryId ? now : null,
  classification_manual_override: subcategoryId ? 1 : 0,
  classification_error: null,
});

/**
 * Leaving these out of the return type below makes it demand each other product column, so a new
 * one without a line there is a type error.
 */
type ReadElsewhere = 'taxonomy_leaf_id' | 'is_active';

/** All but the classification and whether it is on sale. The codes come as they were typed: whoever saves them checks them. */
export async function productColumns(
  fields: ProductFields,
  product: Pick<Row<'products'>, 'store_id' | keyof ProductPrices>,
  db: LocalDb,
): Promise<Columns & Record<Exclude<ProductColumn, ReadElsewhere>, unknown>> {
  // The zone is read through the caller's `db`, and is needed only to place the discount dates.
  const timeZone = product.store_id && (await getRow('store_settings', product.store_id, db))?.timezone;
  const { discount_price_cents, discount_percentage } = discountOf(fields, product);
  // A field that was left out comes through as undefined. An empty base unit does too, so it
  // cannot be cleared this way. Null specifications become an empty object, and a null schema
  // version becomes 1.
  return {
    ...withEach({ name: fields.name }, PRODUCT_TEXTS, (column) => fields[column]),
    shelf_label_id: fields.shelfLabelId,
    spec_schema_version: ifGiven(fields.specSchemaVersion, (version) => version ?? 1),
    spec_values: ifGiven(fields.specValues, (values) => JSON.stringify(values ?? {})),
    price_cents: fields.priceCents,
    cost_cents: fields.costCents,
    base_uom_id: fields.baseUomId || undefined,
    low_stock_threshold: fields.lowStockThreshold,
    tax_exempt: ifGiven(fields.taxExempt, Number),
    expires_on: ifGiven(fields.expiresOn, normalizeExpiresOn),
    expiry_kind: ifGiven(fields.expiryKind, normalizeExpiryKind),
    discount_price_cents,
    discount_percentage,
    discount_start_date: ifGiven(fields.discountStartDate, (date) => discountBound(date, 'start', timeZone)),
    discount_end_date: ifGiven(fields.discountEndDate, (date) => discountBound(date, 'end', timeZone)),
    image_url: fields.imageUrl,
    image_thumbnail_url: fields.imageThumbnailUrl,
    image_path: fields.imagePath,
    imagekit_file_id: fields.imagekitFileId,
  };
}
