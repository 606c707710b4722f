/*
 * Holds what the pages know of each report beforehand: its wording, its icon, which fields become
 * columns and totals, and how it charts, prints or opens. Nothing here fetches data; the table is
 * a constant, built once on loading and looked up by report id through aboutReport. Field lists
 * are strings of names with spaces between, so a name has to match the field of the row exactly.
 * isFieldReport goes by the id alone: agent_visits and field_stock_count pass, top_customers does
 * not, so the prefix of a new id decides whether useMerchantCcReport drops its channel and offers
 * reps.
 */
import type { Href } from '#platform/navigation.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import type { IconName } from '#ui/index.ts';
import { creditAgingDocument } from './credit-aging-document.ts';
import { barsOf, type ChartOfRows, salesBars } from './library-chart.ts';

/** Not what is left after returns, as the net of other reports. */
const SOLD = { net_merchandise_cents: 'Sold' };
/** Of the lines, before coupons too: as Line items says it. */
const SALES_VALUE = { net_merchandise_cents: 'Sales value' };

/**
 * The order within columns and figures matters. In daily_summary the figures start with
 * net_merchandise_cents, so that is the total a phone's row shows; putting visit_count first would
 * change the answer there. One field can carry different meanings: net_merchandise_cents keeps its
 * shared title in daily_summary and outlet_compare, is retitled by SOLD in payment_mix, and by
 * SALES_VALUE in product_sales and category_sales. A new report with that field needs the label
 * that fits its own amount. Entries such as pivot_builder and fiscal_inbox have no columns, as
 * MerchantReportArtifactScreen sends them to screens of their own.
 */
interface AboutReport {
  /**
   * Required here, yet optional to callers of aboutReport, whose answer is Partial: an id without
   * an entry has no title, and the caller needs another name for it. useMerchantCcReport takes its
   * title from the cloud's catalog instead, or says 'Report' when it finds no entry, so a title
   * changed here does not change that one. Lookups go by id, so it can be reworded freely:
   * product_sales is titled Sales by Products.
   */
  title: string;
  /**
   * A short phrase without a full stop. It should agree with the labels of the same entry:
   * daily_summary says that its sales are after returns and leaves net_merchandise_cents under the
   * shared title, while channel_mix, whose amount is not, retitles it. When the meaning of an
   * amount changes, change both.
   */
  description: string;
  /**
   * Need not be unique: stock_valuation and field_visit_collections share cash-outline, so an icon
   * cannot tell two reports apart. Like the title, it is absent from the empty answer for an
   * unknown id, and a caller has to cope with that.
   */
  icon: IconName;
  /** The fields of its rows that the table shows, with spaces between. All that came, without it. */
  columns?: string;
  /** The totals above the table. A phone's row shows the first, which is the answer. Those of the columns, without it. */
  figures?: string;
  /** Column titles that differ from those of other reports. */
  labels?: Record<string, string>;
  /**
   * Describes how rows become bars, and holds no rows itself. Reports that plot sales get theirs
   * from salesBars; agent_no_sale_reasons counts visits, so it calls barsOf and names its own
   * fields: visit_count for the values, reason_label and reason for the labels, and a text for
   * when there is nothing to draw. These builders run once, as the table is built, so their
   * results are shared by all pages that show the report and should not carry anything of one
   * period or outlet. Without a chart, as in tax_report, there is nothing here to plot.
   */
  chart?: ChartOfRows;
  /** Fields that a phone's row shows by name, each with its goal, in place of the first figure. */
  phoneFigures?: string;
  /** With the period before. */
  compares?: true;
  /**
   * Returns the page to print as one string, the form that exportPdf of useMerchantCcReport takes.
   * The data may be undefined, as before a read has answered, so an implementation must check for
   * it before it reaches for rows. Amounts are whole cents and go through the money function of
   * the caller: that hook offers one of the same shape, tied to the currency of the business, so
   * the document need not know which currency it prints. Only credit_aging sets this; a caller
   * must test for it first.
   */
  pdf?(data: ReportData | undefined, money: (cents: number) => string): string;
  /** What a row opens. Otherwise it narrows the report to its outlet. */
  opens?: 'photo' | 'field ledger';
  /** How things stand now, whatever the period: it offers none. */
  isOfNow?: true;
  /** It runs at one outlet at a time. */
  ofOneOutlet?: true;
  /** For one that the cloud's catalog does not list. */
  page?: { domain: string; right: 'view_financial' | 'view_staff'; href: Href };
}

