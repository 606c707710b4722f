// What people do at a till. Each deed looks at the till as a person would, and says what it means for the books.
import type { SqlParams } from '#db/types.ts';
import { uuidFromHex } from '#lib/ids.ts';
import { DEMO_PEOPLE, demoProductId } from '../../cloud/demo/business.ts';
import type { Books } from './books.ts';
import type { Till } from './till.ts';
import type { Dice } from './timeline.ts';

/** Few of each, so that tills meet on the same records. */
export const PRODUCTS = ['NP-101', 'NP-113', 'NP-117'].map(demoProductId);
/**
 * Also one of the regulars, so the customer who may be removed is one that sales and payments can
 * pick too.
 */
const REMOVABLE = '+233244812718';
const REGULARS = ['+233244812717', REMOVABLE, '+233244812720'];
const NEWCOMERS = ['+233209990001', '+233209990002'];

/**
 * A plan only looks and draws. `act` then changes the till and `book` the expected figures, and
 * they are kept apart so that a deed can be booked by its proof when `act` never got to answer.
 */
export interface Deed {
  told: string;
  act(): Promise<unknown>;
  /** Finds a row once the deed is saved: a page that dies leaves nobody to say whether it was. */
  proof: [sql: string, ...params: SqlParams];
  book(books: Books): void;
}

/** Null when there is nothing at this till to do it to. */
type Plan = (till: Till, dice: Dice, books: Books) => Promise<Deed | null>;

/**
 * The books know a customer by `phone`, while calls to the page take the `id`.
 */
interface Customer {
  id: string;
  phone: string;
  town: string | null;
  notes: string | null;
}

/**
 * Sixteen bytes make the 32 hex digits of a UUID. They come from the dice, so a seed gives the
 * same ids again.
 */
const newId = (dice: Dice) => uuidFromHex(Buffer.from(dice.bytes(16)).toString('hex'));
const short = (id: string) => id.slice(-4);

async function pickCustomer({ page, storeId }: Till, dice: Dice): Promise<Customer> {
  const customers = await page.db.all<Customer>(
    `SELECT id, phone, town, notes FROM customers
     WHERE store_id = ? AND deleted_at IS NULL AND phone IN (SELECT value FROM json_each(?)) ORDER BY phone, id`,
    [storeId, JSON.stringify([...REGULARS, ...NEWCOMERS])],
  );
  // `removeCustomer` touches a single number, so the other regulars should still be found and an
  // empty list is an error, not a reason to skip the deed.
  if (customers.length === 0) throw new Error('The till has lost its customers');
  return dice.pick(customers);
}

/** One of the day's last few, wherever it was rung up. */
async function pickSale({ page }: Till, dice: Dice, ids: Iterable<string>) {
  // The key of `json_each` is the place in the list, so the latest ids come first. The limit
  // counts after the filters: of a, b, c, d, e, with e cancelled and d not at this till, it leaves
  // c, b and a.
  const sales = await page.db.all<{ id: string; customer_id: string | null }>(
    `SELECT t.id, customer_id FROM json_each(?) day JOIN transactions t ON t.id = day.value
     WHERE payment_status <> 'cancelled' ORDER BY day.key DESC LIMIT 3`,
    [JSON.stringify([...ids])],
  );
  return sales.length > 0 ? dice.pick(sales) : null;
}

const CHEQUE = { cheque_number: '000123', bank_code: 'GCB', cheque_date: '2026-03-02', due_date: '2026-03-09' };

/**
 * Makes one plan per tender. They differ in the customer, the debt and the amount paid, and
 * everything else is shared.
 */
