/*
 * Splits a transaction's total into subtotal, tax and named tax components. The breakdown on the
 * transaction goes before the one in its metadata, and components that round to 0 or less are
 * dropped.
 */
import { asRecord, asRecords, firstNumber, sumBy } from '#lib/values.ts';
import { mergeComponentAmounts } from './tax.ts';

export interface ReceiptTaxSummary {
  subtotalCents: number;
  taxCents: number;
  components: { code: string; name: string; cents: number }[];
}

interface TaxedTransaction {
  total_amount_cents: number;
  items?: unknown;
  tax_cents?: number | null;
  tax_breakdown?: unknown;
  metadata?: unknown;
}

/** A recorded tax holds, even one of 0; only without one is it worked out. */
export function buildReceiptTaxSummary(transaction: TaxedTransaction): ReceiptTaxSummary {
  const { total_amount_cents: total } = transaction;
  const meta = asRecord(transaction.metadata);
  const components = mergeComponentAmounts(asRecord(transaction.tax_breakdown ?? meta.tax_breakdown).components)
    .map(({ code, name, cents }) => ({ code, name, cents: Math.round(cents) }))
    .filter(({ cents }) => cents > 0);
  const itemsSum = sumBy(asRecords(transaction.items), (item) => firstNumber(item.subtotal_cents) ?? 0);
  // A component sum of 0 falls through to the total less the item subtotals, so a total of 1200
  // with items of 1000 gives a tax of 200.
  const tax =
    firstNumber(transaction.tax_cents, meta.tax_cents) ??
    (sumBy(components, ({ cents }) => cents) || Math.max(0, total - itemsSum));
  // A recorded subtotal of 0 or less counts as none.
  const subtotal = firstNumber(meta.subtotal_cents) ?? 0;
  return {
    subtotalCents: subtotal > 0 ? Math.round(subtotal) : Math.max(0, total - tax),
    taxCents: Math.max(0, Math.round(tax)),
    components,
  };
}
