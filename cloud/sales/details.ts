// What a device may say of a sale beside its columns, in `metadata` and `source`: all that it says there, and nothing
// else, is kept. What is known only here, such as who was paid twice or when an order was changed, stands in no list.

import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { snakeCase } from '#lib/values.ts';
import { readerFor } from '../contract/reading.ts';
import { CHEQUE, uploadedColumnsOf } from '../contract/rows.ts';
import {
  leftAlone,
  type Members,
  mapOf,
  maybe,
  note,
  oneOf,
  orJson,
  orMore,
  text as plainText,
  proof,
  record,
  said,
  Word,
  writtenHere,
} from '../contract/words.ts';

/**
 * This `text` is a member of `said`, not the exported word of that name, which is why the import
 * calls the other one `plainText`. `soldLine` uses that one and wraps it in `maybe` itself; the
 * lists before it use this one bare.
 */
const { cents, flag, quantity, shareCents, text, time } = said;

/** Readers take either spelling, so devices write both. */
const inBothStyles = (members: Members): Members => ({
  ...members,
  ...Object.fromEntries(Object.entries(members).map(([name, shape]) => [snakeCase(name), shape])),
});

/** How the goods get to the customer. */
const handover = inBothStyles({
  fulfillmentMode: maybe(oneOf('take_now', 'deliver_later')),
  fulfillmentSourceType: maybe(oneOf('floor', 'warehouse', 'agent_bag')),
  fulfillmentSourceLocationId: text,
  expectedDeliveryAt: time,
});

/** Tills would believe it where the column is empty, because the visit is not here yet or is somebody else's. */
const alsoInColumn = new Word(
  { type: ['string', 'null'], writeOnly: true, description: 'only the column of this name counts' },
  { mayMiss: true },
);

/**
 * Stands in the details of a sale under `source`, wrapped in `maybe` by `saleDetails`. It takes
 * the same `handover` members as `ORDER`, so how the goods travel may be said in either place and
 * in either spelling.
 */
const source = record('SaleSource', {
  ...handover,
  type: text,
  // Tills pack what the marketplace has sold without moving its goods, so no device says that a sale is one of those.
  platform: maybe(oneOf('pos')),
  channel: maybe(oneOf('in_store', 'field')),
  visit_id: alsoInColumn,
});

/**
 * Shared by the breakdown of a whole sale in `CHECKOUT` and by the lines in `lineDetails`, so a
 * change here reaches both. Its `cents` is a `shareCents`, the word that `fee_taken_cents` uses
 * too, where a value below 0 has a meaning.
 */
const taxComponents = maybe([{ code: text, name: text, rate_percent: quantity, cents: shareCents }]);

/**
 * The tender is the key, as in `{ cash: 12_800, card: 3200 }`. A void says this inside `void`, a
 * decision at the top level as `refundedBy`, and both are held to this one shape.
 */
const refunds = note(maybe(mapOf(cents)), 'cents by tender');

/** What becomes of an order after it was placed. */
const ORDER = {
  ...handover,
  ...inBothStyles({
    fulfillmentStatus: text,
    fulfillmentBatchId: text,
    fulfillmentBatchCode: text,
    stockCapturedAt: note(time, 'when its goods left the shelf'),
    proposedDeliveryAt: time,
    confirmedDeliveryAt: time,
    deliveryDateLocked: flag,
    deliveredAt: time,
    shippingCents: cents,
    deliverySettlement: text,
    deliveryPaymentStatus: text,
    orderTotalCents: cents,
  }),
  deliveryDateUpdatedAt: time,
  deliveryChargeUpdatedAt: time,
  deliverySettlementUpdatedAt: time,
  feesTaken: note(writtenHere, 'what came in for its delivery, each time with `cents`, `at` and `by`'),
  fee_taken_cents: note(
    shareCents,
    'what was paid for its delivery with this change of its fee; below 0, it went back',
  ),
  fee_paid_cents: note(cents, 'what was paid for its delivery in all, as far as its till knew'),
  assignedTo: text,
  assignedAt: time,
  card_paid_cents: note(cents, "what the shop's card terminal has paid of it since"),
  cash_paid_cents: note(cents, 'the cash that was handed over for it at the door, by what its till knew was owed'),
  shortPick: note(
    maybe({
      lines: [{ itemId: text, fulfilledSelectedQuantity: quantity, shortReason: text }],
      decidedBy: text,
      decidedAt: time,
    }),
    'it was packed with less than was ordered',
  ),
  [COD_DELIVERY_OVERRIDE_METADATA_KEY]: note(
    maybe({
      id: text,
      reason: text,
      owed_cents: cents,
      decided_by: text,
      ...leftAlone({ decided_role: text, decided_at: time }),
      author_token: proof,
    }),
    'a manager let it go out unpaid',
  ),
};

