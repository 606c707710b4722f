// What the menu of an outlet offers, and to whom.
import type { Path } from '#platform/navigation.ts';
import { canManageFieldActivities } from '#services/auth/permissions/field-grants.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { normalizeNavPath, SWITCH_STORE_HREF } from '#services/navigation/paths.ts';
import type { Attention } from '#state/attention-store.ts';
import { mayOpen, titleOf } from '../routing/pages.ts';
import type { DrawerOption, DrawerSection } from './menu-model.ts';
import type { NavIconName } from './nav-icons.tsx';

/**
 * `debts` is more than a link: whoever may not open it is not offered the Collections group at
 * all, cheques included.
 */
export const COLLECTIONS_ROUTES = { debts: '/payment-follow-up-report', cheques: '/cheques-report' } as const;

/**
 * `home` likewise decides whether the Partners group is offered, so another path there can change
 * who sees it.
 */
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

/**
 * Whole paths, not prefixes: `includes` looks for the normalised path exactly as it is written
 * here.
 */
const TILL_PATHS = ['/store', '/orders', '/sales', '/customers', '/settings', '/serve'];

/** A member without a job may not stay on the till's screens. */
export const bareTeamMemberMustLeavePath = (path: string): boolean => TILL_PATHS.includes(normalizeNavPath(path));

/**
 * Everything that differs between members and outlets is handed in, so the tests can try any mix.
 * The field workspace's lists make no use of `isBareTeamMember` and `supportsInstitutions`.
 */
export interface MenuContext {
  inField: boolean;
  isBareTeamMember: boolean;
  canOpenMerchantHome: boolean;
  canSwitchStore: boolean;
  supportsInstitutions: boolean;
  /**
   * Asked twice: for the conditions in the lists, and again for each page in `openTo`.
   */
  can: PermissionCheck;
  attention: Attention;
}

/**
 * The lists below write `condition && link(...)`, which leaves a `false` where the condition
 * fails.
 */
type Offered = DrawerOption | false;

/**
 * TypeScript reads a type guard out of this comparison, so the result is a `DrawerOption[]`
 * without a cast.
 */
const offered = (options: Offered[]) => options.filter((option) => option !== false);

/** It goes by the page's title, unless `more` has a shorter label. */
const link = (key: string, icon: NavIconName, href: Path, more?: Partial<DrawerOption>): DrawerOption => ({
  key,
  label: titleOf(href),
  icon,
  href,
  ...more,
});

/**
 * Sets no `href`, so `isOptionActive` marks a group by its children, and `openTo` removes it when
 * none of them is left.
 */
const group = (
  key: string,
  label: string,
  icon: NavIconName,
  children: Offered[],
  more?: Partial<DrawerOption>,
): DrawerOption => ({
  key,
  label,
  icon,
  children: offered(children),
  ...more,
});

/**
 * A function, because its count changes. Entries without a count can be constants.
 */
const messages = ({ unreadMessages }: Attention) =>
  link('messages', 'chatbubble-ellipses-outline', '/messages', { badgeCount: unreadMessages });

/**
 * Built once and used in both workspaces' menus, so no option may be changed in place. `titleOf`
 * runs while this module loads and needs the page titles by then.
 */
const PRINTERS = link('printers', 'print-outline', '/printer-settings');

/**
 * The group carries the sum of its children's counts: 3 follow-ups and 2 open cheques put 5 on
 * Collections.
 */
function collections({ paymentFollowUps, openCheques }: Attention): DrawerOption {
  const children = [
    link('collections-debts', 'cash-outline', COLLECTIONS_ROUTES.debts, { badgeCount: paymentFollowUps }),
    link('collections-cheques', 'document-text-outline', COLLECTIONS_ROUTES.cheques, { badgeCount: openCheques }),
  ];
  return group('collections', 'Collections', 'wallet-outline', children, {
    badgeCount: paymentFollowUps + openCheques,
  });
}

/**
 * The stock alerts stand on the group and again on `stock-levels`. It is one count shown in two
 * places, so the two must not be added up.
 */
const inventory = ({ attention }: MenuContext) =>
  group(
    'inventory',
    'Inventory',
    'nav-inventory',
    [
      link('inventory-home', 'grid-outline', '/products'),
      link('stock-levels', 'cube-outline', '/inventory', {
        hint: 'How much is left',
        badgeCount: attention.stockAlerts,
      }),
      link('bayloft', 'layers-outline', '/bayloft', { hint: 'Where it lies' }),
      link('receive-stock', 'archive-outline', '/bayloft/receive'),
      link('count-stock', 'clipboard-outline', '/bayloft/count'),
      link('transfer-stock', 'swap-horizontal-outline', '/bayloft/transfer'),
    ],
    // What a beginner looks for first lies folded away under it.
    { hint: 'Products, stock', badgeCount: attention.stockAlerts },
  );

