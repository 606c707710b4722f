// Every page of the app: who may enter it, what it is called, and which entry of the menu is marked on it. Router and menus
// ask here, so a typed address meets the same gate as the menu. The check asks for the row of a new page.
import type { Gate } from '#features/shared/permission-gate.tsx';
import { barePath, type Path } from '#platform/navigation.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import * as rights from './route-rights.ts';

/** Without its group: "/product/[id]". */
type PageAddress = Exclude<keyof AppRoutes, `/(${string}`>;

/** A menu opens no page that needs a record. */
type EntryAddress = Exclude<PageAddress, `${string}[${string}`>;

/**
 * A row is either a tuple or a bare string, and rowOf tells them apart with typeof, so a further
 * kind of row has to fit that test. The first element of a tuple decides who is asked: a Gate is
 * handed to the router, while 'everybody' and 'the screen asks' both leave the router without one.
 * The type of `under` rules out addresses with a parameter: '/partners' is accepted there,
 * '/partners/[id]' is not, because a menu has no record to fill in.
 */
type Page =
  /** `under` is the address of the menu's entry for it, unless it has an entry of its own. */
  | readonly [entry: Gate | 'everybody' | 'the screen asks', title: string, under?: EntryAddress]
  /** A step of signing in or up. `guard-rules.ts` says who may be there. */
  | 'way in'
  /** Only opens another page, which has its own row. */
  | 'leads on';

/**
 * The Record type demands one row for each PageAddress and rejects keys outside it, so adding or
 * removing a route shows up here at type check. `under` is followed one step and no further, so it
 * has to name the entry itself and not a page between: '/bayloft/places/[id]' names '/bayloft'
 * directly, because '/bayloft/places' itself stands under '/bayloft'. A row without `under` makes
 * the page its own entry, as with '/orders'.
 */
