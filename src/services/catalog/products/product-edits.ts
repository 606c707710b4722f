// What the product screen may change, checked and then saved together with its audit rows.
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { businessDateInTimezone, parseStoreInstant } from '#lib/calendar/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { priceLessPercent } from '#lib/trade/product-prices.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/stock-status.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { pickDefaultPackagingUnit, stackRowsToPackagingUnits, toBaseQuantity } from '#services/inventory/packaging.ts';
import { fetchSubcategorySchema } from '../taxonomy/platform-catalog.ts';
import { type ProductTaxonomyValue, validateSpecForm } from '../taxonomy/spec-values.ts';
import { type ExpiryKind, normalizeExpiresOn, normalizeExpiryKind } from './expiry.ts';
import type { DetailedProduct, ProductDetails } from './product-details.ts';
import type { ProductFields } from './product-fields.ts';
import { updateProduct } from './update-product.ts';

/** Nothing was written; `title` and the message say why. */
export class EditRefusal extends Error {
  readonly title: string;

  constructor(title: string, message: string) {
    super(message);
    this.title = title;
  }
}

export interface PriceInputs {
  /** Null keeps the stored price; so does the cost. */
  priceCents: number | null;
  costCents: number | null;
  discountPriceCents: number | null;
  discountPercentage: number | null;
  /** YYYY-MM-DD, or empty. */
  discountStartDate: string;
  discountEndDate: string;
}

export interface DetailInputs extends ProductTaxonomyValue {
  name: string;
  description: string;
  sku: string;
  barcode: string;
  /** Counted in the unit `thresholdUomId`. */
  threshold: number | null;
  thresholdUomId: string | null;
  expiresOn: string;
  expiryKind: ExpiryKind | null;
}

export interface ProductEdit {
  fields: ProductFields;
  reason: string;
  audit: JsonRecord;
}

export function storedPriceInputs({ product, timeZone }: ProductDetails): PriceInputs {
  const { price_cents, discount_price_cents: discount, discount_percentage: percent } = product;
  function dayOf(stored: string | null): string {
    const instant = stored?.includes('T') && parseStoreInstant(stored);
    return instant ? businessDateInTimezone(instant, timeZone) : (stored?.slice(0, 10) ?? '');
  }
  return {
    priceCents: price_cents,
    costCents: product.cost_cents,
    // One that was worked out from the percentage is left out, so that it follows a new price.
    discountPriceCents: percent && discount === priceLessPercent(price_cents, percent) ? null : discount || null,
    discountPercentage: percent || null,
    discountStartDate: dayOf(product.discount_start_date),
    discountEndDate: dayOf(product.discount_end_date),
  };
}

const storedDetails = (product: DetailedProduct) => ({
  name: product.name,
  description: product.description,
  shelf_label_id: product.shelf_label_id,
  taxonomy_leaf_id: product.taxonomy_leaf_id,
  spec_values: asRecord(product.spec_values),
  sku: product.sku,
  barcode: product.barcode,
  low_stock_threshold: product.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
});

export function storedDetailInputs({ product, units }: ProductDetails): DetailInputs {
  const { low_stock_threshold: threshold, spec_values: specValues } = storedDetails(product);
  const whole = stackRowsToPackagingUnits(units).filter(({ conversionFactor }) => threshold % conversionFactor === 0);
  const unit = pickDefaultPackagingUnit(whole, product.base_uom_id);
  return {
    name: product.name,
    description: product.description ?? '',
    sku: product.sku ?? '',
    barcode: product.barcode ?? '',
    threshold: threshold / (unit?.conversionFactor ?? 1),
    thresholdUomId: unit?.uomId ?? null,
    expiresOn: normalizeExpiresOn(product.expires_on) ?? '',
    expiryKind: normalizeExpiryKind(product.expiry_kind),
    shelfLabelId: product.shelf_label_id,
    subcategoryId: product.taxonomy_leaf_id,
    specSchemaVersion: product.spec_schema_version,
    specValues,
  };
}

