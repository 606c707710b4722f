// The back office's changes to a product of the business. The cloud makes them; the device copies what it accepted.
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { UNREADABLE } from '#lib/typed-number.ts';
import { UserError } from '#lib/user-error.ts';
import { deleteCatalogProductMaster } from '../cloud/business/catalogs.ts';
import {
  bulkAssignCatalogByShelfLabel,
  updateProductCatalogListings,
  updateProductStoreSellOptions,
} from '../cloud/business/listings.ts';
import { updateOutletMarketplaceAvailability } from '../cloud/business/outlet-assets.ts';
import { requestSync } from '../outbox/triggers.ts';
import {
  applyOutletMarketplaceAvailabilityLocally,
  syncStoreProductSellOptionsLocally,
  syncStoreProductsLocally,
} from './listing-mirror.ts';
import { writeRetiredCatalogProductLocal } from './products/retire-product.ts';
import { sendWaitingCatalogChanges } from './send-waiting-changes.ts';
import { typedCents } from './units/typed-amounts.ts';

/** Null for no price of the outlet's own. */
export const parseGhsToCents = (text: string): number | null => typedCents(text);

/**
 * The counts are independent, as a listing can be listed without being active. Two listings of
 * which both are listed and one is active give 2, 2 and 1; an empty list gives zeros.
 */
export const masterListingCounts = (listings: readonly { is_active: boolean; is_listed: boolean }[]) => ({
  outletCount: listings.length,
  listedCount: listings.filter(({ is_listed }) => is_listed).length,
  activeCount: listings.filter(({ is_active }) => is_active).length,
});

/** Null for the catalog's price. */
function branchCents(text: string): number | null {
  // Checked before parsing, so that text the form could not read is not taken for a blank. The
  // rows are mapped before the request is made, so one such price stops the whole save and nothing
  // of it reaches the cloud.
  if (text === UNREADABLE) throw new UserError('A branch price is no number.');
  return parseGhsToCents(text);
}

/**
 * One outlet's line in the form. A blank `price_ghs` means that the outlet follows the catalog's
 * price.
 */
export interface StoreListingRow {
  store_id: string;
  is_active: boolean;
  price_ghs: string;
  /** What the form showed before. */
  loaded?: { is_active: boolean; price_cents: number | null };
}

/**
 * Sends what waits, lets the cloud decide, then copies the listings of its reply and not the rows
 * of the form.
 */
export async function saveListings(merchantId: string, product_id: string, rows: readonly StoreListingRow[]) {
  // Has to come first: an older change of this device that arrived after the save would undo it.
  await sendWaitingCatalogChanges();
  const { listings } = await updateProductCatalogListings(
    merchantId,
    product_id,
    rows.map(({ store_id, is_active, price_ghs, loaded }) => ({
      store_id,
      is_active,
      price_cents: branchCents(price_ghs),
      loaded,
    })),
  );
  // The outlet's override, which may be null, is stored in the device's `marketplace_enabled`. No
  // price is written here.
  await syncStoreProductsLocally(
    listings.map(({ store_id, is_active, marketplace_override }) => ({
      store_id,
      product_id,
      is_active,
      marketplace_enabled: marketplace_override,
    })),
  );
  // The till prices from the base unit's option, which the cloud has set.
  requestSync();
}

export interface StoreUnitRow {
  uom_id: string;
  is_active: boolean;
  /**
   * Three cases: true or false is the outlet's own choice, null is none, and undefined leaves the
   * matter out of the form.
   */
  marketplace_override?: boolean | null;
  price_ghs: string;
  /** What the form showed before. */
  loaded?: { is_active: boolean; marketplace_enabled?: boolean | null; sell_price_cents: number | null };
}

/**
 * Saves the units of one product at one outlet. The reply holds the price of each unit and is
 * copied at once, so the till can use it without waiting for a sync.
 */
export async function saveBranchUnits(
  merchantId: string,
  product_id: string,
  store_id: string,
  rows: readonly StoreUnitRow[],
) {
  const { units } = await updateProductStoreSellOptions(
    merchantId,
    product_id,
    store_id,
    rows.map(({ uom_id, is_active, marketplace_override, price_ghs, loaded }) => ({
      uom_id,
      is_active,
      marketplace_enabled: marketplace_override,
      sell_price_cents: branchCents(price_ghs),
      loaded,
    })),
  );
  // Only a missing override falls back to `marketplace_enabled`. A null override is an answer and
  // is kept as null, so `??` would be wrong here: with null and true it would store true.
  await syncStoreProductSellOptionsLocally(
    units.map(({ uom_id, is_active, sell_price_cents, marketplace_override, marketplace_enabled }) => ({
      store_id,
      product_id,
      uom_id,
      is_active,
      sell_price_cents,
      marketplace_enabled: marketplace_override === undefined ? marketplace_enabled : marketplace_override,
    })),
  );
}

/** Returns how many products it concerned. */
export async function assignShelf(merchantId: string, store_id: string, shelf_label_id: string, is_active: boolean) {
  // For the same reason as in `saveListings`: a waiting change must not land on top of this one.
  await sendWaitingCatalogChanges();
  const reply = await bulkAssignCatalogByShelfLabel(merchantId, { store_id, shelf_label_id, is_active });
  // Listings that are switched on are written at once. Switching off writes nothing here and is
  // left to the sync requested below.
  if (is_active)
    await syncStoreProductsLocally(reply.product_ids.map((product_id) => ({ store_id, product_id, is_active })));
  requestSync();
  return reply.product_count;
}

/**
 * The cloud goes first. When it refuses, for instance with 403, the error leaves from here and the
 * device keeps its old state.
 */
export async function switchOutletMarketplace(merchantId: string, storeId: string, enabled: boolean): Promise<void> {
  await updateOutletMarketplaceAvailability(merchantId, storeId, enabled);
  await applyOutletMarketplaceAvailabilityLocally(storeId, enabled);
}

/** `loaded` is what was seen of the product. */
export async function deleteMaster(
  merchantId: string,
  productId: string,
  typedName: string,
  loaded?: object,
): Promise<void> {
  // The name goes out as it was typed, since the cloud compares it. A refusal throws before
  // anything is removed from the device.
  await deleteCatalogProductMaster(merchantId, productId, { confirm_name: typedName, loaded });
  // It is gone whatever happens here: a sync brings what the device failed to copy.
  await attempt('[Catalog] Local retire apply failed', () =>
    withDbTransaction((db) => writeRetiredCatalogProductLocal(db, productId), {
      changed: ['products', 'store_products', 'store_product_sell_options'],
      reason: 'product-deleted',
    }),
  );
  // Runs also when the local step failed, which is what lets the sync make up for it.
  requestSync();
}
