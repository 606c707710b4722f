/** A membership may name any other role too; such a role has no built-in permissions. */
export type RoleKey =
  | 'owner'
  | 'admin'
  | 'merchant_admin'
  | 'manager'
  | 'cashier'
  | 'agent'
  | 'storekeeper'
  | 'team_member'
  | (string & {});

export type MaybeRole = RoleKey | null | undefined;

/** "resource:action", or "*" for everything. */
export type PermissionKey = string;

export type PermissionPair = readonly [resource: string, action: string];

export type PermissionCheck = (resource: string, action: string) => boolean;

export const permissionKey = (resource: string, action: string): PermissionKey => `${resource}:${action}`;

function grants(actionsByResource: Record<string, string[]>): ReadonlySet<PermissionKey> {
  return new Set(
    Object.entries(actionsByResource).flatMap(([resource, actions]) =>
      actions.map((action) => permissionKey(resource, action)),
    ),
  );
}

const MANAGER_GRANTS = grants({
  products: ['create', 'read', 'update', 'delete', 'import', 'export'],
  product_media: ['read', 'create', 'update', 'delete'],
  inventory: ['read', 'update', 'adjust', 'transfer', 'count'],
  orders: ['create', 'read', 'read_all', 'update', 'cancel', 'refund', 'fulfill'],
  customers: ['create', 'read', 'update', 'delete', 'import'],
  sales: ['create', 'read', 'read_all', 'void', 'discount', 'open_drawer'],
  agents: ['read', 'manage', 'loadout'],
  visits: ['create', 'read', 'read_all'],
  reports: ['view_sales', 'view_inventory', 'view_financial', 'view_staff', 'export'],
  staff: ['create', 'read', 'update'],
  roles: ['manage'],
  settings: ['read'],
  promotions: ['create', 'read', 'update', 'delete', 'activate'],
  warehouse: ['read', 'update', 'transfer_in', 'transfer_out'],
  store_profile: ['read'],
  payments: ['process', 'refund', 'view_history'],
  agreed_prices: ['read'],
  devices: ['register', 'manage'],
  partners: ['read', 'create', 'update', 'delete'],
  price_books: ['read', 'update'],
});

/** What a role may do when the server has sent no list of its own. */
const ROLE_PERMISSIONS: ReadonlyMap<RoleKey, ReadonlySet<PermissionKey>> = new Map([
  ['owner', new Set(['*'])],
  ['admin', MANAGER_GRANTS],
  ['manager', MANAGER_GRANTS],
  [
    'cashier',
    grants({
      products: ['read'],
      inventory: ['read'],
      orders: ['read'],
      customers: ['read'],
      sales: ['create', 'read', 'open_drawer'],
      payments: ['process'],
    }),
  ],
  [
    'agent',
    grants({
      products: ['read'],
      inventory: ['read'],
      orders: ['create', 'read', 'update', 'cancel', 'fulfill'],
      customers: ['read', 'create', 'update'],
      sales: ['create', 'read', 'open_drawer'],
      agents: ['read'],
      visits: ['create', 'read'],
      payments: ['process'],
    }),
  ],
  [
    'storekeeper',
    grants({
      products: ['read'],
      inventory: ['read', 'update', 'adjust', 'count'],
      warehouse: ['read', 'update', 'transfer_in', 'transfer_out'],
    }),
  ],
]);

export function roleCan(role: MaybeRole, resource: string, action: string): boolean {
  if (!role) return false;
  const key = permissionKey(resource, action);
  if (key === 'agreed_prices:approve') return ['owner', 'manager'].includes(role.trim().toLowerCase());
  const held = ROLE_PERMISSIONS.get(role);
  return held !== undefined && (held.has('*') || held.has(key));
}
