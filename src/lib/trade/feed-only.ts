// Rows that a download lacks. They follow it in the feed, and till and cloud must agree on who gets them.

/** SQL for a row `t`: the id of its outlet or of its business, whose outlets all get it. */
export const OUTLET = 't.store_id';
export const BUSINESS = 't.merchant_id';

export const ofParent = (table: string, column: string, audience: string): string =>
  `(SELECT ${audience} FROM ${table} parent WHERE parent.id = t.${column})`;

/** Parents first. `sale_items` is not among them: lines travel inside their sale. */
export const FEED_ONLY = {
  role_definitions: BUSINESS,
  merchant_members: BUSINESS,
  institutions: 'coalesce(t.outlet_store_id, t.merchant_id)',
  institution_outlet_terms: OUTLET,
  departments: ofParent('institutions', 'institution_id', 'coalesce(outlet_store_id, merchant_id)'),
  customer_profile_contacts: ofParent('customer_profiles', 'business_profile_id', 'merchant_id'),
  customer_service_covers: OUTLET,
  price_books: BUSINESS,
  price_book_sell_options: ofParent('price_books', 'price_book_id', 'merchant_id'),
  partners: BUSINESS,
  partner_members: BUSINESS,
  partner_outlets: OUTLET,
  orders: OUTLET,
  order_items: ofParent('orders', 'order_id', 'store_id'),
  agent_duty_sessions: OUTLET,
  agent_visits: OUTLET,
  agent_visit_activities: OUTLET,
  agent_targets: OUTLET,
  agent_routes: OUTLET,
  agent_route_stops: ofParent('agent_routes', 'route_id', 'store_id'),
  outlet_product_sales_targets: OUTLET,
};

export const FEED_ONLY_TABLES = Object.keys(FEED_ONLY) as (keyof typeof FEED_ONLY)[];
