// What only the cloud keeps. The tables that devices mirror come from the shared schema.

import {
  cents,
  flag,
  index,
  integer,
  json,
  key,
  NOW,
  real,
  sharedIndex,
  table,
  text,
  time,
  versioned,
} from '#db/schema/declare.ts';

const created_at = time.default(NOW);

export const cloud_state = table({ id: key, value: text });

export const accounts = table({
  id: key,
  phone_key: text.orNull,
  password_hash: text.orNull,
  made_by: text.orNull, // the business that made it for its staff, until they have proven their phone number
}).with(index('idx_accounts_phone', 'phone_key'));

/** Tokens are not stored: they are signed anew from the session and its generation. */
export const sessions = table({
  id: key,
  user_id: text,
  store_id: text.orNull,
  device_id: text.orNull, // the first that it named; sessions of older tills name none at sign-in
  device_proof: text.orNull, // of the secret that only this device holds; older tills have none
  generation: integer.default(1),
  refreshed_at: time,
  revoked_at: time.orNull,
  left_nothing: flag.default(0), // as it ended, nothing of its user's waited on the device
});

/** Where a member has entered their passcode, and since when. */
export const sign_ins = table({
  user_id: key,
  store_id: key,
  device_id: key,
  device_proof: text.orNull,
  since: time.orNull, // null for those of an earlier version
});

export const identity_documents = table({
  id: key,
  user_id: text,
  doc_type: text,
  file_key: text,
  original_filename: text.orNull,
  mime_type: text.orNull,
  status: text.default('pending'),
});

export const business_documents = table({
  id: key,
  merchant_id: text,
  doc_type: text,
  file_key: text,
  original_filename: text.orNull,
  mime_type: text.orNull,
  status: text.default('pending'),
});

export const diagnostic_reports = table({
  id: key,
  client_report_id: text,
  store_id: text,
  user_id: text,
  client_note: text.orNull,
  device_id: text.orNull,
  platform: text,
  app_version: text.orNull,
  payload: json,
  created_at,
}).with(index('idx_diagnostic_reports_client', 'client_report_id'));

export const error_reports = table({ id: key, event: json, created_at });

export const messages = table({
  id: key,
  store_id: text,
  sender_member_id: text,
  type: text,
  subject: text,
  body: text,
  priority: text,
  created_at,
}).with(index('idx_messages_store', 'store_id, created_at'));

/** What is told in one message, though it comes row by row. The id is that of its kind and record. */
export const gathered_news = table({
  id: key,
  kind: text,
  record_id: text,
  store_id: text,
  user_id: text, // who did it
  about: text, // the device or the person that it concerns
  at: time,
  amount: real.orNull, // by how much a figure has changed
  words: text.orNull, // what was done, where nothing else says so later
  sent_by: text.orNull, // whose sessions have brought it, with a space between them
  due_at: time,
}).with(index('idx_gathered_news', 'due_at'));

/** What people are paid by for a month that is over, as it stood when somebody was last told. */
export const read_months = table({ id: key, figures: json });

export const message_recipients = table({
  message_id: key,
  member_id: key,
  read_at: time.orNull,
  acknowledged_at: time.orNull,
  dismissed_at: time.orNull,
});

/** What would have been handed to a push service. */
export const web_pushes = table({ id: key, device_id: text, push_token: text, payload: json, created_at });

export const role_packs = table({
  id: key,
  merchant_id: text,
  name: text,
  description: text.orNull,
  role_ids: json.default('[]'),
});

/** What a member holds beyond the job. The id is the member's. */
export const member_grants = table({ id: key, pack_ids: json.default('[]'), role_ids: json.default('[]') });

/** What somebody held at an outlet until their rights changed; none while suspended. */
export const past_rights = table({
  id: key,
  member_id: text,
  role: text,
  rights: json,
  held_until: time,
  last_sale_id: text.orNull, // the one that was under way then, and came later
}).with(index('idx_past_rights_member', 'member_id, held_until'));

/** Who drove a van before. */
export const past_drivers = table({ id: key, van_id: text, user_id: text, until: time });

/** Members added by the phone of an existing account, until they sign in at that outlet. The id is the member's. */
export const unconfirmed_members = table({ id: key, created_at });

/** The id is the outlet's. No authority is ever called from here, so the security key itself is not kept. */
export const fiscal_credentials = table({
  id: key,
  mode: text,
  tin: text.orNull,
  branch: text.orNull,
  has_key: flag.default(0),
});

