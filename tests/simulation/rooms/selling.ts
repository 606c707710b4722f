// Sales of every tender, with tax, packs, coupons and store credit; voids; cheques.

import type { Dice } from '#lib/dice.ts';
import { sumBy } from '#lib/values.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { save } from '../../../cloud/core/rows.ts';
import { DEMO_PEOPLE, demoMemberId, demoUnitId } from '../../../cloud/demo/business.ts';
import type { Sale, SaleLine } from '../books.ts';
import { GOODS, newId, orFirst, pickCustomer, pickSale, short } from '../picks.ts';
import type { Plan, Reckoning, Room } from '../room.ts';
import { bookKeptFromVoid } from './returns.ts';

const CHEQUE = { cheque_number: '000123', bank_code: 'GCB', cheque_date: '2026-03-02', due_date: '2026-03-09' };

/** Prices include 20 % tax. */
const taxIn = (cents: number) => Math.round(cents / 6);

/**
 * Draws one line, loose or, one time in four, in the pack of the goods. Quantity and price are
 * those of the unit sold, and size says how many base units are in it. Three at 500 come to 1499,
 * with 250 of that as tax.
 */
function drawLine(dice: Dice): SaleLine & { unit?: string } {
  const { productId, priceCents, pack } = dice.pick(GOODS);
  const sold = dice.chance(0.25) ? pack : { size: 1, priceCents };
  const quantity = dice.pick([1, 2, 3, 0.5, 20]);
  // Three are sold at an agreed total, which no price of one comes to.
  const cents = quantity * sold.priceCents - (quantity === 3 ? 1 : 0);
  return { ...sold, productId, quantity, cents, taxCents: taxIn(cents) };
}

const toCartItem = (line: ReturnType<typeof drawLine>) => ({
  product_id: line.productId,
  quantity: line.quantity,
  conversion_factor: line.size,
  selected_uom_id: line.unit && demoUnitId(line.unit),
  unit_price_cents: line.priceCents,
  subtotal_cents: line.cents,
  tax_cents: line.taxCents,
});

/**
 * A share that a way to pay leaves out counts as 0 in sell.
 */
type Shares = Pick<Sale, 'tender'> & Partial<Pick<Sale, 'creditCents' | 'debtCents' | 'depositCents'>>;

/** How each kind of sale is paid. `usableCredit` is the most store credit that it could spend. */
const WAYS_TO_PAY = {
  cash: () => ({ tender: 'cash' }),
  // Credit stops at 120 below the total, so that with 100 owed at least 20 are still paid at the
  // till. Of 1000 with 950 in credit, 880 come from credit, 100 are owed and 20 are cash.
  part: (totalCents, usableCredit) => ({
    tender: 'cash',
    debtCents: 100,
    creditCents: Math.min(usableCredit, totalCents - 120),
  }),
  // A customer without store credit leaves their change, to spend it next time.
  credit: (_, usableCredit) => ({
    tender: 'cash',
    ...(usableCredit > 0 ? { creditCents: usableCredit } : { depositCents: 5000 }),
  }),
  on_account: (totalCents) => ({ tender: 'on_account', debtCents: totalCents }),
  // A cheque is debt for the whole total until it clears; the books follow its statuses apart from
  // the sale.
  cheque: (totalCents) => ({ tender: 'cheque', debtCents: totalCents }),
} satisfies Record<string, (totalCents: number, usableCredit: number) => Shares>;

/**
 * Makes the plan for one way to pay. Lines and discount give the total, WAYS_TO_PAY splits it, and
 * the same figures then go to the page as metadata and into the books, so the audit can compare
 * the two.
 */
