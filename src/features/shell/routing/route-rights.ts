// Which right an address needs. Menus and router both ask here, so a typed address meets the same gate as the menu.

import { type Gate, needs } from '#features/shared/permission-gate.tsx';
import type { Right } from '#lib/trade/rights.ts';
import { canDrillToFieldLedger, canManageFieldActivities } from '#services/auth/permissions/field-grants.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { DUTY_DAY_COPY } from '#services/field/duty/duty-copy.ts';
import { canOpenStoreFieldReports, hasFieldReports } from '#services/field/reports/access.ts';
import { canForceEndVisits } from '#services/field/visits/visit.ts';
import { branchOf } from '#services/navigation/paths.ts';

/** Of the built-in roles only the owner holds it. */
const needsOwner = (right: Right, to: string): Gate => ({
  ...needs(right, to),
  refusal: `You do not have permission to ${to}. Ask the owner.`,
});

const FIELD_MANAGER: Gate = { allows: canManageFieldActivities, to: 'manage field activities' };

export const MANAGE_VANS: Gate = {
  ...FIELD_MANAGER,
  refusal: 'Van Inventory needs the manage Sales Reps permission.',
};

const REPORT_VIEWS: Right[] = [
  'reports:view_sales',
  'reports:view_inventory',
  'reports:view_financial',
  'reports:view_staff',
];

export const OUTLET_SETTINGS = needs('settings:read', "see an outlet's settings");

const SELL: Gate = { allows: (can) => can('sales', 'create') && can('payments', 'process'), to: 'sell at this till' };

