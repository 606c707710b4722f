import type { Href } from '#platform/navigation.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { OFFLINE_CORE, OFFLINE_CORE_IDS, type StoreReportCatalog } from '#services/reports/catalog.ts';
import { holdsPermission, REPORT_LOCKED_MESSAGE } from '#services/reports/report-rights.ts';
import type { IconName } from '#ui/index.ts';

interface HubReport {
  title: string;
  permission: string;
  domain: string;
  description: string;
  href: Href;
  icon: IconName;
}

export interface TillHubEntry extends HubReport {
  id: string;
  /** Of one that is coming nobody knows yet whether the outlet has it. */
  state: 'open' | 'locked' | 'coming';
  lockReason?: string;
}

const SALES = { permission: 'reports:view_sales', domain: 'sales' };

/** In the order of an evening: the drawer first, the shelves last. */
const HUB_REPORTS: Record<string, HubReport> = {
  till_day_close: {
    ...OFFLINE_CORE.till_day_close,
    description: 'Takings, how they were paid and the cash to count',
    href: '/(tabs)/day-close',
    icon: 'moon-outline',
  },
  payment_mix: {
    title: 'Payment mix',
    permission: 'reports:view_financial',
    domain: 'finance',
    description: 'How customers paid',
    href: '/(tabs)/payment-mix',
    icon: 'pie-chart-outline',
  },
  product_sales: {
    ...OFFLINE_CORE.product_sales,
    description: 'What sold, by quantity and value',
    href: '/(tabs)/line-items-report?list=products',
    icon: 'pricetags-outline',
  },
  category_sales: {
    ...SALES,
    title: 'Sales by category',
    description: 'Which shelves bring in the most',
    href: '/(tabs)/sales-by-category',
    icon: 'grid-outline',
  },
  sales_by_hour: {
    ...SALES,
    title: 'Sales by hour',
    description: 'When the shop is busiest',
    href: '/(tabs)/sales-by-hour',
    icon: 'time-outline',
  },
  sales_by_cashier: {
    title: 'Sales by cashier',
    permission: 'reports:view_staff',
    domain: 'staff',
    description: 'Who sold how much',
    href: '/(tabs)/sales-by-cashier',
    icon: 'id-card-outline',
  },
  returns_discounts: {
    ...SALES,
    title: 'Returns and discounts',
    description: 'What came back and what was taken off',
    href: '/(tabs)/returns-discounts',
    icon: 'return-down-back-outline',
  },
  tax_report: {
    ...OFFLINE_CORE.tax_report,
    description: 'VAT, NHIL and GETFund to remit',
    href: '/(tabs)/tax-report',
    icon: 'calculator-outline',
  },
  debtors: {
    ...OFFLINE_CORE.debtors,
    description: 'Who owes this outlet, and since when',
    href: '/(tabs)/debtors-report',
    icon: 'wallet-outline',
  },
  top_customers: {
    ...OFFLINE_CORE.top_customers,
    description: 'Who spends the most, and who comes back',
    href: '/(tabs)/top-customers',
    icon: 'people-outline',
  },
  stock_on_hand: {
    ...OFFLINE_CORE.stock_on_hand,
    description: 'What is in stock and what it is worth',
    href: '/(tabs)/stock-on-hand',
    icon: 'cube-outline',
  },
  low_stock: {
    ...OFFLINE_CORE.low_stock,
    description: 'What to order before it runs out',
    href: '/(tabs)/low-stock',
    icon: 'alert-circle-outline',
  },
  slow_stock: {
    title: 'Slow-moving stock',
    permission: 'reports:view_inventory',
    domain: 'inventory',
    description: 'Money that sits on the shelf',
    href: '/(tabs)/slow-stock',
    icon: 'hourglass-outline',
  },
};

/**
 * The core reports are offered whatever the catalog says; the others only where it names them. While it `isAwaited` for
 * the first time they keep their places, so that no card moves under a finger.
 */
export function composeTillHubEntries(
  catalog: StoreReportCatalog | null,
  can?: PermissionCheck,
  isAwaited = false,
): TillHubEntry[] {
  return Object.entries(HUB_REPORTS).flatMap(([id, own]): TillHubEntry | [] => {
    const [offered, exclusion] = [catalog?.artifacts, catalog?.exclusions].map((list) =>
      list?.find((report) => report.id === id),
    );
    const permission = offered?.permission || exclusion?.permission || own.permission;
    const isAllowed = !can || holdsPermission(can, permission);
    const title = offered?.title || exclusion?.title || own.title;
    const open = { ...own, id, permission, title, domain: offered?.domain || own.domain, state: 'open' as const };
    const locked = (lockReason = REPORT_LOCKED_MESSAGE) => ({ ...open, state: 'locked' as const, lockReason });

    if (OFFLINE_CORE_IDS.includes(id)) return isAllowed ? open : [];
    if (offered) return isAllowed ? open : locked();
    if (isAwaited && !catalog) return { ...open, state: 'coming' };
    // A report that does not apply to this outlet is no door to knock at.
    if (!exclusion || exclusion.reasons.some(({ code, lock }) => code === 'auto_rule' && !lock)) return [];
    const lockText = exclusion.reasons.find(({ lock, message }) => lock && message)?.message ?? undefined;
    return isAllowed && !lockText ? [] : locked(lockText);
  });
}

export const domainLabel = (domain: string) => domain.charAt(0).toUpperCase() + domain.slice(1);
