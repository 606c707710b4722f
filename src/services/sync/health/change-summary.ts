// Names a waiting change the way a person knows it: whose sale, which product. An id is never shown as a name.

import { isSyncUuid } from '#lib/ids.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { METHOD_NAMES, normalizePaymentMethod, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { asRecord, asRecords, dotted, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { isCustomerRemovalPayload } from '#services/customers/upload-payloads.ts';
/** What the local tables know of the record; the payload goes first. */
export interface QueuedFacts {
  /**
   * Null and missing mean the same in all these fields: nothing is known, and the summary uses a
   * general word or leaves the part out.
   */
  customerName?: string | null;
  customerPhone?: string | null;
  customerTown?: string | null;
  productName?: string | null;
  productSku?: string | null;
  priceCents?: number | null;
  totalCents?: number | null;
  paymentMethod?: string | null;
  paymentStatus?: string | null;
  /**
   * Used only when the items in the payload give no line with a usable name.
   */
  lines?: { name: string; quantity?: number | null }[];
  orderStatus?: string | null;
  fulfillmentStatus?: string | null;
  /**
   * Shown only together with `quantityAfter`, since a move needs both ends.
   */
  quantityBefore?: number | null;
  quantityAfter?: number | null;
  reason?: string | null;
  /** Of a shelf label or a unit. */
  recordName?: string | null;
  /** Of the outlet that it belongs to, which need not be the open one. */
  currency?: string | null;
}

/**
 * There is always a title, if need be a general one such as 'Sale'. `detail` is null when there is
 * nothing to add.
 */
interface ChangeSummary {
  title: string;
  detail: string | null;
}

type Summarize = (payload: JsonRecord, facts: QueuedFacts, operation: string) => ChangeSummary;
type Labels = Partial<Record<string, string>>;

/**
 * Besides uuids, this takes any text of eight or more hex digits for an id, so '12345678' counts
 * as one. Phone numbers would too, which is why `customers` reads the phone without `usable`.
 */
const looksLikeId = (text: string) => isSyncUuid(text) || /^[0-9a-f]{8,}$/i.test(text);

/**
 * Checks the values one by one, so an id in the payload doesn't hide a proper name that comes
 * later from the facts.
 */
const usable = (...values: unknown[]): string | null =>
  values.map((value) => firstText(value)).find((text) => text && !looksLikeId(text)) ?? null;

/**
 * An empty result becomes null, so that callers can use `??` for their fallback.
 */
const join = (...parts: (string | null | false)[]): string | null => dotted(...parts) || null;

/**
 * Tests for null and not for falsy, so an amount of 0 is still shown. The currency is that of the
 * record's outlet, not of the open one.
 */
function amount({ currency }: QueuedFacts, ...values: unknown[]): string | null {
  const cents = firstNumber(...values);
  return cents === null ? null : formatCurrency(cents, knownCurrency(currency));
}

/**
 * 'store_credit' becomes 'Store Credit'. Only small letters at the start or after a space change,
 * so capitals inside a word stay.
 */
const titleCase = (text: string) =>
  text.replace(/[_-]+/g, ' ').replace(/(^| )\p{Ll}/gu, (start) => start.toUpperCase());

/**
 * A text with a capital or a space is taken as already written for people and stays as it is,
 * while 'in_transit' becomes 'In Transit'. The two "not" values say nothing useful, so they count
 * as no text.
 */
function humanised(...values: unknown[]): string | null {
  const text = usable(...values);
  if (!text || text === 'not_required' || text === 'not_applicable') return null;
  return /[A-Z ]/.test(text) ? text : titleCase(text);
}

/**
 * The text is brought to the form of the keys first, so 'Store Credit' finds 'store_credit' and
 * gives 'On account'. `??` matters: an empty label must stay empty and not turn into the
 * title-cased word.
 */
function label(labels: Labels, ...values: unknown[]): string | null {
  const text = usable(firstText(...values));
  return text && (labels[text.toLowerCase().replace(/[\s-]+/g, '_')] ?? titleCase(text));
}

/**
 * The entries after the spread win over names of the same key in `METHOD_NAMES`.
 */
const TENDERS: Labels = {
  ...METHOD_NAMES,
  cod: 'Pay on delivery',
  store_credit: 'On account',
  split: 'Split payment',
  mixed: 'Split payment',
};

