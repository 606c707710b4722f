// All that an outlet sells goes on or off the marketplace in one step. Its tills sell as before.

import { isFlagOn } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { found, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { atBusinessOutlet, inBusiness } from '../members/entries.ts';
import { marketplaceSwitchCalls } from './calls.ts';
import { SELLABLE_SQL } from './listings.ts';

/**
 * A listing at 0 keeps its units offline whatever their own rows say, while a null one lets them
 * through. Past that, the outlet's own row decides, then the product's unit, then 0. So a null
 * listing, no outlet row and a unit at 1 give online 1. The outlet's rows are joined with LEFT and
 * tested with IS NOT 0, as a unit without such a row is on sale too.
 */
const unitsOnSale = ({ db }: Cloud, store: Row<'stores'>) =>
  db.all<{ product_id: string; uom_id: string; online: number }>(
    `SELECT s.product_id, s.uom_id,
       l.marketplace_enabled IS NOT 0 AND coalesce(o.marketplace_enabled, s.marketplace_enabled, 0) AS online
     FROM products t
     JOIN store_products l ON l.store_id = @store AND l.product_id = t.id
     JOIN product_uom_stacks s ON s.product_id = t.id AND s.allow_selling AND s.deleted_at IS NULL
     LEFT JOIN store_product_sell_options o ON o.store_id = @store AND o.product_id = t.id AND o.uom_id = s.uom_id
     WHERE ${SELLABLE_SQL} AND o.is_active IS NOT 0`,
    { store: store.id, catalog: store.catalog_id },
  );

function availability(cloud: Cloud, store: Row<'stores'>) {
  const units = unitsOnSale(cloud, store);
  const online = units.filter((unit) => unit.online).length;
  return {
    state: online === 0 ? 'offline' : online === units.length ? 'online' : 'partial',
    marketplace_listed: cloud.db.get('outlet_details', store.id)?.marketplace_visibility !== 'hidden',
    online_uom_count: online,
    uom_count: units.length,
  };
}

export const marketplaceSwitchRoutes = described(marketplaceSwitchCalls, {
  'GET /merchants/:merchantId/outlets/:outletId/marketplace': inBusiness(
    'products:read',
    ({ cloud, params, actor }) => {
      // The business comes from the actor and not from the path, so an outlet of another business
      // is not found.
      const filter = { id: params.outletId, merchant_id: actor.store.merchant_id, deleted_at: null };
      return availability(cloud, found(cloud.db.find('stores', filter), 'Outlet'));
    },
  ),

  'PUT /merchants/:merchantId/outlets/:outletId/marketplace': atBusinessOutlet(
    'products:update',
    ({ cloud, body, actor: { store } }) => {
      if (body.enabled === undefined) throw invalid('enabled', 'Say whether the units go online or offline.');
      // Both rows are needed: the listing can hold back all units of a product, and the outlet's
      // row of a unit goes before the product's own setting. A product with three units gets the
      // same listing saved three times.
      for (const { product_id, uom_id } of unitsOnSale(cloud, store)) {
        const listing = { store_id: store.id, product_id, marketplace_enabled: isFlagOn(body.enabled) };
        save(cloud, 'store_products', listing);
        save(cloud, 'store_product_sell_options', { ...listing, uom_id });
      }
      // Counted anew from the saved rows, so the answer shows what the switch has led to.
      return availability(cloud, store);
    },
  ),
});
