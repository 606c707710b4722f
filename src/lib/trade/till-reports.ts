/*
 * Holds the table of reports that a till can work out, each with its title, domain and permission,
 * and a shorter list of those offered before the till has heard from the cloud. The ids are a type
 * taken from the table's keys, so the shorter list can name only what the table has.
 */
import type { Right } from './people/rights.ts';

/**
 * Checked by `satisfies`, which leaves the keys of the table literal. As the table's declared
 * type, the Record would widen TillReportId to any string.
 */
interface TillReport {
  title: string;
  domain: string;
  /**
   * Need not follow the domain: debtors stands under customers but asks for reports:view_sales.
   */
  permission: Right;
}

/** The reports that a till works out from its own data. The cloud says which of them an outlet has. */
export const TILL_REPORTS = {
  till_day_close: { title: 'Day close', domain: 'sales', permission: 'reports:view_sales' },
  product_sales: { title: 'Sales by Products', domain: 'sales', permission: 'reports:view_sales' },
  category_sales: { title: 'Sales by category', domain: 'sales', permission: 'reports:view_sales' },
  sales_by_hour: { title: 'Sales by hour', domain: 'sales', permission: 'reports:view_sales' },
  returns_discounts: { title: 'Returns and discounts', domain: 'sales', permission: 'reports:view_sales' },
  payment_mix: { title: 'Payment mix', domain: 'finance', permission: 'reports:view_financial' },
  tax_report: { title: 'Tax', domain: 'finance', permission: 'reports:view_financial' },
  sales_by_cashier: { title: 'Sales by cashier', domain: 'staff', permission: 'reports:view_staff' },
  top_customers: { title: 'Sales by Customers', domain: 'customers', permission: 'reports:view_sales' },
  debtors: { title: 'Debtors', domain: 'customers', permission: 'reports:view_sales' },
  stock_on_hand: { title: 'Stock on hand', domain: 'inventory', permission: 'reports:view_inventory' },
  low_stock: { title: 'Low stock', domain: 'inventory', permission: 'reports:view_inventory' },
  slow_stock: { title: 'Slow-moving stock', domain: 'inventory', permission: 'reports:view_inventory' },
} satisfies Record<string, TillReport>;

export type TillReportId = keyof typeof TILL_REPORTS;

/** Offered also by a till that has never heard what its outlet has. */
export const OFFLINE_CORE_IDS: readonly TillReportId[] = [
  'till_day_close',
  'product_sales',
  'stock_on_hand',
  'low_stock',
  'tax_report',
  'debtors',
  'top_customers',
];