const PAGES: Record<PageAddress, Page> = {
  // Signing in and up
  '/': 'way in',
  '/account-complete': 'way in',
  '/account-summary': 'way in',
  '/bootstrap': 'way in',
  '/business-verification': 'way in',
  '/country': 'way in',
  '/device-auth': 'way in',
  '/email': 'way in',
  '/first-name': 'way in',
  '/merchant-home': 'way in',
  '/otp': 'way in',
  '/owner-setup-wizard': 'way in',
  '/passcode': 'way in',
  '/passcode-setup': 'way in',
  '/password': 'way in',
  '/phone': 'way in',
  '/profile': 'way in',
  '/profile-completion': 'way in',
  '/ready': 'way in',
  '/sample-data': 'way in',
  '/store-branding': 'way in',
  '/store-category': 'way in',
  '/store-confirmation': 'way in',
  '/store-login': 'way in',
  '/store-members': 'way in',
  '/store-migration-waiting': 'way in',
  '/store-passcode': 'way in',
  '/store-selection': 'way in',
  '/store-setup': 'way in',
  '/username': 'way in',
  '/waiting-room': 'way in',
  '/warehouse-setup': 'way in',
  '/auth': 'way in',
  '/auth/login': 'way in',
  '/auth/signup': 'way in',
  '/auth/welcome': 'way in',

  // At an outlet
  '/add-printer': ['everybody', 'Add Printer', '/printer-settings'],
  '/agent-map': [rights.SEE_REP_MAP, 'Rep map'],
  '/agents': ['the screen asks', 'Home', '/home'],
  '/bayloft': [rights.ADJUST_STOCK, 'Stocks'],
  '/bayloft/count': [rights.COUNT_STOCK, 'Stock Count Audit'],
  '/bayloft/ledger': [rights.ADJUST_STOCK, 'Movements', '/bayloft'],
  '/bayloft/low-stock': [rights.SEE_STOCK, 'Low Stock', '/bayloft'],
  '/bayloft/movements': [rights.ADJUST_STOCK, 'Movements', '/bayloft'],
  '/bayloft/opening': [rights.ADJUST_STOCK, 'Opening Stock', '/bayloft'],
  '/bayloft/places': [rights.ADJUST_STOCK, 'Stocks', '/bayloft'],
  '/bayloft/places/[id]': [rights.ADJUST_STOCK, 'Stock', '/bayloft'],
  '/bayloft/receive': [rights.RECEIVE_STOCK, 'Receive Stock'],
  '/bayloft/returns': [rights.ADJUST_STOCK, 'Returns', '/bayloft'],
  '/bayloft/suppliers': [rights.ADJUST_STOCK, 'Suppliers', '/bayloft'],
  '/bayloft/transfer': [rights.TRANSFER_STOCK, 'Stock Transfer'],
  '/cart': [rights.SELL, 'Cart'],
  '/categories': [rights.CHANGE_LABELS, 'Shelf Labels', '/products'],
  '/categories/manage': [rights.CHANGE_LABELS, 'Shelf Labels'],
  '/checkout': [rights.SELL, 'Checkout'],
  '/cheques-report': [rights.COLLECT_PAYMENTS, 'Cheques'],
  '/collections': 'leads on',
  '/counter-chit': [rights.SEE_ORDERS, 'Counter chit', '/orders'],
  '/counter-mode': [rights.SEE_ORDERS, 'Counter', '/orders'],
  '/create-warehouse': 'leads on',
  '/customer-lookup': [rights.SEE_CUSTOMERS, 'Customers', '/customers'],
  '/customer/[id]': [rights.SEE_CUSTOMERS, 'Customer', '/customers'],
  '/customers': [rights.SEE_CUSTOMERS, 'Customers'],
  '/day-close': ['the screen asks', 'Day close'],
  '/debtors-report': ['the screen asks', 'Debtors', '/reports'],
  '/delivery-schedule-report': [rights.SEE_ORDERS, 'Delivery schedule', '/orders'],
  '/devices': 'leads on',
  '/escrow-activity-report': ['the screen asks', 'Escrow activity'],
  '/escrow-attention-report': 'leads on',
  '/escrow-history-report': 'leads on',
  '/escrow-holds-report': ['the screen asks', 'Escrow holds', '/escrow-payout-report'],
  '/escrow-payout-report': ['the screen asks', 'Payouts'],
  '/field-agent-no-sale-report': ['the screen asks', 'No-sale reasons'],
  '/field-agent-run-report': ['the screen asks', 'Sales Rep run'],
  '/field-agent-scoreboard-report': ['the screen asks', 'Sales Rep scoreboard'],
  '/field-merchandising-gallery': ['the screen asks', 'Shelf photos'],
  '/field-merchandising-report': ['the screen asks', 'Merchandising'],
  '/field-own-reports': [rights.SEE_FIELD_REPORTS, 'My reports'],
  '/field-stock': [rights.SEE_OWN_VAN, 'Van Inventory'],
  '/field-stock-count-report': ['the screen asks', 'Field stock counts'],
  '/field-target-report': ['the screen asks', 'Field targets'],
  '/field-visit-collections': ['the screen asks', 'Visit collections'],
  '/gemini_product': ['everybody', 'gemini_product'],
  '/glm_product': ['everybody', 'glm_product'],
  '/grok_product': ['everybody', 'grok_product'],
  '/help': ['everybody', 'Help'],
  '/home': ['everybody', 'Home'],
  '/institutions': 'leads on',
  '/inventory': [rights.SEE_STOCK, 'Inventory'],
  '/inventory-adjust': ['the screen asks', 'Adjust Stock', '/inventory'],
  '/inventory-isolation': [rights.SEE_ISOLATION, 'Isolation Depot', '/inventory'],
  '/inventory-low-stock': [rights.SEE_STOCK, 'Low stock', '/inventory'],
  '/inventory-reports': [rights.SEE_STOCK, 'Stock movements', '/inventory'],
  '/inventory-returns': [rights.SEE_STOCK, 'Returns', '/inventory'],
  '/inventory-valuation': ['the screen asks', 'Stock value', '/inventory'],
  '/invitations': ['everybody', 'Store invitations'],
  '/kimi_product': ['everybody', 'kimi_product'],
  '/legacy-sales-records': [rights.COMPARE_SALES_RECORDS, 'Legacy sales records', '/sales'],
  '/line-items-report': [rights.SEE_SALES, 'Line items', '/sales'],
  '/low-stock': ['the screen asks', 'Low stock', '/reports'],
  '/messages': ['everybody', 'Messages'],
  '/notifications': ['everybody', 'Notifications'],
  '/opus_product': ['everybody', 'opus_product'],
  '/order-history-report': [rights.SEE_SALES, 'Order history', '/orders'],
  '/orders': [rights.SEE_ORDERS, 'Orders'],
  '/orders-simple': [rights.SEE_ALL_ORDERS, "Today's Orders", '/orders'],
  '/packing-list-report': [rights.SEE_ORDERS, 'Packing lists', '/orders'],
  '/packing/[id]': [rights.SEE_ORDERS, 'Packing list', '/orders'],
  '/partners': [rights.SEE_PARTNERS, 'Partners'],
  '/partners/[id]': [rights.SEE_PARTNERS, 'Partner', '/partners'],
  '/partners/[id]/benefit-card': [rights.SEE_PARTNERS, 'Partner', '/partners'],
  '/partners/[id]/edit': [rights.SEE_PARTNERS, 'Edit partner', '/partners'],
  '/partners/[id]/sub-partner/create': [rights.SEE_PARTNERS, 'Sub-partner', '/partners'],
  '/partners/approvals': [rights.SEE_PARTNERS, 'Approvals'],
  '/partners/benefit-cards': [rights.SEE_PARTNERS, 'Partner benefits', '/partners'],
  '/partners/benefits': [rights.SEE_PARTNERS, 'Partner benefits'],
  '/partners/create': [rights.SEE_PARTNERS, 'New partner', '/partners'],
  '/partners/invitations': [rights.SEE_PARTNERS, 'Invitations'],
  '/partners/members': [rights.SEE_PARTNERS, 'Membership'],
  '/partners/sales': [rights.SEE_PARTNERS, 'Partner sales'],
  '/partners/till-preview': [rights.SEE_PARTNERS, 'Till preview'],
  '/payment-follow-up-report': [rights.COLLECT_PAYMENTS, 'Outstanding'],
  '/payment-issues': [rights.RESOLVE_PAYMENTS, 'Payment issues', '/orders'],
  '/payment-mix': ['the screen asks', 'Payment mix', '/reports'],
  '/performance': ['the screen asks', 'Insights', '/reports'],
  '/printer-settings': ['everybody', 'Printers'],
  '/product/[id]': [rights.SEE_PRODUCTS, 'Product', '/products'],
  '/product/[id]/units': [rights.SEE_PRODUCTS, 'Units & Pricing', '/products'],
  '/product/bulk': [rights.SEE_PRODUCTS, 'Bulk upload', '/products'],
  '/product/classify': [rights.SEE_PRODUCTS, 'Classify', '/products'],
  '/product/create': [rights.ADD_PRODUCTS, 'New product', '/products'],
  '/product/first': [rights.ADD_PRODUCTS, 'Create Product', '/products'],
  '/product/gallery': [rights.SEE_PRODUCTS, 'Image gallery', '/products'],
  '/product/units-demo': [rights.SEE_PRODUCTS, 'Units & pricing', '/products'],
  '/products': [rights.SEE_PRODUCTS, 'Products'],
  '/promotions': [rights.SEE_PROMOTIONS, 'Promotions'],
  '/quick-serve': 'leads on',
  '/receive': 'leads on',
  '/reports': [rights.SEE_REPORTS, 'Reports'],
  '/returns-discounts': ['the screen asks', 'Returns and discounts', '/reports'],
  '/roles': 'leads on',
  '/sales': [rights.SEE_SALES, 'Sales'],
  '/sales-by-cashier': ['the screen asks', 'Sales by cashier', '/reports'],
  '/sales-by-category': ['the screen asks', 'Sales by category', '/reports'],
  '/sales-by-hour': ['the screen asks', 'Sales by hour', '/reports'],
  '/serve': [rights.SEE_ORDERS, 'Process', '/orders'],
  '/settings': ['everybody', 'Settings'],
  '/settings/add-branch': 'leads on',
  '/settings/attention': ['everybody', 'Review', '/settings'],
  '/settings/business': 'leads on',
  '/settings/business-catalog': 'leads on',
  '/settings/data-usage': ['everybody', 'Data usage', '/settings'],
  '/settings/identity': ['everybody', 'Photo ID', '/settings'],
  '/settings/institutions': 'leads on',
  '/settings/keyboard-shortcuts': ['everybody', 'Keyboard Shortcuts', '/settings'],
  '/settings/merchant-catalogs': 'leads on',
  '/settings/merchant-suppliers': 'leads on',
  '/settings/outlet-assets': 'leads on',
  '/settings/sync-review': ['everybody', 'Needs review', '/settings'],
  '/settings/sync-status': ['everybody', 'Sync status', '/settings'],
  '/single-fulfillment': [rights.SEE_ALL_ORDERS, 'One order at a time', '/orders'],
  '/slow-stock': ['the screen asks', 'Slow-moving stock', '/reports'],
  '/sol_product': ['everybody', 'sol_product'],
  '/stock': 'leads on',
  '/stock-on-hand': ['the screen asks', 'Stock on hand', '/reports'],
  '/stop-hub': [rights.RUN_VISITS, 'Visit', '/home'],
  '/store': [rights.SELL, 'Register'],
  '/store/assets': 'leads on',
  '/store/branding': [rights.CHANGE_BRANDING, 'Store Branding'],
  '/store/cover-customers': [rights.ASSIGN_CUSTOMERS, 'Assignment'],
  '/store/field-ledger': [rights.SEE_FIELD_LEDGER, 'Field ledger'],
  '/store/field-plan': [rights.SET_FIELD_TARGETS, 'Field Activities'],
  '/store/field-stock': [rights.MANAGE_VANS, 'Van Inventory'],
  '/store/open-visits': [rights.SEE_OPEN_VISITS, 'Open visits'],
  '/store/recommended-deletes': [rights.REVIEW_DELETES, 'Recommended for delete'],
  '/store/rep-customers': [rights.SEE_REP_CUSTOMERS, 'Rep Customers'],
  '/store/team': 'leads on',
  '/store/today-roster': [rights.SEE_ROSTER, 'Today roster'],
  '/store/transfer-customer': 'leads on',
  '/switch-store': ['everybody', 'Switch store'],
  '/sync': ['everybody', 'Sync'],
  '/tax-report': ['the screen asks', 'Tax calculator', '/reports'],
  '/top-customers': ['the screen asks', 'Sales by Customers', '/reports'],
  '/users': [rights.SEE_TEAM, 'Team'],
  '/walk-up-sale': [rights.SEE_ALL_ORDERS, 'Walk-up sale', '/orders'],
  '/warehouse': [rights.SEE_WAREHOUSES, 'Warehouse'],
  '/warehouse-list-report': [rights.SEE_ORDERS, 'Warehouse', '/orders'],
  '/warehouse/catalogue': [rights.SEE_WAREHOUSES, 'Product Catalogue', '/warehouse'],
  '/warehouse/create-supplier': [rights.SEE_WAREHOUSES, 'Suppliers', '/warehouse'],
  '/warehouse/inventory': [rights.SEE_WAREHOUSES, 'Warehouse stock', '/warehouse'],
  '/warehouse/stock-receive': [rights.SEE_WAREHOUSES, 'Deliveries', '/warehouse'],
  '/warehouse/stock-receive/create': [rights.RECEIVE_AT_WAREHOUSE, 'New delivery', '/warehouse'],
  '/warehouse/suppliers': [rights.SEE_STOCK, 'Suppliers', '/inventory'],
  '/warehouse/transfers': [rights.SEE_WAREHOUSES, 'Transfers', '/warehouse'],
  '/warehouse/transfers/[id]': [rights.SEE_WAREHOUSES, 'Transfer', '/warehouse'],
  '/warehouse/transfers/new': [rights.SEND_FROM_WAREHOUSE, 'New transfer', '/warehouse'],
  '/warehouse/units/[id]': [rights.CHANGE_UNITS, 'Unit settings', '/warehouse'],

  // In the Control Centre
  '/merchant': ['everybody', 'Organisation'],
  '/merchant/add-product': [rights.ADD_PRODUCTS, 'Create Product'],
  '/merchant/archive': [rights.SEE_BUSINESS, 'Legacy screens'],
  '/merchant/bulk': [rights.IMPORT_PRODUCTS, 'Bulk upload'],
  '/merchant/catalog-listings': [rights.SEE_BUSINESS_PRODUCTS, 'Catalog listings'],
  '/merchant/catalogs': [rights.SEE_CATALOGS, 'Catalogs'],
  '/merchant/catalogs/[catalogId]': [rights.SEE_CATALOGS, 'Catalog products', '/merchant/catalogs'],
  '/merchant/classify': [rights.CHANGE_PRODUCTS, 'Classify'],
  '/merchant/demo-hub': [rights.SEE_BUSINESS_SETUP, 'Organisation'],
  '/merchant/demo-hub/assets': [rights.SEE_BUSINESS_SETUP, 'Organisation'],
  '/merchant/demo-hub/outlets': [rights.SEE_BUSINESS_SETUP, 'Organisation'],
  '/merchant/device-support': ['everybody', 'Device & support'],
  '/merchant/devices': [rights.MANAGE_DEVICES, 'Devices'],
  '/merchant/field-stock': [rights.MANAGE_VANS, 'Van Inventory'],
  '/merchant/gallery': [rights.SEE_GALLERY, 'Image gallery'],
  '/merchant/insights': [rights.SEE_INSIGHTS, 'Insights'],
  '/merchant/institutions': [rights.MANAGE_INSTITUTIONS, 'Buyer institutions'],
  '/merchant/merchant-hub': [rights.SEE_BUSINESS_SETUP, 'Manage'],
  '/merchant/merchant-hub/assets': [rights.SEE_BUSINESS_SETUP, 'Manage', '/merchant/merchant-hub'],
  '/merchant/merchant-hub/outlets': [rights.OUTLET_SETTINGS, 'Outlet settings', '/merchant/merchant-hub'],
  '/merchant/outlet-assets': [rights.OUTLET_SETTINGS, 'Outlet assets'],
  '/merchant/outlets': [rights.OUTLET_SETTINGS, 'Outlets'],
  '/merchant/outlets/[storeId]': [rights.OUTLET_SETTINGS, 'Outlet setup', '/merchant/outlets'],
  '/merchant/outlets/create': [rights.ADD_OUTLET, 'Add outlet', '/merchant/outlets'],
  '/merchant/partners': [rights.SEE_PARTNERS, 'Partners'],
  '/merchant/partners/[id]': [rights.SEE_PARTNERS, 'Partner', '/merchant/partners'],
  '/merchant/partners/[id]/benefit-card': [rights.SEE_PARTNERS, 'Partner', '/merchant/partners'],
  '/merchant/partners/[id]/edit': [rights.SEE_PARTNERS, 'Edit partner', '/merchant/partners'],
  '/merchant/partners/[id]/sub-partner/create': [rights.SEE_PARTNERS, 'Sub-partner', '/merchant/partners'],
  '/merchant/partners/approvals': [rights.SEE_PARTNERS, 'Approvals', '/merchant/partners'],
  '/merchant/partners/benefits': [rights.SEE_PARTNERS, 'Partner benefits', '/merchant/partners'],
  '/merchant/partners/create': [rights.SEE_PARTNERS, 'New partner', '/merchant/partners'],
  '/merchant/partners/invitations': [rights.SEE_PARTNERS, 'Invitations', '/merchant/partners'],
  '/merchant/partners/members': [rights.SEE_PARTNERS, 'Membership', '/merchant/partners'],
  '/merchant/partners/sales': [rights.SEE_PARTNERS, 'Partner sales', '/merchant/partners'],
  '/merchant/partners/till-preview': [rights.SEE_PARTNERS, 'Till preview', '/merchant/partners'],
  '/merchant/price-book': [rights.CHANGE_PRODUCTS, 'Organisation'],
  '/merchant/price-books': [rights.SEE_PRICE_BOOKS, 'Price books'],
  '/merchant/price-books/[bookId]': [rights.SEE_PRICE_BOOKS, 'Book prices', '/merchant/price-books'],
  '/merchant/price-update': [rights.CHANGE_PRODUCTS, 'Update prices'],
  '/merchant/products': [rights.SEE_BUSINESS_PRODUCTS, 'Products'],
  '/merchant/profile': [rights.SEE_BUSINESS, 'Organisation'],
  '/merchant/reports': [rights.SEE_REPORTS, 'Reports & Analytics'],
  '/merchant/reports/[id]': [rights.SEE_REPORTS, 'Reports & Analytics', '/merchant/reports'],
  '/merchant/reports/agreed-prices': [rights.SEE_AGREED_PRICES, 'Agreed prices', '/merchant/reports'],
  '/merchant/reports/fiscal_inbox': [rights.SEE_FISCAL_INBOX, 'Fiscal inbox', '/merchant/reports'],
  '/merchant/reports/low-stock': [rights.SEE_REPORTS, 'Reports & Analytics', '/merchant/reports'],
  '/merchant/reports/sales-summary': [rights.SEE_REPORTS, 'Reports & Analytics', '/merchant/reports'],
  '/merchant/reports/sold-outside-listing': [rights.SEE_REPORTS, 'Sold outside listing', '/merchant/reports'],
  '/merchant/roles': [rights.MANAGE_ROLES, 'Role packs'],
  '/merchant/sourcing': [rights.SEE_SOURCING, 'Sourcing'],
  '/merchant/sourcing/purchases': [rights.SEE_SOURCING, 'Purchases', '/merchant/sourcing'],
  '/merchant/sourcing/store/[id]': [rights.SEE_SOURCING, 'Seller', '/merchant/sourcing'],
  '/merchant/suppliers': [rights.MANAGE_SUPPLIERS, 'Suppliers'],
  '/merchant/suppliers/[supplierId]': [rights.MANAGE_SUPPLIERS, 'Edit supplier', '/merchant/suppliers'],
  '/merchant/suppliers/new': [rights.MANAGE_SUPPLIERS, 'New supplier', '/merchant/suppliers'],
  '/merchant/team': [rights.SEE_TEAM, 'Team'],
  '/merchant/warehouses': [rights.SEE_WAREHOUSES, 'Warehouses'],
  '/merchant/warehouses/create': [rights.SEE_WAREHOUSES, 'New Warehouse', '/merchant/warehouses'],
};

