import { isOutletsId, saysWhose } from '#lib/outlet-ids.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { baseUnitOf, discountAfter, PRICED_BY_UNIT, UNPRICED, wasBaseUnit } from '#lib/trade/money/product-prices.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { saveEdit } from '../core/edits.ts';
import { omit, pickTyped, requireText, textList } from '../core/input.ts';
import { conflict, Refusal } from '../core/refusal.ts';
import { create, remove, save, storedValues, survivorId } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';
import { requireLocation } from '../stock/locations.ts';
import { isLegacyOutlet, moveStock } from '../stock/movements.ts';
import { listingModeOf, setListing } from './listings.ts';
import { assertOwnLabel, sendLabelAlong } from './shelf-labels.ts';

export type Product = Row<'products'>;

/** Where a product belongs, its stock and its photo are not changed by editing it. */
const NOT_EDITABLE = [
  'id',
  'store_id',
  'tenant_id',
  'merchant_id',
  'business_id',
  'catalog_id',
  'stock_quantity',
  'created_at',
  'deleted_at',
];

const PHOTO_FIELDS = ['image_url', 'image_thumbnail_url', 'image_path', 'imagekit_file_id', 'image_updated_at'];

const UNIQUE_CODES = [
  { field: 'sku', code: 'SKU_EXISTS', name: 'SKU' },
  { field: 'barcode', code: 'BARCODE_EXISTS', name: 'barcode' },
];

export function editableFields(cloud: Cloud, productId: string, sent: JsonRecord): JsonRecord {
  const hasPhotos = cloud.db.find('product_images', { product_id: productId });
  const fields = omit(sent, hasPhotos ? [...NOT_EDITABLE, ...PHOTO_FIELDS] : NOT_EDITABLE);
  for (const field of ['base_uom_id', 'shelf_label_id']) {
    const value = fields[field];
    if (typeof value === 'string')
      fields[field] = survivorId(cloud, field === 'shelf_label_id' ? 'product_categories' : 'global_units', value);
  }
  return fields;
}

function assertCodesFree(cloud: Cloud, merchantId: string | null, productId: string, fields: JsonRecord): void {
  for (const { field, code, name } of UNIQUE_CODES) {
    const value = firstText(fields[field]);
    if (!value) continue;
    const [existing_name] = cloud.db.column<string>(
      `SELECT name FROM products WHERE merchant_id = ? AND lower(trim(${field})) = lower(?) AND id <> ? AND deleted_at IS NULL`,
      merchantId,
      value,
      productId,
    );
    if (existing_name) throw conflict(`This ${name} already exists: ${existing_name} has it.`, code, { existing_name });
  }
}

/** Outlets on "balances_v1" send their opening stock as a movement of its own. */
function openStock(cloud: Cloud, store: Row<'stores'>, product_id: string, quantity: number): void {
  save(cloud, 'inventory', { product_id, store_id: store.id, tenant_id: store.id });
  if (quantity === 0 || !isLegacyOutlet(cloud, store.id)) return;
  moveStock(cloud, requireLocation(cloud, store, null), {
    id: cloudId(cloud, 'opening', `${store.id}:${product_id}`),
    product_id,
    location_id: null,
    quantity_change: quantity,
    adjustment_type: 'received',
    reason: 'Opening stock',
    reference_type: 'opening',
  });
}

/** The base unit's row repeats the product's price, however that came about. */
function followInBaseUnit(cloud: Cloud, product: Product): Product {
  const base = { product_id: product.id, uom_id: product.base_uom_id, deleted_at: null };
  const unit = cloud.db.find('product_uom_stacks', base);
  if (unit) saveEdit(cloud, 'product_uom_stacks', unit, baseUnitOf(product));
  return product;
}

const MADE_WITH_IT = ['product_uom_stacks', 'product_price_tiers', 'product_images'] as const;

/** What arrived while the product itself was refused has reached no device yet: only the product says whose it is. */
function sendWhatCameFirst(cloud: Cloud, product_id: string): void {
  for (const table of MADE_WITH_IT)
    for (const { id } of cloud.db.where(table, { product_id })) save(cloud, table, { id }, { touch: true });
}

/** Some ids of new products can be worked out, as those of a list that is read in. */
function dropWhatOthersSent(cloud: Cloud, product_id: string, merchant_id: string | null): void {
  const awaited = cloud.db.get('awaited_products', product_id);
  if (!awaited || awaited.merchant_id === merchant_id) return;
  for (const table of MADE_WITH_IT) cloud.db.run(`DELETE FROM ${table} WHERE product_id = ?`, product_id);
}

