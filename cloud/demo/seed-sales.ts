/*
 * Queues the demo business's past sales, and the payments, cheque clearings, returns, delivery
 * batches and marketplace order that go with them. Rows are written when the timeline carries the
 * plans out, with the cloud's clock set to each planned moment. The steps find one another through
 * ids derived from a sale's key, so a sale must be carried out before anything that refers to it.
 * The customer ledger is signed: debits are positive, while cheques and payments are negative.
 */
import { HOUR_MS, toIso } from '#lib/time.ts';
import { codBookingDebitIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { PAYMENT_METHODS } from '#lib/trade/money/payment-methods.ts';
import { newBatchCode } from '#lib/trade/orders/order-reference.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { saveLedgerRow } from '../customers/ledger.ts';
import { refreshSale } from '../sales/sale-state.ts';
import { stageMetadata } from '../sales/stages.ts';
import { floorId } from '../stock/locations.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, demoCustomerId, demoId } from './business.ts';
import { TAFO_GOODS } from './goods.ts';
import { MARKETPLACE_LINES, PAST_SALES, type PastSale, RETURNED_LINE, type SoldLine } from './past-sales.ts';
import { agreed, lineOf, record, saleId, totalOf } from './record-sale.ts';
import { COLLECTING_VISIT, demoVisitId } from './seed-field.ts';
import { placeOf } from './seed-stock.ts';
import type { Timeline } from './timeline.ts';
import type { Trade } from './trade.ts';

const { adum, tafo } = DEMO_OUTLETS;
const cashierId = DEMO_PEOPLE.akosua.id;

/** What Kofi handed over for his milk powder; the change stayed on his account. */
const KOFI_GAVE_CENTS = 10000;

/**
 * Writes one ledger entry for a customer of the first outlet. The default id holds just customer
 * and type, so a second entry of the same type for that customer needs its own id in `more`, which
 * is spread last and may also replace recorded_by.
 */
function book(cloud: Cloud, customer: string, type: string, amount_cents: number, more: Patch<'credit_transactions'>) {
  const entry = { id: demoId('credit_transactions', `${customer}:${type}`), store_id: adum.id, recorded_by: cashierId };
  return saveLedgerRow(cloud, { ...entry, customer_id: demoCustomerId(customer), type, amount_cents, ...more });
}

/**
 * Keyed by sale rather than by customer, so that clearCheque can work out the id of the cheque
 * entry that seedSale booked.
 */
const entryId = (key: string, type: string) => demoId('credit_transactions', `${key}:${type}`);

/**
 * Gives undefined for the other outlet, and for goods that the Tafo list lacks; lineOf then gets
 * no price of its own.
 */
const outletPriceOf = (outlet: DemoOutletKey, [sku]: SoldLine) =>
  outlet === 'tafo' ? TAFO_GOODS.find(([each]) => each === sku)?.[1] : undefined;

function seedSale(cloud: Cloud, time: Timeline, sale: PastSale): void {
  const { key, customer, method, from, stage, visit, outlet = 'adum', dueInDays = 0, couponCents = 0 } = sale;
  // The agreed reduction is applied to each line before anything is summed, so the total, the
  // debit and the cheque all start from the reduced lines.
  const lines = sale.lines
    .map((line) => lineOf(key, line, outletPriceOf(outlet, line)))
    .map((line) => (sale.agreedOffCents ? agreed(cloud, line, sale.agreedOffCents) : line));
  // The coupon comes off the sum and leaves the lines as they are. Lines of 12000 with a coupon of
  // 600 make a total of 11400, and that is what gets booked as debt or written on the cheque.
  const [id, total] = [saleId(key), totalOf(lines) - couponCents];
  const visit_id = visit ? demoVisitId(visit) : null;
  const isOwed = PAYMENT_METHODS[method].paid !== 'at_once';
  const fulfillment_mode = stage ? 'deliver_later' : 'take_now';
  // Received at the moment of the sale, but dated from the day of the first start: dueInDays of 3
  // means three days after that start, however long ago the sale was.
  const cheque_details = sale.chequeNumber
    ? {
        cheque_number: sale.chequeNumber,
        amount_cents: total,
        bank_code: 'GCB',
        status: 'pending',
        received_at: cloud.nowIso(),
        cheque_date: time.dateIn(dueInDays),
        due_date: time.dateIn(dueInDays),
        status_history: [],
      }
    : undefined;

  // A cheque sale counts as completed although amountReceivedCents is 0, while other owed sales
  // stay pending. Without a named cashier, a sale made on a visit goes to the rep and any other to
  // the till. Stock is marked as captured just for a staged sale that already has a place its
  // goods left from.
  record(cloud, DEMO_OUTLETS[outlet].id, key, lines, placeOf(sale), {
    cashier_id: DEMO_PEOPLE[sale.cashier ?? (visit ? 'yaw' : 'akosua')].id,
    customer_id: demoCustomerId(customer),
    visit_id,
    partner_id: couponCents > 0 ? demoId('partners', 'hospitality') : null,
    payment_method: method,
    payment_status: isOwed && !cheque_details ? 'pending' : 'completed',
    payment_ref: method === 'mobile_money' ? `MM-${id.slice(0, 8).toUpperCase()}` : null,
    metadata: {
      ...stageMetadata(stage ?? 'delivered'),
      source: {
        type: 'till',
        platform: 'pos',
        channel: 'in_store',
        visit_id,
        fulfillment_mode,
        fulfillment_source_type: from === 'van' ? 'agent_bag' : 'floor',
      },
      fulfillmentMode: fulfillment_mode,
      amountReceivedCents: isOwed ? 0 : key === 'kofi-cash' ? KOFI_GAVE_CENTS : total,
      changeDueCents: 0,
      stock_captured_at: stage && from ? cloud.nowIso() : undefined,
      cheque_details,
      expectedDeliveryAt: stage && sale.dueInDays !== undefined ? toIso(time.daysAgo(-dueInDays)) : undefined,
      deliveredAt: sale.deliveredAt,
      ...(couponCents > 0 && { coupon_code: 'AKWAABA5', discount_cents: couponCents }),
    },
  });

  // A cash-on-delivery debit takes its id from the shared ledger helper instead of the demo's own
  // scheme.
  const debitId = method === 'cod' ? codBookingDebitIdForSale(id) : entryId(key, 'debit');
  // A method that is neither cod nor cheque misses the lookup and falls back to 'On account'.
  const notes = `${{ cod: 'Cash on delivery', cheque: 'Cheque' }[method as string] ?? 'On account'} sale ${id}`;
  if (isOwed) book(cloud, customer, 'debit', total, { id: debitId, transaction_id: id, notes });
  // Cancels the debit booked just above, so the two entries add up to zero while the cheque itself
  // is still pending.
  if (cheque_details)
    book(cloud, customer, 'cheque', -total, { id: entryId(key, 'cheque'), transaction_id: id, cheque_details });
  // The difference is negative when more was handed over than the sale cost: a total of 8500
  // against 10000 books -1500, which is credit for the customer.
  if (key === 'kofi-cash')
    book(cloud, customer, 'credit', total - KOFI_GAVE_CENTS, { notes: 'Change kept as store credit' });
  if (sale.isHeld) save(cloud, 'sales', { id, store_funds_status: 'in_escrow', store_funds_received_at: null });
}

/**
 * Needs the cheque entry from seedSale to exist. The new status is merged over the stored details,
 * which keeps the cheque's number, amount and dates, and the sale is refreshed afterwards from the
 * changed ledger.
 */
function clearCheque(cloud: Cloud, { key }: PastSale): void {
  const { id, cheque_details, transaction_id } = found(
    cloud.db.get('credit_transactions', entryId(key, 'cheque')),
    'Cheque',
  );
  const cleared = { status: 'cleared', cleared_at: cloud.nowIso() };
  saveLedgerRow(cloud, { id, cheque_details: { ...asRecord(cheque_details), ...cleared } });
  refreshSale(cloud, transaction_id);
}

/**
 * Takes a positive amount, books it as a negative ledger entry and allocates the same positive
 * amount to the sale. The entry id comes from sale key and type, so a sale has room for one
 * payment of each type.
 */
function seedPayment(
  cloud: Cloud,
  { key, customer }: Pick<PastSale, 'key' | 'customer'>,
  type: string,
  amount_cents: number,
  taken: Patch<'credit_transactions'> = {},
): void {
  const more = { id: entryId(key, type), notes: 'Payment on account', ...taken };
  const payment = book(cloud, customer, type, -amount_cents, more);
  // Copied from the saved entry, not from the defaults, so that a payment collected on a visit
  // names the same recorder in its allocation.
  const parties = pick(payment, ['store_id', 'customer_id', 'recorded_by', 'created_at']);
  create(cloud, 'payment_allocations', {
    ...parties,
    credit_transaction_id: payment.id,
    sale_id: saleId(key),
    amount_cents,
  });
  // Last, because the sale's state should take in both the entry and its allocation.
  refreshSale(cloud, saleId(key));
}

/** Picked, and at the buyer's the same afternoon. */
function seedBatch(cloud: Cloud, key: string, sales: Pick<PastSale, 'key' | 'deliveredAt'>[]): void {
  const { id, name } = DEMO_PEOPLE.kwabena;
  const batch = save(cloud, 'fulfillment_batches', {
    id: demoId('fulfillment_batches', key),
    store_id: adum.id,
    status: 'closed',
    created_by: id,
    assigned_to: id,
    assigned_to_name: name,
    assigned_at: cloud.nowIso(),
    code: newBatchCode(adum.name, cloud.nowIso()),
  });
  // This `key` is the sale's and hides the batch's key from the parameters, which was used up for
  // the batch id above.
  for (const { key, deliveredAt } of sales) {
    const sale_id = saleId(key);
    save(cloud, 'fulfillment_batch_items', { batch_id: batch.id, sale_id });
    const { source: stored } = found(cloud.db.get('sales', sale_id), 'Sale');
    // Spreading the stored source first keeps its platform, channel and other fields beside the
    // two delivery ones.
    const source = { ...asRecord(stored), deliveredAt, fulfillmentBatchCode: batch.code };
    save(cloud, 'sales', { id: sale_id, fulfillment_batch_id: batch.id, source });
  }
}

function seedReturn(
  cloud: Cloud,
  key: string,
  sale: string,
  [sku, quantity, unit]: SoldLine,
  customer = 'walkin',
): void {
  // A return is recorded like a sale with a negative quantity: two pieces brought back become a
  // line of -2.
  const line = lineOf(key, [sku, -quantity, unit]);
  // Rebuilding the sold line under the original sale's key yields its id without a lookup, so sku,
  // quantity and unit should be given as they were sold.
  line.metadata = {
    ...line.metadata,
    originalItemId: lineOf(sale, [sku, quantity, unit]).id,
    condition: 'sellable',
    reasonCode: 'customer_changed_mind',
  };
  // Quantities are positive here, hence the second minus sign on the base quantity; returnQuantity
  // stays in the unit that was sold.
  const returnedItems = [
    { productId: line.product_id, condition: 'sellable', baseQuantity: -line.base_quantity, returnQuantity: quantity },
  ];
  record(cloud, adum.id, key, [line], floorId(adum.id), {
    cashier_id: DEMO_PEOPLE.kwabena.id,
    customer_id: demoCustomerId(customer),
    payment_method: 'cash',
    payment_ref: saleId(sale),
    metadata: {
      type: 'return',
      originalTransactionId: saleId(sale),
      returnedItems,
      refundMethod: 'cash',
      reason: 'Changed mind',
    },
  });
}

function seedMarketplaceOrder(cloud: Cloud): void {
  const id = saleId('marketplace');
  const lines = MARKETPLACE_LINES.map((line) => lineOf('marketplace', line, outletPriceOf('tafo', line)));
  const source = { platform: 'marketplace', type: 'order', variant: 'b2c', channel: 'online_b2c' };
  // Leaves from the Tafo floor at once, although the order is only placed. The opening stock of
  // that floor counts these same lines as gone out.
  record(cloud, tafo.id, 'marketplace', lines, floorId(tafo.id), {
    cashier_id: null,
    customer_id: demoCustomerId('adjoa'),
    payment_method: 'mobile_money',
    metadata: { ...stageMetadata('placed'), source },
  });
  const delivery = { shipping_cents: 1500, delivery_settlement: 'store_collect', delivery_payment_status: 'unpaid' };
  const online = { channel: 'online_b2c', origin_platform: 'marketplace', legacy_order_id: id };
  // The returned row also carries fields outside this patch, such as placed_at, which the order
  // below relies on.
  const sale = save(cloud, 'sales', {
    ...delivery,
    ...online,
    id,
    store_funds_status: 'in_escrow',
    store_funds_received_at: null,
  });
  // Spreading the sale gives the order the sale's own id, which the order items and
  // legacy_order_id use too. The fields after the spread take precedence over it.
  save(cloud, 'orders', {
    ...sale,
    source,
    order_date: sale.placed_at,
    payment_confirmed_at: sale.placed_at,
    escrow_status: 'held_in_escrow',
    payout_status: 'held',
    buyer_confirmation_required: true,
    customer_name: 'Adjoa Nyarko',
    customer_phone: '+233244812720',
    customer_address: 'Old Tafo, Kumasi',
  });
  for (const line of lines) save(cloud, 'order_items', { ...line, order_id: id });
}

function planTrade(cloud: Cloud, time: Timeline, trade: Trade): void {
  for (const sale of trade.sales.filter(({ chequeNumber }) => chequeNumber)) {
    // The day after the due date at 14:00. With dueInDays of -5 that is daysAgo(4, 14); a cheque
    // due today or later would clear after the start, so it is skipped and stays pending.
    const clearedMs = time.daysAgo(-(sale.dueInDays ?? 0) - 1, 14);
    if (clearedMs < time.startMs) time.plan(clearedMs, () => clearCheque(cloud, sale));
  }
  for (const { daysAgo, hour, sale, type, isHalf, visit } of trade.payments) {
    time.plan(time.daysAgo(daysAgo, hour), () => {
      // Read inside the callback because the sale has no row yet while the plans are being made.
      const total = found(cloud.db.get('sales', saleId(sale.key)), 'Sale').total_cents;
      const taken = visit && { visit_id: demoVisitId(visit), recorded_by: DEMO_PEOPLE.yaw.id };
      // Half is rounded to a multiple of 100 cents: 12345 / 200 is 61.7, which rounds to 62 and
      // gives 6200. A full payment keeps its exact cents.
      seedPayment(cloud, sale, type, isHalf ? Math.round(total / 200) * 100 : total, taken || {});
    });
  }
  for (const { daysAgo, hour, key, sale, line } of trade.returns)
    time.plan(time.daysAgo(daysAgo, hour), () => seedReturn(cloud, key, sale.key, line, sale.customer));
  // One batch for each UTC day of delivery, with the date serving as the batch key and its 09:00
  // as the time of assignment.
  const delivered = Map.groupBy(
    trade.sales.filter(({ deliveredAt }) => deliveredAt),
    ({ deliveredAt }) => deliveredAt?.slice(0, 10) ?? '',
  );
  for (const [date, sales] of delivered) time.plan(Date.parse(date) + 9 * HOUR_MS, () => seedBatch(cloud, date, sales));
}

export function planSales(cloud: Cloud, time: Timeline, trade: Trade): void {
  // Sales are queued before everything that refers to them. That matters when the timeline runs
  // its plans in the order they were made instead of sorting them by time.
  for (const sale of [...PAST_SALES, ...trade.sales]) {
    // A sale without daysAgo happened one hour before the start; one without an hour falls at
    // 10:00.
    const ms = sale.daysAgo === undefined ? time.startMs - HOUR_MS : time.daysAgo(sale.daysAgo, sale.hour);
    time.plan(ms, () => seedSale(cloud, time, sale));
  }
  const onVisit = { visit_id: demoVisitId(COLLECTING_VISIT), recorded_by: DEMO_PEOPLE.yaw.id };
  // For these fixed sales the sale key and the customer key are the same word.
  const ofCustomer = (key: string) => ({ key, customer: key });
  time.plan(time.daysAgo(8), () => seedPayment(cloud, ofCustomer('adwoa'), 'payment', 50000, onVisit));
  time.plan(time.daysAgo(3), () =>
    seedBatch(cloud, 'first', [{ key: 'canteen', deliveredAt: toIso(time.daysAgo(3, 13.5)) }]),
  );
  time.plan(time.daysAgo(3, 14), () => seedPayment(cloud, ofCustomer('efua'), 'mobile_money', 40000));
  time.plan(time.daysAgo(1, 11), () => seedReturn(cloud, 'return', 'rice', RETURNED_LINE));
  time.plan(time.daysAgo(1, 18), () => seedMarketplaceOrder(cloud));
  planTrade(cloud, time, trade);
}
