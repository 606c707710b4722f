// The rights that pages ask for. Which page asks for which stands in pages.ts.

import { type Gate, needs } from '#features/shared/permission-gate.tsx';
import type { Right } from '#lib/trade/people/rights.ts';
import { canDrillToFieldLedger, canManageFieldActivities } from '#services/auth/permissions/field-grants.ts';
import { DUTY_DAY_COPY } from '#services/field/duty/duty-copy.ts';
import { canOpenStoreFieldReports, hasFieldReports } from '#services/field/reports/access.ts';
import { canForceEndVisits } from '#services/field/visits/visit.ts';

/** Of the built-in roles only the owner holds it. */
const needsOwner = (right: Right, to: string): Gate => ({
  ...needs(right, to),
  refusal: `You do not have permission to ${to}. Ask the owner.`,
});

/**
 * Needs both rights at once: a role with sales create but without payments process is refused.
 * Here `can` takes the resource and the action as two arguments, where `needs` takes them as one
 * string such as 'payments:process'.
 */
export const SELL: Gate = {
  allows: (can) => can('sales', 'create') && can('payments', 'process'),
  to: 'sell at this till',
};
export const SEE_ORDERS = needs('orders:read', 'see orders');
/**
 * A right of its own beside `orders:read`. The gate for sales names both the plain right and the
 * read_all one; the two gates for orders name one each.
 */
export const SEE_ALL_ORDERS = needs('orders:read_all', "see all of the outlet's orders");
export const SEE_SALES = needs(['sales:read', 'sales:read_all'], 'see sales');
export const COLLECT_PAYMENTS = needs('payments:process', 'collect payments');
/**
 * Asks for the refund right, so whoever may only collect payments does not get through here.
 */
export const RESOLVE_PAYMENTS = needs('payments:refund', 'resolve payment issues');
export const SEE_CUSTOMERS = needs('customers:read', 'see customers');
export const SEE_PROMOTIONS = needs('promotions:read', 'see promotions');
export const SEE_PARTNERS = needs('partners:read', 'see partners');

export const SEE_PRODUCTS = needs('products:read', 'see products');
export const ADD_PRODUCTS = needs('products:create', 'add products');
export const CHANGE_PRODUCTS = needs('products:update', 'change products');
/**
 * Same right as for changing products; only the wording differs. The wording completes "permission
 * to …", as in `needsOwner`, so it starts with a small verb and has no full stop.
 */
export const CHANGE_UNITS = needs('products:update', "change a product's units");
export const CHANGE_LABELS = needs(['products:update', 'products:create'], 'change shelf labels');
export const IMPORT_PRODUCTS = needs(['products:import', 'products:create'], 'import products');

export const SEE_STOCK = needs('inventory:read', 'see stock');
export const ADJUST_STOCK = needs('inventory:adjust', 'adjust stock');
/**
 * Asks for the right to adjust, although the page is only viewed: `inventory:read`, enough for the
 * stock pages, does not open it.
 */
export const SEE_ISOLATION = needs('inventory:adjust', 'view Isolation Depot');
export const COUNT_STOCK = needs(['inventory:adjust', 'inventory:count', 'warehouse:update'], 'count stock');
export const RECEIVE_STOCK = needs(['inventory:adjust', 'warehouse:update'], 'receive stock');
export const TRANSFER_STOCK = needs(['inventory:adjust', 'warehouse:transfer_out', 'agents:manage'], 'transfer stock');

export const SEE_WAREHOUSES = needs('warehouse:read', 'see warehouses');
export const SEE_SOURCING = needs('warehouse:read', 'see the sourcing desk');
/**
 * Worded like `RECEIVE_STOCK`, but `inventory:adjust` is not among its rights: here only
 * `warehouse:update` counts.
 */
export const RECEIVE_AT_WAREHOUSE = needs('warehouse:update', 'receive stock');
export const SEND_FROM_WAREHOUSE = needs('warehouse:transfer_out', 'send stock from a warehouse');
export const MANAGE_SUPPLIERS = needs('warehouse:update', 'manage suppliers');

export const SEE_REPORTS = needs(
  ['reports:view_sales', 'reports:view_inventory', 'reports:view_financial', 'reports:view_staff'],
  'see reports',
);
/**
 * Worded like `SEE_REPORTS`, yet it names the sales view alone. A role that holds just
 * `reports:view_staff` has none of what this gate asks for.
 */