/** A product is made at an outlet, and is the whole business's. */
function assertOwnId(cloud: Cloud, merchant_id: string | null, id: string): void {
  const isOwn = () => cloud.db.where('stores', { merchant_id }).some((outlet) => isOutletsId(id, outlet.id));
  if (saysWhose(id) && !isOwn()) throw conflict('This id belongs to another record.');
}

export function createProduct(cloud: Cloud, store: Row<'stores'>, id: string, sent: JsonRecord): Product {
  const { merchant_id } = store;
  assertOwnId(cloud, merchant_id, id);
  dropWhatOthersSent(cloud, id, merchant_id);
  assertCodesFree(cloud, merchant_id, id, sent);
  assertOwnLabel(cloud, merchant_id, sent.shelf_label_id);
  const catalog = cloud.db.find('catalogs', { id: firstText(sent.catalog_id), merchant_id });
  const home = { store_id: store.id, tenant_id: store.id, merchant_id, catalog_id: catalog?.id ?? store.catalog_id };
  const fields = { ...editableFields(cloud, id, sent), name: requireText(sent, 'name'), created_at: sent.created_at };
  const priced = { ...fields, ...discountAfter(UNPRICED, storedValues('products', fields)) };
  const product = save(cloud, 'products', { ...priced, ...home, id }, { above: firstNumber(sent.version) });
  followInBaseUnit(cloud, product);
  sendWhatCameFirst(cloud, id);
  sendLabelAlong(cloud, product);

  const chosen = textList(sent.also_list_at_store_ids);
  for (const outlet of cloud.db.where('stores', { catalog_id: product.catalog_id, deleted_at: null })) {
    // Samples are for the outlet that asked for them.
    const isOffered =
      !product.is_demo && (chosen.includes(outlet.id) || listingModeOf(cloud, outlet.id) === 'auto_all');
    // Somebody may have hidden it while the product itself was refused.
    const listing = cloud.db.find('store_products', { store_id: outlet.id, product_id: id });
    if (!listing && (outlet.id === store.id || isOffered)) setListing(cloud, outlet.id, id, true);
  }
  openStock(cloud, store, id, firstNumber(sent.stock_quantity) ?? 0);
  return product;
}

/** A product has one cost, and its packs that show one cost what they hold. `perBaseUnit` may have parts of a cent. */
export function passCostOn(cloud: Cloud, product_id: string, perBaseUnit: number, boughtIn?: string | null): void {
  for (const unit of cloud.db.where('product_uom_stacks', { product_id, deleted_at: null })) {
    if (unit.buy_cost_cents === null && unit.uom_id !== boughtIn) continue;
    const buy_cost_cents = Math.round(perBaseUnit * unit.conversion_factor);
    if (buy_cost_cents !== unit.buy_cost_cents) saveEdit(cloud, 'product_uom_stacks', unit, { buy_cost_cents });
  }
}

export function changeProduct(cloud: Cloud, product: Product, changes: JsonRecord, above?: number | null): Product {
  assertCodesFree(cloud, product.merchant_id, product.id, changes);
  assertOwnLabel(cloud, product.merchant_id, changes.shelf_label_id);
  // A sample under a new name is the shop's own: clearing the samples must not take it and its sales.
  const isAdopted = product.is_demo && changes.name !== undefined && changes.name !== product.name;
  const discount = discountAfter(product, storedValues('products', changes));
  const edit = { ...changes, ...discount, ...(isAdopted && { is_demo: 0 }) };
  const changed = followInBaseUnit(cloud, saveEdit(cloud, 'products', product, edit, above));
  if (changed.shelf_label_id !== product.shelf_label_id) sendLabelAlong(cloud, changed);
  if (changed.cost_cents !== null && changed.cost_cents !== product.cost_cents)
    passCostOn(cloud, changed.id, changed.cost_cents);
  return changed;
}

/** Takes the product out of the whole business. Its sales and movements stay. */
export function retireProduct(cloud: Cloud, { id: product_id }: Product): void {
  for (const table of ['store_products', 'store_product_sell_options'] as const) {
    for (const row of cloud.db.where(table, { product_id })) save(cloud, table, { ...row, is_active: false });
  }
  for (const table of ['product_uom_stacks', 'product_price_tiers', 'inventory', 'inventory_balances'] as const) {
    remove(cloud, table, { product_id });
  }
  save(cloud, 'products', { id: product_id, is_active: false, deleted_at: cloud.nowIso() });
}

/** More than any shop needs, also with two weeks without a network behind it. */
const UNITS_A_DAY = 100;
const LONGEST_UNIT = 100;

