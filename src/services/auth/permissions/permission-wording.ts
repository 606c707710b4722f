// A resource or action that is missing here is read out as it is spelled.

const NOUNS: Record<string, string> = {
  product_media: 'the product image gallery',
  visits: 'field visits',
  roles: 'role packs',
  settings: 'store settings',
  stores: 'this store',
  warehouse: 'the warehouse',
  store_profile: 'the store profile',
  agreed_prices: 'dynamic prices',
};

const VERBS: Record<string, string> = {
  create: 'add',
  read: 'view',
  update: 'edit',
  transfer_in: 'receive',
  transfer_out: 'send',
  discount: 'apply discounts to',
  open_drawer: 'open the cash drawer for',
  payout: 'pay out',
  view_history: 'view the history of',
  view_staff: 'view staff comparisons on',
  approve: 'set',
  assign_role: 'assign roles for',
};

const inWords = (table: Record<string, string>, key: string): string => table[key] ?? key.replaceAll('_', ' ');

export function describePermission(resource?: string | null, action?: string | null): string {
  const what = resource && action ? `${inWords(VERBS, action)} ${inWords(NOUNS, resource)}` : 'perform this action';
  return `You don't have permission to ${what}.`;
}

export function parsePermission(key: unknown): { resource?: string; action?: string } {
  if (typeof key !== 'string' || !key.includes(':')) return {};
  const [resource, action] = key.split(':');
  return { resource, action };
}
