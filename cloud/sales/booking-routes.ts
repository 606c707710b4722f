// Changing the lines of a booked order before anybody has started on it.
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency } from '#lib/money.ts';
import { isWholeQuantity, roundQuantity } from '#lib/quantity.ts';
import { isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import { exactUnitCents, resolvePosUnitPriceCents, type SoldUnit } from '#lib/trade/money/product-prices.ts';
import { amountsOfLines, decomposeLine } from '#lib/trade/money/tax.ts';
import { type ResolvedTaxConfig, resolveStoreTaxConfig } from '#lib/trade/money/tax-config.ts';
import { besidesLinesCents, whyNotChanged, withBookingChange } from '#lib/trade/orders/booking-changes.ts';
import { ORDER_CHANGED_NOTE } from '#lib/trade/orders/order-notes.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, asRecords, firstNumber, firstText, isFlagOn, type JsonRecord, sumBy } from '#lib/values.ts';
import { SELLABLE_SQL } from '../catalog/listings.ts';
import { discountCapOf } from '../catalog/outlet-prices.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick, requirePositive, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { saveLedgerRow } from '../customers/ledger.ts';
import { type Actor, missingRight } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { tellOfEarlierWork } from '../messages/earlier-work.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { partnerTermsOf } from '../partners/partners.ts';
import { accountHolderOf, chargeAwaited } from './account-debts.ts';
import { bookingCalls } from './calls.ts';
import type { Judged } from './charged-prices.ts';
import { keepIds } from './kept-ids.ts';
import { hasShortPickDecision, linesOf, ROUNDING_CENTS, saveLines } from './lines.ts';
import { discountOf, noteLowPrices } from './low-prices.ts';
import { evenOutStock } from './order-stock.ts';
import { creditVerdict } from './owed-too-much.ts';
import { returnState } from './returns.ts';
import { coveredCents } from './sale-money.ts';
import { isCalledOff, refreshSale, type Sale } from './sale-state.ts';
import { recountPurchases } from './transactions.ts';

/**
 * Shows and changes the lines of a booked order. Both calls go through bookingOf, which finds the
 * order and refuses one that may not be changed, and both use the same list of selling units. A
 * change first prices all lines and works out the new total, then moves the difference on the
 * customer's account, saves the transaction with its lines, and after that the sale, its stock and
 * the customer's purchases. The sale read at the start stands for the order before the change:
 * later steps measure the new total and discount against it, so it must not be read again halfway.
 */
const RIGHT = 'orders:update';

/**
 * The code goes out twice, at the head of the sentence and as a field of its own.
 */
const refuse = (code: string, sentence: string) => conflict(`${code}: ${sentence}`, code);

/**
 * One row for each product and unit it is sold in. Here own is the outlet's price for that unit
 * and base its price for the product's base unit; each falls back to the general price. An outlet
 * without a row of its own sells the unit, as a missing is_active counts as 1. Within a product
 * the smallest unit must come first, for unitOf takes the first match when a line names no unit.
 */
const SELL_UNITS = `SELECT t.id AS product_id, t.name AS product_name, t.tax_exempt, stack.conversion_factor,
    COALESCE(own.sell_price_cents, stack.sell_price_cents) AS sell_price_cents, stack.discount_price_cents,
    stack.discount_percentage, stack.discount_start_date, stack.discount_end_date,
    json_object('price_cents', COALESCE(base.sell_price_cents, t.price_cents),
      'discount_price_cents', t.discount_price_cents, 'discount_percentage', t.discount_percentage,
      'discount_start_date', t.discount_start_date, 'discount_end_date', t.discount_end_date) AS product,
    stack.min_sell_quantity, stack.max_sell_quantity, stack.is_fractional, stack.uom_id AS selected_uom_id,
    COALESCE(stack.display_name, unit.name) AS selected_uom_name, unit.abbreviation AS selected_uom_abbreviation
  FROM products t JOIN product_uom_stacks stack ON stack.product_id = t.id AND stack.deleted_at IS NULL
  LEFT JOIN global_units unit ON unit.id = stack.uom_id
  LEFT JOIN store_product_sell_options own ON own.store_id = @store AND own.product_id = t.id AND own.uom_id = stack.uom_id
  LEFT JOIN store_product_sell_options base
    ON base.store_id = @store AND base.product_id = t.id AND base.uom_id = t.base_uom_id
  WHERE ${SELLABLE_SQL} AND stack.allow_selling AND stack.pos_enabled AND COALESCE(own.is_active, 1)
  ORDER BY t.name, stack.conversion_factor`;

type SellUnit = SoldUnit & {
  product_id: string;
  selected_uom_id: string;
  product: string;
  is_fractional: number;
  tax_exempt: number;
};

/** What the outlet sells, at the prices that its tills charge this customer today. */
function sellUnitsOf(cloud: Cloud, store: Row<'stores'>, customerId: string | null): JsonRecord[] {
  const discount_cap = discountCapOf(cloud.db.get('store_settings', store.id));
  const terms = partnerTermsOf(cloud, store, customerId);
  // Without partner terms the map stays empty, and all units keep their public price.
  const bookPrices = terms
    ? cloud.db.where('price_book_sell_options', { price_book_id: terms.price_book_id, deleted_at: null })
    : [];
  const bookCents = new Map(bookPrices.map((price) => [`${price.product_id}:${price.uom_id}`, price.sell_price_cents]));
  return cloud.db.all<SellUnit>(SELL_UNITS, { store: store.id, catalog: store.catalog_id }).map((unit) => {
    // The query packs the product's own prices into JSON text, apart from the unit's columns of
    // the same names. The outlet's discount cap joins them here, before the price is worked out.
    const product = { ...JSON.parse(unit.product), discount_cap };
    const { unitPriceCents } = resolvePosUnitPriceCents(product, unit, cloud.now());
    // A unit that the customer's price book leaves out is sold at the public price. A book price
    // of 0 still counts as one, since only undefined falls through.
    const ofBook = bookCents.get(`${unit.product_id}:${unit.selected_uom_id}`);
    return {
      ...omit(unit, PRICED_BY),
      is_fractional: unit.is_fractional === 1,
      tax_exempt: unit.tax_exempt === 1,
      unit_price_cents: ofBook ?? unitPriceCents,
      public_unit_price_cents: unitPriceCents,
      price_source: ofBook === undefined ? 'public' : 'price_book',
    };
  });
}

/**
 * Columns that serve to work out a price. They are left out of the answer, which carries the
 * finished prices instead.
 */
const PRICED_BY = [
  'sell_price_cents',
  'discount_price_cents',
  'discount_percentage',
  'discount_start_date',
  'discount_end_date',
  'product',
];

/** Without a unit: the product's smallest. */
const unitOf = (units: JsonRecord[], line: JsonRecord) =>
  units.find(
    (unit) =>
      unit.product_id === line.product_id && unit.selected_uom_id === (line.selected_uom_id ?? unit.selected_uom_id),
  );

/**
 * The line is spread last, so what was booked wins over what the unit says today. A line whose
 * unit is no longer sold still comes through, just without today's limits.
 */
const bookedLinesOf = (cloud: Cloud, sale: Sale, units: JsonRecord[]) =>
  linesOf(cloud, sale.id).map((line) => ({
    ...pick(unitOf(units, line) ?? {}, ['min_sell_quantity', 'max_sell_quantity', 'is_fractional', 'tax_exempt']),
    ...line,
  }));

const TOTALS = ['subtotal_cents', 'tax_cents', 'total_cents'];

const REFUSALS = {
  started: ['BOOKING_NOT_EDITABLE', 'Only an order that nobody has started on can be changed.'],
  paid_back: ['BOOKING_NOT_EDITABLE', 'Some of this order was paid back. Take back the rest with a return.'],
  no_account: ['BOOKING_NEEDS_CUSTOMER', 'Only the order of a named customer can be changed.'],
} as const;

function bookingOf(call: WorkCall): { actor: Actor; sale: Sale } {
  const { actor } = call;
  const sale = found(call.cloud.db.find('sales', { id: call.params.saleId, store_id: actor.store.id }), 'Booked order');
  // Agents reach orders that they took on a visit themselves. Everybody else reaches orders that
  // belong to no visit.
  const isTheirs = actor.member.role === 'agent' ? sale.visit_id && sale.cashier_id === actor.userId : !sale.visit_id;
  if (!isTheirs) throw missingRight(RIGHT);
  // An order of another channel is passed without a stage. A short pick shows either in the lines
  // or by its refund, so both are looked for.
  const reason = whyNotChanged({
    stage: sale.channel === 'in_store' ? sale.fulfillment_status : null,
    isCalledOff: isCalledOff(sale),
    isPicked:
      hasShortPickDecision(call.cloud, sale.id) ||
      call.cloud.db.get('transactions', shortRefundIdForSale(sale.id)) !== undefined,
    isPaidBack: returnState(call.cloud, sale.id) !== null,
    hasAccount: accountHolderOf(call.cloud, sale) !== undefined,
  });
  if (reason) {
    const [code, sentence] = REFUSALS[reason];
    throw refuse(code, sentence);
  }
  return { actor, sale };
}

/**
 * The tax configuration of the outlet's settings is laid over the store's row, so it is the one
 * that counts.
 */
const taxOf = ({ db }: Cloud, store: Row<'stores'>): ResolvedTaxConfig =>
  resolveStoreTaxConfig({ ...store, tax_configuration: db.get('store_settings', store.id)?.tax_configuration });

/** A booked line keeps its price; an added one takes today's. */
function priceLine(tax: ResolvedTaxConfig, sent: JsonRecord, line: JsonRecord | undefined) {
  if (!line) throw refuse('BOOKING_PRODUCT_UNAVAILABLE', 'One of these products is not sold here.');
  const quantity = requirePositive(sent, 'quantity');
  // A missing limit and a limit of 0 both mean no limit: either becomes Infinity.
  const isAllowed =
    (isFlagOn(line.is_fractional) || isWholeQuantity(quantity)) &&
    quantity <= (firstNumber(line.max_sell_quantity) || Infinity);
  // A booked quantity that stays as it was passes, even where today's limits would refuse it;
  // otherwise such a line would block changes to the others. An added line has no quantity to
  // equal, so the limits hold for it in full.
  if (!isAllowed && quantity !== line.quantity)
    throw refuse('BOOKING_QUANTITY', `${line.product_name} is not sold in this quantity.`);
  // An added line has no quantity or subtotal yet, so both reach exactUnitCents as NaN. The
  // defaults of 0 don't step in, as they replace undefined alone.
  const [unit = 0, booked = 0, cents = 0] = ['unit_price_cents', 'quantity', 'subtotal_cents'].map((key) =>
    Number(line[key]),
  );
  // Rounded once for the line and not for each unit: at 33.4 cents, 10 come to 334, where rounded
  // units would make 330.
  const subtotal_cents = Math.round(quantity * exactUnitCents(unit, booked, cents));
  // The exemption noted on the booked line goes before that of the product today.
  const tax_exempt = isFlagOn(asRecord(line.metadata).tax_exempt ?? line.tax_exempt);
  const { taxAmount, components } = decomposeLine(subtotal_cents, tax, tax_exempt);
  return {
    ...line,
    id: requireText(sent, 'id'),
    quantity,
    selected_quantity: quantity,
    base_quantity: roundQuantity(quantity * Number(line.conversion_factor)),
    subtotal_cents,
    tax_cents: taxAmount,
    metadata: { tax_components: components, tax_exempt },
  };
}

/** Where the outlet only warns, the till has asked. */
function assertWithinCreditLimit(cloud: Cloud, sale: Sale, deltaCents: number): void {
  const customer = cloud.db.get('customers', sale.customer_id);
  // Nothing is checked for an order without a known customer, or for one that is paid at the door.
  if (!customer || isPaidAtDoor(sale.payment_method)) return;
  const verdict = creditVerdict(cloud, customer, deltaCents);
  if (verdict.action !== 'block') return;
  const [due, limit] = [verdict.projectedDue, verdict.limitCents].map((cents) => formatCurrency(cents, sale.currency));
  throw refuse('CREDIT_LIMIT', `${customer.name} would owe ${due}. Their credit limit is ${limit}.`);
}

/**
 * Books what the change does to money already on the account. With 4000 covered, going from 10,000
 * to 12,000 adds a debit of 2000, while going down to 3000 gives back 1000 as an adjustment. With
 * nothing covered no row is written, and the difference goes into account_cents alone.
 */
function moveAccount(cloud: Cloud, actor: Actor, sale: Sale, nextCents: number) {
  const covered = coveredCents(cloud, sale);
  const to_debt_cents = covered > 0 ? Math.max(0, nextCents - sale.total_cents) : 0;
  const to_store_credit_cents = Math.max(0, covered - nextCents);
  const amount_cents = to_debt_cents - to_store_credit_cents;
  // Must come before the ledger row is saved: the verdict adds this amount to what the customer
  // owes, and would otherwise count it twice.
  assertWithinCreditLimit(cloud, sale, amount_cents);
  if (amount_cents !== 0) {
    saveLedgerRow(cloud, {
      ...pick(sale, ['customer_id', 'store_id']),
      id: newSyncUuid(),
      transaction_id: sale.id,
      amount_cents,
      type: amount_cents > 0 ? 'debit' : 'adjustment',
      cause: 'order_changed',
      notes: ORDER_CHANGED_NOTE,
      recorded_by: actor.userId,
    });
  }
  // What the ledger row has just booked is taken out again, so that it isn't charged a second
  // time. With 10,000 still to come and nothing covered, a new total of 12,000 makes it 12,000; if
  // the 2000 were booked above, it would stay at 10,000.
  const later = cloud.db.get('sale_tenders', sale.id);
  // What goes onto the account once it is paid or handed over is the order as it is then.
  const account_cents = Math.max(0, (later?.account_cents ?? 0) + nextCents - sale.total_cents - amount_cents);
  if (later) save(cloud, 'sale_tenders', { id: sale.id, account_cents });
  return { to_debt_cents, to_store_credit_cents };
}

/** It stands in the list of the day on which the order was booked, which may have been read. */
function changedDiscount(
  cloud: Cloud,
  actor: Actor,
  { discount_cents, placed_at: time }: Sale,
  changed: Row<'transactions'>,
  { share, booked }: { share: number; booked: Judged['booked'] },
): number {
  // The old discount is scaled to the changed order before discountOf judges it along with the
  // saved lines.
  const cents = discountOf(cloud, actor.store, changed, Math.round(discount_cents * share), booked);
  const more = formatCurrency(cents - discount_cents, actor.store.currency_code);
  const inWords = () => `${more} more off order ${saleNumber(cloud, changed.id)}`;
  // A smaller discount, or one that has grown by no more than rounding, is told to nobody.
  if (cents - discount_cents > ROUNDING_CENTS) tellOfEarlierWork(cloud, actor, { time, inWords });
  return cents;
}

export const bookingRoutes = described(bookingCalls, {
  'GET /orders/:saleId/booking-edit-context': atOutlet(RIGHT, (call) => {
    const { actor, sale } = bookingOf(call);
    const products = sellUnitsOf(call.cloud, actor.store, sale.customer_id);
    return { items: bookedLinesOf(call.cloud, sale, products), products, totals: pick(sale, TOTALS) };
  }),

  'PATCH /orders/:saleId/booking': atOutlet(RIGHT, (call) => {
    const { cloud, body } = call;
    const { actor, sale } = bookingOf(call);
    const { id } = sale;
    // Anything but a plain true is refused, also 1 or the text "true".
    if (body.customer_confirmed !== true)
      throw refuse('BOOKING_NOT_CONFIRMED', 'The customer must agree to the change.');
    const units = sellUnitsOf(cloud, actor.store, sale.customer_id);
    const booked = bookedLinesOf(cloud, sale, units);
    // Keyed by line id: of two lines with the same id the last one counts.
    const sentLines = new Map(asRecords(body.items).map((sent) => [firstText(sent.id), sent]));
    const tax = taxOf(cloud, actor.store);
    // The list that was sent is the whole order. An id that was booked keeps its line and price,
    // an unknown one is looked up among today's units, and a booked line that isn't sent is
    // dropped.
    const lines = [...sentLines].map(([lineId, sent]) =>
      priceLine(tax, sent, booked.find((line) => line.id === lineId) ?? unitOf(units, sent)),
    );
    if (lines.length === 0) throw refuse('BOOKING_EMPTY', 'Keep at least one item, or cancel the order.');

    const linesCents = sumBy(booked, (line) => line.subtotal_cents);
    const nextCents = sumBy(lines, (line) => line.subtotal_cents);
    // What the total holds besides its lines, below 0 where the order came to less than them. With
    // new lines of 12,000 and -1000 besides, the total is 11,000.
    const besidesCents = besidesLinesCents(sale.total_cents, booked, lines);
    const total_cents = Math.max(0, nextCents + besidesCents);
    const { amounts: totals, tax_breakdown } = amountsOfLines(lines, total_cents);

    // Has to run while the saved order still has its old total. Debts that were awaited are booked
    // for that, and moveAccount then adds the difference to the tender as this leaves it.
    chargeAwaited(cloud, id);
    const moved = moveAccount(cloud, actor, sale, total_cents);
    const at = cloud.nowIso();
    const metadata = {
      ...asRecord(cloud.db.get('transactions', id)?.metadata),
      tax_breakdown,
      bookingChangedAt: at,
    };
    const changes = { id, ...totals, total_amount_cents: total_cents, metadata };
    const changed = save(cloud, 'transactions', changes, { touch: true });
    // The lines must be saved before noteLowPrices and changedDiscount run, as those judge the
    // changed sale.
    saveLines(cloud, changed, lines, true);
    keepIds(cloud, id);
    // What was booked keeps its price, also in another quantity.
    const quantities = new Map(booked.map((line) => [String(line.id), Number(line.quantity)]));
    // The time of booking and the earlier quantities let the price check tell what was booked from
    // what is added now.
    const before = { atMs: Date.parse(sale.created_at), quantities };
    noteLowPrices(cloud, actor.store, changed, { booked: before });
    const offCents = linesCents - sale.total_cents;
    // How much of the discount remains. Lines of 15,000 sold for 14,000 were 1000 off; with -800
    // besides the new lines the share is 0.8. Where nothing was off, it follows the lines: 12,000
    // of 15,000 is 0.8 too, and lines of 0 divide by Infinity to give 0. Subtracting from 0 keeps
    // a besidesCents of 0 from becoming -0.
    const share = offCents > 0 ? (0 - besidesCents) / offCents : nextCents / (linesCents || Infinity);
    const discount_cents = changedDiscount(cloud, actor, sale, changed, { share, booked: before });
    const source = withBookingChange(sale.source, {
      at,
      cents: total_cents - sale.total_cents,
      discount_cents: discount_cents - sale.discount_cents,
      by: actor.userId,
    });
    // Transaction and sale both hold the new totals from here on, which refreshSale needs to weigh
    // payments against the right amount.
    save(cloud, 'sales', { id, ...totals, tax_breakdown, discount_cents, source }, { touch: true });
    refreshSale(cloud, id);
    // Some of it may have left the shelf already.
    evenOutStock(cloud, id, { hasNeverLeft: true });
    // Comes after the new totals are saved, since it counts anew what the customer has bought.
    recountPurchases(cloud, sale.customer_id);
    // The version is read last, because the steps above may have saved the sale again.
    return { ...moved, items: bookedLinesOf(cloud, sale, units), totals, version: cloud.db.get('sales', id)?.version };
  }),
});
