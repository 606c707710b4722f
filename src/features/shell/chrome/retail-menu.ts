// What the menu of an outlet offers, and to whom.
import type { Path } from '#platform/navigation.ts';
import { canManageFieldActivities } from '#services/auth/permissions/field-grants.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { normalizeNavPath, SWITCH_STORE_HREF } from '#services/navigation/paths.ts';
import { defaultFulfilmentMode, ordersParentMatchRoutes } from '#services/sales/fulfillment/mode.ts';
import type { Attention } from '#stores/attention-store.ts';
import type { FulfilmentMode } from '#stores/fulfillment-mode-store.ts';
import { mayOpen } from '../routing/route-rights.ts';
import type { DrawerOption, DrawerSection } from './menu-model.ts';
import type { NavIconName } from './nav-icons.tsx';

export const COLLECTIONS_ROUTES = { debts: '/payment-follow-up-report', cheques: '/cheques-report' } as const;

export const PARTNERS_ROUTES = {
  home: '/partners',
  members: '/partners/members',
  invitations: '/partners/invitations',
  priceBooks: '/merchant/price-books',
  benefits: '/partners/benefits',
  approvals: '/partners/approvals',
  sales: '/partners/sales',
  tillPreview: '/partners/till-preview',
} as const;

export const PAYOUTS_ROUTES = {
  holds: '/escrow-payout-report',
  history: '/escrow-history-report',
  attention: '/escrow-attention-report',
  activity: '/escrow-activity-report',
} as const;

const TILL_PATHS = ['/store', '/orders', '/sales', '/customers', '/settings', '/serve'];

/** A member without a job may not stay on the till's screens. */
export const bareTeamMemberMustLeavePath = (path: string): boolean => TILL_PATHS.includes(normalizeNavPath(path));

export interface MenuContext {
  inField: boolean;
  isBareTeamMember: boolean;
  canOpenMerchantHome: boolean;
  canSwitchStore: boolean;
  supportsInstitutions: boolean;
  can: PermissionCheck;
  attention: Attention;
  fulfilmentMode?: FulfilmentMode;
}

type Offered = DrawerOption | false;

const offered = (options: Offered[]) => options.filter((option) => option !== false);

const link = (
  key: string,
  label: string,
  icon: NavIconName,
  href: Path,
  more?: Partial<DrawerOption>,
): DrawerOption => ({
  key,
  label,
  icon,
  href,
  matchRoutes: [href],
  ...more,
});

const group = (
  key: string,
  label: string,
  icon: NavIconName,
  children: Offered[],
  badgeCount?: number,
): DrawerOption => ({
  key,
  label,
  icon,
  children: offered(children),
  badgeCount,
});

const messages = ({ unreadMessages }: Attention) =>
  link('messages', 'Messages', 'chatbubble-ellipses-outline', '/messages', { badgeCount: unreadMessages });

const PRINTERS = link('printers', 'Printers', 'print-outline', '/printer-settings', {
  matchRoutes: ['/printer-settings', '/add-printer'],
});

function collections({ paymentFollowUps, openCheques }: Attention): DrawerOption {
  const children = [
    link('collections-debts', 'Outstanding', 'cash-outline', COLLECTIONS_ROUTES.debts, {
      badgeCount: paymentFollowUps,
    }),
    link('collections-cheques', 'Cheques', 'document-text-outline', COLLECTIONS_ROUTES.cheques, {
      badgeCount: openCheques,
    }),
  ];
  return group('collections', 'Collections', 'wallet-outline', children, paymentFollowUps + openCheques);
}

const inventory = ({ can, attention }: MenuContext) =>
  group(
    'inventory',
    'Inventory',
    'nav-inventory',
    [
      link('inventory-home', 'Products', 'grid-outline', '/products', { matchRoutes: ['/products', '/product/'] }),
      link('stock-levels', 'Stock', 'cube-outline', '/inventory', {
        matchRoutes: ['/(tabs)/inventory'],
        badgeCount: attention.stockAlerts,
      }),
      mayOpen('/bayloft', can) && link('bayloft', 'Bayloft', 'layers-outline', '/bayloft'),
    ],
    attention.stockAlerts,
  );