export const SEE_INSIGHTS = needs('reports:view_sales', 'see reports');
export const SEE_AGREED_PRICES = needs('reports:view_financial', 'see agreed prices');
export const SEE_FISCAL_INBOX = needs('reports:view_financial', 'see the fiscal inbox');
export const COMPARE_SALES_RECORDS = needs('settings:read', 'compare the sales records');

/**
 * The common base of the five gates below. Each spreads it first and then adds its own refusal, so
 * a change to `canManageFieldActivities` moves all five together, while their texts stay apart.
 */
const FIELD_MANAGER: Gate = { allows: canManageFieldActivities, to: 'manage field activities' };

export const MANAGE_VANS: Gate = {
  ...FIELD_MANAGER,
  refusal: 'Van Inventory needs the manage Sales Reps permission.',
};
export const SET_FIELD_TARGETS: Gate = {
  ...FIELD_MANAGER,
  refusal:
    'Setting team, product, and route targets needs the Sales Reps manage permission. Ask an owner or manager to update your job.',
};
export const SEE_REP_CUSTOMERS: Gate = {
  ...FIELD_MANAGER,
  refusal: 'The Field Activities book needs the Sales Reps manage permission.',
};
export const ASSIGN_CUSTOMERS: Gate = {
  ...FIELD_MANAGER,
  refusal: 'Cover and transfer need the Sales Reps manage permission.',
};
export const REVIEW_DELETES: Gate = {
  ...FIELD_MANAGER,
  refusal: 'Delete recommendations are reviewed from Field Activities.',
};
/**
 * The rights in this refusal are plain text, while the decision falls in `canForceEndVisits`. When
 * that rule changes, the sentence has to be changed with it.
 */
export const SEE_OPEN_VISITS: Gate = {
  allows: canForceEndVisits,
  to: 'see open visits',
  refusal: 'Force-ending a leftover visit needs visits:read_all or agents:manage. Ask an owner or manager.',
};
/**
 * Decides by the same rule as the open visits, so whoever sees one sees the other. The refusal
 * comes from the duty texts and has to be changed there.
 */
export const SEE_ROSTER: Gate = {
  allows: canForceEndVisits,
  to: 'see the roster',
  refusal: DUTY_DAY_COPY.forceEndDayNeedsPermission,
};
export const SEE_FIELD_LEDGER: Gate = {
  allows: canDrillToFieldLedger,
  to: 'see the field ledger',
  refusal: 'Field ledger needs a manager gate — reports:view_staff or agents:manage.',
};
export const SEE_REP_MAP: Gate = { allows: canOpenStoreFieldReports, to: 'see the map of the Sales Reps' };
export const SEE_FIELD_REPORTS: Gate = { allows: hasFieldReports, to: 'see field reports' };
/**
 * `title` and `refusal` stand after the spread, so they win over whatever `needs` sets under the
 * same names.
 */
export const SEE_OWN_VAN: Gate = {
  ...needs(['agents:read', 'visits:create'], 'view Van Inventory'),
  title: 'Van Inventory unavailable',
  refusal: 'You don’t have permission to view Van Inventory.',
};
export const RUN_VISITS = needs('visits:create', 'run visits');

export const SEE_BUSINESS = needs('store_profile:read', "see the business's settings");
export const SEE_BUSINESS_SETUP = needs(['settings:read', 'price_books:read'], "see the business's setup");
/**
 * This gate and the next ask for the right to change products although they only speak of seeing
 * them. `products:read` alone opens neither.
 */
export const SEE_CATALOGS = needs('products:update', "see the business's catalogs");
export const SEE_BUSINESS_PRODUCTS = needs('products:update', "see the business's products");
export const SEE_GALLERY = needs('product_media:read', 'see the image gallery');
export const SEE_PRICE_BOOKS = needs('price_books:read', 'see price books');
export const SEE_TEAM = needs('staff:read', 'see the team');
export const MANAGE_ROLES = needs('roles:manage', 'manage role packs');
export const MANAGE_DEVICES = needs('devices:manage', 'manage store devices');
export const MANAGE_INSTITUTIONS = needs('partners:update', 'manage buyer institutions');
export const OUTLET_SETTINGS = needs('settings:read', "see an outlet's settings");
/**
 * The check is still on `settings:update`, not on the role of owner; only the refusal speaks of
 * the owner. It reads: "You do not have permission to add an outlet. Ask the owner."
 */
export const ADD_OUTLET = needsOwner('settings:update', 'add an outlet');
export const CHANGE_BRANDING = needsOwner('settings:update', "change the store's branding");