/** All that the pages know of each report, by its id. One without an entry goes by its title in the cloud's catalog. */
export const CC_ARTIFACT_META: Record<string, AboutReport> = {
  command_dashboard: {
    title: 'Command dashboard',
    description: 'The business at a glance, across outlets',
    icon: 'speedometer-outline',
    compares: true,
  },
  pivot_builder: {
    title: 'Pivot builder',
    description: 'Cut sales and stock any way you like',
    icon: 'apps-outline',
  },
  daily_summary: {
    title: 'Daily summary',
    description: 'What was sold after returns, and visits, day by day',
    icon: 'calendar-outline',
    columns: 'date net_merchandise_cents visit_count basket returns_cents discounts_cents',
    figures: 'net_merchandise_cents visit_count basket returns_cents',
    compares: true,
  },
  outlet_compare: {
    title: 'Outlet comparison',
    description: 'The outlets side by side',
    icon: 'storefront-outline',
    columns: 'store_name net_merchandise_cents visit_count basket returns_cents share_pct',
    figures: 'net_merchandise_cents visit_count basket returns_cents',
    chart: salesBars(),
  },
  channel_mix: {
    title: 'Channel mix',
    description: 'In store against online',
    icon: 'git-branch-outline',
    columns: 'channel visit_count net_merchandise_cents share_pct',
    figures: 'net_merchandise_cents visit_count',
    labels: SOLD,
  },
  payment_mix: {
    title: 'Payment mix',
    description: 'How customers paid',
    icon: 'pie-chart-outline',
    columns: 'name visit_count net_merchandise_cents share_pct',
    figures: 'net_merchandise_cents visit_count',
    labels: { ...SOLD, name: 'Paid by' },
  },
  product_sales: {
    title: 'Sales by Products',
    description: 'What sold, by quantity and value',
    icon: 'pricetags-outline',
    columns: 'product sku quantity net_merchandise_cents share_pct',
    figures: 'net_merchandise_cents visit_count',
    labels: SALES_VALUE,
  },
  category_sales: {
    title: 'Sales by category',
    description: 'Which shelves bring in the most',
    icon: 'grid-outline',
    columns: 'category quantity net_merchandise_cents share_pct',
    figures: 'net_merchandise_cents visit_count',
    chart: salesBars(),
    labels: SALES_VALUE,
  },
  sales_by_hour: {
    title: 'Sales by hour',
    description: 'When the outlets are busiest',
    icon: 'time-outline',
    columns: 'hour visit_count net_merchandise_cents basket',
    figures: 'net_merchandise_cents visit_count basket',
    // Hours come in the order of the day: twelve of them would leave the evening out.
    chart: salesBars(24),
    labels: SOLD,
  },
  sales_by_cashier: {
    title: 'Sales by cashier',
    description: 'Who sold how much',
    icon: 'id-card-outline',
    columns: 'cashier_name visit_count net_merchandise_cents average_ticket_cents share_pct',
    figures: 'net_merchandise_cents visit_count basket',
    labels: SOLD,
  },
  returns_discounts: {
    title: 'Returns and discounts',
    description: 'What came back and what was taken off',
    icon: 'return-down-back-outline',
    columns: 'date store_name returns_cents discounts_cents',
    figures: 'returns_cents discounts_cents',
  },
  sold_outside_listing: {
    title: 'Sold outside listing',
    description: 'Sales of products that the outlet does not list',
    icon: 'eye-off-outline',
    page: { domain: 'sales', right: 'view_staff', href: '/merchant/reports/sold-outside-listing' },
  },
  top_customers: {
    title: 'Sales by Customers',
    description: 'Who spends the most, and who comes back',
    icon: 'people-outline',
    columns: 'customer_name store_name visit_count net_merchandise_cents last_purchase_at',
    figures: 'net_merchandise_cents visit_count basket',
    chart: salesBars(),
    labels: SOLD,
  },
  debtors: {
    title: 'Debtors',
    description: 'Who owes, and since when',
    icon: 'wallet-outline',
    columns: 'customer_name store_name age_label outstanding_cents',
    figures: 'outstanding_cents',
    isOfNow: true,
  },
  institution_book: {
    title: 'Institution book',
    description: 'Companies and institutions: orders and debts',
    icon: 'school-outline',
    columns:
      'institution_name store_name visit_count net_merchandise_cents avg_order_cents moq_cents outstanding_cents',
    figures: 'net_merchandise_cents visit_count outstanding_cents',
    labels: SOLD,
  },
  stock_on_hand: {
    title: 'Stock on hand',
    description: 'What stands on each floor and in the depot',
    icon: 'cube-outline',
    columns: 'product sku store_name quantity threshold estimated_cost_value_cents',
    figures: 'quantity estimated_cost_value_cents',
    isOfNow: true,
  },
  low_stock: {
    title: 'Low stock',
    description: 'What to order before it runs out',
    icon: 'alert-circle-outline',
    columns: 'product sku store_name quantity threshold in_depot',
    figures: 'quantity estimated_cost_value_cents',
    isOfNow: true,
  },
  stock_valuation: {
    title: 'Stock valuation',
    description: 'What the stock is worth at cost and at its price',
    icon: 'cash-outline',
    columns: 'product store_name quantity unit_cost_cents estimated_cost_value_cents estimated_value_cents',
    figures: 'estimated_cost_value_cents estimated_value_cents',
    isOfNow: true,
  },
  stock_movements: {
    title: 'Stock movements',
    description: 'Everything that came in or went out',
    icon: 'swap-vertical-outline',
    columns: 'product date location adjustment_type quantity estimated_cost_value_cents',
    figures: 'quantity estimated_cost_value_cents',
  },
  cover_reorder: {
    title: 'Cover and reorder',
    description: 'How many days the stock will last',
    icon: 'repeat-outline',
    columns:
      'product store_name quantity estimated_cost_value_cents sold_quantity cover_days reorder_quantity in_depot',
    figures: 'reorder_quantity estimated_cost_value_cents',
  },
  dead_stock: {
    title: 'Dead stock',
    description: 'Money that sits on the shelf',
    icon: 'archive-outline',
    columns: 'product store_name quantity sold_quantity estimated_cost_value_cents',
    figures: 'estimated_cost_value_cents',
  },
  shrinkage: {
    title: 'Shrinkage',
    description: 'Damage, loss and short counts',
    icon: 'trending-down-outline',
    columns: 'product date location staff_name reason quantity estimated_cost_value_cents',
    figures: 'estimated_cost_value_cents',
  },
  transfers: {
    title: 'Transfers',
    description: 'Goods on their way between places',
    icon: 'swap-horizontal-outline',
    columns: 'reference date source destination status total_cost_cents',
    figures: 'total_cost_cents received_cost_cents',
  },
  purchase_orders: {
    title: 'Purchase orders',
    description: 'Ordered from suppliers, and received',
    icon: 'boat-outline',
    columns: 'reference supplier_name date status total_cost_cents received_cost_cents',
    figures: 'total_cost_cents received_cost_cents',
  },
  credit_aging: {
    title: 'Credit aging',
    description: 'How long debts have stood',
    icon: 'hourglass-outline',
    columns: 'customer_name store_name outstanding_cents bucket unaged aging_method',
    figures: 'outstanding_cents unaged',
    compares: true,
    pdf: creditAgingDocument,
  },
  tax_report: {
    title: 'Tax',
    description: 'VAT, NHIL and GETFund to remit',
    icon: 'calculator-outline',
    columns: 'date store_name tax_vat_cents tax_nhil_cents tax_getfund_cents tax_other_cents net_cents',
    figures: 'net_cents tax_vat_cents tax_nhil_cents tax_getfund_cents',
  },
  cogs_estimated: {
    title: 'Estimated cost of goods',
    description: 'What the goods that sold cost',
    icon: 'receipt-outline',
    columns: 'product quantity cost_available unit_cost_cents estimated_cogs_cents',
    figures: 'estimated_cogs_cents cost_coverage_pct',
  },
  funds_status: {
    title: 'Funds status',
    description: 'Where the money of each sale stands',
    icon: 'card-outline',
    columns: 'customer_name date store_name status amount_cents',
    figures: 'amount_cents',
  },
  escrow_board: {
    title: 'Escrow board',
    description: 'Money that is still held',
    icon: 'lock-closed-outline',
    columns: 'customer_name date store_name status hold_reason amount_cents',
    figures: 'amount_cents',
    isOfNow: true,
  },
  listed_channel_escrow: {
    title: 'Marketplace funds',
    description: 'Online orders and their money',
    icon: 'globe-outline',
    columns: 'customer_name date store_name channel status amount_cents',
    figures: 'amount_cents',
  },
  fiscal_inbox: {
    title: 'Fiscal inbox',
    description: 'Tax documents that need you',
    icon: 'document-text-outline',
    ofOneOutlet: true,
  },
  agreed_prices: {
    title: 'Agreed prices',
    description: 'Prices that a manager approved at the till',
    icon: 'hand-left-outline',
    page: { domain: 'finance', right: 'view_financial', href: '/merchant/reports/agreed-prices' },
  },
  fulfilment_cycle_time: {
    title: 'Fulfilment cycle time',
    description: 'How long orders take to arrive',
    icon: 'stopwatch-outline',
    columns: 'customer_name date store_name status cycle_hours amount_cents',
    figures: 'cycle_hours sla_pct',
  },
  batch_sla: {
    title: 'Batches on time',
    description: 'Which pick batches kept their promise',
    icon: 'layers-outline',
    columns: 'batch_code store_name status order_count cycle_hours sla_pct',
    figures: 'sla_pct cycle_hours order_count',
  },
  agent_visits: {
    title: 'Sales Rep scoreboard',
    description: 'Visits, strike rate and money, day by day',
    icon: 'trophy-outline',
    columns:
      'agent_name date visit_count strike_rate avg_dwell_seconds takings_cents van_sale_cents collected_cents booked_cents returned_cents',
    figures: 'takings_cents van_sale_cents collected_cents booked_cents returned_cents visit_count',
    opens: 'field ledger',
  },
  field_agent_run: {
    title: 'Sales Rep run',
    description: 'A rep’s day on the map',
    icon: 'map-outline',
  },
  agent_no_sale_reasons: {
    title: 'No-sale reasons',
    description: 'Why visits ended without a sale',
    icon: 'help-circle-outline',
    columns: 'reason_label visit_count',
    figures: 'visit_count',
    chart: barsOf({
      labels: 'reason_label reason',
      values: 'visit_count',
      emptyLabel: 'No no-sale visits in this range',
    }),
  },
  field_target_attainment: {
    title: 'Field targets',
    description: 'Attendance, visits and productivity against their goals',
    icon: 'flag-outline',
    columns:
      'agent_name attendance_pct attendance_goal_pct visits_pct visits_goal_pct productive_pct productive_goal_pct',
    figures: 'attendance_pct',
    phoneFigures: 'attendance_pct visits_pct productive_pct',
  },
  field_merchandising: {
    title: 'Merchandising',
    description: 'Shelf work recorded at visits',
    icon: 'albums-outline',
    columns: 'customer_name agent_name date product photo_count',
  },
  field_merchandising_gallery: {
    title: 'Shelf photos',
    description: 'The photos taken at visits',
    icon: 'images-outline',
    columns: 'customer_name agent_name store_name recorded_at',
    opens: 'photo',
  },
  field_stock_count: {
    title: 'Field stock counts',
    description: 'What reps counted on customers’ shelves',
    icon: 'clipboard-outline',
    columns: 'customer_name agent_name date product quantity',
    figures: 'quantity',
  },
  field_visit_collections: {
    title: 'Visit collections',
    description: 'Cash, cheques and MoMo taken on visits',
    icon: 'cash-outline',
  },
};

/** Of the Sales Reps' work: it has no sales channel, and can be of one rep. */
export const isFieldReport = (reportId: string): boolean => /^(agent|field)_/.test(reportId);

/**
 * Looks among the table's own keys only. An id can come from the route, and a plain lookup of
 * 'toString' would find the function that every object inherits and pass it off as a report;
 * hasOwn turns that into the empty object. An unknown id therefore never throws, and
 * aboutReport('no_such_report').title is simply undefined. For a known id the answer is the entry
 * of the table itself, not a copy, so callers must not change it. For an unknown one it is a new
 * object at each call, which matters where it is compared by identity, as in a dependency list.
 */
export const aboutReport = (reportId: string): Partial<AboutReport> =>
  (Object.hasOwn(CC_ARTIFACT_META, reportId) && CC_ARTIFACT_META[reportId]) || {};
