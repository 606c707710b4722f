// Which columns and which headline figures each report shows.
import type { JsonRecord } from '#lib/values.ts';
import { type Column, Money, Text } from '#ui/index.ts';
import { cellCents, cellText, fieldOfKey, isFigureKey, isMoneyKey, numberOf } from './library-cells.ts';

export const COLUMN_LABELS: Record<string, string> = {
  date: 'Day',
  store_name: 'Outlet',
  net_merchandise: 'Net sales',
  visit_count: 'Visits',
  basket: 'Basket',
  returns: 'Returns',
  discounts: 'Discounts',
  product: 'Product',
  sku: 'SKU',
  quantity: 'Quantity',
  share_pct: 'Share',
  category: 'Category',
  hour: 'Hour',
  customer_name: 'Customer',
  last_purchase_at: 'Last purchase',
  threshold: 'Low at',
  unit_cost: 'Unit cost',
  estimated_cost_value: 'At cost',
  estimated_value: 'At price',
  adjustment_type: 'Movement',
  location: 'Place',
  reason: 'Reason',
  name: 'Tender',
  channel: 'Channel',
  outstanding: 'Outstanding',
  bucket: 'Bucket',
  unaged: 'Unaged',
  aging_method: 'Method',
  institution_name: 'Buyer',
  moq: 'Minimum order',
  avg_order: 'Average order',
  age_label: 'Oldest',
  status: 'Status',
  cycle_hours: 'Hours',
  batch_code: 'Batch',
  order_count: 'Orders',
  sla_pct: 'On time',
  tax_vat: 'VAT',
  tax_nhil: 'NHIL',
  tax_getfund: 'GETFund',
  tax_other: 'Other tax',
  net: 'Net due',
  amount: 'Amount',
  hold_reason: 'Hold reason',
  sold_quantity: 'Sold',
  cover_days: 'Days left',
  reorder_quantity: 'Reorder',
  reference: 'Reference',
  source: 'From',
  destination: 'To',
  ordered_cost: 'Ordered',
  received_cost: 'Received',
  supplier_name: 'Supplier',
  cost_available: 'Cost known',
  estimated_cogs: 'Cost of goods',
  cost_coverage_pct: 'Cost coverage',
  cashier_name: 'Cashier',
  average_ticket: 'Average ticket',
  agent_name: 'Sales Rep',
  strike_rate: 'Strike rate',
  avg_dwell_seconds: 'Average stay',
  van_sale: 'Van sales',
  collected: 'Collected',
  booked: 'Booked',
  reason_label: 'Reason',
  attendance_pct: 'Attendance',
  attendance_goal_pct: 'Attendance goal',
  visits_pct: 'Visits %',
  visits_goal_pct: 'Visits goal',
  productive_pct: 'Productive',
  productive_goal_pct: 'Productive goal',
  photo_count: 'Photos',
  uom: 'Unit',
  recorded_at: 'Recorded',
  tender: 'Tender',
  cheque_status: 'Cheque',
  primary: 'Item',
  secondary: 'Detail',
  meta: 'Meta',
};

