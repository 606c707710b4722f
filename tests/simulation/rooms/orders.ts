// Orders for later delivery, moved on and voided at any till. Their goods leave once, or in the end not at all.
import { loosePayment } from '#tests/loose-payment.ts';
import { DEMO_PEOPLE } from '../../../cloud/demo/business.ts';
import type { Books } from '../books.ts';
import { LastWords } from '../last-words.ts';
import { GOODS, newId, orFirst, pickSale, short } from '../picks.ts';
import type { Plan, Room } from '../room.ts';

/**
 * Goods count as taken only while hasLeft is true and isVoid is false. Nothing here sets either
 * flag back to false, so the order in which two tills' deeds are booked does not alter the final
 * stock.
 */
interface Order {
  storeId: string;
  productId: string;
  quantity: number;
  hasLeft: boolean;
  isVoid: boolean;
}

/**
 * Keyed by sale id and filled by bookOrder alone. The other plans offer its keys to pickSale, so
 * they act only on orders booked in this room.
 */
class OrderBook extends Map<string, Order> {}

/** Books the change in what the order has taken from the shelf. */
function change(books: Books, id: string, changes: Partial<Order>): void {
  // An id that is not in the book changes nothing.
  const order = books.section(OrderBook).get(id);
  if (!order) return;
  const taken = () => (order.hasLeft && !order.isVoid ? order.quantity : 0);
  // This must be read before the flags are changed, or the difference would always be 0.
  const before = taken();
  Object.assign(order, changes);
  // For 3 pieces, leaving books 0 - 3 = -3 and voiding afterwards books 3 - 0 = +3. Voiding first
  // books 0, and so does leaving after that. Repeating a change also books 0.
  books.moveStock(order.storeId, order.productId, before - taken());
}

const bookOrder: Plan = async ({ page, storeId, userId }, dice) => {
  const saleId = newId(dice);
  const { productId, priceCents } = dice.pick(GOODS);
  const quantity = dice.between(1, 4);
  // Two at 500 make 1000, used alike for the payment, the totals and the single cart line.
  const amount = quantity * priceCents;
  const metadata = {
    store_id: storeId,
    cashier_id: userId,
    customer_id: null,
    fulfillmentMode: 'deliver_later',
    subtotal_cents: amount,
    tax_cents: 0,
    total_cents: amount,
    cartItems: [{ product_id: productId, quantity, unit_price_cents: priceCents, subtotal_cents: amount }],
  };
  return {
    told: `books order ${short(saleId)}: ${quantity} × ${short(productId)}`,
    async act() {
      const result = await page.paymentService.processPayment(
        loosePayment({ saleId, method: 'cash', amount, currency: 'GHS', metadata }),
      );
      // A refusal that comes back as a result is thrown, so that the deed fails instead of passing
      // for a booked order.
      if (!result.success) throw new Error(result.message);
    },
    proof: ['SELECT 1 FROM transactions WHERE id = ?', saleId],
    book(books) {
      // Booking takes nothing from the shelf yet: hasLeft starts false, and stock moves in the
      // books only once the order is moved on.
      books.section(OrderBook).set(saleId, { storeId, productId, quantity, hasLeft: false, isVoid: false });
      books.otherSales.set(saleId, storeId);
    },
  };
};

const moveOrder: Plan = async (till, dice, books) => {
  const order = await pickSale(till, dice, books.section(OrderBook).keys());
  if (!order) return null;
  const { page, storeId, userId: actorId } = till;
  // The stage is drawn without regard to how far the order has come, so it may repeat a stage or
  // name an earlier one. The proof therefore accepts any of the three.
  const stage = dice.pick(['packed', 'shipped', 'delivered'] as const);
  return {
    told: `marks order ${short(order.id)} ${stage}`,
    act: () => page.writeSaleTransition({ saleId: order.id, storeId, actorId, stage, push: { kind: 'outbox' } }),
    proof: [`SELECT 1 FROM sales WHERE id = ? AND fulfillment_status IN ('packed', 'shipped', 'delivered')`, order.id],
    // Whichever stage comes first takes the goods. A later one finds hasLeft true already and
    // books no second departure.
    book: () => change(books, order.id, { hasLeft: true }),
  };
};

const voidOrder: Plan = async (till, dice, books) => {
  const order = await pickSale(till, dice, books.section(OrderBook).keys());
  return (
    order && {
      told: `voids order ${short(order.id)}`,
      act: () => till.page.voidSaleWithAccount(order.id),
      proof: [`SELECT 1 FROM transactions WHERE id = ? AND payment_status = 'cancelled'`, order.id],
      // Goods that had left are booked back; an order still on the shelf gives no movement.
      book: () => change(books, order.id, { isVoid: true }),
    }
  );
};

const handOrderOn: Plan = async (till, dice, books) => {
  const order = await pickSale(till, dice, books.section(OrderBook).keys());
  if (!order) return null;
  const { id } = order;
  const sql = 'SELECT cashier_id FROM sales WHERE id = ?';
  // This asks the till's own copy, which may lag behind the others. If the sale or its cashier_id
  // is not there, nobody is filtered out and the choice is among three.
  const has = await till.page.db.first<{ cashier_id: string | null }>(sql, [id]);
  // Of one who has it already, nothing would prove that it was handed to them.
  const others = [DEMO_PEOPLE.abena, DEMO_PEOPLE.kwabena, DEMO_PEOPLE.akosua].filter(
    (each) => each.id !== has?.cashier_id,
  );
  const assignee = dice.pick(others);
  return {
    told: `hands order ${short(id)} to ${assignee.firstName}`,
    act: () => till.page.assignTransaction(id, assignee.id),
    proof: [`SELECT 1 FROM sales WHERE id = ? AND cashier_id = ?`, id, assignee.id],
    // It may go to and fro between the same few, so whose it was before says nothing.
    book: (books) => books.section(LastWords).edit(id, 'cashier_id', null, assignee.id, books.now()),
  };
};

export const orders: Room = {
  deeds: {
    'book order': bookOrder,
    'move order': orFirst(moveOrder, bookOrder),
    'move order on': orFirst(moveOrder, bookOrder),
    'void order': orFirst(voidOrder, bookOrder),
    'hand order on': orFirst(handOrderOn, bookOrder),
  },
  fairRefusals: /This order was cancelled/,
  // Only the last assignee is compared here. Stock goes through books.moveStock, and this audit
  // does not look at it.
  audit({ storeId, books, closing, compare }) {
    // Whoever hands on an order that is off already may be heard of or not.
    for (const [id, order] of books.section(OrderBook))
      if (order.storeId === storeId && !order.isVoid)
        books.section(LastWords).compare(id, closing('order').get(id), ['cashier_id'], compare);
  },
};
