// What people call the fields of a record, where a sentence names one that was changed.
const WORDS: Partial<Record<string, string>> = {
  sell_price_cents: 'price',
  buy_cost_cents: 'cost',
  unit_price_cents: 'volume price',
  discount_price_cents: 'discount',
  discount_percentage: 'discount',
  shipping_cents: 'delivery fee',
  delivery_pricing_policy: 'delivery fee',
  max_product_discount_percent: 'largest discount in percent',
  marketplace_visibility: 'visibility in the marketplace',
  price_book_id: 'price book',
  address_line1: 'address',
  fulfillment_status: 'delivery stage',
  latitude: 'map pin',
  longitude: 'map pin',
  tax_exempt: 'tax',
  is_active: 'choice whether it is in use',
  role: 'job',
  profile_id: 'account that payouts go to',
  sales_cents: 'sales goal',
  visits: 'visits goal',
  new_customers: 'goal for new shops',
  attendance_pct: 'attendance goal in percent',
  visits_pct: 'visits goal in percent',
  zone_name: 'zone',
  order: 'order of the stops',
  productive_pct: 'goal for productive visits in percent',
};

/**
 * A field without an entry is named after its column: `credit_limit_cents` becomes "credit limit".
 * The ending has to go first, since the pattern looks for its underscore, and only one is cut. So
 * a new field needs an entry only where what is left is not the word that people use, as with
 * `sell_price_cents`, which would read "sell price".
 */
export const fieldWord = (field: string): string =>
  WORDS[field] ?? field.replace(/_(cents|id)$/, '').replaceAll('_', ' ');
