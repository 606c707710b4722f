// What an outlet draws on: its catalog, warehouses and suppliers.

import { firstText, isFlagOn } from '#lib/values.ts';
import { listingModeOf, SELLABLE_SQL, setListing } from '../catalog/listings.ts';
import { type Call, described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { chosenIn, requireOneOf, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { actorAt, businessActorOf, membershipOf, missingRight } from '../members/access.ts';
import { atBusinessOutlet, inBusiness } from '../members/entries.ts';
import { outletAssetCalls } from './calls.ts';

type Store = Row<'stores'>;

const READ = ['settings:read', 'settings:update'] as const;

/**
 * The business comes from the store at which the caller was let in, and the outlet is sought by
 * its id and that business together. So the id of another business's outlet is answered like one
 * that does not exist.
 */
function readOutlet(call: Call): Store {
  const { merchant_id } = businessActorOf(call, call.params.merchantId, 'settings:read', 'settings:update').store;
  return found(call.cloud.db.find('stores', { id: call.params.outletId, merchant_id }), 'Outlet');
}

/**
 * Being let in at the business is not enough to change an outlet: the caller needs an active
 * membership at this very one, and the right there. The row it returns is from before any change,
 * and `assignCatalog` needs the old catalog in it.
 */
function editedOutlet(call: Call): Store {
  const { cloud, caller } = call;
  const { id } = readOutlet(call);
  // Not the refusal of a lost membership, which would sign the caller out.
  if (membershipOf(cloud, id, caller.userId)?.status !== 'active') throw missingRight('settings:update');
  return actorAt(call, id, 'settings:update').store;
}

/**
 * Takes an id and reads everything afresh, so that it can answer after a change. Links to a
 * deleted warehouse or supplier may still stand in the tables; they are passed over here.
 */
const assetsOf = (cloud: Cloud, store_id: string) => ({
  catalog_id: cloud.db.get('stores', store_id)?.catalog_id ?? null,
  catalog_listing_mode: listingModeOf(cloud, store_id),
  warehouse_ids: cloud.db
    .where('outlet_warehouses', { store_id })
    .map(({ location_id }) => location_id)
    .filter((id) => cloud.db.find('inventory_locations', { id, deleted_at: null })),
  supplier_ids: cloud.db
    .where('outlet_suppliers', { store_id })
    .map(({ supplier_id }) => supplier_id)
    .filter((id) => cloud.db.find('suppliers', { id, deleted_at: null })),
});

function assignCatalog({ cloud, body }: Call, store: Store): void {
  const { id, merchant_id } = store;
  if (body.catalog_listing_mode !== undefined) {
    const catalog_listing_mode = requireOneOf(body, 'catalog_listing_mode', ['auto_all', 'pick_listings']);
    // Saved before `listingModeOf` is asked below, so a mode sent along with a new catalog already
    // decides how that catalog is listed.
    save(cloud, 'outlet_details', { id, catalog_listing_mode });
  }
  const catalog_id = firstText(body.catalog_id) ?? store.catalog_id;
  const moves = catalog_id !== store.catalog_id;
  if (moves) {
    // Both checks come before the first listing is turned off.
    const catalog = found(cloud.db.find('catalogs', { id: catalog_id, merchant_id }), 'Catalog');
    if (!catalog.is_active) throw conflict('This catalog is archived.');
    // Takes every active listing off the outlet, since they belong to the catalog that it leaves.
    for (const listing of cloud.db.where('store_products', { store_id: id, is_active: 1 })) {
      setListing(cloud, id, listing.product_id, false);
    }
    save(cloud, 'stores', { id, catalog_id });
  }
  // A move lists everything only in mode auto_all, while the flag does so in either mode and
  // without a move. Sending auto_all alone lists nothing now.
  const listsAll = isFlagOn(body.list_all_catalog_products) || (moves && listingModeOf(cloud, id) === 'auto_all');
  if (listsAll && catalog_id) {
    for (const product of cloud.db.where('products', { catalog_id, deleted_at: null })) {
      // A demo product is listed only at the outlet that it was made for, even where others share
      // the catalog.
      if (!product.is_demo || product.store_id === id) setListing(cloud, id, product.id, true);
    }
  }
  // Announced once, after all listings are set. A change of the mode alone is not announced.
  if (moves || listsAll)
    cloud.announce({ audience: id, event: 'catalog:update', payload: { reason: 'catalog_assigned' } });
}

/**
 * A list that is left out is not touched. Each id is sought within the business, so nobody can
 * assign what belongs to another.
 */
function assignLibraries({ cloud, body }: Call, { id: store_id, merchant_id }: Store): void {
  if (body.warehouse_ids !== undefined) {
    const assigned = cloud.db.where('outlet_warehouses', { store_id }).map(({ location_id }) => location_id);
    const ids = chosenIn(body, 'warehouse_ids', assigned);
    // Only what was dropped is removed. With A and B assigned and B and C chosen, A goes, B is
    // saved again and C is new.
    for (const location_id of assigned) {
      if (!ids.includes(location_id)) remove(cloud, 'outlet_warehouses', { store_id, location_id });
    }
    for (const id of ids) {
      // The type is part of the search, so a van or a shop floor is answered as not found.
      found(cloud.db.find('inventory_locations', { id, merchant_id, location_type: 'warehouse' }), 'Warehouse');
      save(cloud, 'outlet_warehouses', { store_id, location_id: id });
    }
  }
  if (body.supplier_ids !== undefined) {
    const assigned = cloud.db.where('outlet_suppliers', { store_id }).map(({ supplier_id }) => supplier_id);
    const ids = chosenIn(body, 'supplier_ids', assigned);
    // Drops all links of the outlet and writes the chosen ones anew, so `assigned` has to be read
    // before.
    remove(cloud, 'outlet_suppliers', { store_id });
    for (const id of ids) {
      found(cloud.db.find('suppliers', { id, merchant_id }), 'Supplier');
      save(cloud, 'outlet_suppliers', { store_id, supplier_id: id });
    }
  }
}

/**
 * Counts balances, not units: 12 of one product in one van are 1, and the same product in two vans
 * is 2. The three marks are filled in order: outlet, kind of place, next catalog.
 */
const STRANDED_SQL = `SELECT count(*) FROM inventory_balances i JOIN products p ON p.id = i.product_id
  JOIN inventory_locations l ON l.id = i.location_id
  WHERE l.store_id = ? AND l.location_type = ? AND i.quantity_base > 0 AND p.catalog_id <> ?`;

/**
 * An order with three old lines counts once, because of DISTINCT.
 */
const OLD_ORDERS_SQL = `SELECT count(DISTINCT s.id) FROM sales s JOIN sale_items i ON i.sale_id = s.id
  JOIN products p ON p.id = i.product_id
  WHERE s.store_id = ? AND s.lifecycle_status = 'open' AND s.deleted_at IS NULL AND p.catalog_id <> ?`;

/**
 * Changes nothing. Say the outlet sells 25 of the 40 products in its catalog. Asked about that
 * same catalog, 0 leave and 15 join, which is what listing all would add. Asked about another with
 * 60, 25 leave and 60 join.
 */
function previewCatalog(call: Call) {
  const { db } = call.cloud;
  const { id, merchant_id, catalog_id } = readOutlet(call);
  const next = found(db.find('catalogs', { id: requireText(call.query, 'catalog_id'), merchant_id }), 'Catalog').id;
  const sold = db.number(`SELECT count(*) FROM products t WHERE ${SELLABLE_SQL}`, { store: id, catalog: catalog_id });
  const offered = db.number('SELECT count(*) FROM products WHERE catalog_id = ? AND deleted_at IS NULL', next);
  return {
    products_leaving: next === catalog_id ? 0 : sold,
    products_joining: next === catalog_id ? offered - sold : offered,
    stranded_floor_stock: db.number(STRANDED_SQL, id, 'floor', next),
    stranded_van_stock: db.number(STRANDED_SQL, id, 'agent_bag', next),
    booked_orders_with_old_lines: db.number(OLD_ORDERS_SQL, id, next),
  };
}

export const outletAssetRoutes = described(outletAssetCalls, {
  'GET /merchants/:merchantId/outlets/:outletId/assets': inBusiness(READ, (call) =>
    assetsOf(call.cloud, readOutlet(call).id),
  ),

  'PUT /merchants/:merchantId/outlets/:outletId/assets': atBusinessOutlet('settings:update', (call) => {
    // The row from before the change goes to both steps. The answer is read again by id, because
    // this row still names the old catalog.
    const store = editedOutlet(call);
    assignCatalog(call, store);
    assignLibraries(call, store);
    return assetsOf(call.cloud, store.id);
  }),

  'GET /merchants/:merchantId/outlets/:outletId/assets/preview': inBusiness(READ, previewCatalog),
});
