// The back office decides what each outlet sells, in which units and at what price.

import { asRecord, asRecords, firstNumber, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { type Call, described } from '../core/call.ts';
import { withLoaded } from '../core/field-changes.ts';
import { editedIn, pick, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { businessOutletActorOf } from '../members/access.ts';
import { atBusinessOutlet, inBusiness, type WorkCall } from '../members/entries.ts';
import { listingCalls } from './calls.ts';
import { listingRecord, outletUnits } from './listing-records.ts';
import { saveOutletUnit, setListing, setOutletPrice } from './listings.ts';
import type { Product } from './products.ts';
import { ON_SHELF_SQL } from './shelf-labels.ts';

const RIGHT = 'products:update';

/**
 * The lookup is tied to the business of the caller, so a product of another business is treated as
 * missing, just like a deleted one.
 */
const productOf = ({ cloud, params, actor }: WorkCall): Product =>
  found(
    cloud.db.find('products', { id: params.productId, merchant_id: actor.store.merchant_id, deleted_at: null }),
    'Product',
  );

function requireInCatalog(product: Product, store: Row<'stores'>): void {
  if (product.catalog_id === store.catalog_id) return;
  throw conflict("OFF_CATALOG_LISTING: this product is not in the outlet's catalog.", 'OFF_CATALOG_LISTING');
}

/** The editor sends every outlet's row. One that changes nothing needs no right at its outlet. */
function unchangedListing({ cloud }: Call, product: Product, wanted: JsonRecord) {
  // An outlet outside the product's business is not found and gives null, which sends the row on
  // to the check of rights.
  const store = cloud.db.find('stores', { id: requireText(wanted, 'store_id'), merchant_id: product.merchant_id });
  const listing = store && listingRecord(cloud, product, store);
  // The price is compared strictly: null matches an outlet without its own price, but a row that
  // leaves the price out counts as changed.
  const isSame = listing?.is_active === isFlagOn(wanted.is_active) && listing.price_cents === wanted.price_cents;
  return isSame ? listing : null;
}

export const listingRoutes = described(listingCalls, {
  'PUT /merchants/:merchantId/products/:productId/listings': inBusiness(RIGHT, (call) => {
    const product = productOf(call);
    const listings = asRecords(call.body.items).map((wanted) => {
      // This has to come before the check of rights, or somebody with rights at one outlet could
      // not save a form that shows them all.
      const asItStands = unchangedListing(call, product, wanted);
      if (asItStands) return asItStands;
      const { store } = businessOutletActorOf(call, requireText(wanted, 'store_id'), RIGHT);
      const edited = editedIn(wanted);
      const shown = asRecord(wanted.loaded);
      // The form calls the outlet's price price_cents, while sell options keep it as
      // sell_price_cents. What the editor was shown is passed under both names, so that it can be
      // found by either.
      withLoaded(call.cloud, { ...shown, sell_price_cents: shown.price_cents }, () => {
        // If the switch was not edited, the listing keeps its present state, read now and not
        // taken from the form.
        const isActive = isFlagOn(edited.is_active ?? listingRecord(call.cloud, product, store).is_active);
        // Only a product that will be listed must be in the catalog, so one that has left it can
        // still be taken off sale.
        if (isActive) requireInCatalog(product, store);
        // The listing is set first because the price below is compared with the one it returns. A
        // price that was not edited is left alone, and one that is the same is not written again.
        const listing = setListing(call.cloud, store.id, product.id, isActive);
        const price = firstNumber(edited.price_cents);
        if (edited.price_cents !== undefined && price !== listing.price_cents)
          setOutletPrice(call.cloud, store.id, product, price);
      });
      // Read anew, since the listing above was returned before the price was set.
      return listingRecord(call.cloud, product, store);
    });
    return { listings };
  }),

  'PUT /merchants/:merchantId/products/:productId/sell-options/:outletId': atBusinessOutlet(RIGHT, (call) => {
    const product = productOf(call);
    const { store } = call.actor;
    // Here the catalog matters for each change, even for switching a unit off.
    requireInCatalog(product, store);
    const known = outletUnits(call.cloud, product.id, store.id);
    for (const wanted of asRecords(call.body.items)) {
      const unit = known.find(({ uom_id }) => uom_id === wanted.uom_id);
      // The ids come after the edited fields and from what was looked up, so the body can't steer
      // the change to another outlet or product. A unit that is not among those for sale has no
      // match and ends at found.
      const option = {
        ...pick(editedIn(wanted), ['is_active', 'marketplace_enabled', 'sell_price_cents']),
        store_id: store.id,
        product_id: product.id,
        uom_id: found(unit, 'Unit').uom_id,
      };
      withLoaded(call.cloud, wanted.loaded, () => saveOutletUnit(call.cloud, product, option));
    }
    return { units: outletUnits(call.cloud, product.id, store.id) };
  }),

  'POST /merchants/:merchantId/shelf-labels/bulk-assign': inBusiness(RIGHT, (call) => {
    const { cloud, body } = call;
    const { store } = businessOutletActorOf(call, body.store_id, RIGHT);
    const label = requireText(body, 'shelf_label_id');
    const onShelf = cloud.db.all<{ id: string }>(ON_SHELF_SQL, {
      label,
      store: store.id,
      catalog: store.catalog_id,
      merchant: store.merchant_id,
    });
    // The ids are gathered in full before the first listing changes. The answer names all products
    // on the shelf, including those that already were as wanted.
    const product_ids = onShelf.map(({ id }) => id);
    for (const id of product_ids) setListing(cloud, store.id, id, isFlagOn(body.is_active));
    return { product_ids, product_count: product_ids.length };
  }),
});