const sell =
  (tender: 'cash' | 'part' | 'on_account' | 'cheque'): Plan =>
  async (till, dice) => {
    const { page, storeId, userId } = till;
    const saleId = newId(dice);
    const customer = tender === 'cash' ? null : await pickCustomer(till, dice);
    // Each line draws its product separately, so two lines may hold the same one.
    const lines = Array.from({ length: dice.between(1, 2) }, () => ({
      productId: dice.pick(PRODUCTS),
      quantity: dice.pick([1, 2, 3, 0.5, 20]),
    }));
    // Every unit costs 1000 cents, so half a unit still comes to whole cents: 0.5 and 3 make 3500.
    const totalCents = lines.reduce((cents, { quantity }) => cents + quantity * 1000, 0);
    // A part payment leaves 300 owing. The smallest sale is 0.5 units or 500 cents, so the amount
    // paid stays above zero.
    const debtCents = { cash: 0, part: 300, on_account: totalCents, cheque: totalCents }[tender];
    const metadata = {
      store_id: storeId,
      cashier_id: userId,
      customer_id: customer?.id,
      subtotal_cents: totalCents,
      total_cents: totalCents,
      applyStoreCredit: false,
      cheque_details: tender === 'cheque' ? CHEQUE : undefined,
      cartItems: lines.map((line) => ({ ...line, unit_price_cents: 1000 })),
    };
    // A part payment is a cash payment below the total: for 2 units, 1700 is paid of 2000 and 300
    // goes on account.
    const method = tender === 'part' ? 'cash' : tender;
    const amount = tender === 'part' ? totalCents - debtCents : totalCents;
    const phone = customer?.phone ?? null;
    const goods = lines.map((line) => `${line.quantity} × ${short(line.productId)}`).join(', ');
    return {
      told: `sells ${short(saleId)} (${tender}${customer ? `, ${short(customer.id)}` : ''}): ${goods}`,
      async act() {
        const result = await page.paymentService.processPayment({ saleId, method, amount, currency: 'GHS', metadata });
        // A refusal comes back as a result, and is thrown so that it fails like the deeds whose
        // calls reject.
        if (!result.success) throw new Error(result.message);
      },
      proof: ['SELECT 1 FROM transactions WHERE id = ?', saleId],
      book(books) {
        // `voidSale` later changes this same object, and `followCheque` adds to the set of
        // statuses, which starts empty.
        books.sales.set(saleId, { storeId, totalCents, lines, phone, debtCents, isVoid: false });
        if (phone && tender === 'cheque')
          books.cheques.set(saleId, { storeId, phone, cents: totalCents, statuses: new Set() });
      },
    };
  };

const voidSale: Plan = async (till, dice, books) => {
  const { page, storeId } = till;
  // Sales paid by cheque are left out here, though `assignSale` may still pick them.
  const stored = await pickSale(
    till,
    dice,
    books.sales.keys().filter((id) => !books.cheques.has(id)),
  );
  const sale = stored && books.sales.get(stored.id);
  if (!stored || !sale) return null;
  const { id, customer_id } = stored;
  return {
    told: `voids ${short(id)}`,
    // Both calls get the same `db`, so the void and the customer's account change within one
    // transaction. For the part payment of 2000 above, the reversal names the total of 2000 and
    // the 300 that was owed.
    act: () =>
      page.withDbTransaction(async (db) => {
        await page.voidTransaction(id, undefined, db);
        const reversal = { saleId: id, newCredit: sale.debtCents };
        if (customer_id) await page.voidCustomerTransaction(customer_id, storeId, sale.totalCents, reversal, db);
      }),
    proof: [`SELECT 1 FROM transactions WHERE id = ? AND payment_status = 'cancelled'`, id],
    // Marks the object found in the books while planning, so the argument is not needed.
    book: () => Object.assign(sale, { isVoid: true }),
  };
};

/**
 * Nothing is booked for an assignment, so the proof is a query that finds a row whether the deed
 * was saved or not.
 */
const assignSale: Plan = async (till, dice, books) => {
  const sale = await pickSale(till, dice, books.sales.keys());
  const assignee = dice.pick([DEMO_PEOPLE.abena, DEMO_PEOPLE.kwabena]);
  return (
    sale && {
      told: `hands ${short(sale.id)} to ${assignee.firstName}`,
      act: () => till.page.assignTransaction(sale.id, assignee.id),
      proof: ['SELECT 1'],
      book() {},
    }
  );
};

const collect: Plan = async (till, dice) => {
  const { id: customerId, phone } = await pickCustomer(till, dice);
  // Between 100 and 900 cents, not compared with what the customer owes, so a payment may exceed
  // the debt.
  const [id, cents] = [newId(dice), dice.between(1, 9) * 100];
  return {
    told: `collects ${cents} from ${short(customerId)} (${short(id)})`,
    // The id is chosen beforehand so that the proof can look for it. A payment is negative here
    // and in the books, because it lowers the debt.
    act: () => till.page.recordCreditTransaction(customerId, till.storeId, -cents, 'payment', { id }),
    proof: ['SELECT 1 FROM credit_transactions WHERE id = ?', id],
    book: (books) => books.moveAccount(till.storeId, phone, -cents),
  };
};

