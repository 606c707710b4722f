// The workspace's menu. The right that each address needs stands in shell/routing/route-rights.ts.
import type { DrawerOption } from '#features/shell/chrome/menu-model.ts';
import { mayOpen } from '#features/shell/routing/route-rights.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { isWithin, pathsMatch } from '#services/navigation/paths.ts';
import { BREAKPOINTS } from '#ui/index.ts';

export const MERCHANT_SHELL_WIDE_BREAKPOINT = BREAKPOINTS.desktop;

export interface MerchantNavItem extends Required<Pick<DrawerOption, 'key' | 'href' | 'label' | 'icon'>> {
  description: string;
}

type Item = MerchantNavItem;

const item = (key: string, href: Item['href'], label: string, icon: Item['icon'], description: string): Item => ({
  key,
  href,
  label,
  icon,
  description,
});

export const MERCHANT_NAV_SECTIONS: { title?: string; items: Item[] }[] = [
  {
    items: [
      item('home', '/merchant', 'Organisation', 'home-outline', 'The business at a glance'),
      item('outlets', '/merchant/outlets', 'Outlets', 'storefront-outline', 'Shops and depots'),
      item('reports', '/merchant/reports', 'Reports & Analytics', 'bar-chart-outline', 'Figures across outlets'),
      item('insights', '/merchant/insights', 'Insights', 'bulb-outline', 'What sells, and what does not'),
    ],
  },
  {
    title: 'Goods',
    items: [
      item('catalogs', '/merchant/catalogs', 'Catalogs', 'albums-outline', 'What the business sells'),
      item(
        'catalog-listings',
        '/merchant/catalog-listings',
        'Catalog listings',
        'list-outline',
        'What each outlet sells',
      ),
      item('price-update', '/merchant/price-update', 'Update prices', 'pricetag-outline', 'Many prices at once'),
      item('price-books', '/merchant/price-books', 'Price books', 'book-outline', 'Prices for partners'),
      item('bulk', '/merchant/bulk', 'Bulk upload', 'cloud-upload-outline', 'Products from a file'),
      item('classify', '/merchant/classify', 'Classify', 'git-branch-outline', 'Sort products into categories'),
      item('gallery', '/merchant/gallery', 'Image gallery', 'images-outline', 'Photos of products'),
      item('suppliers', '/merchant/suppliers', 'Suppliers', 'boat-outline', 'Who the business buys from'),
      item('sourcing', '/merchant/sourcing', 'Sourcing', 'cart-outline', 'Buy from other businesses'),
      item('warehouses', '/merchant/warehouses', 'Warehouses', 'business-outline', 'Where stock is kept'),
      item('field-stock', '/merchant/field-stock', 'Van Inventory', 'nav-van', 'What the Sales Reps carry'),
    ],
  },
  {
    title: 'People',
    items: [
      item('team', '/merchant/team', 'Team', 'people-outline', 'Members and their jobs'),
      item('roles', '/merchant/roles', 'Role packs', 'key-outline', 'Extra rights for a job'),
      item('partners', '/merchant/partners', 'Partners', 'ribbon-outline', 'Groups that buy on special terms'),
      item('institutions', '/merchant/institutions', 'Buyer institutions', 'school-outline', 'Who buys on account'),
      item('devices', '/merchant/devices', 'Devices', 'phone-portrait-outline', 'Phones and browsers that signed in'),
    ],
  },
  {
    title: 'General',
    items: [
      item('merchant-hub', '/merchant/merchant-hub', 'Manage', 'options-outline', 'Outlets and what they share'),
      item('device-support', '/merchant/device-support', 'Device & support', 'help-buoy-outline', 'This device'),
      item('archive', '/merchant/archive', 'Legacy screens', 'archive-outline', 'Superseded screens'),
    ],
  },
];

export const MERCHANT_NAV_ITEMS = MERCHANT_NAV_SECTIONS.flatMap((section) => section.items);