export const credit_notes = table({
  id: key,
  sale_id: text,
  amount_cents: cents,
  tax_cents: cents,
  reason: text.orNull,
});

export const invitations = table({
  id: key,
  store_id: text,
  role: text,
  status: text.default('pending'),
  inviter_user_id: text,
  invitee_user_id: text,
  field_stock: json.orNull,
  expires_at: time,
  created_at,
});

export const audit_events = table({ id: key, store_id: text, user_id: text, device_id: text.orNull, event: json });

/** The id is the outlet's. */
export const device_policies = table({
  id: key,
  mode: text.default('open'),
  unrestricted_role_keys: json.default('["owner"]'),
});

/** What devices do not learn of each other. The id is that of the `store_devices` row. */
export const device_details = table({
  id: key,
  allowed_store_ids: json.default('[]'),
  last_seen_at: time.orNull,
  last_used_by: text.orNull,
  health: json.orNull,
  push_token: text.orNull,
  device_proof: text.orNull, // of the till itself: others may bear its id
  reclaim_code_hash: text.orNull,
  reclaim_expires_at: time.orNull,
});

export const device_backups = table({
  store_id: key,
  device_key: key,
  pack: json,
  checksum: text.orNull,
  app_version: text.orNull,
  left_by: text.orNull, // null for those of an earlier version
});

/** First answers, by operation id or idempotency key. */
export const saved_answers = table({
  id: key,
  request_hash: text,
  record_id: text.orNull, // which an upload was about; those of an earlier version name none
  row_id: text.orNull, // the same record by its own id alone
  sent_by: text.orNull, // whose session has sent it
  device_key: text.orNull, // from where; null of an earlier version
  is_proven: flag.default(0), // with a proof for this record alone
  words: text.orNull, // of such a one: a digest of what its author has left, beside which others may add a word
  retry_count: integer.default(0),
  /** When its device had last changed what it sent, by the cloud's clock. */
  worded_ms: integer.orNull,
  /** How wrong the clock of its device was said to be: by that it was dated. */
  clock_ahead_ms: integer.orNull,
  clock_measured: flag.default(0), // as it was made, and not only as it was sent
  made_after: time.orNull, // of what is moved by hand: up to then its author had sent all that they had made there
  was_sent_by_then: flag.default(0), // of goods sold: after the time that they name, their device had nothing left to send
  answer: json,
}).with(sharedIndex('idx_answers_row', 'row_id', 'row_id IS NOT NULL'));

/** What a device has set of a record. `fields` tells when each was queued there, on which version, and who has sent it. */
export const newest_edits = table({
  id: key,
  fields: json.default('{}'),
  taken_ms: integer,
});

/** By device and outlet. What comes from there later was made after the one time, by what it had heard at the other. */
export const device_syncs = table({
  id: key,
  made_after_ms: integer,
  heard_ms: integer.default(0),
  unsent_since_ms: integer.default(0), // each time since then it has said that an upload did not get through
  unheard_since_ms: integer.default(0), // it has sent uploads since then, and not asked for news
  sold_ms: integer.default(0), // of one person there: when a sale of their own has come last
});

/** The prices of a row until they were changed. `row_id` is its table and key. */
export const past_prices = table({
  id: key,
  row_id: text,
  prices: json,
  until_ms: integer,
  user_id: text.orNull, // who has changed them then
  sent_by: text.orNull, // whose session has brought that
  is_news: flag.default(0), // nobody has looked yet whether they stood for a short time only
}).with(index('idx_past_prices_row', 'row_id'), sharedIndex('idx_past_prices_news', 'is_news', 'is_news'));

/** Lines that were sold below what the outlet charged, without an approval. Both are cents of one unit, with fractions. */
export const unapproved_prices = table({
  id: key,
  charged_cents: real,
  paid_cents: real,
  is_old: flag.default(0), // the outlet had charged that until a day or more before
  is_of_its_day: flag.default(0), // it did so on the day that the till names
});

/** Rows that were sent before such a sync, and have to come again. */
export const held_up_rows = table({ id: key, made_after_ms: integer, heard_ms: integer, said: text.orNull });

/** Rows that nothing proves to be anybody's, with who has sent them and may not do that, or has left them in a backup. */
export const unproven_rows = table({ id: key, user_id: text, said: text.orNull });

