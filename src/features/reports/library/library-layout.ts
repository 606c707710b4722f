// Which fields of a library report its table shows, by what title, and which totals stand above it.

import { keyInWords } from '#lib/key-in-words.ts';
import { VAN_AND_COLLECTED } from '#lib/trade/field/figure-notes.ts';
import { tellsCost } from '#lib/trade/money/costs.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import { aboutReport } from './library-reports.ts';

/** For fields whose own name would not do. */
const LABELS: Record<string, string> = {
  date: 'Day',
  store_name: 'Outlet',
  agent_name: 'Sales Rep',
  institution_name: 'Buyer',
  net_merchandise_cents: 'Net',
  visit_count: 'Visits',
  photo_count: 'Photos',
  order_count: 'Orders',
  sku: 'SKU',
  threshold: 'Low at',
  estimated_cost_value_cents: 'At cost',
  estimated_value_cents: 'At price',
  adjustment_type: 'Movement',
  location: 'Place',
  staff_name: 'By',
  aging_method: 'Method',
  moq_cents: 'Minimum order',
  avg_order_cents: 'Average order',
  age_label: 'Oldest',
  cycle_hours: 'Hours',
  batch_code: 'Batch',
  sla_pct: 'On time',
  tax_vat_cents: 'VAT',
  tax_nhil_cents: 'NHIL',
  tax_getfund_cents: 'GETFund',
  tax_other_cents: 'Other tax',
  net_cents: 'Net due',
  outstanding_cents: 'Owes',
  sold_quantity: 'Sold',
  cover_days: 'Days left',
  reorder_quantity: 'Reorder',
  in_depot: 'In the depot',
  source: 'From',
  destination: 'To',
  total_cost_cents: 'Ordered',
  received_cost_cents: 'Received',
  cost_available: 'Cost known',
  estimated_cogs_cents: 'Cost of goods',
  avg_dwell_seconds: 'Average stay',
  van_sale_cents: 'Van',
  takings_cents: VAN_AND_COLLECTED,
  visits_pct: 'Visits %',
};

export function labelOf(field: string, reportId: string): string {
  const known = aboutReport(reportId).labels?.[field] ?? LABELS[field];
  return known ?? keyInWords(field.replace(/_(cents|pct|name|label|at)$/, ''));
}

/** Of the totals, as of a row. */
export const hasFigure = (field: string, totals: JsonRecord): boolean =>
  totals[field === 'basket' ? 'visit_count' : field] != null;

/** An id says nothing to people, and a row's `at` is told by its `date`. */
const fieldsThatCame = (rows: readonly JsonRecord[]) =>
  [...new Set(rows.flatMap(Object.keys))].filter(
    (field) => !/(^|_)id$|^at$/.test(field) && rows.some((row) => row[field] != null && typeof row[field] !== 'object'),
  );

export function libraryLayout(reportId: string, { rows, totals }: Pick<ReportData, 'rows' | 'totals'>) {
  const { columns, figures } = aboutReport(reportId);
  // The cloud leaves out what goods cost for those who are not to see it.
  const came = (field: string) => !tellsCost(field) || rows.length === 0 || rows.some((row) => field in row);
  const fields = columns?.split(' ').filter(came) ?? fieldsThatCame(rows);
  return {
    fields,
    figures: figures?.split(' ').filter(came) ?? fields.filter((field) => hasFigure(field, totals)),
  };
}