/**
 * All of it is nested under the one key `void`, so `keysOf(VOID)` adds a single name to the lists
 * in `SAID`, and a member added in here needs no change there. `paidAgain` and `aheadCents` are
 * `writtenHere`, beside what the device tells.
 */
const VOID = {
  void: note(
    maybe({
      at: time,
      refundedCents: cents,
      refundedBy: refunds,
      keptCents: note(cents, 'of its cash, what stayed in the drawer as a payment for spent store credit'),
      spentCents: note(cents, 'of such credit, what the customer still owed then'),
      paidAgain: writtenHere,
      aheadCents: writtenHere,
    }),
    'how its money went back',
  ),
};

/**
 * Told of a sale that is known already, and of a return both as it is made and later: `SAID` has
 * these keys in `sale`, `newReturn` and `return`, but not in `newSale`.
 */
const DECISION = {
  decidedRefund: note(
    maybe({ at: time, way: text, cents, keptCents: cents }),
    'how the customer gets money that no provider sends back',
  ),
  refundedBy: refunds,
  refundMethod: text,
  refundStatus: text,
  override: flag,
  ...leftAlone({ declinedMethod: text }),
};

/**
 * The key of a case is its time. A device closes one by sending that key with `closedAt` and
 * `end`, as in `{ [time]: { closedAt, end: 'came_back' } }`; the other members are `writtenHere`.
 * `paidTwice` is in none of the lists in `SAID`.
 */
const CLOSING = {
  paidTwice: note(
    maybe(
      mapOf({
        cents: writtenHere,
        apart: writtenHere,
        packed: writtenHere,
        packedBy: writtenHere,
        onAccount: writtenHere,
        byCustomer: writtenHere,
        byCard: writtenHere,
        by: writtenHere,
        visit_id: writtenHere,
        closedAt: time,
        end: maybe(oneOf('came_back', 'written_off')),
      }),
    ),
    'closes such cases, by their time',
  ),
};

/**
 * These are part of the shape in `saleDetails` but in none of the lists in `SAID`. A member that
 * devices may set does not belong in this group, since nothing here ever reaches those lists.
 */
const WRITTEN_HERE = {
  ...inBothStyles({ cancelReason: writtenHere, cancelledAt: writtenHere }),
  beforeCancel: note(writtenHere, 'of the device alone'),
  bookingChangedAt: note(writtenHere, 'when its order was changed'),
  paidAt: note(writtenHere, 'when cash came in for an order that stood on no account'),
  cardPaidAt: note(writtenHere, "when somebody said so last of the shop's card terminal"),
  cardPaidBy: note(writtenHere, 'who that was'),
  paidBefore: note(writtenHere, 'the `cents` of it that had come with the order, on `visit_id` if on one'),
};

/**
 * Goes into `saleDetails` and `checkoutDetails` alike, and the latter replaces `visit_id` with a
 * plain `text`. In `SAID` these keys stand under `newSale` alone. Pairs such as `customer_phone`
 * and `customerPhone` are written out by hand, as this group does not pass through `inBothStyles`.
 */
const CHECKOUT = {
  store_id: text,
  payment_method: text,
  ...leftAlone({ requested_method: text }),
  cashier_id: text,
  cashier_name: text,
  customer_id: text,
  customer_name: text,
  customer_phone: text,
  customerPhone: text,
  customerEmail: text,
  institution_name: text,
  department_name: text,
  isWalkIn: flag,
  visit_id: alsoInColumn,
  partner_id: text,
  price_book_id: text,
  price_book_name: text,
  notes: text,
  agreed_price_approval: maybe({ approverUserId: text, approvedAt: time }),
  subtotal_cents: cents,
  tax_cents: cents,
  total_cents: cents,
  originalTotal: cents,
  tax_breakdown: maybe({ ...leftAlone({ pricing_mode: text }), components: taxComponents }),
  discount_cents: cents,
  discountCents: cents,
  coupon_code: text,
  coupon_discount_cents: cents,
  pos_partner_benefit_validation: maybe({ partner_id: text, ...leftAlone({ coupon_id: text, valid_until: text }) }),
};

/**
 * Part of `saleDetails` but not of `checkoutDetails`. Amounts that depend on another row, such as
 * `creditDeposit` and `debtCleared`, are a claim about that row, and count no further than it
 * bears them out.
 */
