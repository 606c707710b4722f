import { normalizeStoreTargets } from '#lib/store-targets.ts';
import type { Routes } from '../core/call.ts';
import { type Actor, actorOf, can } from '../members/access.ts';

const REPORTS: [id: string, title: string, domain: string, right: string, offlineCore?: true][] = [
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

const reportsFor = (actor: Actor) =>
  REPORTS.map(([id, title, domain, right, offline_core = false]) => {
    const permission = `reports:${right}`;
    const enabled = can(actor, permission);
    const message = 'You need a manager permission to open this report.';
    const reasons = enabled ? [] : [{ code: 'permission', message, lock: true, permission }];
    return {
      id,
      title,
      domain,
      permission,
      offline_core,
      enabled,
      reasons,
      surfaces: ['till'],
      metric_ids: [],
      phase: 1,
    };
  });

export const reportCatalogRoutes: Routes = {
  'GET /reports/catalog': (call) => {
    const actor = actorOf(call);
    const reports = reportsFor(actor);
    return {
      store_id: actor.store.id,
      audiences: normalizeStoreTargets(actor.store.target),
      artifacts: reports.filter(({ enabled }) => enabled),
      exclusions: reports.filter(({ enabled }) => !enabled),
      version: 1,
    };
  },
};