const sell =
  (way: keyof typeof WAYS_TO_PAY): Plan =>
  async (till, dice) => {
    const { page, storeId, userId } = till;
    const saleId = newId(dice);
    const customer = way === 'cash' ? null : await pickCustomer(till, dice);
    const lines = Array.from({ length: dice.between(1, 2) }, () => drawLine(dice));
    const discountCents = dice.pick([0, 0, 35]);
    const totalCents = sumBy(lines, (line) => line.cents) - discountCents;
    // Tax is taken from the discounted total, not added up from the lines. Lines of 1499 and 1000
    // less 35 make 2464 with a tax of 411, while the lines' own taxes add up to 417.
    const taxCents = taxIn(totalCents);
    // A balance below zero is the customer's money. With -800 and a total of 500, 500 can be
    // spent; with a debt of 300, or without a customer, nothing can.
    const usableCredit = Math.min(totalCents, Math.max(0, -(customer?.credit_balance_cents ?? 0)));
    const shares: Shares = WAYS_TO_PAY[way](totalCents, usableCredit);
    const { tender, creditCents = 0, debtCents = 0, depositCents = 0 } = shares;
    // What is neither credit nor debt is paid at the till, so the three always add up to the
    // total.
    const paidCents = totalCents - creditCents - debtCents;
    const change = way === 'cash' ? dice.pick([0, 250]) : 0;
    // The amount is what is handed over, which for cash includes change and whatever stays on the
    // account: a total of 2464 with 5000 left as credit makes 7464. On account and by cheque it is
    // the total.
    const amount = tender === 'cash' ? paidCents + depositCents + change : totalCents;
    const metadata = {
      store_id: storeId,
      cashier_id: userId,
      customer_id: customer?.id,
      subtotal_cents: totalCents - taxCents,
      tax_cents: taxCents,
      total_cents: totalCents,
      coupon_discount_cents: discountCents,
      change,
      applyStoreCredit: creditCents > 0,
      creditApplied: creditCents,
      changeToCredit: depositCents > 0,
      newCredit: depositCents,
      cheque_details: tender === 'cheque' ? CHEQUE : undefined,
      cartItems: lines.map(toCartItem),
    };
    const phone = customer?.phone ?? null;
    // Told in base units: two packs of 12 read as 24.
    const goods = lines.map((line) => `${line.quantity * line.size} × ${short(line.productId)}`).join(', ');
    return {
      told: `sells ${short(saleId)} (${way}${customer ? `, ${short(customer.id)}` : ''}): ${goods}`,
      async act() {
        const request = { saleId, method: tender, amount, currency: 'GHS', metadata };
        const result = await page.paymentService.processPayment(loosePayment(request));
        if (!result.success) throw new Error(result.message);
      },
      proof: ['SELECT 1 FROM transactions WHERE id = ?', saleId],
      book(books) {
        const money = { totalCents, taxCents, discountCents, paidCents, creditCents, debtCents, depositCents };
        books.sales.set(saleId, { storeId, tender, lines, phone, isVoid: false, ...money });
        // The cheque starts without a status, and followCheque adds each one that a till gives it.
        if (phone && tender === 'cheque')
          books.cheques.set(saleId, { storeId, phone, cents: totalCents, statuses: new Set() });
      },
    };
  };

/**
 * Voids a sale that the till has and the books know, leaving cheque sales out. One that is voided
 * already stays in the draw, for which fairRefusals has an answer.
 */
const voidSale: Plan = async (till, dice, books) => {
  const stored = await pickSale(
    till,
    dice,
    books.sales.keys().filter((id) => !books.cheques.has(id)),
  );
  const sale = stored && books.sales.get(stored.id);
  if (!stored || !sale) return null;
  const { id } = stored;
  return {
    told: `voids ${short(id)}`,
    act: () => till.page.voidSaleWithAccount(id),
    proof: [`SELECT 1 FROM transactions WHERE id = ? AND payment_status = 'cancelled'`, id],
    book: () => Object.assign(sale, { isVoid: true }),
  };
};

/** One that was paid at the till stays its cashier's. */
const assignSale: Plan = async (till, dice, books) => {
  const unpaid = books.sales.keys().filter((id) => books.sales.get(id)?.tender === 'on_account');
  const sale = await pickSale(till, dice, unpaid);
  const assignee = dice.pick([DEMO_PEOPLE.abena, DEMO_PEOPLE.kwabena]);
  // Without a sale on account to hand over, this gives null like the other plans.
  return (
    sale && {
      told: `hands ${short(sale.id)} to ${assignee.firstName}`,
      act: () => till.page.assignTransaction(sale.id, assignee.id),
      proof: ['SELECT 1'],
      // No check depends on who the sale belongs to, so there is nothing to book.
      book() {},
    }
  );
};

