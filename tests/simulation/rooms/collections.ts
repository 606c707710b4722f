// Payments on account that are shared out over unpaid sales, in cash and by cheque.
import { sumBy } from '#lib/values.ts';
import { newId, orFirst, pickCustomer, short } from '../picks.ts';
import type { Plan, Reckoning, Room } from '../room.ts';
import { collecting } from './customers.ts';

const PAYMENT_WITH_KEY = `SELECT 1 FROM credit_transactions WHERE instr(notes, 'pay_key:' || ?)`;

const pay =
  (type: 'payment' | 'cheque'): Plan =>
  async (till, dice) => {
    const { page, storeId } = till;
    const { id: customerId, phone, credit_balance_cents } = await pickCustomer(till, dice);
    const idempotencyKey = newId(dice);
    // The whole balance is twice as likely as 2000. With a balance of 5200 it takes 5200 or 2000;
    // with -300, where the customer has credit, it takes 100 or 2000, as 100 is the least.
    const cents = Math.max(100, dice.pick([credit_balance_cents, credit_balance_cents, 2000]));
    const lines = await page.resolveDefaultAllocationLines(storeId, customerId, cents);
    const chequeDetails = type === 'cheque' ? { cheque_number: '77', status: 'pending' } : null;
    const money = { amountCents: cents, type, chequeDetails, lines };
    const save = () => page.recordCustomerSettlement({ storeId, customerId, idempotencyKey, money });
    const shares = lines.map((line) => `${line.amountCents} on ${short(line.saleId)}`).join(', ');
    return {
      told: `takes a ${type} of ${cents} from ${short(customerId)}, pressing Save twice: ${shares}`,
      // Both calls carry one key and one set of lines, as from a double press. The books below
      // count the money once, so the second call must not add another payment.
      act: () => Promise.all([save(), save()]),
      proof: [PAYMENT_WITH_KEY, idempotencyKey],
      book(books) {
        if (type === 'payment') books.moveAccount(storeId, phone, -cents);
        else books.cheques.set(idempotencyKey, { storeId, phone, cents, statuses: new Set() });
      },
    };
  };

/** Store credit pays what was charged to the account before it. */
const settleFromCredit: Plan = async (till, dice) => {
  const { page, storeId } = till;
  const { id: customerId, credit_balance_cents } = await pickCustomer(till, dice);
  const orders = await page.listUnpaidCustomerOrders(storeId, customerId, { includeCoveredForCredit: true });
  const [order] = orders.filter(({ kind }) => kind === 'order');
  // A balance below zero is the customer's credit. Without any, or without an open order, this
  // returns null and orFirst turns to its second plan.
  if (!order || credit_balance_cents >= 0) return null;
  const [idempotencyKey, { saleId }] = [newId(dice), order];
  // Neither more than the credit nor more than is owed: with a balance of -5000, an order with
  // 3200 open takes 3200, and one with 8000 open takes 5000.
  const amountCents = Math.min(-credit_balance_cents, order.remainingCents);
  return {
    told: `settles ${amountCents} of ${short(saleId)} from the credit of ${short(customerId)}`,
    act: () =>
      page.recordCustomerSettlement({ storeId, customerId, idempotencyKey, creditLines: [{ saleId, amountCents }] }),
    proof: ['SELECT 1'],
    // The charge and the credit are both in the balance already, so settling one with the other
    // moves nothing in the books.
    book() {},
  };
};

const followCheque: Plan = async ({ page }, dice, books) => {
  // Looks for the day's cheques on this till. One taken at another till is found only after it has
  // come down, so the list may be shorter than the books.
  const open = await page.db.all<{ id: string; key: string; status: string }>(
    `SELECT entry.id, day.value AS key, cheque_details ->> 'status' AS status
     FROM json_each(?) day JOIN credit_transactions entry ON entry.notes = 'pay_key:' || day.value
     WHERE status IN ('pending', 'deposited') ORDER BY entry.id`,
    [JSON.stringify([...books.cheques.keys()])],
  );
  if (open.length === 0) return null;
  const { id, key, status } = dice.pick(open);
  // A pending cheque is deposited or bounces, a deposited one is cleared or bounces. After that
  // the query above no longer finds it.
  const next = dice.pick(
    status === 'pending' ? (['deposited', 'bounced'] as const) : (['cleared', 'bounced'] as const),
  );
  return {
    told: `marks the shared cheque ${short(id)} ${next}`,
    act: () => page.updateChequeStatus(id, next),
    proof: [`SELECT 1 FROM credit_transactions WHERE id = ? AND cheque_details ->> 'status' = ?`, id, next],
    book: () => books.cheques.get(key)?.statuses.add(next),
  };
};

/** Which of two tills' shares the cloud takes is its own choice; none may count for more than was paid. */
function audit({ closing, compare }: Reckoning): void {
  const all = [...closing('share').values(), ...closing('balance share').values()];
  for (const [id, shares] of Map.groupBy(all, (share) => String(share.payment))) {
    const payment = closing('ledger').get(id);
    // Payments are negative in the ledger, so the sum is what the shares have too much: 3000 +
    // 2500 - 5000 gives 500. Below zero, some money is not shared out, which is allowed. With no
    // payment found it is NaN and not 0.
    const excess = sumBy(shares, (share) => Number(share.amount_cents)) + Number(payment?.amount_cents);
    compare(`shares above the payment ${id} of`, Math.max(0, excess), 0);
    // Cleared cheques and plain payments have no entry and fall to 'applied'. The views leave out
    // reversed shares, so one that still shows under a bounced cheque is a mismatch.
    const status = { pending: 'pending', deposited: 'pending', bounced: 'reversed' }[String(payment?.cheque)];
    for (const share of shares) compare(`a share of ${id} as`, share.status, status ?? 'applied');
  }
}

// A refused share stays on its till as reversed, and never reaches the cloud.
const sharesIn = (table: string, columns = '') =>
  `SELECT id AS key, credit_transaction_id AS payment, amount_cents, status ${columns}
   FROM ${table} WHERE store_id = ?1 AND deleted_at IS NULL AND status <> 'reversed'`;

export const collections: Room = {
  deeds: {
    'shared payment': pay('payment'),
    'shared cheque': pay('cheque'),
    'follow shared cheque': orFirst(followCheque, pay('cheque')),
    'pay from credit': orFirst(settleFromCredit, collecting(5000)),
  },
  views: {
    share: sharesIn('payment_allocations', ', sale_id'),
    'balance share': sharesIn('payment_balance_allocations'),
    'credit share': `SELECT id AS key, sale_id, amount_cents, status FROM use_credit_allocations
      WHERE store_id = ?1 AND deleted_at IS NULL AND status <> 'reversed'`,
    // Each side has worked it out by itself.
    money: `SELECT sale_id || ' ' || part AS key, sale_id, kind, place, tender, cents, at, visit_id, party_id, made_by
      FROM money_movements WHERE store_id = ?1`,
  },
  audit,
};