export function checkPriceEdit({ product, discountCap }: ProductDetails, inputs: PriceInputs): ProductEdit {
  const discount = inputs.discountPriceCents;
  const percent = inputs.discountPercentage && Math.trunc(inputs.discountPercentage);
  const [start, end] = [inputs.discountStartDate || null, inputs.discountEndDate || null];
  const priceCents = inputs.priceCents ?? product.price_cents;
  const costCents = inputs.costCents ?? (product.cost_cents || null);
  if (!(priceCents > 0)) throw new EditRefusal('Invalid Price', 'Please enter a valid selling price greater than 0.');
  if (costCents !== null && !(costCents >= 0)) {
    throw new EditRefusal('Invalid Cost', 'Please enter a valid cost price (0 or greater).');
  }
  if (discount !== null && !(discount > 0 && discount < priceCents)) {
    const message = 'Discount price must be greater than 0 and less than selling price.';
    throw new EditRefusal('Invalid Discount Price', message);
  }
  if (percent !== null && !(percent > 0 && percent < 100)) {
    throw new EditRefusal('Invalid Discount Percentage', 'Discount percentage must be between 1 and 99.');
  }
  if (start && end && end < start) throw new EditRefusal('Validation', 'The discount cannot end before it starts.');
  // The till charges the discount price, so a modest percentage beside it must not get it past the cap.
  const percentOff = Math.max(percent ?? 0, Math.round((100 * (priceCents - (discount ?? priceCents))) / priceCents));
  if (discountCap !== null && percentOff > discountCap) {
    throw new EditRefusal('Discount cap exceeded', `In-store discounts cannot exceed ${discountCap}% for this store.`);
  }
  return {
    fields: {
      ...inputs,
      priceCents,
      costCents,
      discountPercentage: percent,
      discountStartDate: start,
      discountEndDate: end,
    },
    reason: 'Price update from product detail screen',
    audit: {
      type: 'price_change',
      previous_price_cents: product.price_cents,
      new_price_cents: priceCents,
      previous_cost_cents: product.cost_cents,
      new_cost_cents: costCents,
      discount_price_cents: discount ?? (percent && priceLessPercent(priceCents, percent)),
      discount_percentage: percent,
    },
  };
}

/** Where the category's fields cannot be had, as offline, the values pass unchecked. */
async function checkedSpecVersion({ subcategoryId, specValues, specSchemaVersion }: ProductTaxonomyValue) {
  if (!subcategoryId) return specSchemaVersion;
  const schema = await fetchSubcategorySchema(subcategoryId).catch((error) => {
    console.warn('[ProductDetail] Failed to validate spec schema', error);
  });
  if (schema && Object.keys(validateSpecForm(schema.fields, specValues)).length > 0) {
    throw new EditRefusal('Validation', 'Fill in all required product specifications.');
  }
  return schema?.schema_version || specSchemaVersion;
}

/** Null when the inputs say what is stored already. */
export async function checkDetailsEdit(details: ProductDetails, inputs: DetailInputs): Promise<ProductEdit | null> {
  const { product, units } = details;
  const { subcategoryId, specValues, shelfLabelId, expiryKind, threshold } = inputs;
  const name = inputs.name.trim();
  if (!name) throw new EditRefusal('Validation', 'Product name is required.');
  if (threshold === null || !(threshold >= 0)) {
    throw new EditRefusal('Validation', 'Enter a valid low stock threshold of 0 or greater.');
  }
  const factor = units.find(({ uom_id }) => uom_id === inputs.thresholdUomId)?.conversion_factor ?? 1;
  const lowStockThreshold = Math.round(toBaseQuantity(threshold, factor));
  const specSchemaVersion = await checkedSpecVersion(inputs);

  const texts = {
    description: firstText(inputs.description),
    sku: firstText(inputs.sku),
    barcode: firstText(inputs.barcode),
  };
  const expiresOn = inputs.expiresOn || null;
  const before = storedDetails(product);
  const after: typeof before = {
    name,
    ...texts,
    shelf_label_id: shelfLabelId,
    taxonomy_leaf_id: subcategoryId,
    spec_values: specValues,
    low_stock_threshold: lowStockThreshold,
  };
  const differs = (key: string) => JSON.stringify(asRecord(before)[key]) !== JSON.stringify(asRecord(after)[key]);
  const hasNewExpiry =
    expiresOn !== normalizeExpiresOn(product.expires_on) || expiryKind !== normalizeExpiryKind(product.expiry_kind);
  if (!hasNewExpiry && !Object.keys(after).some(differs)) return null;

  const category = ['taxonomy_leaf_id', 'spec_values'].some(differs) && {
    subcategoryId,
    specSchemaVersion,
    specValues,
  };
  return {
    fields: { name, ...texts, shelfLabelId, lowStockThreshold, expiresOn, expiryKind, ...category },
    reason: 'Product details update from product detail screen',
    audit: { type: 'product_details_update', changes: { before, after } },
  };
}

/** All of the edits, or none. */
export const saveProductEdits = ({ id, store_id }: DetailedProduct, edits: readonly ProductEdit[]): Promise<void> =>
  withDbTransaction(
    async (db) => {
      const fields = Object.assign({ id }, ...edits.map((edit) => edit.fields));
      if (!(await updateProduct(fields, db)))
        throw new EditRefusal('Error', 'Unable to update this product right now.');
      for (const { reason, audit } of edits) {
        const row = { product_id: id, store_id, reason, metadata: JSON.stringify(audit), created_at: nowIso() };
        await insertRow('inventory_audit', { id: newSyncUuid(), ...row }, db);
      }
    },
    { changed: ['inventory_audit'], reason: 'product:update' },
  );