const followCheque: Plan = async ({ page }, dice, books) => {
  const open = await page.db.all<{ id: string; transaction_id: string; status: string }>(
    `SELECT id, transaction_id, cheque_details ->> 'status' AS status FROM credit_transactions
     WHERE type = 'cheque' AND transaction_id IN (SELECT value FROM json_each(?))
       AND status IN ('pending', 'deposited') ORDER BY id`,
    [JSON.stringify([...books.cheques.keys()])],
  );
  if (open.length === 0) return null;
  const { id, transaction_id, status } = dice.pick(open);
  // A pending cheque can only be deposited. From there it is cleared or bounced, with cleared
  // listed twice to come up more often.
  const next = status === 'pending' ? 'deposited' : dice.pick(['cleared', 'cleared', 'bounced'] as const);
  return {
    told: `marks cheque ${short(id)} ${next}`,
    act: () => page.updateChequeStatus(id, next),
    proof: [`SELECT 1 FROM credit_transactions WHERE id = ? AND cheque_details ->> 'status' = ?`, id, next],
    // A set keeps each status that was marked, also when two tills settle one cheque differently.
    book: () => books.cheques.get(transaction_id)?.statuses.add(next),
  };
};

const moveStock: Plan = async ({ page, storeId }, dice) => {
  // The call is given no id, so a fresh one serves as the reason and lets the proof find this very
  // adjustment.
  const [productId, delta, reason] = [dice.pick(PRODUCTS), dice.pick([24, 6, -1]), newId(dice)];
  const adjustmentType = delta > 0 ? 'restock' : 'damage';
  return {
    told: `moves ${delta} × ${short(productId)}`,
    act: () => page.recordInventoryAdjustment({ storeId, productId, delta, adjustmentType, reason }),
    proof: ['SELECT 1 FROM inventory_adjustments WHERE reason = ?', reason],
    book: (books) => books.moveStock(storeId, productId, delta),
  };
};

const addCustomer: Plan = async ({ page, storeId }, dice) => {
  // With two numbers to draw from, a day soon repeats one. The refusal that it already exists is
  // among `FAIR_REFUSALS`.
  const phone = dice.pick(NEWCOMERS);
  return {
    told: `adds the customer ${phone}`,
    act: () => page.createCustomer({ store_id: storeId, name: 'Efua', phone }),
    proof: ['SELECT 1'],
    book() {},
  };
};

const editCustomer: Plan = async (till, dice) => {
  const customer = await pickCustomer(till, dice);
  // The till's name and a fresh ending tell this value from those of other edits. The field name
  // is put straight into the SQL of the proof, since a column cannot be bound, and must stay one
  // of these two.
  const [field, value] = [dice.pick(['town', 'notes'] as const), `${till.name}-${short(newId(dice))}`];
  return {
    told: `changes the ${field} of ${short(customer.id)} from ${customer[field]} to ${value}`,
    act: () => till.page.updateCustomer(customer.id, { [field]: value }),
    proof: [`SELECT 1 FROM customers WHERE ${field} = ?`, value],
    // The books get the value seen before the edit as well as the new one.
    book: (books) => books.edit(till.storeId, customer.phone, field, customer[field], value),
  };
};

const removeCustomer: Plan = async (till, dice) => {
  const { id, phone } = await pickCustomer(till, dice);
  // Most draws end here, as the customer is picked first and only then compared with the one
  // number that may go.
  if (phone !== REMOVABLE || till.userId === DEMO_PEOPLE.akosua.id) return null;
  return { told: `removes ${short(id)}`, act: () => till.page.deleteCustomer(id), proof: ['SELECT 1'], book() {} };
};

/**
 * The keys are the names by which a schedule asks for a deed, and `DeedName` follows from them.
 */
export const DEEDS = {
  'cash sale': sell('cash'),
  'part payment': sell('part'),
  'sale on account': sell('on_account'),
  'cheque sale': sell('cheque'),
  void: voidSale,
  assign: assignSale,
  collect,
  cheque: followCheque,
  stock: moveStock,
  'new customer': addCustomer,
  'edit customer': editCustomer,
  'remove customer': removeCustomer,
};

export type DeedName = keyof typeof DEEDS;

/** What a till rightly answers when a sync came between the look and the deed. */
export const FAIR_REFUSALS =
  /already voided|already exists|Customer not found|Named customer required|not allowed for this customer|still owes|view only|catching up|cheque is already finished|Cannot mark this cheque/i;