/** A path covers all below it, and the first match holds. */
const ROUTE_RIGHTS: [paths: string[], right: Gate][] = [
  [['/cart', '/checkout'], SELL],
  [['/orders', '/serve', '/packing', '/counter-mode', '/counter-chit'], needs('orders:read', 'see orders')],
  [['/packing-list-report', '/warehouse-list-report', '/delivery-schedule-report'], needs('orders:read', 'see orders')],
  [['/payment-follow-up-report', '/cheques-report'], needs('payments:process', 'collect payments')],
  [['/sales', '/order-history-report', '/line-items-report'], needs(['sales:read', 'sales:read_all'], 'see sales')],
  [
    ['/orders-simple', '/walk-up-sale', '/single-fulfillment'],
    needs('orders:read_all', "see all of the outlet's orders"),
  ],
  [['/payment-issues'], needs('payments:refund', 'resolve payment issues')],
  [['/customers', '/customer-lookup', '/customer'], needs('customers:read', 'see customers')],
  [['/inventory', '/warehouse/suppliers'], needs('inventory:read', 'see stock')],
  [['/bayloft/receive'], needs(['inventory:adjust', 'warehouse:update'], 'receive stock')],
  [['/bayloft/count'], needs(['inventory:adjust', 'inventory:count', 'warehouse:update'], 'count stock')],
  [['/bayloft/transfer'], needs(['inventory:adjust', 'warehouse:transfer_out', 'agents:manage'], 'transfer stock')],
  [['/bayloft/low-stock'], needs('inventory:read', 'see stock')],
  [['/inventory-low-stock', '/inventory-reports', '/inventory-returns'], needs('inventory:read', 'see stock')],
  [['/inventory-isolation'], needs('inventory:adjust', 'view Isolation Depot')],
  [['/bayloft'], needs('inventory:adjust', 'adjust stock')],
  [['/warehouse/units'], needs('products:update', "change a product's units")],
  [['/warehouse/stock-receive/create'], needs('warehouse:update', 'receive stock')],
  [['/warehouse/transfers/new'], needs('warehouse:transfer_out', 'send stock from a warehouse')],
  [['/merchant/sourcing'], needs('warehouse:read', 'see the sourcing desk')],
  [['/warehouse', '/merchant/warehouses'], needs('warehouse:read', 'see warehouses')],
  [['/legacy-sales-records'], needs('settings:read', 'compare the sales records')],
  [['/merchant/reports/agreed-prices'], needs('reports:view_financial', 'see agreed prices')],
  [['/merchant/reports/fiscal_inbox'], needs('reports:view_financial', 'see the fiscal inbox')],
  [['/reports', '/merchant/reports'], needs(REPORT_VIEWS, 'see reports')],
  [['/merchant/insights'], needs('reports:view_sales', 'see reports')],
  [['/agent-map'], { allows: canOpenStoreFieldReports, to: 'see the map of the Sales Reps' }],
  [
    ['/store/field-plan'],
    {
      ...FIELD_MANAGER,
      refusal:
        'Setting team, product, and route targets needs the Sales Reps manage permission. Ask an owner or manager to update your job.',
    },
  ],
  [
    ['/store/open-visits'],
    {
      allows: canForceEndVisits,
      to: 'see open visits',
      refusal: 'Force-ending a leftover visit needs visits:read_all or agents:manage. Ask an owner or manager.',
    },
  ],
  [
    ['/store/today-roster'],
    { allows: canForceEndVisits, to: 'see the roster', refusal: DUTY_DAY_COPY.forceEndDayNeedsPermission },
  ],
  [['/store/field-stock', '/merchant/field-stock'], MANAGE_VANS],
  [
    ['/store/field-ledger'],
    {
      allows: canDrillToFieldLedger,
      to: 'see the field ledger',
      refusal: 'Field ledger needs a manager gate — reports:view_staff or agents:manage.',
    },
  ],
  [['/stop-hub'], needs('visits:create', 'run visits')],
  [
    ['/store/rep-customers'],
    { ...FIELD_MANAGER, refusal: 'The Field Activities book needs the Sales Reps manage permission.' },
  ],
  [
    ['/store/cover-customers'],
    { ...FIELD_MANAGER, refusal: 'Cover and transfer need the Sales Reps manage permission.' },
  ],
  [
    ['/store/recommended-deletes'],
    { ...FIELD_MANAGER, refusal: 'Delete recommendations are reviewed from Field Activities.' },
  ],
  [['/field-own-reports'], { allows: hasFieldReports, to: 'see field reports' }],
  [['/partners', '/merchant/partners'], needs('partners:read', 'see partners')],
  [['/promotions'], needs('promotions:read', 'see promotions')],
  [['/users', '/merchant/team'], needs('staff:read', 'see the team')],
  [['/merchant/profile', '/merchant/archive'], needs('store_profile:read', "see the business's settings")],
  [['/merchant/suppliers'], needs('warehouse:update', 'manage suppliers')],
  [['/merchant/add-product'], needs('products:create', 'add products')],
  [['/merchant/catalogs'], needs('products:update', "see the business's catalogs")],
  [['/merchant/roles'], needs('roles:manage', 'manage role packs')],
  [['/merchant/devices'], needs('devices:manage', 'manage store devices')],
  [['/merchant/institutions'], needs('partners:update', 'manage buyer institutions')],
  [['/merchant/price-books'], needs('price_books:read', 'see price books')],
  [['/merchant/outlets/create'], needsOwner('settings:update', 'add an outlet')],
  [['/merchant/outlets', '/merchant/merchant-hub/outlets', '/merchant/outlet-assets'], OUTLET_SETTINGS],
  [
    ['/merchant/merchant-hub', '/merchant/demo-hub'],
    needs(['settings:read', 'price_books:read'], "see the business's setup"),
  ],
  [['/store/branding'], needsOwner('settings:update', "change the store's branding")],
  [['/product/create', '/product/first'], needs('products:create', 'add products')],
  [['/categories'], needs(['products:update', 'products:create'], 'change shelf labels')],
  [['/merchant/bulk'], needs(['products:import', 'products:create'], 'import products')],
  [['/products', '/product'], needs('products:read', 'see products')],
  [['/merchant/gallery'], needs('product_media:read', 'see the image gallery')],
  [['/merchant/products', '/merchant/catalog-listings'], needs('products:update', "see the business's products")],
  [
    ['/merchant/price-update', '/merchant/price-book', '/merchant/classify'],
    needs('products:update', 'change products'),
  ],
];

/** Asked for every entry of a menu at each of its drawings. */
const BRANCHES = ROUTE_RIGHTS.flatMap(([paths, gate]) => paths.map((base) => ({ branch: branchOf(base), gate })));

/** The register stands above the screens of an outlet, which have rights of their own. */
export function rightOfPath(path: string): Gate | undefined {
  if (path === '/store') return SELL;
  const wanted = branchOf(path);
  return BRANCHES.find(({ branch }) => wanted.startsWith(branch))?.gate;
}

export const mayOpen = (path: string, can: PermissionCheck): boolean => rightOfPath(path)?.allows(can) ?? true;
