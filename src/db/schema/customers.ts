import { cents, flag, index, integer, json, key, NOW, oneOf, real, table, text, time, versioned } from './declare.ts';

/**
 * A customer of one outlet, the walk-in customer among them; written by the customer screens, imports, the credit
 * ledger and merges, and from the cloud. Outbox: `customers`; also sent down.
 */
export const customers = table({
  id: key, // a merge can replace it
  store_id: text,
  name: text.entered,
  email: text.orNull.entered,
  phone: text.orNull.entered, // E.164
  address: text.orNull.entered,
  town: text.orNull.entered,
  notes: text.orNull.entered,
  total_purchases_cents: cents.default(0), // the cloud's figure wins
  // above 0 the customer owes, below 0 store credit; writers here only add to it
  credit_balance_cents: cents.default(0),
  total_visits: integer.default(0), // number of purchases; the cloud's figure wins
  last_purchase_at: time.orNull, // the cloud's figure wins
  is_default: flag.default(0), // 1 = the walk-in customer
  is_active: flag.default(1).entered,
  is_demo: flag.default(0), // sample data
  party_type: oneOf('person', 'business', 'institution').default('person').entered,
  institution_id: text.orNull.entered, // the institution it stands for; only for institutions
  employer_institution_id: text.orNull.entered, // only for persons
  department_id: text.orNull.entered, // only for persons
  latitude: real.orNull.entered, // map pin, both or neither
  longitude: real.orNull.entered,
  created_by: text.orNull,
  primary_owner_id: text.orNull, // the Sales Rep whose book it is in; null = the pool
  profile_id: text.orNull,
  version: integer.orNull, // the cloud's; null until it answers
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull, // removal also sets `is_active` 0
}).with(
  index('idx_customers_store_name', 'store_id, name'),
  index('idx_customers_store_balance', 'store_id, credit_balance_cents'),
  index('idx_customers_store_owner', 'store_id, primary_owner_id'),
  index('idx_customers_profile', 'profile_id'),
);

/**
 * A person or business as the whole merchant knows it, shared by its outlets' customers; written from the cloud,
 * its credit terms also by the customer screen. No outbox (the terms travel with the `customers` update); sent
 * down.
 */
export const customer_profiles = table({
  id: key,
  merchant_id: text.orNull,
  phone_key: text.orNull, // "GH:" and 9 digits, else "+" and all digits
  kind: oneOf('person', 'business').default('person'),
  display_name: text.orNull,
  business_type: text.orNull.entered,
  credit_limit_cents: cents.orNull.entered, // null = none
  payment_terms_days: integer.orNull.entered,
  ...versioned,
}).with(index('idx_customer_profiles_phone', 'merchant_id, phone_key'));

/** A person's part in a business. No outbox; sent down. */
export const customer_profile_contacts = table({
  id: key,
  person_profile_id: text.orNull,
  business_profile_id: text,
  role: text.orNull, // "owner" = owns the business
  ...versioned,
}).with(
  index('idx_customer_profile_contacts_business', 'business_profile_id'),
  index('idx_customer_profile_contacts_person', 'person_profile_id'),
);

/**
 * A Sales Rep serving another's customer for a while; decided by the cloud, written from its answers. No outbox;
 * sent down.
 */
export const customer_service_covers = table({
  id: key,
  store_id: text,
  customer_id: text,
  rep_user_id: text, // who covers
  starts_at: time,
  ends_at: time.orNull, // open while this and `deleted_at` are null
  reason: text.orNull,
  created_by: text.orNull,
  synced: flag.default(1), // always 1
  ...versioned,
}).with(
  index('idx_customer_service_covers_customer', 'customer_id'),
  index('idx_customer_service_covers_rep', 'store_id, rep_user_id'),
);

/** A business client of the merchant; written from the cloud, also when a customer is added. No outbox; sent down. */
export const institutions = table({
  id: key,
  merchant_id: text.orNull,
  outlet_store_id: text.orNull, // null = all outlets
  name: text,
  slug: text.orNull,
  domain: text.orNull,
  minimum_order_cents: cents.default(0),
  notices: text.orNull,
  is_branch: flag.default(0), // 1 = its departments are called branches
  status: text.default('active'),
  ...versioned,
}).with(index('idx_institutions_merchant', 'merchant_id'));

/** An institution's terms at one outlet. No outbox; sent down. */
export const institution_outlet_terms = table({
  id: key,
  institution_id: text,
  store_id: text,
  minimum_order_cents: cents.orNull,
  notices: text.orNull,
  ...versioned,
}).with(index('idx_institution_outlet_terms_org', 'institution_id'));

/**
 * A department or branch of an institution; written from the cloud, also when a customer is added. No outbox; sent
 * down.
 */
export const departments = table({
  id: key,
  institution_id: text,
  store_id: text.orNull,
  name: text,
  assigned_dates: json.default('[]').entered, // delivery days of the month, 1 to 31
  sms_slot_1: text.orNull.entered,
  sms_slot_2: text.orNull.entered,
  sms_slot_3: text.orNull.entered,
  ...versioned,
}).with(index('idx_departments_institution', 'institution_id'));
