// Sales that come back in parts or are voided, and orders that are cancelled, at tills that don't know of each other.
// Which of two returns counts is the cloud's to say, so their stock and money are booked at closing time.
import { keptFromVoidIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { GOODS, newId, orFirst, pickCustomer, pickSale, short } from '../picks.ts';
import type { Plan, Reckoning, Room } from '../room.ts';

/**
 * What the books know of one sale or order. The deeds below change this object in place after the
 * sale, and the audit works out from its final state what stock and money should have moved.
 */
interface Sold {
  storeId: string;
  productId: string;
  priceCents: number;
  quantity: number;
  /** Whose account a refund or a cancellation may go to. */
  phone: string | null;
  isOrder: boolean;
  isOnAccount: boolean;
  /**
   * Set by a void and by a cancellation alike. isVoid tells them apart, because they hand the
   * money back in different ways.
   */
  isUndone: boolean;
  isVoid?: boolean;
  /** Whoever packs the order finds one missing. */
  lacksOne: boolean;
  /** They have said so. */
  isShort?: boolean;
  /**
   * Goods of an order leave the stock when it is packed, not when it is booked, so the audit moves
   * stock only where this is set.
   */
  hasLeft?: boolean;
  /**
   * Every return that a till made, also those that the cloud may refuse later. The audit sorts
   * them.
   */
  returns: { id: string; quantity: number; isSellable: boolean; method: string }[];
}

class ReturnBook extends Map<string, Sold> {
  /**
   * Hands pickSold the ids of the sales that fit, judged by the books and not by what a till has
   * heard.
   */
  idsWhere = (fits: (sold: Sold) => boolean) => [...this].filter(([, sold]) => fits(sold)).map(([id]) => id);
}

const sell =
  (isOrder: boolean): Plan =>
  async (till, dice) => {
    const { page, storeId, userId } = till;
    // Quantities start at two, so an order that lacks one still has something to pack, and a sale
    // can come back in parts.
    const [saleId, { productId, priceCents }, quantity] = [newId(dice), dice.pick(GOODS), dice.between(2, 4)];
    const customer = isOrder || dice.chance(0.5) ? await pickCustomer(till, dice) : null;
    const isOnAccount = isOrder && dice.chance(0.4);
    // An order on account never lacks one, so the refund for a missing piece arises only where the
    // order was paid in cash.
    const lacksOne = isOrder && !isOnAccount && dice.chance(0.5);
    const [amount, phone] = [quantity * priceCents, customer?.phone ?? null];
    const metadata = {
      store_id: storeId,
      cashier_id: userId,
      customer_id: customer?.id,
      fulfillmentMode: isOrder ? 'deliver_later' : 'take_now',
      subtotal_cents: amount,
      tax_cents: 0,
      total_cents: amount,
      cartItems: [{ product_id: productId, quantity, unit_price_cents: priceCents, subtotal_cents: amount }],
    };
    return {
      told: `${isOrder ? 'books' : 'sells'} ${short(saleId)}${isOnAccount ? ' on account' : ''}: ${quantity} × ${short(productId)}`,
      async act() {
        const result = await page.paymentService.processPayment(
          loosePayment({ saleId, method: isOnAccount ? 'on_account' : 'cash', amount, currency: 'GHS', metadata }),
        );
        // A refused payment comes back as a result, not as an exception, so it is turned into an
        // error here for the caller to see.
        if (!result.success) throw new Error(result.message);
      },
      proof: ['SELECT 1 FROM transactions WHERE id = ?', saleId],
      book(books) {
        const sold = { storeId, productId, priceCents, quantity, phone, isOrder, isOnAccount, lacksOne };
        books.section(ReturnBook).set(saleId, { ...sold, isUndone: false, returns: [] });
        // A positive amount is debt. Three at 500 on account add 1500 to what the customer owes;
        // cash leaves the account as it is.
        if (phone && isOnAccount) books.moveAccount(storeId, phone, amount);
        // Selling's audit counts the rows of an outlet and would find one too many without this
        // entry.
        books.otherSales.set(saleId, storeId);
      },
    };
  };

/**
 * Draws among the sales that fit and looks the drawn one up in the book. If there is none, sold is
 * undefined, and every caller must give up on that.
 */
async function pickSold(...[till, dice, books, fits]: [...Parameters<Plan>, fits: (sold: Sold) => boolean]) {
  const book = books.section(ReturnBook);
  const saleId = (await pickSale(till, dice, book.idsWhere(fits)))?.id ?? '';
  return { saleId, sold: book.get(saleId) };
}

/**
 * Takes back part or all of a counter sale. Sales that were voided or partly returned stay in the
 * draw, and the quantity ignores earlier returns: of a sale of 3, two tills may each take back 2,
 * and only one of them can count.
 */
const takeBack: Plan = async (till, dice, books) => {
  const { page, storeId, userId: cashierId } = till;
  const { saleId, sold } = await pickSold(till, dice, books, (each) => !each.isOrder);
  // sell puts a single item into the cart, so the first line is the whole sale. It is missing if
  // the till doesn't have the sale.
  const line = await page.db.first<{ id: string }>('SELECT id FROM transaction_items WHERE transaction_id = ?', [
    saleId,
  ]);
  if (!sold || !line) return null;
  const [id, quantity, isSellable] = [newId(dice), dice.between(1, sold.quantity), dice.chance(0.7)];
  // Store credit needs a customer to hold it; without one, cash takes its place in the draw.
  const method = dice.pick(['cash', 'replacement', sold.phone ? 'store_credit' : 'cash']);
  const items = [
    { itemId: line.id, returnQuantity: quantity, condition: isSellable ? 'sellable' : 'damaged' } as const,
  ];
  return {
    told: `takes back ${quantity} of ${short(saleId)} (${short(id)}, ${method}${isSellable ? '' : ', damaged'})`,
    act: () => page.returnItems({ id, storeId, saleId, cashierId, items, refundMethod: method, reason: 'Other' }),
    proof: ['SELECT 1 FROM transactions WHERE id = ?', id],
    // sold is the object in the book itself, so this push is all the booking there is. Stock and
    // money wait for the audit.
    book: () => sold.returns.push({ id, quantity, isSellable, method }),
  };
};

const voidSold =
  (isOrder: boolean): Plan =>
  async (till, dice, books) => {
    const { saleId, sold } = await pickSold(till, dice, books, (each) => each.isOrder === isOrder);
    if (!sold) return null;
    return {
      told: `voids ${short(saleId)}`,
      act: () => till.page.voidSaleWithAccount(saleId),
      proof: [`SELECT 1 FROM transactions WHERE id = ? AND outcome = 'voided'`, saleId],
      book: () => Object.assign(sold, { isUndone: true, isVoid: true }),
    };
  };

const cancel: Plan = async (till, dice, books) => {
  const { saleId, sold } = await pickSold(till, dice, books, (each) => each.isOrder);
  if (!sold) return null;
  const order = { saleId, storeId: till.storeId, reason: 'Not needed', marketplace: false, online: till.line.isUp };
  return {
    told: `cancels ${short(saleId)}`,
    act: () => till.page.cancelUnpaidOrder(order),
    proof: [`SELECT 1 FROM sales WHERE id = ? AND lifecycle_status = 'cancelled'`, saleId],
    // Unlike a void, this leaves isVoid unset, and the audit therefore expects the paid sum on the
    // customer's account.
    book: () => Object.assign(sold, { isUndone: true }),
  };
};

const packOneShort: Plan = async (till, dice, books) => {
  const { page, storeId, userId: actorId } = till;
  const { saleId, sold } = await pickSold(till, dice, books, (each) => each.lacksOne);
  // The till must have the order open and its line undecided, or there is nothing left to pick
  // short.
  const line = await page.db.first<{ id: string }>(
    `SELECT line.id FROM sale_items line JOIN sales s ON s.id = line.sale_id
     WHERE s.id = ? AND s.lifecycle_status = 'open' AND line.fulfilled_selected_quantity IS NULL`,
    [saleId],
  );
  if (!sold || !line) return null;
  const lines = [{ itemId: line.id, fulfilledSelectedQuantity: sold.quantity - 1 }];
  return {
    told: `finds one of ${short(saleId)} missing`,
    act: () => page.commitShortPick({ saleId, storeId, actorId, lines, isMarketplace: false, online: till.line.isUp }),
    proof: ['SELECT 1 FROM transactions WHERE id = ?', shortRefundIdForSale(saleId)],
    book: () => Object.assign(sold, { isShort: true }),
  };
};

/**
 * An order that lacks one is packed only after somebody has said so, and only by a till where that
 * has arrived: as long as its own line has no fulfilled quantity, the plan is dropped.
 */
const pack: Plan = async (till, dice, books) => {
  const { page, storeId, userId: actorId } = till;
  const { saleId, sold } = await pickSold(
    till,
    dice,
    books,
    (each) => each.isOrder && (!each.lacksOne || !!each.isShort),
  );
  const undecided = `SELECT 1 FROM sale_items WHERE sale_id = ? AND fulfilled_selected_quantity IS NULL`;
  if (!sold || (sold.lacksOne && (await page.db.first(undecided, [saleId])))) return null;
  return {
    told: `packs ${short(saleId)}`,
    act: () => page.writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } }),
    proof: [`SELECT 1 FROM sales WHERE id = ? AND fulfillment_status = 'packed'`, saleId],
    book: () => Object.assign(sold, { hasLeft: true }),
  };
};