/** The first figure is the answer, and the one that a phone's row shows. */
const LAYOUTS: Record<string, [columns: string, figures: string]> = {
  daily_summary: [
    'date net_merchandise visit_count basket returns discounts',
    'net_merchandise visit_count basket returns',
  ],
  product_sales: ['product sku quantity net_merchandise share_pct', 'net_merchandise quantity visit_count'],
  category_sales: ['category quantity net_merchandise share_pct', 'net_merchandise quantity visit_count'],
  sales_by_hour: ['hour visit_count net_merchandise basket', 'net_merchandise visit_count basket'],
  top_customers: [
    'customer_name store_name visit_count net_merchandise last_purchase_at',
    'net_merchandise visit_count basket',
  ],
  returns_discounts: ['date store_name returns discounts', 'returns discounts'],
  outlet_compare: [
    'store_name net_merchandise visit_count basket returns share_pct',
    'net_merchandise visit_count basket returns',
  ],
  payment_mix: ['name visit_count net_merchandise share_pct', 'net_merchandise visit_count'],
  channel_mix: ['channel visit_count net_merchandise share_pct', 'net_merchandise visit_count'],
  sales_by_cashier: [
    'cashier_name visit_count net_merchandise average_ticket share_pct',
    'net_merchandise visit_count basket',
  ],
  stock_on_hand: ['product sku store_name quantity threshold estimated_cost_value', 'quantity estimated_cost_value'],
  low_stock: ['product sku store_name quantity threshold', 'quantity'],
  stock_valuation: [
    'product store_name quantity unit_cost estimated_cost_value estimated_value',
    'estimated_cost_value estimated_value',
  ],
  stock_movements: [
    'product date location adjustment_type quantity estimated_cost_value',
    'quantity estimated_cost_value',
  ],
  shrinkage: [
    'product date store_name adjustment_type reason quantity estimated_cost_value',
    'estimated_cost_value quantity',
  ],
  cover_reorder: [
    'product store_name quantity estimated_cost_value sold_quantity cover_days reorder_quantity',
    'reorder_quantity',
  ],
  dead_stock: ['product store_name quantity sold_quantity estimated_cost_value', 'estimated_cost_value quantity'],
  transfers: ['reference date source destination status ordered_cost', 'ordered_cost received_cost'],
  purchase_orders: ['reference supplier_name date status ordered_cost received_cost', 'ordered_cost received_cost'],
  cogs_estimated: ['product quantity cost_available unit_cost estimated_cogs', 'estimated_cogs cost_coverage_pct'],
  credit_aging: ['customer_name store_name outstanding bucket unaged aging_method', 'outstanding unaged'],
  institution_book: [
    'institution_name store_name visit_count net_merchandise avg_order moq outstanding',
    'net_merchandise visit_count outstanding',
  ],
  debtors: ['customer_name store_name age_label outstanding', 'outstanding'],
  tax_report: ['date store_name tax_vat tax_nhil tax_getfund tax_other net', 'net tax_vat tax_nhil tax_getfund'],
  funds_status: ['customer_name date store_name status amount', 'amount'],
  escrow_board: ['customer_name date store_name status hold_reason amount', 'amount'],
  listed_channel_escrow: ['customer_name date store_name channel status amount', 'amount'],
  fulfilment_cycle_time: ['customer_name date store_name status cycle_hours amount', 'cycle_hours sla_pct'],
  batch_sla: ['batch_code store_name status order_count cycle_hours sla_pct', 'sla_pct cycle_hours order_count'],
  agent_visits: [
    'agent_name date visit_count strike_rate avg_dwell_seconds van_sale collected booked',
    'van_sale collected booked visit_count',
  ],
  agent_no_sale_reasons: ['reason_label visit_count', 'visit_count'],
  field_target_attainment: [
    'agent_name attendance_pct attendance_goal_pct visits_pct visits_goal_pct productive_pct productive_goal_pct',
    'attendance_pct',
  ],
  field_merchandising: ['customer_name agent_name date product photo_count', ''],
  field_merchandising_gallery: ['customer_name agent_name store_name recorded_at', ''],
  field_stock_count: ['customer_name agent_name date product quantity uom', 'quantity'],
  field_visit_collections: ['customer_name agent_name tender cheque_status recorded_at amount', 'amount'],
};

export function libraryLayout(reportId: string) {
  const [columns, figures] = (Object.hasOwn(LAYOUTS, reportId) && LAYOUTS[reportId]) || [
    'primary secondary amount meta',
    'amount',
  ];
  return { columnKeys: columns.split(' '), figureKeys: figures.split(' ').filter(Boolean) };
}

/** Of the totals, as of a row. */
export const hasFigure = (key: string, totals: JsonRecord): boolean =>
  (key === 'basket' ? totals.visit_count : totals[fieldOfKey(key)]) != null;

const WIDTHS: Record<string, number> = {
  store_name: 200,
  sku: 90,
  hour: 80,
  primary: 220,
  secondary: 180,
  amount: 140,
  meta: 160,
};

function widthOf(key: string): number {
  if (isFigureKey(key)) return WIDTHS[key] ?? (isMoneyKey(key) ? 120 : 90);
  return WIDTHS[key] ?? (/name|product|category|source|destination/.test(key) ? 180 : 125);
}

export function libraryColumns(
  reportId: string,
  totals: JsonRecord,
  currency: string,
  money: (cents: number) => string,
) {
  return libraryLayout(reportId).columnKeys.map((key, index): Column<JsonRecord> => {
    const isFigure = isFigureKey(key);
    function render(row: JsonRecord) {
      const cents = cellCents(key, row);
      if (cents !== null) return <Money cents={cents} currency={currency} weight="semiBold" />;
      return (
        <Text lines={1} numeric={isFigure} weight={index === 0 ? 'semiBold' : undefined}>
          {cellText(key, row, money)}
        </Text>
      );
    }
    const sortValue = (row: JsonRecord) =>
      isFigure ? (cellCents(key, row) ?? numberOf(row[key])) : String(row[key] ?? cellText(key, row, money));
    const total = isFigure && hasFigure(key, totals) ? render(totals) : undefined;
    return {
      key,
      label: COLUMN_LABELS[key] ?? key,
      width: widthOf(key),
      align: isFigure ? 'right' : 'left',
      render,
      sortable: sortValue,
      total,
    };
  });
}
