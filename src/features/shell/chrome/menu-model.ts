// One model serves the rail, the wide side navigation and the drawer.
import type { Path } from '#platform/navigation.ts';
import { normalizeNavPath } from '#services/navigation/paths.ts';
import type { NavIconName } from './nav-icons.tsx';

export interface DrawerOption {
  key: string;
  label: string;
  /** A second line under the label. */
  hint?: string;
  icon: NavIconName;
  /** None on an option that only holds children. */
  href?: Path;
  /** Active where the path contains one of these. */
  matchRoutes?: string[];
  /** For a menu that knows by itself where it is. */
  active?: boolean;
  badgeCount?: number;
  children?: DrawerOption[];
}

export interface DrawerSection {
  title?: string;
  options: DrawerOption[];
}

const containsAny =
  (...fragments: string[]) =>
  (path: string) =>
    fragments.some((fragment) => path.includes(fragment));
const isAt = (home: string) => (path: string) => normalizeNavPath(path) === home;

const TILL_REPORTS = [
  ...['/reports', '/day-close', '/payment-mix', '/sales-by-cashier', '/sales-by-category', '/sales-by-hour'],
  ...['/returns-discounts', '/slow-stock', '/top-customers', '/debtors-report', '/tax-report', '/performance'],
];

/** Any other key is active where the path contains it. */
const KEY_RULES: Record<string, (path: string) => boolean> = {
  home: (path) => path.endsWith('/home'),
  store: (path) => path.includes('/store') || normalizeNavPath(path) === '/',
  customers: containsAny('/customer'),
  collections: containsAny('/collections'),
  settings: containsAny('/settings'),
  products: containsAny('/products', '/product/'),
  inventory: containsAny(
    '/(tabs)/inventory',
    '/bayloft',
    '/warehouse/suppliers',
    '/(tabs)/products',
    '/merchant/add-product',
    '/product/create',
  ),
  'inventory-home': (path) => path.includes('/(tabs)/products') || isAt('/products')(path),
  warehouse: containsAny('/warehouse'),
  'warehouse-home': isAt('/warehouse'),
  'warehouse-stock': containsAny('/warehouse/inventory'),
  'reports-home': (path) => TILL_REPORTS.some((report) => isAt(report)(path)),
  'bayloft-stock': isAt('/bayloft'),
  'partners-home': isAt('/partners'),
};

/** As the rules below read it: with its group, but for the one that only stands beside the rail. */
export const menuPathOf = (segments: readonly string[]): string =>
  `/${segments.filter((segment) => segment !== '(rail)').join('/')}`;

/** `path` carries its group: "/(tabs)/orders". */
export function isOptionActive(option: DrawerOption, path: string): boolean {
  if (option.active !== undefined) return option.active;
  const { key, matchRoutes = [], children = [] } = option;
  // Supplier screens highlight the inventory entry, whatever their path.
  if (key === 'warehouse' && path.includes('/warehouse/suppliers')) return false;
  // The outlet's own screens must not highlight the register.
  if (key === 'store' && path.startsWith('/store/')) return false;
  if (key === 'sales' && (path.startsWith('/partners/') || path.includes('/sales-by-'))) return false;
  const rule = KEY_RULES[key] ?? containsAny(key);
  return containsAny(...matchRoutes)(path) || rule(path) || children.some((child) => isOptionActive(child, path));
}
