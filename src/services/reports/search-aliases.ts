/** Other words that people look for a report by. */
export const REPORT_SEARCH_ALIASES: Readonly<Record<string, readonly string[]>> = {
  stock_valuation: ['inventory valuation', 'stock value'],
  sales_by_cashier: ['employee ranking', 'staff ranking'],
  agent_visits: ['sales rep scoreboard', 'field agent scoreboard', 'agent visits', 'strike rate'],
  field_agent_run: ['sales rep run', 'field agent run', 'field map', 'agent map', 'beat replay'],
  agent_no_sale_reasons: ['unproductive reason', 'no sale', 'why no sale'],
  field_target_attainment: ['field targets', 'attendance', 'start day', 'productive percent'],
  field_merchandising: ['merchandising', 'shelf photos', 'merch report'],
  field_merchandising_gallery: ['shelf photos', 'merchandising gallery', 'photo gallery'],
  field_stock_count: ['stock count', 'van count', 'count qty'],
  field_visit_collections: ['visit collections', 'field collect', 'cheque collect', 'start day'],
  top_customers: ['customer report', 'sales by customers'],
  debtors: ['customer report', 'who owes'],
  cogs_estimated: ['cost of goods sold', 'cogs'],
  tax_report: ['tax calculator', 'vat', 'nhil', 'getfund'],
  fiscal_inbox: ['evat', 'ghana tax stamp', 'gra', 'instant pro', 'fiscal inbox', 'needs you'],
  dead_stock: ['dead stock'],
  slow_stock: ['dead stock'],
  product_sales: ['top selling items', 'best sellers', 'line items', 'product sales', 'sales by products'],
  agreed_prices: ['agreed price', 'manager override', 'given away', 'below cost'],
  purchase_orders: ['purchase orders', 'supplier orders', 'grn', 'consignments'],
};

/**
 * Puts the words that a report can be found by into one lowercase string, so a search has to
 * lowercase its own text as well. Aliases are looked up by `id`, and a report without any still
 * gets its title and description. For id 'debtors', title 'Debtors' and description 'Unpaid sales'
 * it gives 'debtors unpaid sales', two spaces because the domain is empty, then 'customer report
 * who owes'. Texts are joined by a space, so a phrase can also match across the end of one and the
 * start of the next.
 */
export const reportSearchHaystack = (report: {
  id: string;
  title: string;
  description: string;
  domain?: string | null;
}): string =>
  [report.title, report.description, report.domain ?? '', ...(REPORT_SEARCH_ALIASES[report.id] ?? [])]
    .join(' ')
    .toLowerCase();