/**
 * An empty label means that the payment went as expected, so the summary leaves it out.
 */
const PAYMENT_STATUSES: Labels = {
  completed: '',
  paid: '',
  success: '',
  pending: 'Waiting for payment',
  processing: 'Waiting for payment',
  void: 'Voided',
  voided: 'Voided',
  refunded: 'Refunded',
  failed: 'Payment failed',
};

function describeLines(items: JsonRecord[]): string | null {
  // Lines without a usable name are dropped before counting. Five named lines give the first three
  // and 'and 2 more'; none at all gives null, which lets `sale` try the local lines.
  const lines = items.flatMap((item) => {
    const name = usable(item.product_name, item.name);
    const quantity = firstNumber(item.quantity, item.selected_quantity);
    if (!name) return [];
    return quantity === null ? name : `${name} ×${quantityText(quantity)}`;
  });
  return [...lines.slice(0, 3), ...(lines.length > 3 ? [`and ${lines.length - 3} more`] : [])].join(', ') || null;
}

const sale: Summarize = (payload, facts) => {
  // The record may sit under `transaction` or be the payload itself. The customer's name and the
  // items are also read from the outer payload.
  const record = asRecord(payload.transaction ?? payload);
  const total = amount(facts, record.total_cents, record.total_amount_cents, facts.totalCents);
  const method = normalizePaymentMethod(firstText(record.payment_method, facts.paymentMethod));
  return {
    title: join(total, label(TENDERS, method)) ?? 'Sale',
    detail: join(
      label(PAYMENT_STATUSES, record.payment_status, facts.paymentStatus),
      usable(record.customer_name, payload.customer_name, facts.customerName),
      describeLines(asRecords(payload.items)) ?? describeLines(facts.lines ?? []),
    ),
  };
};

/** A sale's stock movement gives the sale's id as its reason. */
const withoutIds = (text: string | null) =>
  text
    ?.split(' ')
    .filter((word) => !isSyncUuid(word))
    .join(' ');

const stock: Summarize = (payload, facts) => {
  const before = firstNumber(payload.quantity_before, facts.quantityBefore);
  const after = firstNumber(payload.quantity_after, facts.quantityAfter);
  // Zero is a real quantity, so both ends are compared with null: going from 3 to 0 reads '3 → 0'.
  const move = before !== null && after !== null && `${quantityText(before)} → ${quantityText(after)}`;
  return {
    title: usable(payload.product_name, payload.name, facts.productName) ?? 'Stock change',
    detail: join(move, humanised(withoutIds(usable(payload.reason, facts.reason)))),
  };
};

/**
 * The wording for `cheque` comes after the payment words so that it replaces the general one. Each
 * text ends in a preposition because `moneyOf` puts the customer's name right after it.
 */
const LEDGER_ENTRIES: Labels = {
  ...Object.fromEntries(PAYMENT_ENTRIES.words.map((type) => [type, 'Payment from'])),
  cheque: 'Cheque from',
  debit: 'Debt of',
  credit: 'Credit for',
};

/**
 * The sign of the amount is dropped, because the opening words already say which way the money
 * goes: -500 and 500 show the same sum.
 */
function moneyOf(opening: string, payload: JsonRecord, facts: QueuedFacts, note: string | null = null): ChangeSummary {
  const cents = firstNumber(payload.amount_cents);
  return {
    title: `${opening} ${usable(facts.customerName) ?? 'a customer'}`,
    detail: join(cents !== null && amount(facts, Math.abs(cents)), note),
  };
}

/**
 * The product's name comes from the facts alone; without it the title reads, for example, 'Photo
 * of a product'. The detail is the part's own price, if the payload has one.
 */
const partOfProduct =
  (part: string): Summarize =>
  (payload, facts) => ({
    title: `${part} of ${usable(facts.productName) ?? 'a product'}`,
    detail: amount(facts, payload.price_cents),
  });

const REMOVED = 'Removed on this device';

/**
 * Here a removal shows by `deleted_at` in the payload, whereas `products` goes by the operation.
 */
const named =
  (kind: string): Summarize =>
  (payload, facts) => {
    const name = usable(payload.name, facts.recordName);
    return { title: name ? `${kind} “${name}”` : kind, detail: payload.deleted_at ? REMOVED : null };
  };

/**
 * The keys are the entity types of queued changes. A type without an entry still gets a title from
 * `summarizeQueuedChange`.
 */
