/*
 * Fills the demo shop's catalogue: measuring units, shelf categories, products with pictures and
 * pack sizes, and then the prices that depart from the plain ones. Rows point at each other
 * through ids worked out from a SKU, shelf or unit name, so one row can refer to another without
 * looking it up. seedUnits stands apart from seedCatalog, whose product, pack and price rows carry
 * the unit ids it saves. Within seedCatalog the products come before the second outlet's own
 * prices, because that last step reads the product rows back from the database.
 */
import { toIso } from '#lib/time.ts';
import { setListing, setOutletPrice } from '../catalog/listings.ts';
import type { Cloud } from '../core/cloud.ts';
import { slugOf } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoId, demoProductId, demoUnitId } from './business.ts';
import { storeDrawing } from './drawing.ts';
import { barcodeOf, DEMO_GOODS, type DemoGood, PHOTOS, packOf, shortUnit, TAFO_GOODS } from './goods.ts';
import type { Timeline } from './timeline.ts';

const { adum, tafo } = DEMO_OUTLETS;

const WEIGHED_UNITS = ['Kilogram', 'Olonka'];

const VOLUME_PRICES = [
  { sku: 'NP-137', unit: 'Carton', min_quantity: 5, unit_price_cents: 16900 },
  { sku: 'NP-144', unit: 'Bag', min_quantity: 10, unit_price_cents: 1000 },
];

const PRICE_CORRECTIONS = [
  { sku: 'NP-118', unit: 'Tin', unit_price_cents: 1500, old_price_cents: 34500, kind: 'product_price' },
  {
    sku: 'NP-146',
    unit: 'Bottle',
    unit_price_cents: 800,
    old_price_cents: 750,
    kind: 'outlet_price',
    store_id: tafo.id,
  },
];

/**
 * The id comes from the slug of the shelf name, so the category row and the products on that shelf
 * agree only while both use the same spelling.
 */
export const shelfLabelId = (shelf: string): string => demoId('product_categories', slugOf(shelf));

export function seedUnits(cloud: Cloud): void {
  // Base units and pack units go through one Set, so a unit shared by many goods is saved once.
  for (const name of new Set(DEMO_GOODS.flatMap(({ unit, packs }) => [unit, ...packs.map(([pack]) => pack)]))) {
    save(cloud, 'global_units', {
      id: demoUnitId(name),
      name,
      abbreviation: shortUnit(name),
      type: 'count',
    });
  }
}

function particulars(time: Timeline): Record<string, Patch<'products'>> {
  // Days to the coming Sunday, counted in UTC: a Wednesday start gives (7 - 3) % 7 = 4, and a
  // Sunday start gives 0 because of the remainder.
  const daysToSunday = (7 - new Date(time.startMs).getUTCDay()) % 7;
  // Negative days reach forward. From a Wednesday this is 11 days ahead at hour 24, less one
  // millisecond, so the discount lasts through the whole of that second Sunday.
  const endOfNextWeek = toIso(time.daysAgo(-(daysToSunday + 7), 24) - 1);
  return {
    'NP-123': { expires_on: time.dateIn(152), expiry_kind: 'best_before' },
    'NP-148': { expires_on: time.dateIn(-1), expiry_kind: 'expiry' },
    'NP-149': { expires_on: time.dateIn(6), expiry_kind: 'use_by' },
    'NP-154': { tax_exempt: true },
    'NP-157': {
      discount_price_cents: 3300,
      discount_start_date: toIso(time.daysAgo(2, 0)),
      discount_end_date: endOfNextWeek,
    },
  };
}

/** Puts the drawing into the business's gallery, and returns the fields of a product that shows it. */
function seedPhoto(cloud: Cloud, { sku, name }: DemoGood, drawing: string) {
  const file = storeDrawing(cloud, 'products', drawing);
  const picture = { image_path: file.filePath, imagekit_file_id: file.fileId, image_url: file.url };
  const asset = {
    id: demoId('media', sku),
    business_id: DEMO_BUSINESS.id,
    name,
    slug: drawing,
    thumbnail_url: file.thumbnailUrl,
  };
  // The media row and the product share the picture fields, and the product keeps asset.id as
  // media_asset_id, which ties the two together.
  save(cloud, 'business_media_assets', { ...picture, ...asset });
  return {
    ...picture,
    image_thumbnail_url: file.thumbnailUrl,
    image_updated_at: cloud.nowIso(),
    media_asset_id: asset.id,
  };
}