/** Records that were removed before the cloud had heard of them, as `entity type:whose:id`. */
export const unseen_removals = table({ id: key });

/** The editable fields of a row after each edit: what a late edit is compared with. */
export const edit_history = table({
  table_name: key,
  row_id: key,
  row_version: key,
  fields: json,
  device_key: text.orNull,
  saved_ms: integer.default(0),
  is_lost: flag.default(0), // it changed nothing: the fields are what the device still has
});

/** By how much each device's clock ran ahead when it last sent something. */
export const device_clocks = table({ id: key, ahead_ms: integer });

/** The last change of each field that tills edit offline, as `table:row id`. */
export const field_changes = table({ id: key, fields: json.default('{}') });

/** Who has added a unit to the list that all businesses share. The id is the unit's. */
export const unit_makers = table({ id: key, user_id: text, merchant_id: text.orNull, created_at }).with(
  index('idx_unit_makers_user', 'user_id, created_at'),
);

/** Whose units, volume prices and photos have come before the product itself. The id is the product's. */
export const awaited_products = table({ id: key, merchant_id: text.orNull });

export const catalogs = table({
  id: key,
  merchant_id: text,
  name: text,
  code: text.orNull,
  is_default: flag.default(0), // new outlets sell from it
  is_active: flag.default(1),
});

export const product_resets = table({
  id: key,
  store_id: text,
  mode: text,
  product_ids: json, // those that it took off the list
  catalog_before: text.orNull,
  catalog_after: text.orNull,
  is_undone: flag.default(0),
  created_at,
});

export const price_corrections = table({
  id: key,
  merchant_id: text,
  product_id: text,
  uom_id: text,
  store_id: text.orNull, // only where an outlet's own price was replaced
  unit_price_cents: cents,
  old_price_cents: cents,
  kind: text,
  status: text,
  seen_at: time.orNull,
});

/** Ids that were folded into another row and stay valid for ever, each behind the name of its table. */
export const merged_ids = table({ id: key, winner_id: text });

/** Customers who got another phone or name, or became one with others, while nothing stood on their account here. */
export const other_holders = table({ id: key, user_id: text, sent_by: text.orNull, at: time, change: text });

export const customer_owner_history = table({
  id: key,
  customer_id: text,
  from_owner: text.orNull, // null = the pool
  to_owner: text.orNull, // likewise
  reason: text.orNull,
  created_at,
});

export const customer_delete_recommendations = table({
  id: key,
  store_id: text,
  customer_id: text,
  customer_name: text,
  recommended_by_name: text,
  reason: text,
  status: text.default('pending'), // approved, dismissed
  created_at,
});

/** What was handed over at the till. The id is the sale's. */
export const sale_tenders = table({
  id: key,
  take_now: flag.default(0), // as first recorded
  tender_cents: cents.default(0),
  store_credit_cents: cents.default(0),
  till_status: text, // the payment status that the sale was rung up with
  settled: flag.default(0), // a till said later that it is paid
  delivered_by: text.orNull, // of an order that came before it was handed over
  credit_at_door_cents: cents.default(0), // what other money of its customer had paid for it as it left
  card_cents: cents.default(0), // what the shop's card terminal is said to have paid, ahead of its payment
  card_by: text.orNull, // who has sent that
  reviewed_by: text.orNull, // whose payment on the account waits under Review at their till
  paid_by: text.orNull, // who was paid for it at the door, without an account
  paid_said_by: text.orNull, // who has sent that
  paid_key: text.orNull, // on which device they said so
  paid_ms: integer.default(0), // when that was heard
  account_cents: cents.orNull, // what it left on the customer's account, which its debts must come to
  debts_due_at: time.orNull, // until then the till may still send them
  void_due_at: time.orNull, // likewise what its void changes on that account
}).with(
  sharedIndex('idx_tenders_awaited', 'debts_due_at', 'debts_due_at IS NOT NULL'),
  sharedIndex('idx_voids_awaited', 'void_due_at', 'void_due_at IS NOT NULL'),
);

/** What was told of orders that were packed as they had been, and of rows that wait on a till, as `id:what`: tills ask again. */
export const told_of_orders = table({ id: key });

/** Ids that only rows of this order may have. */
export const kept_ids = table({ id: key, sale_id: text });

/** As `table:id`, what goes on under another id since, with the version that devices have seen last. */
export const left_ids = table({ id: key, last_version: integer, present_id: text.orNull });

