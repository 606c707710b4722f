/*
 * Fills an outlet that has no active listing with shelves of sample goods. The route makes a shelf
 * label for each entry of SAMPLE_SHELVES and hands its samples to addSample, which writes the
 * product, then its unit row, then its opening stock. The later two carry the product's id, so
 * that order matters. The answer is read from the database after all three.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { SAMPLE_SHELVES, type SampleProduct } from '#lib/trade/goods/sample-goods.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { create } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { atOutlet } from '../members/entries.ts';
import { requireLocation } from '../stock/locations.ts';
import { moveStock } from '../stock/movements.ts';
import { sampleProductCalls } from './calls.ts';
import { createProduct, ensureUnit, saveUnitRow } from './products.ts';

const OPENING = { adjustment_type: 'received', reason: 'Opening stock', reference_type: 'opening' };
const DEFAULT_UNIT = { is_default_buy: 1, is_default_sell: 1, is_default_pos: 1, is_default_marketplace: 1 };

function addSample(cloud: Cloud, store: Row<'stores'>, shelf_label_id: string, sample: SampleProduct) {
  const [name, price_cents, stock, code] = sample;
  // The id is made here because the unit row and the stock movement below need it too.
  const [id, uom_id] = [newSyncUuid(), ensureUnit(cloud, { name: 'Piece', abbreviation: 'pcs' }).id];
  // Another outlet of the business may be trying the same ones.
  const sku = cloud.db.find('products', { merchant_id: store.merchant_id, sku: code, deleted_at: null }) ? null : code;
  const low_stock_threshold = DEFAULT_LOW_STOCK_THRESHOLD;
  // The demo mark is read again when the product is withdrawn: colleagues hear of a sample's goods
  // only if somebody has put stock there.
  const product = { name, sku, price_cents, shelf_label_id, base_uom_id: uom_id, low_stock_threshold, is_demo: true };
  createProduct(cloud, store, id, product);
  saveUnitRow(cloud, newSyncUuid(), { ...DEFAULT_UNIT, product_id: id, uom_id, sell_price_cents: price_cents });
  moveStock(cloud, requireLocation(cloud, store, null), { ...OPENING, product_id: id, quantity_change: stock });
  return wire(cloud.db, 'products', { id }, store.id);
}

export const sampleProductRoutes = described(sampleProductCalls, {
  'POST /stores/:storeId/seed-products': atOutlet('products:create', (call) => {
    const { cloud } = call;
    const { store } = call.actor;
    // One active listing is enough to stop here; inactive ones do not count.
    if (cloud.db.find('store_products', { store_id: store.id, is_active: 1 })) {
      return { message: 'This outlet has products already.', count: 0, products: [] };
    }
    // A shelf's place in the list, from 0, becomes its sort order. The count below is of products,
    // not of shelves.
    const products = SAMPLE_SHELVES.flatMap(([name, description, samples], sort_order) => {
      const label = { store_id: store.id, name, description, sort_order, is_demo: true };
      const shelf = create(cloud, 'product_categories', label);
      return samples.map((sample) => addSample(cloud, store, shelf.id, sample));
    });
    return { message: 'Sample products were added.', count: products.length, products };
  }),
});