const SUMMARIES: Partial<Record<string, Summarize>> = {
  transactions: sale,
  sales: sale,
  // Reuses the summary of a sale and puts 'Cancelled' in front of its detail, so the total and the
  // customer stay visible.
  order_cancellations(payload, facts, operation) {
    const { title, detail } = sale(payload, facts, operation);
    return { title, detail: join('Cancelled', detail) };
  },
  product_categories: named('Shelf label'),
  global_units: named('Unit'),
  store_settings: () => ({ title: 'Settings of the outlet', detail: null }),
  inventory: stock,
  inventory_adjustments: stock,
  customers(payload, facts, operation) {
    const name = usable(payload.name, payload.customer_name, payload.business_name, facts.customerName);
    const detail = join(firstText(payload.phone, facts.customerPhone), usable(payload.town, facts.customerTown));
    // The note on the lost name appears only when phone and town are missing too, as either of
    // them still helps to recognise the customer.
    const nameIsLost = !name && isCustomerRemovalPayload(operation, payload);
    return {
      title: name ?? 'Customer',
      detail: detail ?? (nameIsLost ? 'Removed on this device. The name was not kept with this upload.' : null),
    };
  },
  products(payload, facts, operation) {
    const sku = usable(payload.sku, facts.productSku);
    return {
      title: usable(payload.name, payload.product_name, facts.productName) ?? 'Product',
      detail: join(
        operation === 'delete' && REMOVED,
        amount(facts, payload.price_cents, facts.priceCents),
        sku && `SKU ${sku}`,
      ),
    };
  },
  // The fulfilment status goes first. When it is 'not_required' or 'not_applicable', `humanised`
  // gives null and the order's own status is used.
  orders: (payload, facts) => ({
    title: usable(payload.customer_name, facts.customerName) ?? 'Order',
    detail: join(
      amount(facts, payload.total_cents, facts.totalCents),
      humanised(payload.fulfillment_status, facts.fulfillmentStatus) ?? humanised(payload.status, facts.orderStatus),
    ),
  }),
  agent_visits(payload, facts) {
    const name = usable(payload.customer_name, facts.customerName);
    return { title: name ? `Visit at ${name}` : 'Shop visit', detail: usable(payload.town, facts.customerTown) };
  },
  // An unknown or missing type finds no entry and reads 'Balance change for', which claims no
  // direction.
  credit_transactions: (payload, facts) =>
    moneyOf(LEDGER_ENTRIES[String(payload.type)] ?? 'Balance change for', payload, facts),
  payment_allocations: (payload, facts) => moneyOf('Payment from', payload, facts, 'Put towards an order'),
  payment_balance_allocations: (payload, facts) =>
    moneyOf('Payment from', payload, facts, 'Put towards the earlier balance'),
  use_credit_allocations: (payload, facts) => moneyOf('Credit used by', payload, facts),
  store_products(payload, facts, operation) {
    const { title, detail } = partOfProduct('Listing')(payload, facts, operation);
    // Three cases: without the flag the price stays as the detail, and with it the detail says
    // whether the listing was put on or taken off sale, in place of the price.
    const isOnSale = payload.is_active == null ? null : isFlagOn(payload.is_active);
    return { title, detail: isOnSale === null ? detail : isOnSale ? 'Put on sale' : 'Taken off sale' };
  },
  store_product_sell_options: partOfProduct('Outlet price'),
  product_uom_stacks: partOfProduct('Unit'),
  product_price_tiers: partOfProduct('Price tier'),
  product_images: partOfProduct('Photo'),
  agent_duty_sessions: () => ({ title: 'Duty day', detail: null }),
  agent_visit_activities: (payload) => ({
    title: 'Visit note',
    detail: humanised(payload.activity_type, payload.type),
  }),
};

/**
 * Sample data is recognised by its payload before the entity type is looked at. An unlisted type
 * such as 'stock_counts' becomes 'Stock Counts' with no detail.
 */
export const summarizeQueuedChange = (
  entityType: string,
  operation: string,
  payload: unknown,
  facts: QueuedFacts = {},
): ChangeSummary =>
  asRecord(payload).samples_of
    ? { title: 'Sample data', detail: REMOVED }
    : (SUMMARIES[entityType]?.(asRecord(payload), facts, operation) ?? { title: titleCase(entityType), detail: null });
