// What the product screen may change, checked and then saved together with its audit rows.
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { businessDateInTimezone, parseStoreInstant } from '#lib/calendar/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { priceLessPercent, resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { asRecord, changedFields, firstText, type JsonRecord, omit, pick, withEach } from '#lib/values.ts';
import { pickDefaultPackagingUnit, stackRowsToPackagingUnits, toBaseQuantity } from '#services/inventory/packaging.ts';
import { changeOutletPrice } from '../price-changes.ts';
import { fetchSubcategorySchema } from '../taxonomy/platform-catalog.ts';
import { type ProductTaxonomyValue, validateSpecForm } from '../taxonomy/spec-values.ts';
import { checkDiscount, EditRefusal } from './discount-cap.ts';
import { type ExpiryKind, normalizeExpiresOn, normalizeExpiryKind } from './expiry.ts';
import {
  type GeneralColumn,
  PRODUCT_TEXTS,
  type ProductFields,
  type ProductText,
  toProductFields,
} from './product-columns.ts';
import { type DetailedProduct, type ProductDetails, priceHere } from './product-details.ts';
import { discountBound } from './product-fields.ts';
import { placeOnShelf, type ShelfPlace } from './shelf-place.ts';
import { updateProduct } from './update-product.ts';

/**
 * Amounts are in cents. Null in either discount field means there is none, so clearing a stored
 * discount counts as a change, while clearing the price or the cost does not.
 */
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

export interface DetailInputs extends ProductTaxonomyValue, Record<ProductText, string> {
  name: string;
  /** Counted in the unit `thresholdUomId`. */
  threshold: number | null;
  thresholdUomId: string | null;
  expiresOn: string;
  expiryKind: ExpiryKind | null;
  taxExempt: boolean;
}

/**
 * What a check hands to `saveProductEdits`. `fields` holds only what was changed, so that columns
 * left alone here are not written over.
 */
export interface ProductEdit {
  fields: ProductFields;
  /** Where the outlet has a price of its own, that is what was changed. */
  outletPrice?: { storeId: string; priceCents: number };
  shelfPlace?: ShelfPlace;
  reason: string;
  audit: JsonRecord;
}

export function storedPriceInputs(details: ProductDetails): PriceInputs {
  const { product, timeZone } = details;
  const { discount_price_cents: discount, discount_percentage: percent } = product;
  // An instant has to be turned into the store's own day before it is cut. In a zone one hour
  // ahead of UTC, a start on 6 March is stored as 2027-03-05T23:00:00.000Z, whose first ten
  // characters name the day before. A plain date is cut as it is, and null gives an empty string.
  function dayOf(stored: string | null): string {
    const instant = stored?.includes('T') && parseStoreInstant(stored);
    return instant ? businessDateInTimezone(instant, timeZone) : (stored?.slice(0, 10) ?? '');
  }
  // A percentage may be stored beside the price it leads to, such as 15 with 3400 on a price of
  // 4000. Only the percentage is given then, so that the form does not take the worked-out price
  // for one that was typed. A zero counts as no discount.
  return {
    priceCents: priceHere(details),
    costCents: product.cost_cents,
    discountPriceCents: percent ? null : discount || null,
    discountPercentage: percent || null,
    discountStartDate: dayOf(product.discount_start_date),
    discountEndDate: dayOf(product.discount_end_date),
  };
}

/** What this outlet's till would charge for a piece today, once the inputs are saved, and the price that it comes from. */
export function chargeWith(details: ProductDetails, inputs: PriceInputs) {
  const { product, units, timeZone, discountCap: discount_cap } = details;
  const price_cents = inputs.priceCents ?? priceHere(details);
  const base = units.find(({ uom_id }) => uom_id === product.base_uom_id);
  // The bounds are made by the same function as when saving, so the preview covers the same hours.
  // It throws on a date that cannot be read, and so does this preview.
  const offer = {
    discount_price_cents: inputs.discountPriceCents,
    discount_percentage: Math.trunc(inputs.discountPercentage ?? 0),
    discount_start_date: discountBound(inputs.discountStartDate, 'start', timeZone),
    discount_end_date: discountBound(inputs.discountEndDate, 'end', timeZone),
  };
  // The base unit may carry a sell price of its own, so it is replaced by the price being tried;
  // otherwise the stored one could decide the answer.
  return resolvePosUnitPriceCents(
    { ...offer, price_cents, discount_cap },
    base && { ...base, sell_price_cents: price_cents },
  );
}