/**
 * Of the cash of a void, what paid for store credit that had come of the sale and was spent. Of two tills that voided it
 * with different accounts before them, the cloud says whose sum counts.
 */
export function bookKeptFromVoid(reckoning: Reckoning, saleId: string, phone: string | null, creditCents: number) {
  const { storeId, books, closing, compare } = reckoning;
  const payment = closing('ledger').get(keptFromVoidIdForSale(saleId));
  if (!payment) return;
  // The ledger holds the sum as a negative amount. Subtracting from 0 keeps an amount of 0 a plain
  // 0, where a minus sign would make it -0.
  const keptCents = 0 - Number(payment.amount_cents);
  // What was kept must lie between 0 and the credit that came of the sale. With a credit of 500, a
  // payment of -300 passes, and the account then moves by -300.
  compare(`more kept of the void of ${saleId} than its credit:`, keptCents < 0 || keptCents > creditCents, false);
  if (phone) books.moveAccount(storeId, phone, -keptCents);
}

function audit(reckoning: Reckoning): void {
  const { storeId, books, closing, compare } = reckoning;
  for (const [saleId, sold] of books.section(ReturnBook)) {
    if (sold.storeId !== storeId) continue;
    // Credit for the customer is a negative move on the account: two at 500 give -1000. Without a
    // phone there is no account to move.
    const credit = (quantity: number) =>
      sold.phone && books.moveAccount(storeId, sold.phone, -quantity * sold.priceCents);
    compare(`the undoing of ${saleId} as`, closing('sale').get(saleId)?.payment_status === 'cancelled', sold.isUndone);
    if (sold.isOrder) {
      const refundId = shortRefundIdForSale(saleId);
      const refund = closing('sale').get(refundId);
      // The refund is a row of its own among the sales, so it has to be in otherSales before
      // selling's audit counts them.
      if (refund) books.otherSales.set(refundId, storeId);
      // A cancellation that reaches the cloud first gives everything back, and the refund is refused.
      if (refund || !sold.isUndone)
        compare(`the refund of ${saleId} as`, refund?.total_cents, sold.isShort ? -sold.priceCents : undefined);
      // A void hands back what was paid at the till, also where a cancellation had put it on the account.
      if (sold.isUndone && (sold.isOnAccount || !sold.isVoid)) credit(sold.quantity - (refund ? 1 : 0));
      // The missing piece never left: four ordered with one lacking move the stock by 1 - 4 = -3.
      // An order that was undone has its goods back and moves nothing.
      if (sold.hasLeft && !sold.isUndone)
        books.moveStock(storeId, sold.productId, Number(sold.lacksOne) - sold.quantity);
      continue;
    }
    const credited = sold.returns.filter(({ method }) => method === 'store_credit');
    if (sold.isUndone)
      bookKeptFromVoid(
        reckoning,
        saleId,
        sold.phone,
        sumBy(credited, ({ quantity }) => quantity * sold.priceCents),
      );
    // A return was accepted if the closing sales hold a row with its id. Object.groupBy leaves out
    // a group that has no members, hence the empty defaults.
    const { accepted = [], refused = [] } = Object.groupBy(sold.returns, ({ id }) =>
      closing('sale').has(id) ? 'accepted' : 'refused',
    );
    const left = sold.quantity - sumBy(accepted, ({ quantity }) => quantity);
    compare(`more returned than sold of ${saleId}:`, left < 0, false);
    // A refusal needs a cause: the sale was undone, or the return asks for more than is left. If 2
    // of 3 were accepted, another 2 may be refused, but a refused 1 fails.
    for (const { id, quantity } of refused)
      compare(`a reason to refuse ${id}:`, sold.isUndone || quantity > left, true);

    // Starts with everything sold gone from the floor; sellable returns come back to it, damaged
    // ones go to isolation.
    let onFloor = -sold.quantity;
    let isolated = 0;
    for (const { id, quantity, isSellable, method } of accepted) {
      books.otherSales.set(id, storeId);
      if (isSellable) onFloor += quantity;
      else isolated += quantity;
      // A replacement is taken from the floor. Of 3 sold, one damaged and replaced makes -3 - 1 =
      // -4; had it been sellable, the two cancel out at -3.
      if (method === 'replacement') onFloor -= quantity;
      // After a void the credit isn't booked per return; bookKeptFromVoid has already settled what
      // remains of it.
      if (method === 'store_credit' && !sold.isUndone) credit(quantity);
    }
    // After a void all is back in the shop, on the floor or in isolation.
    books.moveStock(storeId, sold.productId, sold.isUndone ? -isolated : onFloor);
  }
}

export const returns: Room = {
  deeds: {
    'sale to come back': sell(false),
    return: orFirst(takeBack, sell(false)),
    'another return': orFirst(takeBack, sell(false)),
    'void beside returns': orFirst(voidSold(false), sell(false)),
    'order to cancel': sell(true),
    'pack short': orFirst(packOneShort, sell(true)),
    pack: orFirst(pack, sell(true)),
    cancel: orFirst(cancel, sell(true)),
    'void order to cancel': orFirst(voidSold(true), sell(true)),
  },
  fairRefusals:
    /Cannot return|still arriving|already been fully returned|Store credit needs a named customer|already has a short-pick|order was cancelled|sale was voided|is on its way/,
  audit,
};
