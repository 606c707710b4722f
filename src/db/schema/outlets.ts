import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/stock-status.ts';
import { flag, integer, json, key, real, table, text, time, versioned } from './declare.ts';

/**
 * An outlet that the user belongs to: a whole row once it is downloaded, before that a stub of name and currency.
 * Written by sign-in, downloads, outlet set-up and outlet settings. Not in the outbox; sent down.
 */
export const stores = table({
  id: key,
  store_code: text.orNull, // like 123-456-GH
  name: text.default('Store'),
  merchant_id: text.orNull, // the business
  business_id: text.orNull, // older name of `merchant_id`; only a repair reads it
  owner_id: text.orNull, // user id; counts in permission checks
  catalog_id: text.orNull, // null = sells nothing in listing mode
  logo_url: text.orNull,
  banner_image_url: text.orNull,
  placeholder_image_url: text.orNull,
  address_line1: text.orNull,
  address_line2: text.orNull,
  city: text.orNull,
  state_province: text.orNull,
  postal_code: text.orNull,
  country_code: text.orNull,
  phone: text.orNull, // E.164
  email: text.orNull,
  tax_rate: real.default(0), // a fraction: 0.2 is 20 %
  tax_included: flag.orNull, // counts where `tax_configuration` says nothing; null = on
  currency_code: text.default('GHS'),
  is_active: flag.default(1),
  target: json.orNull, // JSON list: ["b2c"] or ["b2b"]; null = not chosen or not known
  store_type: text.default('retail'),
  store_category: text.orNull,
  store_type_scope: text.orNull, // open_market, standalone, mall, other
  open_market_id: text.orNull,
  platform_channel_id: text.orNull, // some answers call it `platform_category_id`
  fulfill_from_warehouse: flag.default(0),
  fulfillment_warehouse_location_id: text.orNull,
  timezone: text.orNull, // reports use the one in `store_settings`
  latitude: real.orNull,
  longitude: real.orNull,
  ...versioned,
});

/**
 * An outlet's settings, one row per outlet. Written by settings screens, set-up and downloads. Outbox:
 * `store_settings`; also sent down. Rows from the cloud update the row, never replace it, and leave the columns
 * marked "device only" alone.
 */
export const store_settings = table({
  store_id: key,
  receipt_template: json.orNull, // header, footer
  tax_configuration: json.orNull,
  payment_methods: json.orNull,
  pos_payment_methods: json.orNull, // methods, ledger_enabled; or a bare list; null = the general policy
  marketplace_checkout_payment_methods: json.orNull,
  delivery_pricing_policy: json.orNull,
  business_hours: json.orNull, // monday … sunday
  currency_code: text.orNull,
  timezone: text.orNull, // blank = Africa/Accra
  offline_mode_enabled: flag.default(1),
  sync_interval_minutes: integer.default(15),
  bootstrap_interval_minutes: integer.default(60), // age at which the saved copy counts as old
  auto_lock_minutes: integer.default(30),
  low_stock_alert_enabled: flag.default(1),
  low_stock_threshold: integer.default(DEFAULT_LOW_STOCK_THRESHOLD),
  auto_backup_enabled: flag.default(1),
  max_product_discount_percent: integer.orNull, // null = no cap
  block_partner_minimum_order: flag.default(0),
  block_business_credit_limit: flag.default(0), // refuse, not only warn
  stock_authority: text.orNull, // balances_v1, legacy; null counts as legacy
  stock_migrated_at: time.orNull,
  stock_migration_checksum: text.orNull,
  store_protocol_version: integer.default(0),
  first_inventory_visit_at: time.orNull.deviceOnly,
  category_setup_completed_at: time.orNull.deviceOnly,
  category_setup_skipped: flag.default(0).deviceOnly,
  owner_wizard_completed_at: time.orNull.deviceOnly,
  demo_data_seeded_at: time.orNull.deviceOnly,
  demo_data_cleared: flag.default(0).deviceOnly,
  ...versioned,
});