/** Goods that a void or return brought back, or that an order lacked. The id is that of the sale or return. */
export const awaited_goods = table({
  id: key,
  at: time,
  user_id: text.orNull, // who said so
  sent_by: text.orNull, // the colleague whose session has said so in their name
  due_at: time.orNull, // until then the till may still send their movements; null once the cloud has looked
}).with(sharedIndex('idx_goods_awaited', 'due_at', 'due_at IS NOT NULL'));

/** Who has taken goods for an order, or for a sale that is not theirs or not here. The id is that of the sale and theirs. */
export const taken_for_orders = table({
  id: key,
  sale_id: text,
  user_id: text,
  taken_at: time,
  may_pack: flag,
  packed_by: text.orNull, // who has brought it to packed, or they themselves where they have packed it, too
  packed_at: text.orNull, // when they have said so themselves
  is_dated_back: flag.default(0), // a colleague had taken them already, but later than they say
  sent_by: text.orNull, // whose sessions have said so, with a space between them
  due_at: time,
}).with(index('idx_taken_for_orders', 'due_at'));

/** Movements of a return that the cloud has booked for its till. They give way to the till's own. */
export const goods_stood_in = table({ id: key });

/** A card or wallet payment. The id is its reference. */
export const charges = table({
  id: key,
  store_id: text,
  user_id: text,
  device_key: text.orNull, // the till that has asked for it,
  heard_ms: integer.orNull, // and when it had last heard of the outlet by then
  method: text,
  amount_cents: cents,
  status: text.default('pending'), // success, failed, abandoned
  flagged: flag.default(0), // paid twice
  owed_cents: cents.default(0), // what it was to pay of the customer's debt when it was asked for
  credited_cents: cents.default(0), // what of it paid no debt, and became store credit
  over_cents: cents.default(0), // what of it paid nothing, and is on no account
  sale_id: text.orNull, // the sale that it pays, or will make
  used: flag.default(0), // by a sale that its till has recorded
  customer_id: text.orNull,
  checkout: json, // what the sale is made from
  idempotency_key: text.orNull,
  answer: text.orNull, // how the wallet will answer,
  due_ms: integer, // and when; without an answer the charge is abandoned then
  created_at,
  updated_at: time.default(NOW),
}).with(index('idx_charges_key', 'idempotency_key'), index('idx_charges_sale', 'sale_id'));

/** The id is made anew with every change, so that a batch can tell whether it was shown this account. */
export const payout_profiles = table({
  store_id: key,
  profile_id: text,
  account_name: text,
  account_number: text,
  mobile_network: text,
});

export const payouts = table({
  id: key,
  store_id: text,
  kind: text, // goods, collect, batch
  status: text.default('queued'),
  amount_cents: cents,
  items: json, // [{type, id, amount_cents}]
  actor_id: text,
  idempotency_key: text.orNull,
  destination: text.orNull, // masked, as the account was then
  moved_at: time.orNull, // when it got its present status
  created_at,
});

export const campaigns = table({
  id: key,
  title: text,
  type: text, // flash, seasonal, weekly, hot_deals
  start_date: time,
  end_date: time,
  min_discount_percentage: integer,
  max_discount_percentage: integer,
  is_active: flag.default(1),
});

export const campaign_opt_ins = table({
  campaign_id: key,
  store_id: key,
  product_id: key,
  discount_percentage: integer,
  status: text.default('pending'), // approved, rejected
});

/** The id is the location's. */
export const warehouse_details = table({
  id: key,
  address_line1: text.orNull.entered,
  phone: text.orNull.entered,
  latitude: real.orNull.entered,
  longitude: real.orNull.entered,
});

/** How an outlet lists products and shows itself to shoppers. The id is the outlet's. */
export const outlet_details = table({
  id: key,
  catalog_listing_mode: text.default('auto_all'), // or pick_listings
  marketplace_visibility: text.default('public'),
  closure: json.orNull,
});

export const outlet_warehouses = table({ store_id: key, location_id: key });

export const suppliers = table({
  id: key,
  merchant_id: text,
  name: text.entered,
  contact_name: text.orNull.entered,
  contact_phone: text.orNull.entered,
  contact_email: text.orNull.entered,
  address: text.orNull.entered,
  description: text.orNull.entered,
  is_active: flag.default(1).entered,
  ...versioned,
});