/**
 * Both the form and the comparison in `checkDetailsEdit` start from this shape. Defaults and
 * normalized dates are filled in here, so that a product without a threshold does not look edited
 * as soon as its form is saved. The `satisfies` makes a general column that is missing here a type
 * error.
 */
const storedDetails = (product: DetailedProduct) =>
  ({
    ...withEach({ name: product.name }, PRODUCT_TEXTS, (column) => product[column]),
    shelf_label_id: product.shelf_label_id,
    taxonomy_leaf_id: product.taxonomy_leaf_id,
    spec_values: asRecord(product.spec_values),
    low_stock_threshold: product.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
    tax_exempt: product.tax_exempt === 1,
    expires_on: normalizeExpiresOn(product.expires_on),
    expiry_kind: normalizeExpiryKind(product.expiry_kind),
  }) satisfies Record<GeneralColumn, unknown>;

export function storedDetailInputs({ product, units }: ProductDetails): DetailInputs {
  const stored = storedDetails(product);
  const { low_stock_threshold: threshold } = stored;
  // Keeps the units in which the threshold is a whole number. With a carton of 24, a threshold of
  // 48 can be shown as 2 cartons, but 50 leaves a remainder of 2 and so drops the carton. A
  // threshold of 0 fits each unit.
  const whole = stackRowsToPackagingUnits(units).filter(({ conversionFactor }) => threshold % conversionFactor === 0);
  const unit = pickDefaultPackagingUnit(whole, product.base_uom_id);
  // Without a fitting unit the factor is 1, so the number shown is the stored one in base units.
  return {
    ...withEach({ name: stored.name }, PRODUCT_TEXTS, (column) => stored[column] ?? ''),
    threshold: threshold / (unit?.conversionFactor ?? 1),
    thresholdUomId: unit?.uomId ?? null,
    expiresOn: stored.expires_on ?? '',
    expiryKind: stored.expiry_kind,
    taxExempt: stored.tax_exempt,
    shelfLabelId: stored.shelf_label_id,
    subcategoryId: stored.taxonomy_leaf_id,
    specSchemaVersion: product.spec_schema_version,
    specValues: stored.spec_values,
  };
}

/**
 * Returns an edit even when nothing differs, with empty `fields`; `checkDetailsEdit` returns null
 * in that case. Refusals are thrown before anything is written.
 */
