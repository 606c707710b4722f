// The dictionary of headline figures, so that one name means the same on every screen, in every CSV and in the cloud.
import {
  formatStoreDateTime,
  parseStoreInstant,
  resolveStoreTimezone,
  type StoreTimestamp,
} from '#lib/calendar/index.ts';
/**
 * The kinds of money that must not be added together. The rules are text for people and enforce
 * nothing, but the keys do: moneyAxis accepts only these names, so renaming one here makes the
 * compiler point out the definitions that use it.
 */
export const REPORT_MONEY_AXES = {
  merchandise: { field: 'total_cents', rule: 'Goods + tax − discount. Never includes shipping_cents.' },
  shipping: { field: 'shipping_cents', rule: 'Delivery fee only. Never add into net merchandise or received funds.' },
  funds_received: {
    field: 'store_funds_status',
    rule: "Count merchandise only when store_funds_status = 'received'. Do not use buyer_payment_status.",
  },
} as const;

/**
 * The definitions and the plain explanations are both records over this type, so a new id does not
 * compile until it has an entry in each.
 */
export type ReportMetricId = 'net_merchandise' | 'received_funds' | 'outstanding' | 'basket' | 'low_stock';

export interface ReportMetricDefinition {
  id: ReportMetricId;
  label: string;
  shortLabel: string;
  /**
   * Serves as the column heading in metricCsvHeaders and as the name in the lines of
   * metricCsvProvenance, so a change here alters both.
   */
  csvHeader: string;
  /**
   * Money is held in hundredths: a value of 12000 cents is 120.00 in the outlet's currency.
   */
  unit: 'cents' | 'cents_per_visit' | 'count';
  /**
   * Null for a figure that is not money, such as a count of products.
   */
  moneyAxis: keyof typeof REPORT_MONEY_AXES | null;
  description: string;
  /**
   * Shown to the user by explainMetric and not executed. Changing the words does not change how a
   * figure is computed, so the two have to be kept in step by hand.
   */
  formula: string;
  sourceTables: readonly string[];
  /**
   * Cautions for those who compute or compare the figure. explainMetric leaves them out.
   */
  notes: readonly string[];
}

/**
 * The order of the entries matters: listReportMetricIds and metricCsvProvenance walk through them
 * as they stand, so moving one moves its CSV column and its provenance line. Each id repeats its
 * key, since those walks see only the values.
 */
export const REPORT_METRIC_DEFINITIONS: Readonly<Record<ReportMetricId, ReportMetricDefinition>> = {
  net_merchandise: {
    id: 'net_merchandise',
    label: 'Net merchandise',
    shortLabel: 'Net',
    csvHeader: 'net_merchandise_cents',
    unit: 'cents',
    moneyAxis: 'merchandise',
    description: 'Goods + tax − discount for the period. Excludes delivery.',
    formula:
      'SUM(sales.total_cents) for in-scope, non-void sales, minus completed sale_returns.total_refund_cents. Never add shipping_cents. Never UNION transactions.',
    sourceTables: ['sales', 'sale_returns'],
    notes: [
      'total_cents is merchandise only.',
      'Do not mix a sales total with a transactions total (dual-write would double-count).',
    ],
  },
  received_funds: {
    id: 'received_funds',
    label: 'Received funds',
    shortLabel: 'Received',
    csvHeader: 'received_funds_cents',
    unit: 'cents',
    moneyAxis: 'funds_received',
    description: 'Money the store has received (till or payout), not buyer-paid.',
    formula:
      "Real money on sales where store_funds_status = 'received': the sale total minus applied store credit (sales.source creditApplied), capped by amount paid when that is set. Minus completed refunds on those sales. Applied store credit is not received.",
    sourceTables: ['sales', 'sale_returns'],
    notes: ['buyer_payment_status is a different axis — do not substitute it.'],
  },
  outstanding: {
    id: 'outstanding',
    label: 'Outstanding',
    shortLabel: 'Outstanding',
    csvHeader: 'outstanding_cents',
    unit: 'cents',
    moneyAxis: 'merchandise',
    description: 'Merchandise the store has not received: unpaid, CoD, or in escrow.',
    formula: "SUM(sales.total_cents) where store_funds_status IS DISTINCT FROM 'received' and the sale is not voided.",
    sourceTables: ['sales'],
    notes: ['Matches the Sales tab Outstanding KPI.'],
  },
  basket: {
    id: 'basket',
    label: 'Average basket',
    shortLabel: 'Basket',
    csvHeader: 'avg_basket_cents',
    unit: 'cents_per_visit',
    moneyAxis: 'merchandise',
    description: 'Net merchandise per sale ticket in the period.',
    formula: 'net_merchandise_cents / visit_count. Zero visits is 0, not null.',
    sourceTables: ['sales'],
    notes: ['A visit is one sales row, not a line item.'],
  },
  low_stock: {
    id: 'low_stock',
    label: 'Low stock',
    shortLabel: 'Low stock',
    csvHeader: 'low_stock_count',
    unit: 'count',
    moneyAxis: null,
    description: 'Active products at or below the outlet low-stock threshold.',
    formula: 'COUNT products where on-hand <= COALESCE(product threshold, store_settings.low_stock_threshold, 10).',
    sourceTables: ['products', 'inventory_balances', 'store_settings'],
    notes: ['Point-in-time at as_of. Do not sum this across days.'],
  },
};

export const getReportMetricDefinition = (id: ReportMetricId): ReportMetricDefinition => REPORT_METRIC_DEFINITIONS[id];

/** For a shop-keeper, ahead of what the people who keep the figures read. */
const PLAINLY: Readonly<Record<ReportMetricId, string>> = {
  net_merchandise: 'All that was sold, with its tax, less discounts and returns. Delivery fees are not in it.',
  received_funds: 'The money that has reached the shop for what it sold.',
  outstanding: 'What was sold and has not been paid to the shop yet.',
  basket: 'What one sale came to on average: the net, divided by the number of tickets.',
  low_stock: 'How many products are gone or nearly so.',
};

/** What a tap on the figure shows. */
export function explainMetric(id: ReportMetricId): { title: string; body: string } {
  // The body goes from plain to exact in four paragraphs. For low_stock it opens with "How many
  // products are gone or nearly so." and closes with "Source: products, inventory_balances,
  // store_settings".
  const { label, description, formula, sourceTables } = getReportMetricDefinition(id);
  return {
    title: label,
    body: `${PLAINLY[id]}\n\n${description}\n\nDefinition: ${formula}\n\nSource: ${sourceTables.join(', ')}`,
  };
}

/**
 * A time that cannot be read is called unknown and is not replaced by the present, which would
 * make old figures look fresh. buildMetricSnapshot does the opposite and takes the current time.
 * The zone is named in both cases, since a clock time means little without it.
 */
export function formatFreshnessStamp(asOf: StoreTimestamp, timeZone: string | null): string {
  const [instant, zone] = [parseStoreInstant(asOf), resolveStoreTimezone(timeZone)];
  return instant ? `As of ${formatStoreDateTime(instant, zone)} ${zone}` : `As of unknown (${zone})`;
}
