/*
 * Words the payment of a sale whose money may arrive later, such as a cheque. The payment method
 * decides first: one that does not clear later gets its plain label, no split and no clearance
 * status. For the rest, the details come from the sale's metadata.
 */
import { wholeCents } from '#lib/money.ts';
import { CLEARING_ENDS, chequeStatus } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { chequeOf, type ReceiptSale } from '#services/sales/receipt-data.ts';

interface CashChequeSplit {
  cashCents: number;
  chequeCents: number;
  chequeLabel: string;
}

export const isToClear = (sale: ReceiptSale): boolean => CLEARS_LATER.includes(sale.payment_method);

export function formatSalePaymentMethodLabel(method: string | null | undefined, metadata?: unknown): string {
  const number = CLEARS_LATER.includes(method) && firstText(chequeOf(metadata).cheque_number);
  return number ? `${methodLabel(method)} ${number}` : methodLabel(method);
}

/** Of a sale that was paid partly in cash and for the rest by cheque, or by what else clears later. */
export function resolveCashChequeSplit(sale: ReceiptSale): CashChequeSplit | null {
  const meta = asRecord(sale.metadata);
  // An amount received of 0 still counts as given, so the second field is not read and there is no
  // split.
  const cashCents = wholeCents(meta.amountReceived ?? meta.splitCashReceivedCents);
  if (!isToClear(sale) || cashCents <= 0) return null;
  // Of 132,000 with 20,000 in cash, 112,000 is left. It stands in when the cheque has no amount of
  // its own, or one of zero.
  const rest = Math.max(0, wholeCents(sale.total_amount_cents) - cashCents);
  return {
    cashCents,
    chequeCents: wholeCents(chequeOf(meta).amount_cents) || rest,
    chequeLabel: formatSalePaymentMethodLabel(sale.payment_method, meta),
  };
}

export function formatChequeClearanceStatus(sale: ReceiptSale): string | null {
  if (!isToClear(sale)) return null;
  const status = chequeStatus(chequeOf(sale.metadata));
  // A status that ends the clearing is named with the method; any other reads as pending.
  return CLEARING_ENDS.includes(status) ? `${methodLabel(sale.payment_method)} ${status}` : 'Pending clearance';
}
