import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { flag, integer, json, key, oneOf, real, table, text, time, versioned } from './declare.ts';

/**
 * An outlet that the user belongs to: a whole row once it is downloaded, before that a stub of name and currency.
 * Written by sign-in, downloads, outlet set-up and outlet settings. Not in the outbox; sent down.
 */
export const stores = table({
  id: key,
  store_code: text.orNull, // like 123-456-GH
  name: text.default('Store').entered,
  merchant_id: text.orNull, // the business
  business_id: text.orNull, // older name of `merchant_id`; only a repair reads it
  owner_id: text.orNull, // user id; counts in permission checks
  catalog_id: text.orNull, // null = sells nothing in listing mode
  logo_url: text.orNull.entered,
  banner_image_url: text.orNull.entered,
  placeholder_image_url: text.orNull.entered,
  address_line1: text.orNull.entered,
  address_line2: text.orNull,
  city: text.orNull.entered,
  state_province: text.orNull.entered,
  postal_code: text.orNull,
  country_code: text.orNull,
  phone: text.orNull.entered, // E.164
  email: text.orNull.entered,
  tax_rate: real.default(0), // a fraction: 0.2 is 20 %
  tax_included: flag.orNull.entered, // counts where `tax_configuration` says nothing; null = on
  currency_code: text.default('GHS'),
  is_active: flag.default(1),
  target: json.orNull.entered, // JSON list: ["b2c"] or ["b2b"]; null = not chosen or not known
  store_type: text.default('retail'),
  store_category: text.orNull,
  store_type_scope: oneOf('open_market', 'standalone', 'mall', 'other').orNull.entered,
  open_market_id: text.orNull.entered,
  platform_channel_id: text.orNull.entered, // some answers call it `platform_category_id`
  fulfill_from_warehouse: flag.default(0).entered,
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
  receipt_template: json.orNull.entered, // header, footer
  // taxes_enabled, tax_included, jurisdiction, default_tax_rate, fiscal_mode, components [{code, name, rate_percent, enabled}]
  tax_configuration: json.orNull.entered,
  payment_methods: json.orNull.entered,
  pos_payment_methods: json.orNull, // methods, ledger_enabled; or a bare list; null = the general policy
  marketplace_checkout_payment_methods: json.orNull,
  delivery_pricing_policy: json.orNull.entered, // mode, flat_fee_cents, free_delivery_threshold_cents
  business_hours: json.orNull.entered, // monday … sunday
  currency_code: text.orNull.entered,
  timezone: text.orNull.entered, // blank = Africa/Accra
  offline_mode_enabled: flag.default(1).entered,
  sync_interval_minutes: integer.default(15).entered,
  bootstrap_interval_minutes: integer.default(60).entered, // age at which the saved copy counts as old
  auto_lock_minutes: integer.default(30).entered,
  low_stock_alert_enabled: flag.default(1).entered,
  low_stock_threshold: integer.default(DEFAULT_LOW_STOCK_THRESHOLD).entered,
  auto_backup_enabled: flag.default(1).entered,
  max_product_discount_percent: integer.orNull.entered, // null = no cap
  block_partner_minimum_order: flag.default(0).entered,
  block_business_credit_limit: flag.default(0).entered, // refuse, not only warn
  stock_authority: oneOf('balances_v1', 'legacy').orNull, // null counts as legacy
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