const followCheque: Plan = async ({ page }, dice, books) => {
  // Looks for cheques that this till still holds as pending or deposited, so two tills may mark
  // the same one differently. The ids go in as one JSON parameter, however many there are.
  const open = await page.db.all<{ id: string; transaction_id: string; status: string }>(
    `SELECT id, transaction_id, cheque_details ->> 'status' AS status FROM credit_transactions
     WHERE type = 'cheque' AND transaction_id IN (SELECT value FROM json_each(?))
       AND status IN ('pending', 'deposited') ORDER BY id`,
    [JSON.stringify([...books.cheques.keys()])],
  );
  if (open.length === 0) return null;
  const { id, transaction_id, status } = dice.pick(open);
  // A pending cheque can only be deposited next. A deposited one clears in two draws out of three
  // and bounces in the third.
  const next = status === 'pending' ? 'deposited' : dice.pick(['cleared', 'cleared', 'bounced'] as const);
  return {
    told: `marks cheque ${short(id)} ${next}`,
    act: () => page.updateChequeStatus(id, next),
    proof: [`SELECT 1 FROM credit_transactions WHERE id = ? AND cheque_details ->> 'status' = ?`, id, next],
    // Statuses gather in a set: if two tills deposit the same cheque, it is there once, and a
    // later one doesn't push out an earlier one.
    book: () => books.cheques.get(transaction_id)?.statuses.add(next),
  };
};

/** A return that the cloud refused stays on its till alone. */
const wasAccepted = (alias: string) => `instr(COALESCE(${alias}.notes, ''), '[rejected:') = 0`;

/**
 * The order of the columns from product_id on matters: the audit joins their values into one
 * string and compares it with figures listed in the same order.
 */
const linesOf = (table: string, parent: string, parents: string) =>
  `SELECT l.id AS key, l.${parent} AS sale, l.product_id, l.quantity, l.conversion_factor, l.base_quantity,
     l.unit_price_cents, l.subtotal_cents, l.tax_cents
   FROM ${table} l JOIN ${parents} p ON p.id = l.${parent} WHERE p.store_id = ?1 AND l.deleted_at IS NULL
     AND ${wasAccepted('p')}`;

/**
 * Each sale is stored twice under one id, in transactions and in sales. The view called sale reads
 * the first and order the second, and the audit checks both.
 */
const views = {
  sale: `SELECT t.id AS key, t.payment_method, t.subtotal_cents, t.tax_cents, t.total_cents, t.payment_status,
      t.customer_id, t.cashier_id, t.metadata ->> 'creditApplied' AS credit_cents,
      t.metadata ->> '$.void.refundedBy.cash' AS cash_back_cents
    FROM transactions t WHERE t.store_id = ?1 AND ${wasAccepted('t')}`,
  order: `SELECT id AS key, payment_method, subtotal_cents, tax_cents, total_cents, discount_cents, amount_paid_cents,
      buyer_payment_status, lifecycle_status, fulfillment_status, customer_id, cashier_id
    FROM sales WHERE store_id = ?1`,
  'sale line': linesOf('transaction_items', 'transaction_id', 'transactions'),
  'order line': linesOf('sale_items', 'sale_id', 'sales'),
};

/** A sale that is settled counts as paid in full, also where store credit covered a part. */
function paidState({ totalCents, paidCents, creditCents }: Sale, clearedCents: number) {
  // Store credit helps to settle a sale, but it shows in the amount only once all is covered. Of
  // 1000 with 880 in credit and 20 in cash, the state is partially_paid with 20; another 100 make
  // it paid with 1000.
  const covered = paidCents + clearedCents + creditCents;
  if (covered >= totalCents) return ['paid', totalCents];
  return [covered > 0 ? 'partially_paid' : 'pending', paidCents + clearedCents];
}

