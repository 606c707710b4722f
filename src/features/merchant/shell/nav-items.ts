// The workspace's menu. Who may open an address, and what it is called, stands in shell/routing/pages.ts.
import type { DrawerOption } from '#features/shell/chrome/menu-model.ts';
import { mayOpen, menuEntryOf, titleOf } from '#features/shell/routing/pages.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { BREAKPOINTS } from '#ui/index.ts';

/**
 * From this width on the shell shows the rail; below it, the drawer button.
 */
export const MERCHANT_SHELL_WIDE_BREAKPOINT = BREAKPOINTS.desktop;

/**
 * Required makes these fields mandatory even where DrawerOption leaves them optional, so code that
 * reads an item needs no fallback for its label or icon.
 */
export interface MerchantNavItem extends Required<Pick<DrawerOption, 'key' | 'href' | 'label' | 'icon'>> {
  description: string;
}

type Item = MerchantNavItem;

/**
 * Builds one entry. Without a fifth argument the label is the page's title from the routing table,
 * so a renamed page renames its entry too. '/inventory' passes 'Adjust stock' and skips that
 * lookup.
 */
const item = (
  key: string,
  href: Item['href'],
  icon: Item['icon'],
  description: string,
  label = titleOf(href),
): Item => ({
  key,
  href,
  label,
  icon,
  description,
});

/**
 * The order here is the order that groupMerchantNavItems gives back. The first section has no
 * title on purpose of its type: title is optional, and readers must cope with undefined.
 */
export const MERCHANT_NAV_SECTIONS: { title?: string; items: Item[] }[] = [
  {
    items: [
      item('home', '/merchant', 'home-outline', 'The business at a glance'),
      item('outlets', '/merchant/outlets', 'storefront-outline', 'Shops and depots'),
      item('reports', '/merchant/reports', 'bar-chart-outline', 'Figures across outlets'),
      item('insights', '/merchant/insights', 'bulb-outline', 'What sells, and what does not'),
    ],
  },
  {
    title: 'Goods',
    items: [
      item('catalogs', '/merchant/catalogs', 'albums-outline', 'What the business sells'),
      item('catalog-listings', '/merchant/catalog-listings', 'list-outline', 'What each outlet sells'),
      item('price-update', '/merchant/price-update', 'pricetag-outline', 'Many prices at once'),
      item('price-books', '/merchant/price-books', 'book-outline', 'Prices for partners'),
      item('bulk', '/merchant/bulk', 'cloud-upload-outline', 'Products from a file'),
      item('classify', '/merchant/classify', 'git-branch-outline', 'Sort products into categories'),
      item('gallery', '/merchant/gallery', 'images-outline', 'Photos of products'),
      item('suppliers', '/merchant/suppliers', 'boat-outline', 'Who the business buys from'),
      item('sourcing', '/merchant/sourcing', 'cart-outline', 'Buy from other businesses'),
      item('warehouses', '/merchant/warehouses', 'business-outline', 'Where stock is kept'),
      item('field-stock', '/merchant/field-stock', 'nav-van', 'What the Sales Reps carry'),
    ],
  },
  {
    title: 'People',
    items: [
      item('team', '/merchant/team', 'people-outline', 'Members and their jobs'),
      item('roles', '/merchant/roles', 'key-outline', 'Extra rights for a job'),
      item('partners', '/merchant/partners', 'ribbon-outline', 'Groups that buy on special terms'),
      item('institutions', '/merchant/institutions', 'school-outline', 'Who buys on account'),
      item('devices', '/merchant/devices', 'phone-portrait-outline', 'Phones and browsers that signed in'),
    ],
  },
  {
    title: 'General',
    items: [
      item('merchant-hub', '/merchant/merchant-hub', 'options-outline', 'Outlets and what they share'),
      item('device-support', '/merchant/device-support', 'help-buoy-outline', 'This device'),
      item('archive', '/merchant/archive', 'archive-outline', 'Superseded screens'),
    ],
  },
];

/**
 * Holds the very objects of the sections, not copies. groupMerchantNavItems compares by identity
 * and depends on that.
 */
export const MERCHANT_NAV_ITEMS = MERCHANT_NAV_SECTIONS.flatMap((section) => section.items);

/**
 * These must match the keys given to the items above. Nothing checks the spelling, so a key
 * renamed in one place only drops its entry from the simple menu without an error.
 */
const SIMPLE_KEYS =
  'home outlets reports catalogs catalog-listings price-update suppliers warehouses team partners institutions devices'.split(
    ' ',
  );