/**
 * Built once at module load, as the lookups are frequent. Each bracketed name becomes one
 * non-empty segment: '/merchant/partners/[id]/edit' turns into ^/merchant/partners/[^/]+/edit$,
 * which matches '/merchant/partners/42/edit' but neither '/merchant/partners/42' nor
 * '/merchant/partners/42/7/edit'. The anchors keep a short address from matching the start of a
 * longer one. The replacement knows names of letters, digits and underscores, so a catch-all such
 * as '[...rest]' would not be turned into a segment. Where two patterns fit the same path, the one
 * whose row stands first in PAGES wins.
 */
const WITH_PARAMS = Object.keys(PAGES)
  .filter((address) => address.includes('['))
  .map((address) => ({ address, pattern: new RegExp(`^${address.replace(/\[\w+\]/g, '[^/]+')}$`) }));

/** Of any path, with or without group and query. Asked for every entry of a menu at each of its drawings. */
function addressOf(path: string): PageAddress | undefined {
  // The keys of PAGES carry no group, so a path such as '/(tabs)/users' has to lose its group
  // before it can be found as '/users'. The lookups in this module all pass through here, which
  // lets callers hand over an href from a menu or the path of a route without preparing it first.
  const bare = barePath(path);
  // The exact key must be tried before the patterns, because a fixed word also fits a parameter.
  // '/warehouse/transfers/new' has its own row with SEND_FROM_WAREHOUSE, yet it matches the
  // pattern of '/warehouse/transfers/[id]' too, whose row asks for SEE_WAREHOUSES. With the order
  // reversed, the page would get the wrong right and the title 'Transfer' in place of 'New
  // transfer'. An address in its bracketed form, such as '/product/[id]', is a key itself and is
  // found by the first test. A path that fits neither way gives undefined.
  const address = bare in PAGES ? bare : WITH_PARAMS.find(({ pattern }) => pattern.test(bare))?.address;
  // Object.keys yields plain strings, so the compiler can't see that the value is a key of PAGES.
  // The cast holds because both branches draw on that table: one has just tested the key, the
  // other returns an address taken from it.
  return address as PageAddress | undefined;
}

