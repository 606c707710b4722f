import { seededUuid } from '#lib/ids.ts';
import { newBatchCode } from '#lib/order-reference.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { asRecord, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { saveLedgerRow } from '../customers/ledger.ts';
import { stamp } from '../fiscal/stamping.ts';
import { refreshSale } from '../sales/sale-state.ts';
import { stageMetadata } from '../sales/stages.ts';
import { saveTransaction } from '../sales/transactions.ts';
import { floorId } from '../stock/locations.ts';
import { GHANA_TAXES } from '../stores/countries.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  demoUnitId,
} from './business.ts';
import { barcodeOf, demoGood, packOf, TAFO_GOODS } from './goods.ts';
import {
  baseQuantity,
  MARKETPLACE_LINES,
  PAST_SALES,
  type PastSale,
  RETURNED_LINE,
  type SoldLine,
} from './past-sales.ts';
import { COLLECTING_VISIT, demoVisitId } from './seed-field.ts';
import { moveDemoStock } from './seed-stock.ts';
import type { Timeline } from './timeline.ts';

const { adum, tafo } = DEMO_OUTLETS;
const cashierId = DEMO_PEOPLE.akosua.id;

/** What Kofi handed over for his milk powder; the change stayed on his account. */
const KOFI_GAVE_CENTS = 10000;

const saleId = (key: string): string => demoId('transactions', key);

/** Ghana's taxes inside an amount that includes them. */
export function taxesIn(grossCents: number) {
  const components = GHANA_TAXES.map(({ code, name, rate_percent }) => ({
    code,
    name,
    rate_percent,
    cents: Math.round((grossCents * rate_percent) / 120),
  }));
  return { components, cents: sumBy(components, ({ cents }) => cents) };
}

function lineOf(key: string, line: SoldLine, outletPrice?: number) {
  const [sku, quantity, unitName] = line;
  const good = demoGood(sku);
  const [unit, size, price] = packOf(good, unitName);
  const subtotal_cents = (outletPrice ?? price) * quantity;
  const taxes = taxesIn(subtotal_cents);
  return {
    id: demoId('transaction_items', `${key}:${sku}`),
    product_id: demoProductId(sku),
    product_name: good.name,
    quantity,
    selected_quantity: quantity,
    base_quantity: baseQuantity(line),
    conversion_factor: size,
    selected_uom_id: demoUnitId(unit),
    selected_uom_name: unit,
    unit_price_cents: outletPrice ?? price,
    unit_cost_cents: good.costCents * size,
    subtotal_cents,
    tax_cents: taxes.cents,
    price_source: 'public',
    metadata: { sku, barcode: barcodeOf(good), tax_components: taxes.components } as JsonRecord,
  };
}

type Line = ReturnType<typeof lineOf>;

const agreed = (cloud: Cloud, line: Line, offCents: number) => ({
  ...line,
  price_source: 'agreed',
  public_unit_price_cents: line.unit_price_cents + offCents,
  prior_unit_price_cents: line.unit_price_cents + offCents,
  agreed_approver_user_id: DEMO_PEOPLE.kwabena.id,
  agreed_approved_at: cloud.nowIso(),
});

const totalOf = (lines: Line[]): number => sumBy(lines, (line) => line.subtotal_cents);

/** Records it as a till would: the transaction, and a movement for each line that left `locationId`. */
function record(
  cloud: Cloud,
  storeId: string,
  key: string,
  lines: Line[],
  locationId: string | null,
  fields: Patch<'transactions'> & { metadata: JsonRecord },
) {
  const id = saleId(key);
  const total_cents = totalOf(lines);
  const taxes = taxesIn(total_cents);
  const amounts = {
    subtotal_cents: total_cents - taxes.cents,
    tax_cents: taxes.cents,
    total_cents,
    total_amount_cents: total_cents,
  };
  const metadata = {
    ...fields.metadata,
    tax_breakdown: { pricing_mode: 'inclusive_flat', components: taxes.components },
  };
  const transaction = { cashier_id: cashierId, payment_status: 'completed', ...fields, ...amounts, id, metadata };
  saveTransaction(cloud, found(cloud.db.get('stores', storeId), 'Outlet'), { transaction, lines });
  for (const document of cloud.db.where('fiscal_events', { status: 'queued' }))
    stamp(cloud, document, key === 'drinks');
  if (!locationId) return;
  const kind = total_cents < 0 ? 'return' : 'sale';
  for (const { product_id, base_quantity } of lines) {
    const cause = {
      adjustment_type: kind,
      reference_type: kind,
      reference_id: id,
      adjusted_by: transaction.cashier_id,
    };
    moveDemoStock(cloud, locationId, { ...cause, product_id, quantity_change: -base_quantity });
  }
}