/**
 * SIMPLE_KEYS is an array, so the whole key must match: 'catalogs' is in, while 'bulk' or a mere
 * part of a key is not.
 */
export const isInSimpleMenu = ({ key }: Item): boolean => SIMPLE_KEYS.includes(key);

/**
 * These stand in no section. matchMerchantNavKey still finds them through MERCHANT_NAV_ALL_ITEMS,
 * but groupMerchantNavItems leaves them out and sectionForMerchantPath gives undefined for them.
 */
export const MERCHANT_NAV_LEGACY_ITEMS = [
  item('products', '/merchant/products', 'grid-outline', 'All products in one list'),
  item('outlet-assets', '/merchant/outlet-assets', 'link-outline', 'What each outlet draws on'),
];

/**
 * Addresses outside /merchant. They are not part of MERCHANT_NAV_ALL_ITEMS, so matchMerchantNavKey
 * gives null for them.
 */
export const TILL_NAV_LEGACY_ITEMS = [
  item('inventory-adjust', '/inventory', 'create-outline', 'Pick a product, and correct its quantity', 'Adjust stock'),
  item('inventory-low-stock', '/inventory-low-stock', 'trending-down-outline', 'What is running out'),
  item('inventory-returns', '/inventory-returns', 'return-down-back-outline', 'Goods that came back'),
];

export const TILL_NAV_FULFILMENT_LEGACY_ITEMS = [
  item('serve', '/serve', 'bag-check-outline', 'Hand over waiting orders', 'Serve'),
  item('orders-simple', '/orders-simple', 'file-tray-outline', 'The orders as an inbox'),
  item('counter-chit', '/counter-chit', 'receipt-outline', 'Tick off a paper ticket'),
  item('walk-up-sale', '/walk-up-sale', 'walk-outline', 'Serve whoever stands at the counter'),
  item('single-fulfillment', '/single-fulfillment', 'git-commit-outline', 'An order as a timeline'),
];

/**
 * `as const` keeps the names as literal types, so the address built from them can be checked
 * against the href type. The name 'sol' gives the key 'sol' and the address '/sol_product'; these
 * entries share one icon and one description.
 */
export const PRICING_DESIGN_ITEMS = [
  item('units-demo', '/product/units-demo', 'cube-outline', 'The working editor, with nothing saved'),
  ...(['gemini', 'glm', 'grok', 'kimi', 'opus', 'sol'] as const).map((name) =>
    item(name, `/${name}_product`, 'color-palette-outline', 'A design for adding a product'),
  ),
];

export const REPORTS_NAV_LEGACY_ITEMS = [
  item('outlet-reports', '/reports', 'bar-chart-outline', 'The reports of the open outlet', 'Outlet reports'),
  item('legacy-sales', '/legacy-sales-records', 'git-compare-outline', 'Two books side by side'),
];

/**
 * The list that matchMerchantNavKey searches. An item missing here can't be marked as the current
 * one.
 */
export const MERCHANT_NAV_ALL_ITEMS = [...MERCHANT_NAV_ITEMS, ...MERCHANT_NAV_LEGACY_ITEMS];

/**
 * Asks by address, through the same mayOpen table that the routes use. The result keeps the order
 * and the original objects, so it can go straight into groupMerchantNavItems.
 */
export const filterMerchantNavItemsByPermission = (items: readonly Item[], can: PermissionCheck): Item[] =>
  items.filter(({ href }) => mayOpen(href, can));

/** The sections that hold any of `items`, with only those. */
export const groupMerchantNavItems = (items: readonly Item[]) =>
  MERCHANT_NAV_SECTIONS.map(({ title, items: all }) => ({
    title,
    items: all.filter((each) => items.includes(each)),
  })).filter((section) => section.items.length > 0);

/**
 * menuEntryOf first turns a nested path into the address of its menu entry, then the address must
 * match exactly. A test by prefix would not do, since '/merchant' begins every other address here.
 * '/merchant/price-books/7' gives 'price-books', and '/merchant/profile' gives null.
 */
export function matchMerchantNavKey(path: string): string | null {
  const entry = menuEntryOf(path);
  return MERCHANT_NAV_ALL_ITEMS.find(({ href }) => href === entry)?.key ?? null;
}

/**
 * '/merchant/price-books/7' gives the key 'price-books' and so 'Goods'. Undefined has two
 * meanings: the path has no entry in a section, or its section has no title, as with '/merchant'.
 */
export function sectionForMerchantPath(path: string): string | undefined {
  const shown = matchMerchantNavKey(path);
  return MERCHANT_NAV_SECTIONS.find(({ items }) => items.some(({ key }) => key === shown))?.title;
}