/**
 * Gives the tuple of a page, or undefined in three cases that the result doesn't tell apart: the
 * path is unknown, the page is a 'way in', or it 'leads on'. So '/cart' gives its tuple, while
 * '/otp', '/devices' and a mistyped address give undefined. A caller that has to know whether the
 * page exists must ask addressOf as well, as mayOpen does.
 */
function rowOf(path: string) {
  const address = addressOf(path);
  // The keys all start with a slash and are therefore truthy, so the && stops for undefined alone
  // and passes it on without indexing the table.
  const page = address && PAGES[address];
  // The strings have to be sorted out here, because they can be indexed just like a tuple:
  // position 1 of 'way in' is the letter 'a', which titleOf would otherwise return as the title of
  // '/otp'.
  return typeof page === 'object' ? page : undefined;
}

/** What the router asks for before it shows the page. */
export function rightOfPath(path: string): Gate | undefined {
  // undefined means that the router has no right to ask for, not that the page exists or is open
  // to everybody: '/help', '/agents' and an unknown path all give it. mayOpen builds on this. For
  // '/cart' the Gate's answer stands, and a false is kept, since ?? replaces just null and
  // undefined. For '/help' there is no Gate, so the existence of the address decides and the
  // result is true. For an unknown path the same test gives false. For '/agents' it gives true,
  // and the screen does its own asking.
  const entry = rowOf(path)?.[0];
  // The two words that may stand in place of a Gate are strings, so typeof filters them out.
  // Without this test the router would receive 'everybody' as if it were a Gate and fail on
  // calling allows. A new word added to the tuple's first element is treated the same way: no Gate
  // for the router, and a menu may offer the page.
  return typeof entry === 'object' ? entry : undefined;
}

/** A menu may also offer a page that asks for itself. */
export const mayOpen = (path: Path, can: PermissionCheck): boolean =>
  rightOfPath(path)?.allows(can) ?? addressOf(path) !== undefined;

/**
 * Pages without a tuple and unknown paths get the empty title, so a caller can render the result
 * without a test for undefined. Titles are not unique: '/bayloft/ledger' and '/bayloft/movements'
 * are both 'Movements', so a title can't serve as a key. A parameter doesn't enter into it either:
 * '/product/7' and '/product/8' both give 'Product', by way of the pattern for '/product/[id]'.
 */
export const titleOf = (path: string): string => rowOf(path)?.[1] ?? '';

/** The menu's entry for a page that has none of its own. */
export const pageAbove = (path: string): EntryAddress | undefined => rowOf(path)?.[2];

/** The address of the menu's entry that is marked on this page. */
export const menuEntryOf = (path: string): PageAddress | undefined => pageAbove(path) ?? addressOf(path);