function noteMaker(cloud: Cloud, { userId, store }: Actor, id: string): void {
  const since = toIso(cloud.now() - DAY_MS);
  const [made] = cloud.db.column(
    'SELECT count(*) FROM unit_makers WHERE user_id = ? AND created_at > ?',
    userId,
    since,
  );
  if (Number(made) >= UNITS_A_DAY) {
    const sentence = `You have added ${UNITS_A_DAY} units today. Add the others tomorrow.`;
    throw new Refusal(409, sentence, { reason: 'units_a_day', retriable: true });
  }
  save(cloud, 'unit_makers', { id, user_id: userId, merchant_id: store.merchant_id });
}

/** A name that is known gives the unit that has it. A new one stands in every business's list, so it says `by` whom. */
export function ensureUnit(cloud: Cloud, sent: JsonRecord, by?: Actor): Row<'global_units'> {
  const name = requireText(sent, 'name');
  const known = cloud.db.first<Row<'global_units'>>(
    'SELECT * FROM global_units WHERE id = ? OR (lower(trim(name)) = lower(?) AND deleted_at IS NULL) ORDER BY id IS NOT ?',
    firstText(sent.id),
    name,
    firstText(sent.id),
  );
  if (known) return known;
  const fields = pickTyped(sent, enteredColumns('global_units'));
  for (const field of Object.keys(fields).filter((each) => typeof fields[each] === 'string'))
    requireText(fields, field, 1, LONGEST_UNIT);
  const unit = create(cloud, 'global_units', { ...fields, id: firstText(sent.id), name, type: fields.type ?? 'count' });
  if (by) noteMaker(cloud, by, unit.id);
  return unit;
}

const INHERIT = { is_active: 1, marketplace_enabled: null, sell_price_cents: null };

/** An outlet's row is never deleted, and inherits once it has no price of its own. */
function passOutletPrices(cloud: Cloud, product_id: string, from: string, to: string): void {
  const table = 'store_product_sell_options';
  for (const option of cloud.db.where(table, { product_id, uom_id: to })) save(cloud, table, { ...option, ...INHERIT });
  for (const option of cloud.db.where(table, { product_id, uom_id: from })) {
    save(cloud, table, { ...option, uom_id: to });
    save(cloud, table, { ...option, ...INHERIT });
  }
}

function passToBaseUnit(cloud: Cloud, { id: product_id, base_uom_id: uom_id }: Product, from: string): void {
  if (!uom_id) return;
  for (const table of PRICED_BY_UNIT) {
    if (table === 'store_product_sell_options') {
      passOutletPrices(cloud, product_id, from, uom_id);
      continue;
    }
    remove(cloud, table, { product_id, uom_id });
    for (const { id } of cloud.db.where(table, { product_id, uom_id: from, deleted_at: null }))
      save(cloud, table, { id, uom_id });
  }
}

export function removeUnitRow(cloud: Cloud, id: string): void {
  const unit = cloud.db.get('product_uom_stacks', id);
  if (!unit || unit.deleted_at) return;
  remove(cloud, 'product_uom_stacks', { id });
  const product = cloud.db.get('products', unit.product_id);
  if (product && !product.deleted_at && wasBaseUnit(unit, product.base_uom_id))
    passToBaseUnit(cloud, product, unit.uom_id);
}

/** One live row for each product and unit. */
export function saveUnitRow(cloud: Cloud, id: string, sent: JsonRecord): void {
  const known = cloud.db.get('product_uom_stacks', id);
  const product_id = known?.product_id ?? requireText(sent, 'product_id');
  const uom_id = survivorId(cloud, 'global_units', requireText({ ...known, ...sent }, 'uom_id'));
  const product = cloud.db.get('products', product_id);
  const deleted_at = sent.deleted_at ?? product?.deleted_at ?? null;
  for (const other of deleted_at
    ? []
    : cloud.db.where('product_uom_stacks', { product_id, uom_id, deleted_at: null })) {
    if (other.id !== id) remove(cloud, 'product_uom_stacks', { id: other.id });
  }
  const unit = { ...sent, id, product_id, uom_id, deleted_at };
  const isBase = product?.base_uom_id === uom_id;
  const stands = isBase ? { ...unit, ...baseUnitOf(product) } : unit;
  if (known) return void saveEdit(cloud, 'product_uom_stacks', known, stands);
  // A till may have changed the price of a new product before it could send it. What it had sold by then cost what this says.
  const first = firstNumber(sent.sell_price_cents);
  if (isBase && first && first !== product.price_cents && !cloud.db.find('product_uom_stacks', { product_id }))
    save(cloud, 'product_uom_stacks', { ...unit, conversion_factor: 1 });
  save(cloud, 'product_uom_stacks', stands);
}
