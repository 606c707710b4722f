// The goods, customers and sales that deeds choose from. Few of each, so that tills meet on the same records.
import type { Dice } from '#lib/dice.ts';
import { uuidFromHex } from '#lib/ids.ts';
import { SECOND_MS } from '#lib/time.ts';
import { DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey, demoProductId } from '../../cloud/demo/business.ts';
import type { Plan } from './room.ts';
import type { Till } from './till.ts';

export const GOODS = [
  { productId: demoProductId('NP-101'), priceCents: 3200, pack: { unit: 'Bale', size: 20, priceCents: 62_000 } },
  { productId: demoProductId('NP-113'), priceCents: 4200, pack: { unit: 'Carton', size: 12, priceCents: 48_500 } },
  { productId: demoProductId('NP-117'), priceCents: 350, pack: { unit: 'Carton', size: 50, priceCents: 16_500 } },
];
export const PRODUCTS = GOODS.map((good) => good.productId);
export const REMOVABLE = '+233244812718';
const REGULARS = ['+233244812717', REMOVABLE, '+233244812720'];
export const NEWCOMERS = ['+233209990001', '+233209990002'];

interface Customer {
  id: string;
  phone: string;
  town: string | null;
  notes: string | null;
  address: string | null;
  email: string | null;
  is_active: number;
  credit_balance_cents: number;
}

/** A till knows its clock's error to the length of a slow request. Nobody sells so close to a count. */
export const STANDSTILL_MS = 16 * SECOND_MS;

export const newId = (dice: Dice) => uuidFromHex(Buffer.from(dice.bytes(16)).toString('hex'));
/** One that nothing else costs. */
export const newPrice = (dice: Dice) => dice.between(100_000, 9_999_999);
export const short = (id: string) => id.slice(-4);

/** Who may take over a till there. */
export const STAFF: Record<DemoOutletKey, DemoPersonKey[]> = {
  adum: ['akosua', 'kwabena', 'abena'],
  tafo: ['kwabena', 'abena'],
};

/** Who may neither count stock nor change what is sold. */
export const isCashier = ({ userId }: Till) => userId === DEMO_PEOPLE.akosua.id;

export async function pickCustomer({ page, storeId }: Till, dice: Dice): Promise<Customer> {
  const customers = await page.db.all<Customer>(
    `SELECT id, phone, town, notes, address, email, is_active, credit_balance_cents FROM customers
     WHERE store_id = ? AND deleted_at IS NULL AND phone IN (SELECT value FROM json_each(?)) ORDER BY phone, id`,
    [storeId, JSON.stringify([...REGULARS, ...NEWCOMERS])],
  );
  if (customers.length === 0) throw new Error('The till has lost its customers');
  return dice.pick(customers);
}

/** Whoever finds nothing to do something to makes that first. */
export const orFirst =
  (plan: Plan, first: Plan): Plan =>
  async (till, dice, books) =>
    (await plan(till, dice, books)) ?? first(till, dice, books);

/** One of the day's last few, wherever it was rung up. */
export async function pickSale({ page }: Till, dice: Dice, ids: Iterable<string>) {
  const sales = await page.db.all<{ id: string; customer_id: string | null }>(
    `SELECT t.id, customer_id FROM json_each(?) day JOIN transactions t ON t.id = day.value
     WHERE payment_status <> 'cancelled' ORDER BY day.key DESC LIMIT 3`,
    [JSON.stringify([...ids])],
  );
  return sales.length > 0 ? dice.pick(sales) : null;
}