/**
 * Offered as a whole to those who may open `/store/field-plan`, which is the child labelled
 * Targets and not the first in the list. The other children still pass their own check in
 * `openTo`.
 */
const FIELD_ACTIVITIES = group('field-plan', 'Field Activities', 'map-outline', [
  link('field-plan-open-visits', 'walk-outline', '/store/open-visits'),
  link('field-plan-today-roster', 'sunny-outline', '/store/today-roster'),
  link('agent-map', 'location-outline', '/agent-map'),
  link('field-plan-ledger', 'reader-outline', '/store/field-ledger', { label: 'Ledger' }),
  link('field-plan-visit-collections', 'cash-outline', '/field-visit-collections'),
  link('field-plan-gallery', 'images-outline', '/field-merchandising-gallery'),
  link('field-plan-hub', 'flag-outline', '/store/field-plan', { label: 'Targets' }),
  link('field-plan-customers', 'people-outline', '/store/rep-customers'),
  link('field-plan-cover', 'umbrella-outline', '/store/cover-customers'),
  link('field-plan-recommended-deletes', 'flag-outline', '/store/recommended-deletes'),
  link('field-stocks', 'nav-van', '/store/field-stock'),
]);

/**
 * Seen only inside the Reports group, by somebody who may manage field activities.
 */
const FIELD_REPORTS = [
  link('reports-field-agent-scoreboard', 'trophy-outline', '/field-agent-scoreboard-report'),
  link('reports-field-agent-run', 'walk-outline', '/field-agent-run-report'),
  link('reports-field-agent-no-sale', 'close-circle-outline', '/field-agent-no-sale-report'),
  link('reports-field-targets', 'flag-outline', '/field-target-report'),
  link('reports-field-merchandising', 'albums-outline', '/field-merchandising-report'),
  link('reports-field-stock-count', 'clipboard-outline', '/field-stock-count-report'),
];

/**
 * Gives one of two shapes. Without the right to manage field activities there is a single link to
 * `/reports`; with it, a group that holds the same page and the field reports.
 */
function reports(can: PermissionCheck): DrawerOption {
  if (!canManageFieldActivities(can)) return link('reports-home', 'bar-chart-outline', '/reports');
  // Keeps the key of the plain link, while the group around it has a key of its own, so the two
  // never clash.
  const home = link('reports-home', 'bar-chart-outline', '/reports', { label: 'All reports' });
  return group('reports-menu', 'Reports', 'bar-chart-outline', [home, ...FIELD_REPORTS]);
}

const PARTNERS = group('partners', 'Partners', 'ribbon-outline', [
  link('partners-home', 'ribbon-outline', PARTNERS_ROUTES.home, { label: 'All partners' }),
  link('partners-members', 'people-outline', PARTNERS_ROUTES.members),
  link('partners-invitations', 'mail-outline', PARTNERS_ROUTES.invitations),
  link('partners-price-books', 'book-outline', PARTNERS_ROUTES.priceBooks),
  link('partners-benefits', 'gift-outline', PARTNERS_ROUTES.benefits),
  link('partners-approvals', 'checkmark-done-outline', PARTNERS_ROUTES.approvals),
  link('partners-sales', 'cash-outline', PARTNERS_ROUTES.sales),
  link('partners-till-preview', 'eye-outline', PARTNERS_ROUTES.tillPreview),
]);

/**
 * Depends on the `payments` permission and not on one of its pages, unlike Partners and Field
 * Activities.
 */
const PAYOUTS = group('payouts', 'Payouts', 'card-outline', [
  link('payouts-holds', 'hourglass-outline', PAYOUTS_ROUTES.holds, { label: 'Holds' }),
  link('payouts-history', 'time-outline', PAYOUTS_ROUTES.history, { label: 'History' }),
  link('payouts-attention', 'alert-circle-outline', PAYOUTS_ROUTES.attention, { label: 'Needs attention' }),
  link('payouts-activity', 'pulse-outline', PAYOUTS_ROUTES.activity, { label: 'Activity' }),
]);

/**
 * Makes three lists, of which the first normally becomes the rail. An entry put into `daily`
 * therefore shows in the collapsed menu too.
 */
