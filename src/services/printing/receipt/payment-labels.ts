import { wholeCents } from '#lib/money.ts';
import { chequeStatus } from '#lib/trade/ledger-rows.ts';
import { asRecord, firstText, statusWord } from '#lib/values.ts';
import { methodLabel } from '#services/sales/payments/methods.ts';
import { chequeOf, type ReceiptSale } from '#services/sales/receipt-data.ts';

interface CashChequeSplit {
  cashCents: number;
  chequeCents: number;
  chequeLabel: string;
}

export const isChequeSale = (sale: ReceiptSale): boolean => statusWord(sale.payment_method) === 'cheque';

export function formatSalePaymentMethodLabel(method: string | null | undefined, metadata?: unknown): string {
  if (statusWord(method) !== 'cheque') return methodLabel(method);
  return `Cheque ${firstText(chequeOf(metadata).cheque_number) ?? ''}`.trim();
}

/** Of a sale that was paid partly in cash and for the rest by cheque. */
export function resolveCashChequeSplit(sale: ReceiptSale): CashChequeSplit | null {
  const meta = asRecord(sale.metadata);
  const cashCents = wholeCents(meta.amountReceived ?? meta.splitCashReceivedCents);
  if (!isChequeSale(sale) || cashCents <= 0) return null;
  const rest = Math.max(0, wholeCents(sale.total_amount_cents) - cashCents);
  return {
    cashCents,
    chequeCents: wholeCents(chequeOf(meta).amount_cents) || rest,
    chequeLabel: formatSalePaymentMethodLabel('cheque', meta),
  };
}

export function formatChequeClearanceStatus(sale: ReceiptSale): string | null {
  if (!isChequeSale(sale)) return null;
  const status = chequeStatus(chequeOf(sale.metadata));
  return status === 'cleared' || status === 'bounced' ? `Cheque ${status}` : 'Pending clearance';
}
