import { SEES_COST } from '#lib/trade/costs.ts';
import { isB2BStoreTargetEnabled, normalizeStoreTargets } from '#lib/trade/store-targets.ts';
import type { Routes } from '../core/call.ts';
import { type Actor, actorsInBusiness, can } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, inBusiness } from '../members/entries.ts';
import { ANY_RIGHT } from '../members/rights.ts';
import { READERS } from './readers.ts';

type View = 'view_sales' | 'view_inventory' | 'view_financial' | 'view_staff';

type Entry = [id: string, title: string, domain: string, right: View, offlineCore?: true];

const TILL_REPORTS: Entry[] = [
  ['till_day_close', 'Day close', 'sales', 'view_sales', true],
  ['product_sales', 'Sales by Products', 'sales', 'view_sales', true],
  ['category_sales', 'Sales by category', 'sales', 'view_sales'],
  ['sales_by_hour', 'Sales by hour', 'sales', 'view_sales'],
  ['returns_discounts', 'Returns and discounts', 'sales', 'view_sales'],
  ['payment_mix', 'Payment mix', 'finance', 'view_financial'],
  ['tax_report', 'Tax', 'finance', 'view_financial', true],
  ['sales_by_cashier', 'Sales by cashier', 'staff', 'view_staff'],
  ['top_customers', 'Sales by Customers', 'customers', 'view_sales', true],
  ['debtors', 'Debtors', 'customers', 'view_sales', true],
  ['stock_on_hand', 'Stock on hand', 'inventory', 'view_inventory', true],
  ['low_stock', 'Low stock', 'inventory', 'view_inventory', true],
  ['slow_stock', 'Slow-moving stock', 'inventory', 'view_inventory'],
];

const FIELD_REPORTS: Entry[] = [
  ['agent_visits', 'Sales Rep scoreboard', 'staff', 'view_staff'],
  ['field_agent_run', 'Sales Rep run', 'staff', 'view_staff'],
  ['agent_no_sale_reasons', 'No-sale reasons', 'staff', 'view_staff'],
  ['field_target_attainment', 'Field targets', 'staff', 'view_staff'],
  ['field_merchandising', 'Merchandising', 'staff', 'view_staff'],
  ['field_merchandising_gallery', 'Shelf photos', 'staff', 'view_staff'],
  ['field_stock_count', 'Field stock counts', 'staff', 'view_staff'],
  ['field_visit_collections', 'Visit collections', 'staff', 'view_staff'],
];

const LIBRARY_REPORTS: Entry[] = [
  ['command_dashboard', 'Command dashboard', 'sales', 'view_sales'],
  ['pivot_builder', 'Pivot builder', 'sales', 'view_sales'],
  ['daily_summary', 'Daily summary', 'sales', 'view_sales'],
  ['outlet_compare', 'Outlet comparison', 'sales', 'view_sales'],
  ['channel_mix', 'Channel mix', 'sales', 'view_sales'],
  ...TILL_REPORTS.filter(([id]) => !['till_day_close', 'slow_stock'].includes(id)),
  ['institution_book', 'Institution book', 'customers', 'view_sales'],
  ['stock_valuation', 'Stock valuation', 'inventory', 'view_inventory'],
  ['stock_movements', 'Stock movements', 'inventory', 'view_inventory'],
  ['cover_reorder', 'Cover and reorder', 'inventory', 'view_inventory'],
  ['dead_stock', 'Dead stock', 'inventory', 'view_inventory'],
  ['shrinkage', 'Shrinkage', 'inventory', 'view_inventory'],
  ['transfers', 'Transfers', 'inventory', 'view_inventory'],
  ['purchase_orders', 'Purchase orders', 'inventory', 'view_inventory'],
  ['credit_aging', 'Credit aging', 'finance', 'view_financial'],
  ['cogs_estimated', 'Estimated cost of goods', 'finance', 'view_financial'],
  ['funds_status', 'Funds status', 'finance', 'view_financial'],
  ['escrow_board', 'Escrow board', 'finance', 'view_financial'],
  ['listed_channel_escrow', 'Marketplace funds', 'finance', 'view_financial'],
  ['fiscal_inbox', 'Fiscal inbox', 'finance', 'view_financial'],
  ['fulfilment_cycle_time', 'Fulfilment cycle time', 'fulfilment', 'view_sales'],
  ['batch_sla', 'Batches on time', 'fulfilment', 'view_sales'],
  ...FIELD_REPORTS,
];

/** It holds nothing but what goods cost. */
const COST_REPORT = 'cogs_estimated';

const describe = ([id, title, domain, right, offline_core]: Entry) => ({
  id,
  title,
  domain,
  permission: `reports:${right}` as const,
  offline_core: offline_core === true,
  metric_ids: [],
  phase: 1,
});

export const libraryReport = (id: string) => LIBRARY_REPORTS.map(describe).find((report) => report.id === id);

function reasonsAgainst(actor: Actor, entry: Entry) {
  const { id, permission } = describe(entry);
  if (!can(actor, permission) || (id === COST_REPORT && !can(actor, SEES_COST))) {
    return [
      { code: 'permission', message: 'You need a manager permission to open this report.', lock: true, permission },
    ];
  }
  if (FIELD_REPORTS.includes(entry) && !isB2BStoreTargetEnabled(actor.store.target)) {
    const message = 'Sales Reps work only at outlets that sell to companies.';
    return [{ code: 'auto_rule', message, lock: false, rule: 'sales_reps' }];
  }
  return [];
}

function resolve(entries: Entry[], surface: string, reasonsOf: (entry: Entry) => object[]) {
  return entries.map((entry) => {
    const reasons = reasonsOf(entry);
    return { ...describe(entry), enabled: reasons.length === 0, reasons, surfaces: [surface] };
  });
}

function outletCatalog(actor: Actor, entries: Entry[], surface: string) {
  const reports = resolve(entries, surface, (entry) => reasonsAgainst(actor, entry));
  return {
    store_id: actor.store.id,
    store_name: actor.store.name,
    audiences: normalizeStoreTargets(actor.store.target),
    artifacts: reports.filter(({ enabled }) => enabled),
    exclusions: reports.filter(({ enabled }) => !enabled),
  };
}

export const reportCatalogRoutes: Routes = {
  'GET /reports/catalog': atOutlet(ANY_MEMBER, (call) => ({
    ...outletCatalog(call.actor, TILL_REPORTS, 'till'),
    version: 1,
  })),

  'GET /merchants/:merchantId/reports/catalog': inBusiness(ANY_RIGHT, (call) => {
    const actors = actorsInBusiness(call, call.params.merchantId);
    // The inbox has calls of its own.
    const offered = LIBRARY_REPORTS.filter(([id]) => id in READERS || id === 'fiscal_inbox');
    return {
      outlets: actors.map((actor) => outletCatalog(actor, offered, 'cc')),
      resolved_artifacts: resolve(offered, 'cc', (entry) => {
        const reasons = actors.map((actor) => reasonsAgainst(actor, entry));
        return reasons.find((own) => own.length === 0) ?? reasons[0] ?? [];
      }),
    };
  }),
};