export function checkPriceEdit(details: ProductDetails, inputs: PriceInputs): ProductEdit {
  const { product, discountCap, outletPriceCents, storeId } = details;
  const stored = storedPriceInputs(details);
  // Percentages are whole numbers: 12.9 becomes 12. Null and 0 pass through unchanged.
  const discountPercentage = inputs.discountPercentage && Math.trunc(inputs.discountPercentage);
  const [start, end] = [inputs.discountStartDate || null, inputs.discountEndDate || null];
  const priceCents = inputs.priceCents ?? priceHere(details);
  // This value is checked and goes into the audit row. A stored cost of 0 becomes null here when
  // none was typed, but it is not written, because `typed` below compares against the stored cost.
  const costCents = inputs.costCents ?? (product.cost_cents || null);
  // Written as a negation so that NaN is refused too; `priceCents <= 0` would let it through.
  if (!(priceCents > 0)) throw new EditRefusal('Invalid Price', 'Please enter a valid selling price greater than 0.');
  if (costCents !== null && !(costCents >= 0)) {
    throw new EditRefusal('Invalid Cost', 'Please enter a valid cost price (0 or greater).');
  }
  const isOwnPrice = outletPriceCents !== null;
  const offer = { priceCents, discountPriceCents: inputs.discountPriceCents, discountPercentage };
  // When price and offer are both as stored, the offer is not checked again, so a cost or a date
  // can be changed beside an older offer.
  const changed = changedFields<object>(stored, offer);
  if (Object.keys(changed).length > 0) {
    // An offer stops at the cap by itself, so one that another outlet made must not keep this one from its own price. A
    // fixed price is asked about again when the catalog's rises, which makes it a greater discount.
    const isNewPercentage = 'discountPercentage' in changed;
    const isNewOffer = isNewPercentage || 'discountPriceCents' in changed;
    // Only what this edit is answerable for is asked about. At an outlet with its own price, an
    // untouched fixed discount is left out. A percentage is left out unless it changed, since it
    // takes the same share of a new price.
    const asked = {
      priceCents,
      discountPriceCents: isNewOffer || !isOwnPrice ? offer.discountPriceCents : null,
      discountPercentage: isNewPercentage ? discountPercentage : null,
    };
    // A fixed 900 is 10 percent off 1000 but 25 percent off 1200, so raising the price brings the
    // cap back in. Lowering the price to 950 makes the discount smaller, and the cap is passed as
    // null.
    checkDiscount(asked, isNewOffer || priceCents > priceHere(details) ? discountCap : null);
    // The discount price is saved on the product, not on the outlet, so it must lie below the
    // catalog price as well. With a catalog price of 1000 and 1200 here, a discount price of 1100
    // would suit this outlet but is refused.
    if (isOwnPrice && (asked.discountPriceCents ?? 0) >= product.price_cents) {
      const message =
        'Every outlet gets this discount price, and the others sell for no more already. Try a percentage.';
      throw new EditRefusal('Invalid Discount Price', message);
    }
  }
  // Dates written YYYY-MM-DD sort as text in calendar order. Equal dates pass and give a discount
  // of one day.
  if (start && end && end < start) throw new EditRefusal('Validation', 'The discount cannot end before it starts.');
  // By the time it is saved a colleague may have changed what was not typed here.
  const typed = changedFields(stored, { ...inputs, priceCents, costCents: inputs.costCents ?? stored.costCents });
  // The two discount fields are sent as a pair when either changed. Going from a percentage to a
  // fixed price has to clear the one while it sets the other.
  const isNewDiscount = 'discountPriceCents' in typed || 'discountPercentage' in typed;
  // A changed price goes to one place only: to the product where the outlet follows the catalog,
  // or to `outletPrice` where it has its own. A cleared date is sent as null, while an untouched
  // one is left out altogether.
  return {
    fields: {
      ...(!isOwnPrice && 'priceCents' in typed && { priceCents }),
      ...('costCents' in typed && { costCents }),
      ...(isNewDiscount && { discountPriceCents: inputs.discountPriceCents, discountPercentage }),
      ...('discountStartDate' in typed && { discountStartDate: start }),
      ...('discountEndDate' in typed && { discountEndDate: end }),
    },
    ...(isOwnPrice && priceCents !== outletPriceCents && { outletPrice: { storeId, priceCents } }),
    reason: 'Price update from product detail screen',
    audit: {
      type: 'price_change',
      previous_price_cents: priceHere(details),
      new_price_cents: priceCents,
      previous_cost_cents: product.cost_cents,
      new_cost_cents: costCents,
      discount_price_cents:
        inputs.discountPriceCents ?? (discountPercentage && priceLessPercent(priceCents, discountPercentage)),
      discount_percentage: discountPercentage,
    },
  };
}

/** Where the category's fields cannot be had, as offline, the values pass unchecked. */
async function checkedSpecVersion({ subcategoryId, specValues, specSchemaVersion }: ProductTaxonomyValue) {
  if (!subcategoryId) return specSchemaVersion;
  const schema = await fetchSubcategorySchema(subcategoryId).catch((error) => {
    console.warn('[ProductDetail] Failed to validate spec schema', error);
  });
  // A failed fetch leaves `schema` undefined, which gives an empty list here and keeps the form's
  // version below.
  const missing = schema ? Object.values(validateSpecForm(schema.fields, specValues)) : [];
  if (missing.length > 0) {
    const message = `Fill in all required product specifications. Under Category: ${missing.join(', ')}.`;
    throw new EditRefusal('Validation', message);
  }
  return schema?.schema_version || specSchemaVersion;
}

