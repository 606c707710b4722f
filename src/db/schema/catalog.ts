import {
  cents,
  flag,
  index,
  integer,
  json,
  key,
  NOW,
  oneOf,
  real,
  table,
  text,
  time,
  unique,
  versioned,
} from './declare.ts';

/**
 * A product of the business, one row however many outlets sell it; written by the product service. Outbox:
 * `products`; also sent down.
 */
export const products = table({
  id: key, // never changes, also not when the cloud has accepted it
  store_id: text.orNull, // the outlet it was made at; who sells it stands in `store_products`
  tenant_id: text.orNull, // same as `store_id`
  merchant_id: text.orNull,
  business_id: text.orNull, // older name of the business; nothing reads it
  catalog_id: text.orNull, // sells only at outlets whose `stores.catalog_id` is the same
  name: text.entered,
  description: text.orNull.entered,
  shelf_label_id: text.orNull.entered, // `product_categories.id`, of the label that it came with; outlets may choose their own
  taxonomy_leaf_id: text.orNull.entered, // category of the platform
  spec_schema_version: integer.default(1),
  spec_values: json.default('{}').entered,
  classification_status: text.orNull, // manual, pending, or the classifier's word
  classification_source: text.orNull,
  classification_confidence: real.orNull, // 0 to 1
  classification_manual_override: flag.default(0),
  classification_error: text.orNull,
  classified_at: time.orNull,
  // one per business (trimmed, any letter case), checked before saving: no unique index, rows from elsewhere may clash for a while
  sku: text.orNull.entered,
  barcode: text.orNull.entered, // like `sku`
  price_cents: cents.default(0).entered, // of one base unit
  cost_cents: cents.orNull.entered, // of one base unit
  stock_quantity: real.default(0), // copy of one outlet's floor stock; lists read the floor-stock expression instead
  low_stock_threshold: integer.orNull.entered, // base units; null reads as the default
  is_active: flag.orNull.default(1).entered, // null counts as active in listings
  tax_exempt: flag.default(0).entered,
  image_url: text.orNull, // this and the next four: copy of the photo at order 0
  image_thumbnail_url: text.orNull,
  image_path: text.orNull,
  imagekit_file_id: text.orNull,
  image_updated_at: time.orNull,
  base_uom_id: text.orNull.entered, // `global_units.id`
  tracking_type: oneOf('none', 'batch', 'serial').default('none'),
  metadata: json.orNull, // the product search looks into its text
  discount_price_cents: cents.orNull.entered, // of one base unit
  discount_percentage: integer.orNull.entered,
  discount_start_date: text.orNull.entered,
  discount_end_date: text.orNull.entered,
  expires_on: text.orNull.entered, // YYYY-MM-DD
  expiry_kind: oneOf('sell_by', 'best_before', 'expiry', 'use_by').orNull.entered,
  is_demo: flag.default(0), // sample goods
  ...versioned,
}).with(
  index('idx_products_store_name', 'store_id, name'),
  index('idx_products_name_id', 'name, id'),
  index('idx_products_merchant_sku', 'merchant_id, lower(trim(sku))'),
  index('idx_products_merchant_barcode', 'merchant_id, lower(trim(barcode))'),
);

/**
 * The listing of a product at an outlet; written by the product service and the listing editors. Outbox:
 * `store_products`, id "outlet:product"; also sent down.
 */
export const store_products = table({
  store_id: key,
  product_id: key,
  is_active: flag.default(1), // 0 = not sold here; a delete from the cloud sets it to 0 and keeps the row
  marketplace_enabled: flag.orNull, // null = not set
  price_cents: cents.orNull, // the till does not price from it
  shelf_label_id: text.orNull.entered, // `product_categories.id`, '' for none; null = as in `products`
  version: integer.default(1),
  updated_at: time.default(NOW),
});

/**
 * What an outlet changes about one unit of a product; written by the price and unit editors. Outbox:
 * `store_product_sell_options`, id "outlet:product:unit"; also sent down.
 */
export const store_product_sell_options = table({
  store_id: key,
  product_id: key,
  uom_id: key,
  is_active: flag.default(1), // 0 = this unit is not sold here; a delete from the cloud sets it to 0 and keeps the row
  marketplace_enabled: flag.orNull, // null = as the unit says
  sell_price_cents: cents.orNull, // outlet price of one such unit; null = none, 0 is a price
  version: integer.default(1),
  updated_at: time.default(NOW),
});

/**
 * A shelf label of an outlet; written by the category service. Outbox: `product_categories`, a removal goes as an
 * update; also sent down.
 */
