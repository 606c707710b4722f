// What each job may do. The cloud judges every call and every uploaded row by this table. A till asks it too, for as long
// as the cloud has sent it no list of its own.
import { wordGroup } from '../word-group.ts';

/** A manager's, by area. */
const MANAGER = {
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
} as const;

/** Of the jobs only the owner has these. Others are given them by a role pack. */
const OWNER_ONLY = { settings: 'update', payments: 'payout', warehouse: 'create' } as const;

type Words<Text> = Text extends `${infer First} ${infer Others}` ? First | Words<Others> : Text;

type RightsIn<Areas> = { [Area in keyof Areas & string]: `${Area}:${Words<Areas[Area]> & string}` }[keyof Areas &
  string];

/** "area:action" */
export type Right = RightsIn<typeof MANAGER> | RightsIn<typeof OWNER_ONLY>;

/** The same in two words, as screens ask. */
export type RightPair = {
  [Each in Right]: Each extends `${infer Area}:${infer Action}` ? [area: Area, action: Action] : never;
}[Right];

export const pairOf = (right: Right): RightPair => right.split(':') as RightPair;

const rightsIn = <const Areas extends Record<string, string>>(areas: Areas): RightsIn<Areas>[] =>
  Object.entries(areas).flatMap(([area, actions]) =>
    actions.split(' ').map((action) => `${area}:${action}` as RightsIn<Areas>),
  );

/** All that this version knows. */
export const KNOWN_RIGHTS: readonly Right[] = [...rightsIn(MANAGER), ...rightsIn(OWNER_ONLY)];

/**
 * What a cloud knew before clouds began to say it. Never add to it: tills that keep a list from then judge every later right by
 * the job.
 */
export const FIRST_KNOWN: readonly string[] = rightsIn({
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
  settings: 'read update',
  promotions: 'create read update delete activate',
  warehouse: 'read update transfer_in transfer_out create',
  store_profile: 'read',
  payments: 'process refund view_history payout',
  agreed_prices: 'read approve',
  devices: 'register manage',
  partners: 'read create update delete',
  price_books: 'read update',
});

/** Every right there is, and any that is still to come. */
export const ALL_RIGHTS = '*';

type Rights = readonly (Right | typeof ALL_RIGHTS)[];

const MANAGER_RIGHTS: Rights = rightsIn(MANAGER);

interface Job {
  title: string;
  /** What it is for. Only jobs that have this can be given to the people of an outlet. */
  blurb?: string;
  rights: Rights;
}

/** From the highest down. */
export const JOBS: Readonly<Record<string, Job>> = {
  owner: { title: 'Owner', rights: [ALL_RIGHTS] },
  /** Asked for as the owner. */
  merchant_admin: { title: 'Business Admin', rights: [] },
  admin: { title: 'Admin', rights: MANAGER_RIGHTS.filter((right) => right !== 'agreed_prices:approve') },
  manager: { title: 'Manager', blurb: 'Runs this outlet', rights: MANAGER_RIGHTS },
  cashier: {
    title: 'Cashier',
    blurb: 'Sales and products',
    rights: rightsIn({
      products: 'read',
      inventory: 'read',
      orders: 'read',
      customers: 'read',
      sales: 'create read open_drawer',
      payments: 'process',
    }),
  },
  storekeeper: {
    title: 'Storekeeper',
    blurb: 'Inventory and warehouse',
    rights: rightsIn({
      products: 'read',
      inventory: 'read update adjust count',
      warehouse: 'read update transfer_in transfer_out',
    }),
  },
  agent: {
    title: 'Sales Rep',
    blurb: 'Field sales from Van Inventory',
    rights: rightsIn({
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
  team_member: { title: 'Team member', blurb: 'On the team, no till job yet', rights: [] },
};

/** The administrator of the whole business may do what its owner may. */
export const countsAs = (role: string): string => (role === 'merchant_admin' ? 'owner' : role);

/** An outlet has one owner, and gets no other. */
export const GIVEN_JOBS: readonly string[] = Object.keys(JOBS).filter((key) => key !== 'owner');

/** Undefined for a job of another build. */
export const jobOf = (key: string): Job | undefined => (Object.hasOwn(JOBS, key) ? JOBS[key] : undefined);

export const rightsOfJob = (key: string): Rights => jobOf(key)?.rights ?? [];

/** What a role pack is put together from. */
export const RIGHTS_BY_MICRO_ROLE: Readonly<Record<string, Rights>> = {
  settings_editor: ['settings:update'],
  payout_officer: ['payments:payout'],
  report_reader: rightsIn({ reports: 'view_sales view_inventory view_financial export' }),
  stock_counter: rightsIn({ inventory: 'read adjust count' }),
  warehouse_builder: ['warehouse:create'],
};

/** Whose work is the whole business. */
export const RUNS_BUSINESS = wordGroup('owner', 'merchant_admin', 'admin');

/** Credit terms, announcements and who joins stay with those who run the outlet, whatever rights others are given. */
export const RUNS_OUTLET = wordGroup(...RUNS_BUSINESS.words, 'manager');

/** So do the last word on cheques, unpaid deliveries and products, which an admin does not have either. */
export const OWNER_OR_MANAGER = wordGroup('owner', 'manager');

/** They pack orders themselves, and hand them to nobody else. */
export const PACKS_ALONE = wordGroup('cashier', 'agent');
