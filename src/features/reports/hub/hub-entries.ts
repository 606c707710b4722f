import { keyInWords } from '#lib/key-in-words.ts';
import { OFFLINE_CORE_IDS, TILL_REPORTS, type TillReportId } from '#lib/trade/till-reports.ts';
import { barePath, type Path } from '#platform/navigation.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import type { StoreReportCatalog } from '#services/reports/catalog.ts';
import { holdsPermission, REPORT_LOCKED_MESSAGE } from '#services/reports/report-rights.ts';
import type { IconName } from '#ui/index.ts';

export interface TillHubEntry {
  id: TillReportId;
  title: string;
  permission: string;
  domain: string;
  description: string;
  href: Path;
  icon: IconName;
  /** Of one that is coming nobody knows yet whether the outlet has it. */
  state: 'open' | 'locked' | 'coming';
  lockReason?: string;
}

type Card = Pick<TillHubEntry, 'description' | 'href' | 'icon'>;

/** In the order of an evening: the drawer first, the shelves last. */
const CARDS = {
  till_day_close: {
    description: 'Takings, how they were paid and the cash to count',
    href: '/(tabs)/day-close',
    icon: 'moon-outline',
  },
  payment_mix: {
    description: 'How customers paid',
    href: '/(tabs)/payment-mix',
    icon: 'pie-chart-outline',
  },
  product_sales: {
    description: 'What sold, by quantity and value',
    href: '/(tabs)/line-items-report?list=products',
    icon: 'pricetags-outline',
  },
  category_sales: {
    description: 'Which shelves bring in the most',
    href: '/(tabs)/sales-by-category',
    icon: 'grid-outline',
  },
  sales_by_hour: {
    description: 'When the shop is busiest',
    href: '/(tabs)/sales-by-hour',
    icon: 'time-outline',
  },
  sales_by_cashier: {
    description: 'Who sold how much',
    href: '/(tabs)/sales-by-cashier',
    icon: 'id-card-outline',
  },
  returns_discounts: {
    description: 'What came back and what was taken off',
    href: '/(tabs)/returns-discounts',
    icon: 'return-down-back-outline',
  },
  tax_report: {
    description: 'VAT, NHIL and GETFund to remit',
    href: '/(tabs)/tax-report',
    icon: 'calculator-outline',
  },
  debtors: {
    description: 'Who owes this outlet, and since when',
    href: '/(tabs)/debtors-report',
    icon: 'wallet-outline',
  },
  top_customers: {
    description: 'Who spends the most, and who comes back',
    href: '/(tabs)/top-customers',
    icon: 'people-outline',
  },
  stock_on_hand: {
    description: 'What is in stock and what it is worth',
    href: '/(tabs)/stock-on-hand',
    icon: 'cube-outline',
  },
  low_stock: {
    description: 'What to order before it runs out',
    href: '/(tabs)/low-stock',
    icon: 'alert-circle-outline',
  },
  slow_stock: {
    description: 'Money that sits on the shelf',
    href: '/(tabs)/slow-stock',
    icon: 'hourglass-outline',
  },
} as const satisfies Record<TillReportId, Card>;

type WithoutOwnPage = {
  [Id in TillReportId]: (typeof CARDS)[Id]['href'] extends (typeof CARDS)[Exclude<TillReportId, Id>]['href']
    ? Id
    : never;
}[TillReportId];

/** Each leads to a page of its own, which takes its report's name and right from here. */
const HUB_REPORTS: Record<TillReportId, Card> & Record<WithoutOwnPage, 'has the page of another report'> = CARDS;

const REPORT_IDS = Object.keys(HUB_REPORTS) as TillReportId[];

/** Which report a page shows. */
export const reportAt = (path: string): TillReportId | undefined =>
  REPORT_IDS.find((id) => barePath(HUB_REPORTS[id].href) === barePath(path));

/**
 * The core reports are offered whatever the catalog says; the others only where it names them. While it `isAwaited` for
 * the first time they keep their places, so that no card moves under a finger.
 */
export function composeTillHubEntries(
  catalog: StoreReportCatalog | null,
  can?: PermissionCheck,
  isAwaited = false,
): TillHubEntry[] {
  return REPORT_IDS.flatMap((id): TillHubEntry | [] => {
    const own = { ...TILL_REPORTS[id], ...HUB_REPORTS[id] };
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

export const domainLabel = keyInWords;