export const outlet_suppliers = table({ store_id: key, supplier_id: key });

export const consignments = table({
  id: key,
  store_id: text,
  supplier_id: text.orNull,
  ordered_by: text.orNull,
  reference_number: text,
  expected_delivery_date: text.orNull,
  destination_location_id: text,
  status: text.default('ordered'),
  allocations: json.default('[]'),
  received_at: time.orNull,
  ...versioned,
});

export const transfers = table({
  id: key,
  reference_number: text,
  source_store_id: text,
  destination_store_id: text,
  source_location_id: text,
  destination_location_id: text,
  notes: text.orNull,
  status: text.default('pending'),
  ...versioned,
});

/** The newest count of a product at a place. */
export const stock_counts = table({
  location_id: key,
  product_id: key,
  movement_id: text,
  quantity: real,
  heard_at: time.orNull, // null of an earlier version
  opened_by: text.orNull, // the movement of its first count, where that opened it
});

/** A line of a count that was left at the record: whoever counted has looked at some time between then and its movement. */
export const untyped_counts = table({
  movement_id: key,
  since: time,
  said_since: time.orNull, // by what is said of a colleague's line, where that is another time
  shown: real.orNull, // the record of its till
  device_key: text.orNull, // that till
  told_at: time.orNull, // its last news before the line
});

/** Corrections of counts, by the older movement that was heard after the count. */
export const count_corrections = table({ id: key, movement_id: text }).with(
  index('idx_count_corrections', 'movement_id'),
);

/** A line of a consignment or of a transfer. */
export const shipment_lines = table({
  id: key,
  shipment_id: text,
  product_id: text,
  uom_id: text.orNull,
  quantity: real,
  base_quantity: real,
  cost_per_unit: cents.orNull,
}).with(index('idx_shipment_lines_shipment', 'shipment_id'));

/** The id is the file's path. */
export const media_files = table({ id: key, mime_type: text, base64: text });

/** Of a sale or a payment: the visit that it names, and who made it. Either may have the id of the other. */
export const awaited_visits = table({
  id: key,
  visit_id: text,
  user_id: text,
  is_payment: flag.default(0),
  paid_sale_id: text.orNull, // a sale of earlier, whose money alone came in there
}).with(index('idx_awaited_visits', 'visit_id'));

/** Of a sale on the account of somebody whom the outlet doesn't know: how it was to be paid. It counts as cash. */
export const unknown_debtors = table({
  id: key,
  store_id: text,
  payment_method: text,
  till_status: text,
  tender: json.default('{}'),
  created_at,
});

/** The id is that of the flagged charge, or of a sale on nobody's account behind "sale:". */
export const issue_resolutions = table({ id: key, user_id: text, reason: text, idempotency_key: text, created_at });

export const coupons = table({
  id: key,
  merchant_id: text,
  partner_id: text.orNull, // null once it is taken off its partner
  code: text,
  percent_off: real,
  is_active: flag.default(1),
  valid_from: text.orNull, // YYYY-MM-DD, included
  valid_to: text.orNull, // YYYY-MM-DD, included
});

export const partner_invites = table({
  id: key,
  store_id: text,
  partner_id: text,
  token: text,
  label: text.orNull,
  requires_approval: flag.default(0),
  is_disabled: flag.default(0),
  use_count: integer.default(0),
  max_uses: integer.orNull,
  expires_at: time.orNull,
});

/** A shopper asks to join a partner by an invitation, or without one to see the outlet's storefront. */
export const shopper_requests = table({
  id: key,
  store_id: text,
  invite_id: text.orNull,
  shopper_name: text.orNull,
  shopper_phone: text.orNull,
  status: text.default('pending'), // approved, rejected
  created_at,
});

/** By how much the clock was ahead that has dated a record. The id is that of its table and its own; a sale's is in several. */
export const clock_errors = table({
  id: key,
  ahead_ms: integer,
  put_right_ms: integer.default(0), // by how much it was ahead besides, where the record bears the cloud's times
  device_key: text.orNull, // of a visit: on which device it is held
});

/** What each device has found of an order's goods. The id is "sale:device". */
export const order_packers = table({
  id: key,
  sale_id: text.orNull,
  user_id: text.orNull,
  found_all: flag.orNull, // null where it has not said so
  taken: json.default('{}'), // off the shelf, by movement
}).with(index('idx_order_packers', 'sale_id'));
