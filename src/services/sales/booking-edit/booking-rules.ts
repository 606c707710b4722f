// Who may change a booked order, and what a change comes to before it is saved.
import { knownStage } from '#lib/trade/fulfillment-stage.ts';
import { asRecord, firstText, parseJson, sumBy } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { accountMoveForTotalChange, resolveCoveredCents } from '#services/customers/collecting/covered-amounts.ts';
import { readDeliveryFieldsFromSource } from '../delivery-fields.ts';
import type { SalesRecord } from '../records/types.ts';
import { calculateCartTax } from '../tax.ts';
import type { ResolvedTaxConfig } from '../tax-config.ts';

type Text = string | null | undefined;

export function isEditablePosOrder(
  order: SalesRecord | null,
  userId: Text,
  jobRole: Text,
  canUpdate: boolean,
): boolean {
  if (!order || !userId || !jobRole || !canUpdate) return false;
  const isTheirs = isSalesRepJob(jobRole) ? !!order.visitId && order.cashierId === userId : !order.visitId;
  return (
    isTheirs &&
    order.saleChannel === 'pos' &&
    !!order.customerId &&
    order.paymentStatus !== 'cancelled' &&
    readDeliveryFieldsFromSource(order.metadata).fulfillment_mode === 'deliver_later' &&
    knownStage(order.fulfillmentStatus) === 'placed'
  );
}

/** Prices hold their tax. `fixedCents` is what the total has besides its lines: a delivery fee, less a coupon. */
export function computeRepBookingEditTotals(order: {
  lines: readonly { quantity: number; unitPriceCents: number; taxExempt?: boolean }[];
  taxConfig: Pick<ResolvedTaxConfig, 'taxEnabled' | 'taxRate' | 'components'> | null;
  fixedCents: number;
}) {
  const lines = order.lines.filter(({ quantity }) => Number.isFinite(quantity) && quantity > 0);
  const gross = sumBy(lines, (line) => Math.round(line.quantity * line.unitPriceCents));
  const items = lines.map((line) => ({ ...line, priceCents: line.unitPriceCents }));
  const tax = order.taxConfig;
  const taxCents = tax ? calculateCartTax(items, tax.taxRate, tax.taxEnabled, tax.components) : 0;
  return { subtotalCents: gross - taxCents, taxCents, totalCents: Math.max(0, gross + order.fixedCents) };
}

export type BookingPayment = Omit<Parameters<typeof resolveCoveredCents>[0], 'previousTotalCents'>;

export function bookingEditMoneyPreview(edit: {
  payment: BookingPayment | null;
  previousTotalCents: number;
  nextTotalCents: number;
  customerName: Text;
  formatMoney(cents: number): string;
}): { kind: 'debt' | 'credit'; cents: number; text: string } | null {
  if (!edit.payment) return null;
  const coveredCents = resolveCoveredCents({ ...edit.payment, previousTotalCents: edit.previousTotalCents });
  const { toDebtCents: debt, toStoreCreditCents: credit } = accountMoveForTotalChange({ ...edit, coveredCents });
  const name = firstText(edit.customerName) ?? 'the customer';
  if (debt > 0)
    return {
      kind: 'debt',
      cents: debt,
      text: `${edit.formatMoney(debt)} will be added to ${name}'s outstanding balance`,
    };
  if (credit <= 0) return null;
  return { kind: 'credit', cents: credit, text: `${edit.formatMoney(credit)} will go to ${name}'s store credit` };
}

/** The cloud refuses as "CODE: sentence", sometimes inside JSON. */
export function plainBookingEditText(raw: string): string {
  const text = raw.trim();
  if (/^[{[]/.test(text)) {
    const { error, message } = asRecord(parseJson(text));
    const inner = firstText(error, message);
    return inner ? plainBookingEditText(inner) : text;
  }
  return text.replace(/^[A-Z][A-Z0-9_]{3,}\b[:\s-]+/, '') || text;
}

export function bookingEditErrorMessage(failure: unknown, fallback = 'Could not update this order.'): string {
  const { payload, message } = asRecord(failure);
  const said = firstText(asRecord(payload).error, asRecord(payload).message, message);
  return plainBookingEditText(said ?? '') || fallback;
}
