import { MOVEMENT_WORDS } from '../../lib/trade/goods/movement-kinds.ts';
import { flag, index, integer, json, key, NOW, oneOf, real, table, text, time, versioned } from './declare.ts';

/**
 * The floor stock of a product at an outlet: the truth at outlets on "legacy", a copy of the floor balance at
 * those on "balances_v1"; written with each stock movement. Outbox: `inventory`, id "outlet:product", one entry
 * for each movement; also sent down.
 */
export const inventory = table({
  product_id: key,
  store_id: key,
  tenant_id: text.orNull, // same as `store_id`, or null
  quantity: real.default(0), // base units; may be below 0
  version: integer.default(1),
  created_at: time.orNull,
  updated_at: time.default(NOW),
  deleted_at: time.orNull,
});

/**
 * A stock movement, never changed afterwards; written together with the stock that it moves. Goes up as the
 * `inventory` entry; also sent down.
 */
export const inventory_adjustments = table({
  id: key, // the entry's `adjustment_id`
  product_id: text,
  store_id: text.orNull,
  location_id: text.orNull, // null = a movement of `inventory`
  adjustment_type: oneOf(...MOVEMENT_WORDS),
  quantity_before: real.default(0), // base units
  quantity_after: real.default(0),
  quantity_change: real.default(0), // signed; not always after minus before
  reason: text.orNull,
  adjusted_by: text.orNull, // user id
  reference_type: oneOf(
    'sale',
    'opening',
    'count',
    'consignment',
    'transfer',
    'return',
    'void',
    'isolation_write_off',
    'isolation_release',
  ).orNull,
  reference_id: text.orNull,
  applies_balance: flag.default(1), // 0 = left out when stock is rebuilt from the movements
  created_at: time.default(NOW),
}).with(
  index('idx_inventory_adjustments_product_store_location_created', 'product_id, store_id, location_id, created_at'),
  index('idx_inventory_adjustments_store_created', 'store_id, created_at'),
  index('idx_inventory_adjustments_location_created', 'location_id, created_at'),
  index('idx_inventory_adjustments_counts', 'reference_type, store_id, created_at', "reference_type = 'count'"),
);

/**
 * A note about a stock movement with a reference, or about an edit on the product screen; written with either.
 * Stays on the device, for 90 days.
 */
export const inventory_audit = table({
  id: key,
  product_id: text,
  store_id: text.orNull,
  change_amount: real.default(0), // base units; 0 for edits
  reason: text.orNull,
  metadata: json.orNull,
  created_at: time.default(NOW),
});

/**
 * The stock of a product at one location; written with each stock movement. Goes up as the `inventory` entry; also
 * sent down.
 */
export const inventory_balances = table({
  product_id: key,
  store_id: key, // of a warehouse: some outlet of the business, so find its balances by location alone
  location_id: key,
  id: text.orNull, // the cloud's own id, if it sends one; a delete may name nothing else
  quantity_base: real.default(0), // base units
  updated_at: time.default(NOW),
}).with(index('idx_inventory_balances_location_product', 'location_id, product_id'));

/**
 * A place that holds stock: an outlet's floor or Isolation Depot, a warehouse of the business, or a Sales Rep's
 * Van Inventory. Only sent down; the field service also stores the rep's own one.
 */
export const inventory_locations = table({
  id: key,
  store_id: text.orNull, // null for warehouses of the business
  merchant_id: text.orNull,
  business_id: text.orNull, // older name of `merchant_id`; nothing reads it
  // "floor" marks the outlet's floor, whatever `location_type` says; two such rows would double every product list
  code: text.orNull,
  name: text.default(''),
  location_type: oneOf('floor', 'warehouse', 'isolation', 'agent_bag').default('floor'),
  is_sellable: flag.default(1),
  is_default: flag.default(0), // main warehouse
  is_default_floor: flag.default(0),
  assigned_user_id: text.orNull, // the rep of an agent_bag
  version: integer.default(1),
  created_at: time.orNull,
  updated_at: time.orNull,
  deleted_at: time.orNull,
}).with(
  index('idx_inventory_locations_merchant', 'merchant_id'),
  index('idx_inventory_locations_store_code', 'store_id, code'),
);

/** A warehouse that a member may see. Only sent down. */
export const location_assignments = table({
  id: key,
  merchant_id: text.orNull,
  user_id: text,
  location_id: text,
  is_active: flag.default(1), // the only thing readers test: a delete from the cloud must set it to 0
  ...versioned,
});