function book(cloud: Cloud, customer: string, type: string, amount_cents: number, more: Patch<'credit_transactions'>) {
  const entry = { id: demoId('credit_transactions', `${customer}:${type}`), store_id: adum.id, recorded_by: cashierId };
  return saveLedgerRow(cloud, { ...entry, customer_id: demoCustomerId(customer), type, amount_cents, ...more });
}

function seedSale(cloud: Cloud, time: Timeline, { key, customer, method, from, stage, ...sale }: PastSale): void {
  const lines = sale.lines
    .map((line) => lineOf(key, line))
    .map((line) => (sale.agreedOffCents ? agreed(cloud, line, sale.agreedOffCents) : line));
  const [id, total] = [saleId(key), totalOf(lines)];
  const visit_id = from === 'van' ? demoVisitId(customer) : null;
  const isOwed = ['on_account', 'cod', 'cheque'].includes(method);
  const fulfillment_mode = stage ? 'deliver_later' : 'take_now';
  const locationId = from && { floor: floorId(adum.id), van: DEMO_BUSINESS.vanId }[from];
  const cheque_details =
    method === 'cheque'
      ? {
          cheque_number: '004512',
          amount_cents: total,
          bank_code: 'GCB',
          status: 'pending',
          received_at: cloud.nowIso(),
          cheque_date: time.dateIn(1),
          due_date: time.dateIn(1),
          status_history: [],
        }
      : undefined;

  record(cloud, adum.id, key, lines, locationId, {
    cashier_id: visit_id ? DEMO_PEOPLE.yaw.id : cashierId,
    customer_id: demoCustomerId(customer),
    visit_id,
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
        fulfillment_source_type: visit_id ? 'agent_bag' : 'floor',
      },
      fulfillmentMode: fulfillment_mode,
      amountReceivedCents: isOwed ? 0 : key === 'kofi-cash' ? KOFI_GAVE_CENTS : total,
      changeDueCents: 0,
      stock_captured_at: stage && from ? cloud.nowIso() : undefined,
      cheque_details,
      expectedDeliveryAt: method === 'cod' ? toIso(time.daysAgo(-1)) : undefined,
    },
  });

  const debitId = method === 'cod' ? { id: seededUuid(`tavo:cod-booking-debt:${id}`) } : {};
  const notes = `${{ cod: 'Cash on delivery', cheque: 'Cheque' }[method as string] ?? 'On account'} sale ${id}`;
  if (isOwed) book(cloud, customer, 'debit', total, { ...debitId, transaction_id: id, notes });
  if (cheque_details) book(cloud, customer, 'cheque', -total, { transaction_id: id, cheque_details });
  if (key === 'kofi-cash')
    book(cloud, customer, 'credit', total - KOFI_GAVE_CENTS, { notes: 'Change kept as store credit' });
  if (key === 'escrow') save(cloud, 'sales', { id, store_funds_status: 'in_escrow', store_funds_received_at: null });
}

function seedPayment(
  cloud: Cloud,
  customer: string,
  type: string,
  amount_cents: number,
  taken: Patch<'credit_transactions'> = {},
): void {
  const payment = book(cloud, customer, type, -amount_cents, { notes: 'Payment on account', ...taken });
  const parties = pick(payment, ['store_id', 'customer_id', 'recorded_by']);
  create(cloud, 'payment_allocations', {
    ...parties,
    credit_transaction_id: payment.id,
    sale_id: saleId(customer),
    amount_cents,
  });
  refreshSale(cloud, saleId(customer));
}