const SIMPLE_KEYS =
  'home outlets reports catalogs catalog-listings price-update suppliers warehouses team partners institutions devices'.split(
    ' ',
  );

export const isInSimpleMenu = ({ key }: Item): boolean => SIMPLE_KEYS.includes(key);

export const MERCHANT_NAV_LEGACY_ITEMS = [
  item('products', '/merchant/products', 'Products', 'grid-outline', 'All products in one list'),
  item('outlet-assets', '/merchant/outlet-assets', 'Outlet assets', 'link-outline', 'What each outlet draws on'),
];

export const TILL_NAV_LEGACY_ITEMS = [
  item('inventory-adjust', '/inventory', 'Adjust stock', 'create-outline', 'Pick a product, and correct its quantity'),
  item('inventory-low-stock', '/inventory-low-stock', 'Low stock', 'trending-down-outline', 'What is running out'),
  item('inventory-returns', '/inventory-returns', 'Returns', 'return-down-back-outline', 'Goods that came back'),
];

export const TILL_NAV_FULFILMENT_LEGACY_ITEMS = [
  item('serve', '/serve', 'Serve', 'bag-check-outline', 'Hand over waiting orders'),
  item('orders-simple', '/orders-simple', "Today's Orders", 'file-tray-outline', 'The orders as an inbox'),
  item('counter-chit', '/counter-chit', 'Counter chit', 'receipt-outline', 'Tick off a paper ticket'),
  item('walk-up-sale', '/walk-up-sale', 'Walk-up sale', 'walk-outline', 'Serve whoever stands at the counter'),
  item(
    'single-fulfillment',
    '/single-fulfillment',
    'One order at a time',
    'git-commit-outline',
    'An order as a timeline',
  ),
];

export const PRICING_DESIGN_ITEMS = [
  item(
    'units-demo',
    '/product/units-demo',
    'Units & pricing',
    'cube-outline',
    'The working editor, with nothing saved',
  ),
  ...(['gemini', 'glm', 'grok', 'kimi', 'opus', 'sol'] as const).map((name) =>
    item(name, `/${name}_product`, `${name}_product`, 'color-palette-outline', 'A design for adding a product'),
  ),
];

export const REPORTS_NAV_LEGACY_ITEMS = [
  item('outlet-reports', '/reports', 'Outlet reports', 'bar-chart-outline', 'The reports of the open outlet'),
  item(
    'legacy-sales',
    '/legacy-sales-records',
    'Legacy sales records',
    'git-compare-outline',
    'Two books side by side',
  ),
];

export const MERCHANT_NAV_ALL_ITEMS = [...MERCHANT_NAV_ITEMS, ...MERCHANT_NAV_LEGACY_ITEMS];

export const filterMerchantNavItemsByPermission = (items: readonly Item[], can: PermissionCheck): Item[] =>
  items.filter(({ href }) => mayOpen(href, can));

/** The sections that hold any of `items`, with only those. */
export const groupMerchantNavItems = (items: readonly Item[]) =>
  MERCHANT_NAV_SECTIONS.map(({ title, items: all }) => ({
    title,
    items: all.filter((each) => items.includes(each)),
  })).filter((section) => section.items.length > 0);

const itemAt = (path: string) =>
  MERCHANT_NAV_ALL_ITEMS.find(({ key, href }) => (key === 'home' ? pathsMatch : isWithin)(path, href));

export const matchMerchantNavKey = (path: string): string | null => itemAt(path)?.key ?? null;

export const titleForMerchantPath = (path: string): string =>
  itemAt(path)?.label ?? (pathsMatch(path, '/merchant/add-product') ? 'Create Product' : 'Organisation');

export function sectionForMerchantPath(path: string): string | undefined {
  const shown = matchMerchantNavKey(path);
  return MERCHANT_NAV_SECTIONS.find(({ items }) => items.some(({ key }) => key === shown))?.title;
}