function tillSections(context: MenuContext): DrawerSection[] {
  const { can, attention, isBareTeamMember } = context;
  // A rule beside `can`: it takes orders, sales, customers, printers and settings from a member
  // without a job, whatever their permissions say.
  const hasJob = !isBareTeamMember;
  // An entry without a condition, such as `store`, is not thereby for everybody, as `openTo` still
  // drops it for those whom its page refuses.
  const daily = [
    link('store', 'storefront-outline', '/store'),
    hasJob && link('orders', 'reader-outline', '/orders', { badgeCount: attention.newOrders }),
    hasJob && link('sales', 'nav-sales', '/sales'),
    hasJob && link('customers', 'people-outline', '/customers'),
    mayOpen(COLLECTIONS_ROUTES.debts, can) && collections(attention),
    mayOpen('/inventory', can) && inventory(context),
    can('reports', 'view_sales') && link('day-close', 'calculator-outline', '/day-close'),
    mayOpen('/reports', can) && reports(can),
  ];
  // Institutions has to pass three checks: the outlet supports them, `/merchant/institutions` may
  // be opened, and so may `/institutions`, where the entry leads.
  const managing = [
    link('home', 'home-outline', '/home'),
    link('warehouse', 'file-tray-stacked-outline', '/warehouse'),
    mayOpen('/store/field-plan', can) && FIELD_ACTIVITIES,
    mayOpen(PARTNERS_ROUTES.home, can) && PARTNERS,
    context.supportsInstitutions &&
      mayOpen('/merchant/institutions', can) &&
      link('institutions', 'business-outline', '/institutions', { label: 'Institutions' }),
    can('payments', 'view_history') && PAYOUTS,
    link('promotions', 'pricetags-outline', '/promotions'),
    link('users', 'id-card-outline', '/users'),
  ];
  // For a member without a job, messages, notifications and help are what this list has left.
  const general = [
    messages(attention),
    link('notifications', 'notifications-outline', '/notifications', { badgeCount: attention.unreadNotifications }),
    hasJob && PRINTERS,
    hasJob && link('settings', 'settings-outline', '/settings'),
    link('help', 'help-circle-outline', '/help'),
  ];
  return [
    { options: offered(daily) },
    { title: 'Outlet', options: offered(managing) },
    { title: 'General', options: offered(general) },
  ];
}

/**
 * Some keys are those of the till's menu, but the pages can differ: `customers` opens
 * `/customer-lookup` here, and `standsFor` keeps it marked on `/customers`.
 */
const fieldSections = ({ attention }: MenuContext): DrawerSection[] => [
  {
    title: 'Field workspace',
    options: [
      link('agents-home', 'home-outline', '/home'),
      link('sales', 'nav-sales', '/sales'),
      link('customers', 'people-outline', '/customer-lookup', { standsFor: ['/customers'] }),
      link('field-stock', 'nav-van', '/field-stock', { standsFor: ['/store/field-stock'] }),
      link('orders', 'list-outline', '/orders'),
      PRINTERS,
    ],
  },
  {
    title: 'Catalog & comms',
    options: [link('inventory-home', 'grid-outline', '/products'), messages(attention)],
  },
  {
    title: 'Field activities',
    options: [link('field-own-reports', 'analytics-outline', '/field-own-reports')],
  },
];

/** Without the pages that would refuse them, whatever the lists above offer. */
const openTo = (can: PermissionCheck, options: DrawerOption[]): DrawerOption[] =>
  options
    .filter(({ href }) => !href || mayOpen(href, can))
    .map((option) => (option.children ? { ...option, children: openTo(can, option.children) } : option))
    .filter(({ children }) => children?.length !== 0);

/** The rail shows the first section that is the day's work; the rest shows once the navigation is opened. */
export function buildRetailDrawerSections(context: MenuContext) {
  // These two depend on their flags alone, since they do not go through `openTo`, and they are
  // left out of the rail.
  const waysOut = offered([
    context.canSwitchStore && link('select-outlet', 'swap-horizontal-outline', SWITCH_STORE_HREF),
    context.canOpenMerchantHome && link('control-centre', 'business-outline', '/merchant', { label: 'Control Centre' }),
  ]);
  // The order matters: refused options go first, then the sections this has emptied. Otherwise a
  // title could stand over nothing, and the rail could get an empty section although a later one
  // has entries.
  const work = (context.inField ? fieldSections : tillSections)(context)
    .map((section) => ({ ...section, options: openTo(context.can, section.options) }))
    .filter(({ options }) => options.length > 0);
  // With three sections left, the rail gets one and the wide menu four, counting the ways out.
  // `slice` gives an empty rail when no section is left, where `work[0]` would be undefined.
  return { rail: work.slice(0, 1), wide: [{ options: waysOut }, ...work] };
}
