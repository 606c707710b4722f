// Reads a sale out of a request's metadata. Stored and foreign requests may lack keys, or spell them in camel case.

import { wordsOf } from '#db/schema/index.ts';
import { wholeCents } from '#lib/money.ts';
import { asRecord, asRecords, firstNumber, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import type { LocalSaleLine, PriceSource } from '../../transactions/types.ts';
import type { ChequeInput, PaymentRequest } from '../types.ts';
import type { GivenTenderKeys } from './tender-keys.ts';

/**
 * Taken from the column's own list of words, so a source that the table does not know becomes null
 * in `readLine`.
 */
const PRICE_SOURCES: readonly PriceSource[] = wordsOf('transaction_items', 'price_source');

/**
 * Turns `store_id` into `storeId`. A key without an underscore comes back unchanged.
 */
const camelCase = (key: string): string => key.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());

/** Each key is tried as it is written, then in camel case. */
function fieldsOf(record: JsonRecord) {
  // The order decides: for `quantity` and `qty`, both spellings of the first are tried before the
  // second, so a caller lists the preferred key first.
  const values = (keys: string[]) => keys.flatMap((key) => [record[key], record[camelCase(key)]]);
  return {
    text: (...keys: string[]) => firstText(...values(keys)),
    number: (...keys: string[]) => firstNumber(...values(keys)),
  };
}

/** The entry's `id` is not used for the row: it names a cart line or a product, and would collide in the next sale. */
function readLine(entry: JsonRecord): LocalSaleLine {
  const { text, number } = fieldsOf(entry);
  const quantity = number('quantity', 'qty') ?? 1;
  const selectedQuantity = number('selected_quantity') ?? quantity;
  // A missing, zero or negative factor becomes 1, so the base quantity is not wiped out or turned
  // negative by it.
  const conversionFactor = Math.max(0, number('conversion_factor') ?? 0) || 1;
  // The price of the selected unit goes first, since the subtotal below multiplies it by the
  // selected quantity.
  const unitPriceCents = number('selected_unit_price_cents', 'unit_price_cents', 'price_cents') ?? 0;
  // The entry's own SKU and barcode are spread last and so win over those in its metadata.
  // Spreading `false` adds nothing.
  const metadata = {
    ...asRecord(entry.metadata),
    ...(typeof entry.sku === 'string' && { sku: entry.sku }),
    ...(typeof entry.barcode === 'string' && { barcode: entry.barcode }),
  };
  // Given values win over computed ones. With 2 selected, a factor of 12 and a unit price of 500,
  // a line that gives neither gets a base quantity of 24 and a subtotal of 1000.
  return {
    id: text('row_id') ?? undefined,
    productId: text('product_id', 'id', 'sku', 'barcode'),
    productName: text('product_name', 'name') ?? 'POS Item',
    quantity,
    selectedQuantity,
    conversionFactor,
    baseQuantity: number('base_quantity') ?? selectedQuantity * conversionFactor,
    selectedUomId: text('selected_uom_id'),
    selectedUomName: text('selected_uom_name'),
    selectedUomAbbreviation: text('selected_uom_abbreviation'),
    unitPriceCents: wholeCents(unitPriceCents),
    subtotalCents: wholeCents(number('subtotal_cents') ?? unitPriceCents * selectedQuantity),
    taxCents: wholeCents(number('tax_cents')),
    priceSource: PRICE_SOURCES.find((source) => source === entry.price_source) ?? null,
    publicUnitPriceCents: number('public_unit_price_cents'),
    priorUnitPriceCents: number('prior_unit_price_cents'),
    unitCostCents: number('unit_cost_cents'),
    agreedApproverUserId: text('agreed_approver_user_id'),
    agreedApprovedAt: text('agreed_approved_at'),
    metadata: Object.keys(metadata).length > 0 ? metadata : null,
  };
}

export type CheckoutContext = NonNullable<ReturnType<typeof readCheckoutContext>>;

export const checkoutStoreId = (request: PaymentRequest): string | null =>
  fieldsOf(asRecord(request.metadata)).text('store_id');

/** Null when the outlet or the lines are missing: there is no sale to record. */
export function readCheckoutContext(request: PaymentRequest) {
  // The lists of lines are taken out here so that `given`, which goes into the sale's metadata,
  // does not carry them a second time.
  const { cartItems, items, transactionItems, ...given } = asRecord(request.metadata);
  const { text, number } = fieldsOf(given);
  const storeId = checkoutStoreId(request);
  // The first list that is present is used, even if it is empty; the lists are not joined.
  const lines = asRecords(cartItems ?? items ?? transactionItems).map(readLine);
  if (!storeId || lines.length === 0) {
    console.warn(`[paymentService] Missing ${storeId ? 'cart items' : 'store identifier'} in cash payment metadata`);
    return null;
  }

  // If the request does not say what was received, the amount of the request stands in for it, and
  // missing change is left to `wholeCents`.
  const tendered = {
    amountReceivedCents: wholeCents(
      number('amountReceived', 'amount_received_cents', 'amount_received') ?? request.amount,
    ),
    changeDueCents: wholeCents(number('change', 'changeDue', 'change_cents', 'changeDueCents')),
  };
  // `given` is spread last, so where the request already has one of the two tendered keys, its own
  // value is stored.
  const metadata: JsonRecord = { ...tendered, ...given };
  // Subtotal and total fall back to the request's amount when the metadata lacks them. The
  // discount drops fractions of a cent and is never below zero: 250.9 becomes 250 and -30 becomes
  // 0. A visit may be named directly or inside `source`.
  return {
    ...tendered,
    storeId,
    items: lines,
    cashierId: text('cashier_id'),
    customerId: text('customer_id'),
    partnerId: text('partner_id'),
    priceBookId: text('price_book_id'),
    visitId: firstText(given.visit_id, asRecord(given.source).visit_id),
    currency: firstText(request.currency) ?? undefined,
    subtotalCents: wholeCents(number('subtotal_cents') ?? request.amount),
    taxCents: wholeCents(number('tax_cents')),
    totalCents: wholeCents(number('total_cents', 'total', 'originalTotal') ?? request.amount),
    discountCents: Math.max(0, Math.trunc(firstNumber(given.coupon_discount_cents ?? given.discountCents) ?? 0)),
    taxBreakdown: isRecord(given.tax_breakdown) ? given.tax_breakdown : null,
    paymentRef: text('payment_ref', 'reference'),
    notes: text('notes', 'note', 'comments'),
    agreedPriceApproval: isRecord(given.agreed_price_approval) ? given.agreed_price_approval : null,
    tender: given as GivenTenderKeys,
    /** To be stored with the sale. */
    metadata,
  };
}

/** Null unless number, bank and both dates are there. */
export function readCheque(metadata: JsonRecord): ChequeInput | null {
  // The details sit under either key. With neither there, all four fields come out empty and the
  // result is null.
  const { text } = fieldsOf(asRecord(metadata.chequeDetails ?? metadata.cheque_details));
  const [chequeNumber, bankCode, chequeDate, dueDate] = ['cheque_number', 'bank_code', 'cheque_date', 'due_date'].map(
    (key) => text(key),
  );
  if (!chequeNumber || !bankCode || !chequeDate || !dueDate) return null;
  // The photo is optional and does not decide whether the cheque counts.
  return { chequeNumber, bankCode, chequeDate, dueDate, photoUrl: text('photo_url') };
}
