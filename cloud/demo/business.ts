// Who and where the demo business is. Its ids are fixed, so that a test can name them.

import { seededUuid } from '#lib/seeded-ids.ts';

/** The key is a product's SKU, a person's first name in lower case, or the key of an outlet or a customer. */
export const demoId = (table: string, key: string): string => seededUuid(`demo:${table}:${key}`);

export const DEMO_BUSINESS = {
  id: demoId('merchants', 'nyamekye'),
  name: 'Nyamekye Provisions',
  catalogId: demoId('catalogs', 'main'),
  warehouseId: demoId('inventory_locations', 'WH-1'),
  vanId: demoId('inventory_locations', 'yaw'),
};

export const DEMO_OUTLETS = {
  adum: { id: demoId('stores', 'adum'), name: 'Nyamekye Wholesale, Adum', code: '233-101-GH', phone: '+233322048101' },
  tafo: {
    id: demoId('stores', 'tafo'),
    name: 'Nyamekye Corner Shop, Old Tafo',
    code: '233-102-GH',
    phone: '+233322048102',
  },
};

export type DemoOutletKey = keyof typeof DEMO_OUTLETS;

function person(name: string, role: string, job: string, phone: string, passcode: string, outlets: DemoOutletKey[]) {
  const [firstName = '', lastName = ''] = name.split(' ');
  const key = firstName.toLowerCase();
  return {
    id: demoId('users', key),
    key,
    name,
    firstName,
    lastName,
    role,
    job,
    phone,
    passcode,
    outlets,
    suspended: false,
  };
}

export const DEMO_PEOPLE = {
  abena: person('Abena Boateng', 'owner', 'Owner', '+233244812701', '246802', ['adum', 'tafo']),
  kwabena: person('Kwabena Owusu', 'manager', 'Manager', '+233244812702', '357913', ['adum', 'tafo']),
  akosua: person('Akosua Mensah', 'cashier', 'Cashier', '+233244812703', '468024', ['adum']),
  yaw: person('Yaw Darko', 'agent', 'Sales Rep', '+233244812704', '579135', ['adum']),
  esi: { ...person('Esi Quaye', 'storekeeper', 'Storekeeper', '+233244812705', '681357', ['adum']), suspended: true },
};

export type DemoPersonKey = keyof typeof DEMO_PEOPLE;

export const demoMemberId = (person: string, outlet: DemoOutletKey = 'adum'): string =>
  demoId('store_members', `${outlet}:${person}`);

export const demoProductId = (sku: string): string => demoId('products', sku);

export const demoUnitId = (name: string): string => demoId('global_units', name.toLowerCase());

/** Tafo's walk-in customer has the key "tafo-walkin". */
export const demoCustomerId = (key: string): string => demoId('customers', key);
