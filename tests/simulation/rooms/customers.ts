// The customer book: new customers, edits, removals, and payments on account.
import { LastWords } from '../last-words.ts';
import { isCashier, NEWCOMERS, newId, pickCustomer, REMOVABLE, short } from '../picks.ts';
import type { Plan, Reckoning, Room } from '../room.ts';

/**
 * These names serve as column names in editCustomer's proof and as the fields audit compares, so
 * an entry must be a real text column of customers that the customer view also selects.
 */
const TEXTS = ['town', 'notes', 'address', 'email'] as const;
/** Mostly the same one, so that changes of one field meet. */
const TYPED = [...TEXTS, 'notes', 'notes', 'notes'] as const;

/**
 * The id may stand anywhere inside entity_id, and instr gives 0 where it is absent. A row
 * therefore means that this till still has the creation of that customer waiting to be synced.
 */
const NEW_HERE = `SELECT 1 FROM sync_queue
  WHERE entity_type = 'customers' AND operation = 'create' AND sync_status <> 'synced' AND instr(entity_id, ?) > 0`;

/** Money that names no sale. `more` than the customer owes becomes store credit. */
export const collecting =
  (more = 0): Plan =>
  async (till, dice) => {
    const { id: customerId, phone, credit_balance_cents } = await pickCustomer(till, dice);
    // Both draws happen even when `more` makes the second one useless, so the number of rolls
    // taken here does not depend on `more`.
    const [id, some] = [newId(dice), dice.between(1, 9) * 100];
    // With `more` = 300, a debt of 500 gives 800 and leaves -300. A balance of -200 counts as no
    // debt, so 300 is collected and -500 is left.
    const cents = more > 0 ? Math.max(0, credit_balance_cents) + more : some;
    return {
      told: `collects ${cents} from ${short(customerId)} (${short(id)})`,
      act: () => till.page.recordCreditTransaction(customerId, till.storeId, -cents, 'payment', { id }),
      proof: ['SELECT 1 FROM credit_transactions WHERE id = ?', id],
      // The books go by phone, as audit does when it looks up the change in balance, and take the
      // same negative amount as the page.
      book: (books) => books.moveAccount(till.storeId, phone, -cents),
    };
  };

const addCustomer: Plan = async ({ page, storeId }, dice) => {
  // The phone comes from a fixed list, so two tills can add the same one. A page that knows it may
  // refuse with "already exists", which counts as fair, and audit looks for twins.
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
  // The value carries the till's name and a new id, which lets the proof find this edit by its
  // text alone.
  const [field, value] = [dice.pick(TYPED), `${till.name}-${short(newId(dice))}`];
  // This is asked while planning, before the edit itself runs, and LastWords gets the answer as
  // its last argument.
  const [unsent] = await till.peek(NEW_HERE, customer.id);
  return {
    told: `changes the ${field} of ${short(customer.id)} from ${customer[field]} to ${value}`,
    act: () => till.page.updateCustomer(customer.id, { [field]: value }),
    proof: [`SELECT 1 FROM customers WHERE ${field} = ?`, value],
    book: (books) =>
      books
        .section(LastWords)
        .edit(`${customer.phone} at ${till.storeId}`, field, customer[field], value, books.now(), Boolean(unsent)),
  };
};

const switchCustomer: Plan = async (till, dice) => {
  const { id, is_active } = await pickCustomer(till, dice);
  return {
    told: `switches ${short(id)} ${is_active ? 'off' : 'on'}`,
    // The new state is the opposite of what was read at planning time. If another change comes
    // between, this still sets what `told` announced.
    act: () => till.page.updateCustomer(id, { is_active: !is_active }),
    proof: ['SELECT 1'],
    book() {},
  };
};

const removeCustomer: Plan = async (till, dice) => {
  const { id, phone } = await pickCustomer(till, dice);
  // Without the one removable phone, or with a cashier at the till, there is no plan and nothing
  // is booked.
  if (phone !== REMOVABLE || isCashier(till)) return null;
  return { told: `removes ${short(id)}`, act: () => till.page.deleteCustomer(id), proof: ['SELECT 1'], book() {} };
};

function audit({ storeId, books, opening, closing, compare }: Reckoning): void {
  for (const [phone, [customer, ...twins]] of Map.groupBy(closing('customer').values(), (row) => String(row.phone))) {
    compare(`twins of ${phone}:`, twins.length, 0);
    const before = [...opening('customer').values()].find((row) => String(row.phone) === phone);
    // An opening balance of 500 and a booked change of -200 must close at 300. A customer who was
    // not there at opening starts from 0.
    const booked = Number(before?.credit_balance_cents ?? 0) + books.balanceChange(storeId, phone);
    compare(`the balance of ${phone} at`, customer?.credit_balance_cents, booked);
    books.section(LastWords).compare(`${phone} at ${storeId}`, customer, TEXTS, compare);
  }
}

export const customers: Room = {
  deeds: {
    collect: collecting(),
    'new customer': addCustomer,
    'edit customer': editCustomer,
    'switch customer': switchCustomer,
    'remove customer': removeCustomer,
  },
  fairRefusals: /already exists|Customer not found|still owes/i,
  views: {
    customer: `SELECT id AS key, phone, town, notes, address, email, is_active, credit_balance_cents, total_purchases_cents, total_visits
    FROM customers WHERE store_id = ?1 AND deleted_at IS NULL`,
    ledger: `SELECT id AS key, customer_id, transaction_id, amount_cents, recorded_by, cheque_details ->> 'status' AS cheque
    FROM credit_transactions WHERE store_id = ?1 AND deleted_at IS NULL`,
  },
  audit,
};