function audit(reckoning: Reckoning): void {
  const { storeId, books, opening, closing, compare } = reckoning;
  const sales = [...books.sales].filter(([, sale]) => sale.storeId === storeId);
  // Sales, returns and refunds that other rooms have booked. They add to the number of rows but
  // aren't checked one by one here.
  const others = [...books.otherSales.values()].filter((outlet) => outlet === storeId);
  compare('a number of sales of', closing('sale').size, opening('sale').size + sales.length + others.length);
  for (const [id, sale] of sales) {
    const { tender, totalCents, taxCents } = sale;
    for (const view of ['sale', 'order']) {
      const row = closing(view).get(id);
      compare(`the tender of ${view} ${id} as`, row?.payment_method, tender);
      compare(
        `the net, tax and total of ${view} ${id} as`,
        [row?.subtotal_cents, row?.tax_cents, row?.total_cents],
        [totalCents - taxCents, taxCents, totalCents],
      );
      // Lines are compared as sorted strings, since neither side promises an order, and two equal
      // lines must be there twice.
      const lines = [...closing(`${view} line`).values()].filter((line) => line.sale === id);
      compare(
        `the lines of ${view} ${id} as`,
        lines.map(({ sale, ...figures }) => Object.values(figures).join(' ')).toSorted(),
        sale.lines
          .map(({ productId, quantity, size, priceCents, cents, taxCents }) =>
            [productId, quantity, size, quantity * size, priceCents, cents, taxCents].join(' '),
          )
          .toSorted(),
      );
    }
    // The two records answer different questions: the discount is read from the order, store
    // credit and void from the sale.
    const [found, order] = [closing('sale').get(id), closing('order').get(id)];
    compare(`the discount of ${id} as`, order?.discount_cents, sale.discountCents);
    compare(`the store credit of ${id} as`, found?.credit_cents ?? 0, sale.creditCents);
    compare(`the void of ${id} as`, found?.payment_status === 'cancelled', sale.isVoid);
    if (sale.isVoid) {
      bookKeptFromVoid(reckoning, id, sale.phone, sale.depositCents);
      // Whoever voided it had not heard of the change that was left on the account, and has not handed that back.
      const unheardCents = sale.paidCents + sale.depositCents - Number(found?.cash_back_cents);
      // Say 2464 were paid and 5000 left as credit. If 7464 went back, nothing is unheard of; if
      // only 2464 did, the customer still has 5000, and the account moves by -5000.
      if (sale.phone && sale.depositCents > 0) books.moveAccount(storeId, sale.phone, -unheardCents);
      // The paid state is checked only for sales that stand.
      continue;
    }
    const shares = ['share', 'credit share'].flatMap((view) => [...closing(view).values()]);
    // Later payments reach a sale as shares, from money or from credit, and only those with the
    // status applied count towards it.
    const applied = shares.filter((share) => share.sale_id === id && share.status === 'applied');
    const sharedCents = sumBy(applied, (share) => Number(share.amount_cents));
    compare(
      `the paid state of ${id} as`,
      [order?.buyer_payment_status, order?.amount_paid_cents],
      paidState(sale, books.clearedCents(id) + sharedCents),
    );
  }
}

export const selling: Room = {
  // Whoever stands at a till here may also take a sale back.
  prepare({ cloud: { cloud } }) {
    cloud.write(() => save(cloud, 'store_members', { id: demoMemberId('akosua'), role: 'manager' }));
  },
  deeds: {
    'cash sale': sell('cash'),
    'part payment': sell('part'),
    'store credit sale': sell('credit'),
    'sale on account': sell('on_account'),
    'cheque sale': sell('cheque'),
    void: orFirst(voidSale, sell('part')),
    assign: orFirst(assignSale, sell('on_account')),
    cheque: orFirst(followCheque, sell('cheque')),
  },
  fairRefusals:
    /already voided|Named customer required|not allowed for this customer|store credit has just changed|cheque is already finished|Cannot mark this cheque/i,
  views,
  audit,
};
