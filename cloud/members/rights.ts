import type { Database } from '../core/database.ts';
import { textList } from '../core/input.ts';
import type { Row } from '../core/tables.ts';

export const ALL_RIGHTS = '*';

const rights = (areas: Record<string, string>): string[] =>
  Object.entries(areas).flatMap(([area, actions]) => actions.split(' ').map((action) => `${area}:${action}`));

const MANAGER = rights({
  products: 'create read update delete import export',
  product_media: 'read create update delete',
  inventory: 'read update adjust transfer count',
  orders: 'create read read_all update cancel refund fulfill',
  customers: 'create read update delete import',
  sales: 'create read read_all void discount open_drawer',
  agents: 'read manage loadout',
  visits: 'create read read_all',
  reports: 'view_sales view_inventory view_financial view_staff export',
  staff: 'create read update',
  roles: 'manage',
  settings: 'read',
  promotions: 'create read update delete activate',
  warehouse: 'read update transfer_in transfer_out',
  store_profile: 'read',
  payments: 'process refund view_history',
  agreed_prices: 'read approve',
  devices: 'register manage',
  partners: 'read create update delete',
  price_books: 'read update',
});

interface RoleDefinition {
  name: string;
  rights: string[];
}

export const JOBS: Record<string, RoleDefinition> = {
  owner: { name: 'Owner', rights: [ALL_RIGHTS] },
  merchant_admin: { name: 'Business Admin', rights: [ALL_RIGHTS] },
  admin: { name: 'Admin', rights: MANAGER },
  manager: { name: 'Manager', rights: MANAGER },
  cashier: {
    name: 'Cashier',
    rights: rights({
      products: 'read',
      inventory: 'read',
      orders: 'read',
      customers: 'read',
      sales: 'create read open_drawer',
      payments: 'process',
    }),
  },
  agent: {
    name: 'Sales Rep',
    rights: rights({
      products: 'read',
      inventory: 'read',
      orders: 'create read update cancel fulfill',
      customers: 'read create update',
      sales: 'create read open_drawer',
      agents: 'read',
      visits: 'create read',
      payments: 'process',
    }),
  },
  storekeeper: {
    name: 'Storekeeper',
    rights: rights({
      products: 'read',
      inventory: 'read update adjust count',
      warehouse: 'read update transfer_in transfer_out',
    }),
  },
  team_member: { name: 'Team Member', rights: [] },
};

export const MICRO_ROLES: Record<string, RoleDefinition> = {
  settings_editor: { name: 'Settings editor', rights: ['settings:update'] },
  payout_officer: { name: 'Payout officer', rights: ['payments:payout'] },
  report_reader: {
    name: 'Report reader',
    rights: rights({ reports: 'view_sales view_inventory view_financial export' }),
  },
  stock_counter: { name: 'Stock counter', rights: rights({ inventory: 'read adjust count' }) },
  warehouse_builder: { name: 'Warehouse builder', rights: ['warehouse:create'] },
};

export const packsOf = (db: Database, memberId: string): Row<'role_packs'>[] =>
  textList(db.get('member_grants', memberId)?.pack_ids).flatMap((id) => db.get('role_packs', id) ?? []);

export const microRights = (db: Database, roleIds: string[]): string[] =>
  roleIds.flatMap((id) => MICRO_ROLES[db.get('role_definitions', id)?.role_key ?? '']?.rights ?? []);

/** The rights of the job and of every micro-role that the member holds, by itself or in a pack. */
export function rightsOf(db: Database, member: Row<'store_members'>): string[] {
  const ofJob = JOBS[member.role]?.rights ?? [];
  if (ofJob.includes(ALL_RIGHTS)) return ofJob;
  const holders = [db.get('member_grants', member.id), ...packsOf(db, member.id)];
  const roleIds = holders.flatMap((holder) => textList(holder?.role_ids));
  return [...new Set([...ofJob, ...microRights(db, roleIds)])];
}