/** Null when the inputs say what is stored already. */
export async function checkDetailsEdit(details: ProductDetails, inputs: DetailInputs): Promise<ProductEdit | null> {
  const { product, units, storeId } = details;
  const { subcategoryId, specValues, shelfLabelId, threshold } = inputs;
  const name = inputs.name.trim();
  if (!name) throw new EditRefusal('Validation', 'Product name is required.');
  if (threshold === null || !(threshold >= 0)) {
    throw new EditRefusal('Validation', 'Enter a valid low stock threshold of 0 or greater.');
  }
  // A unit that is null or no longer among the product's units counts as 1, so the threshold is
  // then taken in base units.
  const factor = units.find(({ uom_id }) => uom_id === inputs.thresholdUomId)?.conversion_factor ?? 1;

  const before = storedDetails(product);
  // Has to mirror `storedDetails` column by column, as the two are compared by key. The threshold
  // is turned back into base units, undoing the division in `storedDetailInputs`: 2 cartons of 24
  // become 48. Rounding keeps it whole after a fractional entry.
  const after: typeof before = {
    ...withEach({ name }, PRODUCT_TEXTS, (column) => firstText(inputs[column])),
    shelf_label_id: shelfLabelId,
    taxonomy_leaf_id: subcategoryId,
    spec_values: specValues,
    low_stock_threshold: Math.round(toBaseQuantity(threshold, factor)),
    tax_exempt: inputs.taxExempt,
    expires_on: inputs.expiresOn || null,
    expiry_kind: inputs.expiryKind,
  };
  // `spec_values` is an object, so it is compared as JSON and not by identity. Key order counts:
  // the same specifications in another order are taken as a change.
  const changed = Object.keys(after).filter(
    (column) => JSON.stringify(asRecord(before)[column]) !== JSON.stringify(asRecord(after)[column]),
  );
  if (changed.length === 0) return null;

  // A product may have got its category from a list, without the specifications: a new name must not wait for them.
  const hasNewCategory = changed.includes('taxonomy_leaf_id') || changed.includes('spec_values');
  // Category, specifications and schema version are saved together when either of the first two
  // changed, and this later spread wins over the same fields from `toProductFields`. The shelf
  // label is taken out of the product's fields because it is placed per store through
  // `shelfPlace`.
  return {
    fields: {
      ...toProductFields(omit(pick(after, changed), ['shelf_label_id'])),
      ...(hasNewCategory && { subcategoryId, specValues, specSchemaVersion: await checkedSpecVersion(inputs) }),
    },
    ...(changed.includes('shelf_label_id') && { shelfPlace: { storeId, shelfLabelId } }),
    reason: 'Product details update from product detail screen',
    audit: { type: 'product_details_update', changes: { before, after } },
  };
}

/** All of the edits, or none. A colleague whose change since the form was `opened` is typed over is told. */
export const saveProductEdits = (
  { id, store_id }: DetailedProduct,
  edits: readonly ProductEdit[],
  opened?: ProductDetails,
): Promise<void> =>
  withDbTransaction(
    async (db) => {
      // The edits become one product update. Where two of them set the same field, the later one
      // wins.
      const fields = Object.assign({ id }, ...edits.map((edit) => edit.fields));
      // Throwing inside the transaction is what undoes it; a plain return would go on to write
      // audit rows for an update that did not happen.
      if (!(await updateProduct(fields, db, opened?.product)))
        throw new EditRefusal('Error', 'Unable to update this product right now.');
      // Each edit keeps its own reason and audit row, though the product was updated once.
      // Everything here is given `db`, so that it belongs to the same transaction.
      for (const { reason, audit, outletPrice, shelfPlace } of edits) {
        if (shelfPlace) await placeOnShelf(db, { ...shelfPlace, productId: id });
        if (outletPrice)
          await changeOutletPrice(db, { ...outletPrice, productId: id, shownCents: opened?.outletPriceCents });
        const row = { product_id: id, store_id, reason, metadata: JSON.stringify(audit), created_at: nowIso() };
        await insertRow('inventory_audit', { id: newSyncUuid(), ...row }, db);
      }
    },
    { reason: 'product:update' },
  );
