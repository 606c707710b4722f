import { newSyncUuid } from '#lib/ids.ts';
import type { Routes } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { create } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { atOutlet } from '../members/entries.ts';
import { requireLocation } from '../stock/locations.ts';
import { moveStock } from '../stock/movements.ts';
import { createProduct, ensureUnit, saveUnitRow } from './products.ts';

type Sample = [name: string, priceCents: number, stock: number];

/** By shelf label. */
const SAMPLES: Record<string, Sample[]> = {
  Drinks: [
    ['Water 500 ml', 300, 96],
    ['Cola 350 ml', 700, 48],
    ['Malt drink 330 ml', 1200, 24],
  ],
  Groceries: [
    ['Rice 1 kg', 3200, 30],
    ['Vegetable oil 1 L', 4200, 12],
    ['Sugar 1 kg', 1800, 20],
  ],
  Tins: [
    ['Sardines 125 g', 1600, 50],
    ['Tomato paste 400 g', 1500, 24],
    ['Evaporated milk 160 g', 900, 48],
  ],
  Household: [
    ['Bathing soap', 800, 36],
    ['Toilet roll', 500, 40],
    ['Matches', 100, 100],
  ],
};

const OPENING = { adjustment_type: 'received', reason: 'Opening stock', reference_type: 'opening' };
const DEFAULT_UNIT = { is_default_buy: 1, is_default_sell: 1, is_default_pos: 1, is_default_marketplace: 1 };

function addSample(cloud: Cloud, store: Row<'stores'>, shelf_label_id: string, [name, price_cents, stock]: Sample) {
  const [id, uom_id] = [newSyncUuid(), ensureUnit(cloud, { name: 'Piece', abbreviation: 'pcs' }).id];
  createProduct(cloud, store, id, { name, price_cents, shelf_label_id, base_uom_id: uom_id, is_demo: true });
  saveUnitRow(cloud, newSyncUuid(), { ...DEFAULT_UNIT, product_id: id, uom_id, sell_price_cents: price_cents });
  moveStock(cloud, requireLocation(cloud, store, null), { ...OPENING, product_id: id, quantity_change: stock });
  return wire(cloud.db, 'products', { id }, store.id);
}

export const sampleProductRoutes: Routes = {
  'POST /stores/:storeId/seed-products': atOutlet('products:create', (call) => {
    const { cloud } = call;
    const { store } = call.actor;
    if (cloud.db.find('store_products', { store_id: store.id, is_active: 1 })) {
      return { message: 'This outlet has products already.', count: 0, products: [] };
    }
    const products = Object.entries(SAMPLES).flatMap(([name, samples], sort_order) => {
      const shelf = create(cloud, 'product_categories', { store_id: store.id, name, sort_order, is_demo: true });
      return samples.map((sample) => addSample(cloud, store, shelf.id, sample));
    });
    return { message: 'Sample products were added.', count: products.length, products };
  }),
};