/** Picked, and at the buyer's the same afternoon. */
function seedBatch(cloud: Cloud, time: Timeline, sale_id: string): void {
  const { id, name } = DEMO_PEOPLE.kwabena;
  const batch = save(cloud, 'fulfillment_batches', {
    ...{ id: demoId('fulfillment_batches', 'first'), store_id: adum.id, status: 'closed' },
    ...{ created_by: id, assigned_to: id, assigned_to_name: name, assigned_at: cloud.nowIso() },
    code: newBatchCode(adum.name, cloud.nowIso()),
  });
  save(cloud, 'fulfillment_batch_items', { batch_id: batch.id, sale_id });
  const source = { ...asRecord(cloud.db.get('sales', sale_id)?.source), deliveredAt: toIso(time.daysAgo(3, 13.5)) };
  save(cloud, 'sales', { id: sale_id, fulfillment_batch_id: batch.id, source });
}

function seedReturn(cloud: Cloud): void {
  const [sku, quantity] = RETURNED_LINE;
  const line = lineOf('return', [sku, -quantity]);
  line.metadata = {
    ...line.metadata,
    originalItemId: lineOf('rice', RETURNED_LINE).id,
    condition: 'sellable',
    reasonCode: 'changed_mind',
  };
  const returnedItems = [
    { productId: line.product_id, condition: 'sellable', baseQuantity: quantity, returnQuantity: quantity },
  ];
  record(cloud, adum.id, 'return', [line], floorId(adum.id), {
    customer_id: demoCustomerId('walkin'),
    payment_method: 'cash',
    payment_ref: saleId('rice'),
    metadata: {
      type: 'return',
      originalTransactionId: saleId('rice'),
      returnedItems,
      refundMethod: 'cash',
      reason: 'Changed mind',
    },
  });
}

function seedMarketplaceOrder(cloud: Cloud): void {
  const id = saleId('marketplace');
  const lines = MARKETPLACE_LINES.map((line) =>
    lineOf('marketplace', line, TAFO_GOODS.find(([sku]) => sku === line[0])?.[1]),
  );
  const source = { platform: 'marketplace', type: 'order', variant: 'b2c', channel: 'online_b2c' };
  record(cloud, tafo.id, 'marketplace', lines, floorId(tafo.id), {
    cashier_id: null,
    customer_id: demoCustomerId('adjoa'),
    payment_method: 'mobile_money',
    metadata: { ...stageMetadata('placed'), source },
  });
  const delivery = { shipping_cents: 1500, delivery_settlement: 'store_collect', delivery_payment_status: 'unpaid' };
  const online = { channel: 'online_b2c', origin_platform: 'marketplace', legacy_order_id: id };
  const sale = save(cloud, 'sales', {
    ...delivery,
    ...online,
    id,
    store_funds_status: 'in_escrow',
    store_funds_received_at: null,
  });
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

export function seedSales(cloud: Cloud, time: Timeline): void {
  for (const sale of PAST_SALES) {
    time.at(sale.daysAgo ? time.daysAgo(sale.daysAgo, sale.hour) : time.startMs - HOUR_MS, () =>
      seedSale(cloud, time, sale),
    );
  }
  const onVisit = { visit_id: demoVisitId(COLLECTING_VISIT), recorded_by: DEMO_PEOPLE.yaw.id };
  time.at(time.daysAgo(8), () => seedPayment(cloud, 'adwoa', 'payment', 50000, onVisit));
  time.at(time.daysAgo(3), () => seedBatch(cloud, time, saleId('canteen')));
  time.at(time.daysAgo(3, 14), () => seedPayment(cloud, 'efua', 'mobile_money', 40000));
  time.at(time.daysAgo(1, 11), () => seedReturn(cloud));
  time.at(time.daysAgo(1, 18), () => seedMarketplaceOrder(cloud));
}