function seedProduct(cloud: Cloud, good: DemoGood, more: Patch<'products'> = {}): void {
  const { sku, name, shelf, priceCents, costCents } = good;
  const product_id = demoProductId(sku);
  // A SKU without an entry in PHOTOS leaves photo undefined; spreading that below adds no fields,
  // and no product_images row is written.
  const photo = PHOTOS[sku] ? seedPhoto(cloud, good, PHOTOS[sku]) : undefined;
  // Spread order decides who wins: the extras in more can replace picture fields, but the id,
  // price, barcode and other fields listed after them cannot be overridden.
  save(cloud, 'products', {
    ...photo,
    ...more,
    id: product_id,
    store_id: adum.id,
    tenant_id: adum.id,
    merchant_id: DEMO_BUSINESS.id,
    catalog_id: DEMO_BUSINESS.catalogId,
    shelf_label_id: shelfLabelId(shelf),
    base_uom_id: demoUnitId(good.unit),
    name,
    sku,
    barcode: barcodeOf(good),
    price_cents: priceCents,
    cost_cents: costCents,
  });
  if (photo)
    save(cloud, 'product_images', {
      ...photo,
      id: demoId('product_images', sku),
      product_id,
      uploaded_at: cloud.nowIso(),
    });

  // The base unit goes first, so display_order 0 marks the default for selling, while the last
  // entry is the default for buying. With two packs the indexes are 0, 1 and 2, and 2 is bought;
  // with no packs the base unit is both. Cost scales with size: 250 cents at size 12 gives 3000.
  [packOf(good), ...good.packs].forEach(([unit, size, price], display_order) => {
    const isBase = display_order === 0;
    save(cloud, 'product_uom_stacks', {
      id: demoId('product_uom_stacks', `${sku}:${unit.toLowerCase()}`),
      product_id,
      uom_id: demoUnitId(unit),
      conversion_factor: size,
      display_order,
      sell_price_cents: price,
      buy_cost_cents: costCents * size,
      is_default_sell: isBase,
      is_default_pos: isBase,
      is_default_marketplace: isBase,
      is_default_buy: display_order === good.packs.length,
      is_fractional: WEIGHED_UNITS.includes(unit),
    });
  });
  setListing(cloud, adum.id, product_id, true);
}

export function seedCatalog(cloud: Cloud, time: Timeline): void {
  // A Set keeps insertion order, so shelves are sorted by their first appearance in DEMO_GOODS.
  [...new Set(DEMO_GOODS.map(({ shelf }) => shelf))].forEach((name, sort_order) => {
    save(cloud, 'product_categories', { id: shelfLabelId(name), store_id: adum.id, name, sort_order });
  });
  const more = particulars(time);
  for (const good of DEMO_GOODS) seedProduct(cloud, good, more[good.sku]);
  for (const { sku, unit, ...tier } of VOLUME_PRICES) {
    // The id is built from the SKU alone, so a second tier for the same product would need a
    // longer key to get an id of its own. The corrections below follow the same rule.
    const id = demoId('product_price_tiers', sku);
    save(cloud, 'product_price_tiers', {
      ...tier,
      id,
      product_id: demoProductId(sku),
      uom_id: demoUnitId(unit),
      channel: 'both',
    });
  }
  for (const { sku, unit, ...correction } of PRICE_CORRECTIONS) {
    save(cloud, 'price_corrections', {
      ...correction,
      id: demoId('price_corrections', sku),
      merchant_id: DEMO_BUSINESS.id,
      product_id: demoProductId(sku),
      uom_id: demoUnitId(unit),
      status: 'corrected',
    });
  }
  for (const [sku, price] of TAFO_GOODS) {
    setOutletPrice(cloud, tafo.id, found(cloud.db.get('products', demoProductId(sku)), 'Product'), price);
  }
}