const FIELD_ACTIVITIES = group('field-plan', 'Field Activities', 'map-outline', [
  link('field-plan-open-visits', 'Open visits', 'walk-outline', '/store/open-visits'),
  link('field-plan-today-roster', 'Today roster', 'sunny-outline', '/store/today-roster'),
  link('agent-map', 'Rep map', 'location-outline', '/agent-map'),
  link('field-plan-ledger', 'Ledger', 'reader-outline', '/store/field-ledger'),
  link('field-plan-visit-collections', 'Visit collections', 'cash-outline', '/field-visit-collections'),
  link('field-plan-gallery', 'Shelf photos', 'images-outline', '/field-merchandising-gallery'),
  link('field-plan-hub', 'Targets', 'flag-outline', '/store/field-plan'),
  link('field-plan-customers', 'Rep Customers', 'people-outline', '/store/rep-customers'),
  link('field-plan-cover', 'Assignment', 'umbrella-outline', '/store/cover-customers', {
    matchRoutes: ['/store/cover-customers', '/store/transfer-customer'],
  }),
  link('field-plan-recommended-deletes', 'Recommended for delete', 'flag-outline', '/store/recommended-deletes'),
  link('field-stocks', 'Van Inventory', 'nav-van', '/store/field-stock'),
]);

const FIELD_REPORTS = [
  link('reports-field-agent-scoreboard', 'Rep scoreboard', 'trophy-outline', '/field-agent-scoreboard-report'),
  link('reports-field-agent-run', 'Rep runs', 'walk-outline', '/field-agent-run-report'),
  link('reports-field-agent-no-sale', 'No-sale visits', 'close-circle-outline', '/field-agent-no-sale-report'),
  link('reports-field-targets', 'Targets', 'flag-outline', '/field-target-report'),
  link('reports-field-merchandising', 'Merchandising', 'albums-outline', '/field-merchandising-report'),
  link('reports-field-stock-count', 'Stock counts', 'clipboard-outline', '/field-stock-count-report'),
];

function reports(can: PermissionCheck): DrawerOption {
  if (!canManageFieldActivities(can))
    return link('reports-home', 'Reports', 'bar-chart-outline', '/reports', { matchRoutes: [] });
  const home = link('reports-home', 'All reports', 'bar-chart-outline', '/reports', { matchRoutes: [] });
  return group('reports-menu', 'Reports', 'bar-chart-outline', [home, ...FIELD_REPORTS]);
}

const PARTNERS = group('partners', 'Partners', 'ribbon-outline', [
  link('partners-home', 'All partners', 'ribbon-outline', PARTNERS_ROUTES.home, { matchRoutes: [] }),
  link('partners-members', 'Membership', 'people-outline', PARTNERS_ROUTES.members),
  link('partners-invitations', 'Invitations', 'mail-outline', PARTNERS_ROUTES.invitations),
  link('partners-price-books', 'Price books', 'book-outline', PARTNERS_ROUTES.priceBooks),
  link('partners-benefits', 'Partner benefits', 'gift-outline', PARTNERS_ROUTES.benefits),
  link('partners-approvals', 'Approvals', 'checkmark-done-outline', PARTNERS_ROUTES.approvals),
  link('partners-sales', 'Partner sales', 'cash-outline', PARTNERS_ROUTES.sales),
  link('partners-till-preview', 'Till preview', 'eye-outline', PARTNERS_ROUTES.tillPreview),
]);

const PAYOUTS = group('payouts', 'Payouts', 'card-outline', [
  link('payouts-holds', 'Holds', 'hourglass-outline', PAYOUTS_ROUTES.holds),
  link('payouts-history', 'History', 'time-outline', PAYOUTS_ROUTES.history),
  link('payouts-attention', 'Needs attention', 'alert-circle-outline', PAYOUTS_ROUTES.attention),
  link('payouts-activity', 'Activity', 'pulse-outline', PAYOUTS_ROUTES.activity),
]);

