import {
  cents,
  flag,
  index,
  integer,
  json,
  key,
  oneOf,
  real,
  table,
  text,
  time,
  unique,
  versioned,
} from './declare.ts';

/**
 * A Sales Rep's working day at an outlet; written by the duty service. Outbox: `agent_duty_sessions`; also sent
 * down.
 */
export const agent_duty_sessions = table({
  id: key,
  store_id: text,
  merchant_id: text.orNull,
  agent_user_id: text,
  status: oneOf('open', 'checked_out').default('open'), // the service keeps to one open day
  checkin_at: time,
  checkout_at: time.orNull,
  checkin_latitude: real.orNull,
  checkin_longitude: real.orNull,
  checkout_latitude: real.orNull,
  checkout_longitude: real.orNull,
  checkout_kind: oneOf('self', 'manager_force', 'inferred').orNull,
  undo_used: flag.default(0),
  synced: flag.default(0), // 1 once the cloud has the row as it stands, so also on rows that come down
  ...versioned,
}).with(index('idx_agent_duty_sessions_store_agent_user_checkin', 'store_id, agent_user_id, checkin_at'));

/** A Sales Rep's visit to a customer; written by the visit service. Outbox: `agent_visits`; also sent down. */
export const agent_visits = table({
  id: key,
  store_id: text,
  merchant_id: text.orNull,
  agent_user_id: text,
  customer_id: text,
  status: oneOf('active', 'ended', 'cancelled').default('active'),
  started_at: time,
  ended_at: time.orNull,
  start_latitude: real.orNull,
  start_longitude: real.orNull,
  end_latitude: real.orNull,
  end_longitude: real.orNull,
  notes: text.orNull.entered,
  // store_closed, owner_absent, sufficient_stock, insufficient_funds, price_objection, dispute_or_complaint, other
  unproductive_reason: text.orNull.entered,
  checkin_distance_meters: real.orNull, // from the customer's pin
  synced: flag.default(0), // 1 once the cloud has the row as it stands, so also on rows that come down
  ...versioned,
}).with(
  unique(
    'idx_agent_visits_one_active_per_agent',
    'store_id, agent_user_id',
    "status = 'active' AND deleted_at IS NULL",
  ),
  index('idx_agent_visits_store_started', 'store_id, started_at'),
  index('idx_agent_visits_store_ended', 'store_id, ended_at'),
  index('idx_agent_visits_customer_started', 'customer_id, started_at'),
);

/**
 * What a rep did at a visit besides selling: shelf photos, a stock count, feedback; written by the visit activity
 * service. Outbox: `agent_visit_activities`, create only; also sent down.
 */
export const agent_visit_activities = table({
  id: key,
  store_id: text,
  visit_id: text,
  agent_user_id: text,
  activity_type: oneOf('shelf_audit', 'merchandising', 'feedback', 'stock_count'),
  // merchandising {product_ids, photo_urls}; stock_count {lines: [{product_id, name, qty, uom_id, uom_name}]}; feedback
  // {outcome (customer_closed, unavailable, no_order, come_back_later, other), latitude, longitude, notes, photo_urls,
  // competitor_price_cents}; shelf_audit anything
  payload: json.default('{}'),
  synced: flag.default(0), // 1 once the cloud has the row as it stands, so also on rows that come down
  ...versioned,
}).with(
  index('idx_agent_visit_activities_visit', 'visit_id'),
  index('idx_agent_visit_activities_store_agent', 'store_id, agent_user_id, created_at'),
  index('idx_agent_visit_activities_sync', 'synced'),
);

/** A rep's planned round, for a weekday or for one date. Only sent down. */
export const agent_routes = table({
  id: key,
  store_id: text,
  agent_user_id: text,
  weekday: integer.orNull, // 1 Monday to 7 Sunday; null for a dated round
  route_date: text.orNull, // YYYY-MM-DD; null for a weekly round
  zone_name: text.orNull,
  past_stops: json.default('[]'), // of a weekly round: how many stops it had until which day, [{until, stops}]
  ...versioned,
}).with(
  unique(
    'idx_agent_routes_agent_weekday',
    'store_id, agent_user_id, weekday',
    'weekday IS NOT NULL AND deleted_at IS NULL',
  ),
);

/** A customer on a planned round. Only sent down. */
export const agent_route_stops = table({
  id: key,
  route_id: text,
  customer_id: text.orNull,
  sequence: integer.default(0),
  planned_time: text.orNull, // HH:MM
  ...versioned,
}).with(index('idx_agent_route_stops_route_sequence', 'route_id, sequence'));

/** A month's goals for one rep or for the team; a null goal is not set. Only sent down. */
export const agent_targets = table({
  id: key,
  store_id: text,
  agent_user_id: text.orNull, // null = the team
  month_start: text, // YYYY-MM-01
  sales_cents: cents.orNull.entered,
  visits: integer.orNull.entered,
  new_customers: integer.orNull.entered,
  attendance_pct: integer.orNull.entered, // 0 to 100
  visits_pct: integer.orNull.entered, // 0 to 100
  productive_pct: integer.orNull.entered, // 0 to 100
  ...versioned,
});

/**
 * A focus product of the outlet with its goal for the current month; the cloud removes those of other months. Only
 * sent down.
 */
export const outlet_product_sales_targets = table({
  id: key,
  store_id: text,
  product_id: text,
  metric_type: oneOf('units', 'revenue').default('units'),
  target_value: integer.orNull, // base units, or cents for revenue
  target_uom_id: text.orNull, // the unit it was set in
  target_uom_name: text.orNull,
  conversion_factor: real.default(1), // base units in that unit
  sort_order: integer.default(0),
  ...versioned,
});