export const product_categories = table({
  id: key, // "cat-" and the name for labels of sample products
  store_id: text, // travels as `tenant_id` in the outbox; no such column here
  name: text.entered,
  description: text.orNull.entered,
  sort_order: integer.default(0).entered,
  is_active: flag.default(1).entered,
  is_demo: flag.default(0),
  ...versioned,
});

/** A photo of a product; written by the product image service. Outbox: `product_images`; also sent down. */
export const product_images = table({
  id: key, // not always a UUID
  product_id: text,
  media_asset_id: text.orNull, // the picture of the business's gallery it was taken from
  image_path: text.orNull, // before the upload the local file, then the path at the image service
  image_url: text.orNull,
  image_thumbnail_url: text.orNull, // called `thumbnail_url` in the outbox and in rows from the cloud
  imagekit_file_id: text.orNull, // null until uploaded
  metadata: json.orNull,
  display_order: integer.default(0), // 0 = main photo
  uploaded_at: time.orNull,
  ...versioned,
}).with(
  index('idx_product_images_product_display_order', 'product_id, display_order'),
  index('idx_local_product_images_file_id', 'imagekit_file_id'),
  index('idx_local_product_images_media_asset', 'media_asset_id'),
);

/**
 * A unit in which a product is bought, stocked or sold; written by the product service and the unit editor.
 * Outbox: `product_uom_stacks`, a removal goes as an update; also sent down.
 */
export const product_uom_stacks = table({
  id: key,
  product_id: text,
  uom_id: text, // `global_units.id`
  conversion_factor: real.default(1).entered, // base units in one of this unit; 1 for the base unit
  display_name: text.orNull.entered, // shown instead of the unit's name
  display_order: integer.default(0).entered,
  allow_buying: flag.default(1).entered,
  allow_selling: flag.default(1).entered,
  is_default_buy: flag.default(0).entered,
  is_default_sell: flag.default(0).entered,
  is_default_pos: flag.default(0).entered,
  is_default_marketplace: flag.default(0).entered,
  buy_cost_cents: cents.orNull.entered, // of one of this unit
  sell_price_cents: cents.orNull.entered, // of one of this unit; null = none
  marketplace_enabled: flag.default(1).entered,
  pos_enabled: flag.default(1).entered,
  warehouse_enabled: flag.default(1).entered,
  min_sell_quantity: real.orNull.entered, // of one sale line, in this unit
  max_sell_quantity: real.orNull.entered,
  is_fractional: flag.default(0).entered,
  discount_price_cents: cents.orNull,
  discount_percentage: integer.orNull,
  discount_start_date: text.orNull,
  discount_end_date: text.orNull,
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull, // set by editors here; a delete from the cloud removes the row
}).with(
  unique('idx_product_uom_stacks_live_unit', 'product_id, uom_id', 'deleted_at IS NULL'),
  index('idx_product_uom_stacks_product', 'product_id'),
);

/**
 * A volume price of a product; written by the unit editor. Outbox: `product_price_tiers`, a removal goes as an
 * update; also sent down.
 */
export const product_price_tiers = table({
  id: key,
  product_id: text,
  uom_id: text.entered, // the unit that the quantities count
  min_quantity: real.default(0).entered,
  max_quantity: real.orNull.entered, // null = no upper bound
  unit_price_cents: cents.default(0).entered,
  channel: oneOf('b2b', 'b2c', 'both').default('b2b').entered,
  display_order: integer.default(0).entered,
  store_id: text.orNull, // null = every outlet
  price_book_id: text.orNull, // null = everybody
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull, // set by the editor here; a delete from the cloud removes the row
}).with(index('idx_product_price_tiers_store_product', 'store_id, product_id'));

/**
 * A unit of measure, shared by all outlets; written by the unit catalog. Outbox: `global_units`, create only; also
 * sent down.
 */
export const global_units = table({
  id: key,
  name: text.entered,
  abbreviation: text.orNull.entered,
  type: text.orNull.entered, // "count" for units made here
  is_active: flag.orNull.default(1).entered, // null counts as active
  conversion_factor: real.default(1), // always 1; pack sizes stand in `product_uom_stacks`
  parent_id: text.orNull,
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull, // a delete from the cloud removes the row
});

/** A price list for partners. Only sent down. */
export const price_books = table({
  id: key,
  merchant_id: text,
  name: text.entered,
  valid_from: text.orNull.entered, // YYYY-MM-DD, included
  valid_to: text.orNull.entered, // YYYY-MM-DD, included
  is_active: flag.default(1).entered,
  ...versioned,
});

/** The price of one unit of a product in a price book. Only sent down. */
export const price_book_sell_options = table({
  id: key,
  price_book_id: text,
  product_id: text,
  uom_id: text,
  sell_price_cents: cents.orNull, // a row without a price is skipped
  ...versioned,
}).with(index('idx_price_book_sell_options_price_book', 'price_book_id'));
