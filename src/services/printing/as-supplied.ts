/*
 * Turns a sale into the receipt of what was really packed. It takes the missing goods and tax off
 * the totals, cuts each line by its missing quantity, drops the lines that come to nothing and
 * fits the coupon discount to the new figures. The sale passed in is not changed: the result is a
 * copy, or the sale itself when nothing is missing or its total is 0.
 */
import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { buildTaxBreakdownSnapshot, shareTax } from '#lib/trade/money/tax.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import type { ReceiptItem, ReceiptTransaction } from './receipt/types.ts';

interface PackedOrder {
  shortSupplyGoodsCents?: number;
  shortSupplyTaxCents?: number;
}

/**
 * The receipt of an order that was packed short: whoever brings it must not ask for what stayed behind. `missing` is
 * that quantity, line by line.
 */
export function asSupplied<Sale extends ReceiptTransaction & { items: readonly ReceiptItem[] }>(
  sale: Sale,
  { shortSupplyGoodsCents: missingCents, shortSupplyTaxCents: missingTax = 0 }: PackedOrder,
  missing: readonly number[],
) {
  const { total_amount_cents: ordered, metadata } = sale;
  if (!missingCents || ordered === 0) return sale;
  const total = Math.max(0, ordered - missingCents);
  const details = asRecord(metadata);
  const { components: taxes } = asRecord(sale.tax_breakdown ?? details.tax_breakdown);
  const taxCents = Math.max(0, (sale.tax_cents ?? 0) - missingTax);
  const lines = sale.items.map((item, at) => {
    const asked = item.selected_quantity || item.quantity;
    // Of 4 asked with 1 missing, 3 remain, and a subtotal of 1000 becomes 750.
    const quantity = roundQuantity(asked - (missing[at] ?? 0));
    return {
      ...item,
      quantity,
      selected_quantity: quantity,
      base_quantity: roundQuantity(quantity * (item.conversion_factor ?? 1)),
      subtotal_cents: Math.round((item.subtotal_cents * quantity) / asked),
    };
  });
  // Empty lines go only now, because `missing` is matched by the position in the full list.
  const items = lines.filter((line) => line.quantity > 0);
  // A sale without a coupon discount keeps 0. Otherwise the discount is what separates the lines
  // from the total: 750 less 700 gives 50.
  const discount = wholeCents(details.coupon_discount_cents) && sumBy(items, (line) => line.subtotal_cents) - total;
  return {
    ...sale,
    items,
    total_amount_cents: total,
    tax_cents: taxCents,
    tax_breakdown: buildTaxBreakdownSnapshot(shareTax(taxes, taxCents)),
    metadata: { ...details, coupon_discount_cents: discount },
  };
}