const TENDER = {
  payment_ref: text,
  charge_proof: note(text, 'of a cloud that has seen the charge: one that was set back has lost it'),
  amountReceived: cents,
  amountReceivedCents: cents,
  change: cents,
  changeDueCents: cents,
  changeToCredit: flag,
  creditApplied: cents,
  creditDeposit: note(cents, 'change that stayed on the account: counts as far as its payment is here'),
  newCredit: cents,
  debtCleared: note(cents, 'older debts that were paid with it: counts as far as that payment is here'),
  debtAmount: cents,
  splitCashReceivedCents: cents,
  isPartial: flag,
  isOnAccount: flag,
  isCoD: flag,
  applyStoreCredit: flag,
  settleWithStoreCredit: flag,
  recordTenderRemainder: flag,
  cheque_details: maybe(CHEQUE),
  chequeDetails: maybe({ chequeNumber: text, bankCode: text, chequeDate: text, dueDate: text }),
};

/**
 * Built from lists of names, one for each kind of value. `Object.fromEntries` gives a type with
 * any string as its key, so the compiler does not notice a misspelt name here.
 */
const returnedLine = {
  ...Object.fromEntries(
    ['itemId', 'productId', 'productName', 'selectedUomId', 'selectedUomName', 'selectedUomAbbreviation'].map(
      (name) => [name, text],
    ),
  ),
  ...Object.fromEntries(['condition', 'reasonCode', 'destination'].map((name) => [name, text])),
  ...leftAlone({ restockAction: text }),
  ...Object.fromEntries(
    ['quantity', 'returnQuantity', 'baseQuantity', 'conversionFactor'].map((name) => [name, quantity]),
  ),
  ...Object.fromEntries(
    ['unitPriceCents', 'refundCents', 'taxCents', 'allocatedDiscountCents'].map((name) => [name, cents]),
  ),
};

/**
 * Counts as a return is made: `SAID.newReturn` has these keys and `SAID.return` does not, so what
 * was returned is not said anew of a return that is known already.
 */
const RETURN = {
  type: maybe(oneOf('return')),
  originalTransactionId: text,
  returnedItems: maybe([returnedLine]),
  escrowPath: text,
  outstandingReductionCents: note(cents, 'what came off the debt'),
  reason: text,
  saleVersion: quantity,
  isolationLocationId: text,
};

/**
 * The same members as in `saleDetails`, under a name of their own, because they are what still
 * counts of a sale once it is known here.
 */
export const orderDetails = record('OrderDetails', note(ORDER, 'What becomes of an order.'));

/**
 * One shape serves sales, voids and returns. Which members count for which of them is a matter of
 * the lists in `SAID`, made from the same groups, so whoever moves a member to another group
 * changes that as well. Were a name in two groups, the later spread would win.
 */
export const saleDetails = record(
  'SaleDetails',
  note(
    {
      ...CHECKOUT,
      ...TENDER,
      ...ORDER,
      ...VOID,
      ...DECISION,
      ...CLOSING,
      ...RETURN,
      ...WRITTEN_HERE,
      source: maybe(source),
    },
    'What a sale, a void or a return says beside its columns. Of one that is known here only what `OrderDetails` has counts, and how its money went back.',
  ),
);

/**
 * Takes the names at the top level and does not look into nested shapes. It keeps the order of the
 * groups, and would keep a name twice if two groups had it.
 */
const keysOf = (...members: Members[]): string[] => members.flatMap(Object.keys);

/**
 * Taken from the group itself, so a member added to `TENDER` is here and in `SAID.newSale` at
 * once.
 */
export const TENDER_KEYS = keysOf(TENDER);

/** What may be said of a sale or a return as it is made, and once it is known here. */
export const SAID = {
  newSale: [...keysOf(CHECKOUT, TENDER, ORDER, VOID), 'source'],
  sale: keysOf(ORDER, VOID, DECISION),
  newReturn: keysOf(RETURN, DECISION),
  return: keysOf(DECISION),
};

/**
 * For the `metadata` of a line. `soldLine` wraps it in `orJson`, so there it may also come as JSON
 * text.
 */
export const lineDetails = record('LineDetails', {
  sku: text,
  barcode: text,
  tax_exempt: flag,
  tax_components: taxComponents,
  price_book_label: text,
  originalItemId: note(text, 'of a return: the line that was sold'),
  condition: text,
  reasonCode: text,
});

/**
 * The spread stands first, so that the members after it replace columns of the same name,
 * `metadata` among them. `sku`, `barcode` and `tax_exempt` may be said on the line itself as well
 * as in its `metadata`.
 */
export const soldLine = record(
  'SoldLine',
  orMore({
    ...uploadedColumnsOf('transaction_items'),
    sku: maybe(plainText),
    barcode: maybe(plainText),
    tax_exempt: flag,
    metadata: maybe(orJson(lineDetails)),
  }),
);

/** Of a sale that the cloud makes once it is paid. How it was paid, only the charge says. */
export const checkoutDetails = record('CheckoutDetails', {
  ...CHECKOUT,
  ...handover,
  visit_id: text,
  cartItems: [soldLine],
});

export const readCheckout = readerFor(checkoutDetails);