function tillSections(context: MenuContext): DrawerSection[] {
  const { can, attention, isBareTeamMember } = context;
  const hasJob = !isBareTeamMember;
  const daily = [
    mayOpen('/store', can) && link('store', 'Register', 'storefront-outline', '/store'),
    hasJob &&
      mayOpen('/orders', can) &&
      link('orders', 'Orders', 'reader-outline', '/orders', {
        badgeCount: attention.newOrders,
        matchRoutes: ordersParentMatchRoutes(context.fulfilmentMode ?? defaultFulfilmentMode()),
      }),
    hasJob && mayOpen('/sales', can) && link('sales', 'Sales', 'nav-sales', '/sales'),
    hasJob && mayOpen('/customers', can) && link('customers', 'Customers', 'people-outline', '/customers'),
    mayOpen(COLLECTIONS_ROUTES.debts, can) && collections(attention),
    mayOpen('/inventory', can) && inventory(context),
    mayOpen('/reports', can) && reports(can),
  ];
  const managing = [
    link('home', 'Home', 'home-outline', '/home'),
    mayOpen('/warehouse', can) && link('warehouse', 'Warehouse', 'file-tray-stacked-outline', '/warehouse'),
    mayOpen('/store/field-plan', can) && FIELD_ACTIVITIES,
    mayOpen(PARTNERS_ROUTES.home, can) && PARTNERS,
    context.supportsInstitutions &&
      mayOpen('/merchant/institutions', can) &&
      link('institutions', 'Institutions', 'business-outline', '/institutions'),
    can('payments', 'view_history') && PAYOUTS,
    mayOpen('/promotions', can) && link('promotions', 'Promotions', 'pricetags-outline', '/promotions'),
    mayOpen('/users', can) && link('users', 'Team', 'id-card-outline', '/users'),
  ];
  const general = [
    messages(attention),
    link('notifications', 'Notifications', 'notifications-outline', '/notifications', {
      badgeCount: attention.unreadNotifications,
    }),
    hasJob && PRINTERS,
    hasJob && link('settings', 'Settings', 'settings-outline', '/settings'),
    link('help', 'Help', 'help-circle-outline', '/help'),
  ];
  return [
    { options: offered(daily) },
    { title: 'Outlet', options: offered(managing) },
    { title: 'General', options: offered(general) },
  ];
}

const fieldSections = ({ can, attention }: MenuContext): DrawerSection[] => [
  {
    title: 'Field workspace',
    options: offered([
      link('agents-home', 'Home', 'home-outline', '/home', { matchRoutes: ['/home', '/agents'] }),
      mayOpen('/sales', can) && link('sales', 'Sales', 'nav-sales', '/sales'),
      mayOpen('/customer-lookup', can) && link('customers', 'Customers', 'people-outline', '/customer-lookup'),
      link('field-stock', 'Van Inventory', 'nav-van', '/field-stock'),
      link('orders', 'Orders', 'list-outline', '/orders'),
      PRINTERS,
    ]),
  },
  {
    title: 'Catalog & comms',
    options: [
      link('inventory-home', 'Products', 'grid-outline', '/products', { matchRoutes: ['/products', '/product/'] }),
      messages(attention),
    ],
  },
  {
    title: 'Field activities',
    options: offered([
      mayOpen('/field-own-reports', can) &&
        link('field-own-reports', 'My reports', 'analytics-outline', '/field-own-reports'),
    ]),
  },
];

/** The rail shows the first section that is the day's work; the rest shows once the navigation is opened. */
export function buildRetailDrawerSections(context: MenuContext) {
  const waysOut = offered([
    context.canSwitchStore && link('select-outlet', 'Switch store', 'swap-horizontal-outline', SWITCH_STORE_HREF),
    context.canOpenMerchantHome && link('control-centre', 'Control Centre', 'business-outline', '/merchant'),
  ]);
  const work = (context.inField ? fieldSections : tillSections)(context).filter(({ options }) => options.length > 0);
  return { rail: work.slice(0, 1), wide: [{ options: waysOut }, ...work] };
}
