import type { LocalDb } from '#db/types.ts';
// The parts of a receipt that are not simply copied from the sale.

import { nonNegativeCents } from '#lib/money.ts';
import { chequeStatus } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { belowPublicCents } from '#lib/trade/money/product-prices.ts';
import { tenderOf } from '#lib/trade/money/tender-shares.ts';
import { parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { getStoreOwner } from '#services/auth/staff/store-owner.ts';
import { type ChequeDetails, parseChequeDetails } from '#services/customers/cheques/details.ts';
import { isDeliverLaterMode } from './delivery-fields.ts';
import { creditAppliedCentsFromMetadata, PART_PAID_MONEY_LABEL, saleBalanceDueCents } from './part-paid.ts';
import { RETURNED_LABELS } from './records/money-status.ts';

export const WALK_IN_RECEIPT_NAME = 'Walk-in Customer';

type Text = string | null | undefined;
type FormatMoney = (cents: number) => string;

export interface ReceiptSale {
  metadata?: unknown;
  payment_method?: Text;
  total_amount_cents?: number | null;
  customer_phone?: Text;
  customer_email?: Text;
  /** The order's current stage, where the caller knows it. The metadata's may be older. */
  fulfillment_status?: Text;
  /** Some of it is paid and the rest is owed now. The metadata tells only how it was sold. */
  part_paid?: boolean;
}

export const tenderOfSale = ({ payment_method, total_amount_cents, metadata }: ReceiptSale): string =>
  tenderOf({
    method: payment_method ?? '',
    cents: nonNegativeCents(total_amount_cents),
    creditCents: creditAppliedCentsFromMetadata(metadata),
  });

export interface ReceiptCustomerInfo {
  id?: string | null;
  name?: string | null;
  phone?: string | null;
  email?: string | null;
  /** On the receipt that goes out with a delivery. */
  deliveryAddress?: string | null;
  institutionName?: string | null;
  departmentName?: string | null;
  isWalkIn?: boolean;
}

/** "PENDING" stands in for the phone of an outlet that has none yet. */
export const pickReceiptPhone = (phone: Text, fallback?: Text): string | null =>
  firstText(...[phone, fallback].filter((text) => text?.trim().toUpperCase() !== 'PENDING'));

/** The outlet's phone, else its owner's. */
export async function resolveReceiptPhone(
  store: { id?: Text; phone?: Text } | null | undefined,
  db?: LocalDb,
): Promise<string | null> {
  const own = pickReceiptPhone(store?.phone);
  if (own || !store?.id) return own;
  return pickReceiptPhone((await getStoreOwner(store.id, db))?.phone);
}

// Match the whole name, or a customer called Walkington would be taken for a walk-in and left off the receipt.
const WALK_IN_NAME = /^walk[ -]?in( customer)?$/i;

export function buildReceiptCustomerInfo(sale: ReceiptSale): ReceiptCustomerInfo {
  const meta = asRecord(sale.metadata);
  const source = asRecord(meta.source);
  const customer = {
    id: firstText(meta.customerId, meta.customer_id),
    name: firstText(meta.customerName, meta.customer_name),
    phone: firstText(sale.customer_phone, meta.customerPhone, meta.customer_phone),
    email: firstText(sale.customer_email, meta.customerEmail, meta.customer_email),
    deliveryAddress: firstText(meta.deliveryAddress),
    institutionName: firstText(
      meta.institutionName,
      meta.institution_name,
      source.institutionName,
      source.institution_name,
    ),
    departmentName: firstText(meta.departmentName, meta.department_name, source.departmentName, source.department_name),
  };
  const isWalkIn =
    [meta.customerIsWalkIn, meta.customer_is_walk_in, meta.isWalkIn].includes(true) ||
    WALK_IN_NAME.test(customer.name ?? '') ||
    !Object.values(customer).some(Boolean);
  return isWalkIn ? { name: WALK_IN_RECEIPT_NAME, isWalkIn } : { ...customer, isWalkIn };
}

export function receiptCustomerDisplayName(customer: ReceiptCustomerInfo | null | undefined): string {
  if (!customer || customer.isWalkIn) return WALK_IN_RECEIPT_NAME;
  const names = [firstText(customer.name), firstText(customer.institutionName)].filter(Boolean);
  return firstText(names.join(' · '), customer.phone) ?? WALK_IN_RECEIPT_NAME;
}

const ORDER_KEYS = [
  ['orderId', 'order_id'],
  ['orderNumber', 'order_number'],
  ['orderReference', 'order_reference'],
  ['orderType', 'order_type'],
].flat();

export function buildReceiptType(sale: ReceiptSale, isProforma = false): string {
  if (isProforma) return 'Pro-forma Invoice';
  const meta = asRecord(sale.metadata);
  if (meta.type === 'return') return 'Return Receipt';
  const stage = firstText(meta.fulfillmentStatus, meta.fulfillment_status) ?? 'not_required';
  // The till marks a walk-in's sale as delivered; that alone does not make it an order.
  const isCounterSale = stage === 'not_required' || (stage === 'delivered' && buildReceiptCustomerInfo(sale).isWalkIn);
  const comesLater =
    sale.payment_method === 'cod' || isDeliverLaterMode(firstText(meta.fulfillmentMode, meta.fulfillment_mode));
  const isOrder = !isCounterSale || comesLater || ORDER_KEYS.some((key) => firstText(meta[key]));
  const given = firstText(meta.receiptType, meta.receipt_type, meta.documentType, meta.document_type);
  return given ?? (isOrder ? 'Order Receipt' : 'Sales Receipt');
}

export interface PricedLine {
  quantity: number;
  /** In the unit that was sold. */
  selected_quantity?: number | null;
  unit_price_cents: number;
  subtotal_cents: number;
  price_source?: Text;
  public_unit_price_cents?: number | null;
}

const agreedOffCents = (line: PricedLine): number =>
  line.price_source === 'agreed' ? belowPublicCents({ ...line, quantity: line.selected_quantity ?? line.quantity }) : 0;

/**
 * What the customer was let off. A coupon comes off the whole sale, so that its lines add up to more than the total; an
 * agreed price is in its line already.
 */
export function discountOfSale(lines: readonly PricedLine[], metadata: unknown) {
  const agreedCents = sumBy(lines, agreedOffCents);
  const discountCents = agreedCents + nonNegativeCents(asRecord(metadata).coupon_discount_cents);
  return { discountCents, beforeCents: agreedCents + sumBy(lines, (line) => line.subtotal_cents) };
}

export function chequeOf(metadata: unknown): ChequeDetails {
  const { cheque_details, chequeDetails } = asRecord(metadata);
  return parseChequeDetails(cheque_details ?? chequeDetails) ?? {};
}

/**
 * A sale's status is its payment's. A cheque completes the sale, and has a line of its own until it clears. On an
 * order that is still to come, "completed" would read as handed over.
 */
export function buildReceiptStatus(paid: ReceiptSale & { status: string }): string {
  const isToClear = CLEARS_LATER.includes(paid.payment_method) && chequeStatus(chequeOf(paid.metadata)) !== 'bounced';
  const isPromised = isToClear && (paid.status === 'pending' || paid.part_paid);
  const sale = isPromised ? { ...paid, status: 'completed', part_paid: false } : paid;
  const returned = RETURNED_LABELS.get(sale.status);
  if (returned) return returned;
  if (sale.part_paid && sale.status !== 'cancelled') return PART_PAID_MONEY_LABEL;
  const meta = asRecord(sale.metadata);
  const mode = firstText(meta.fulfillmentMode, meta.fulfillment_mode, asRecord(meta.source).fulfillment_mode);
  const stage = parseStage(firstText(sale.fulfillment_status, meta.fulfillmentStatus, meta.fulfillment_status));
  const isAwaited = isDeliverLaterMode(mode) && stage !== 'delivered' && meta.type !== 'return';
  return sale.status === 'completed' && isAwaited ? 'to be delivered' : sale.status;
}

const MOVEMENT_LINES = {
  store_credit_applied: (amount: string) => `Store credit applied: ${amount}`,
  credited: (amount: string) => `${amount} credited to customer account`,
  debit_cleared: (amount: string) => `${amount} cleared from customer debit`,
  debited: (amount: string) => `${amount} added to customer debit`,
  charged_on_account: (amount: string) => `${amount} charged to customer account`,
};

interface ReceiptAccountMovement {
  kind: keyof typeof MOVEMENT_LINES;
  amountCents: number;
}

/** What the sale did to the customer's account. */
export function getReceiptAccountMovements(sale: ReceiptSale): ReceiptAccountMovement[] {
  const meta = asRecord(sale.metadata);
  const newCredit = nonNegativeCents(meta.newCredit);
  const debited = nonNegativeCents(meta.debtAmount) || (meta.isPartial === true ? newCredit : 0);
  // On a part payment `newCredit` is the debt, whatever the switch for the change was left at.
  const deposit = meta.changeToCredit && meta.isPartial !== true ? newCredit : 0;
  const creditApplied = nonNegativeCents(meta.creditApplied);
  const isCharged = !debited && sale.payment_method === 'on_account';
  const charged = isCharged ? saleBalanceDueCents(sale.total_amount_cents, 0, creditApplied) : 0;
  const movements: ReceiptAccountMovement[] = [
    { kind: 'store_credit_applied', amountCents: creditApplied },
    { kind: 'credited', amountCents: nonNegativeCents(meta.creditDeposit) || deposit },
    { kind: 'debit_cleared', amountCents: nonNegativeCents(meta.debtCleared) },
    { kind: 'debited', amountCents: debited },
    { kind: 'charged_on_account', amountCents: charged },
  ];
  return movements.filter((movement) => movement.amountCents > 0);
}

export const formatReceiptAccountNotes = (
  movements: readonly ReceiptAccountMovement[],
  format: FormatMoney,
): string[] => movements.map(({ kind, amountCents }) => MOVEMENT_LINES[kind](format(amountCents)));

export const buildReceiptAccountNoteLines = (sale: ReceiptSale, format: FormatMoney): string[] =>
  formatReceiptAccountNotes(getReceiptAccountMovements(sale), format);

export function getReceiptPlatformLabel(): 'DesktopHost' | 'PWA' | 'Web' {
  if (isDesktopHost()) return 'DesktopHost';
  return /android|iphone|ipad|mobile/i.test(globalThis.navigator?.userAgent ?? '') ? 'PWA' : 'Web';
}

export const buildReceiptAppInfo = () => ({ name: 'Tavo POS', platform: getReceiptPlatformLabel() });
