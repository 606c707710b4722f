import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import {
  buildTaxBreakdownSnapshot,
  decomposeInclusiveFlat,
  decomposeLine,
  mergeComponentAmounts,
  type TaxSettings,
} from '#services/sales/tax.ts';
import type { CartItem } from '#stores/cart-types.ts';

type Lines = readonly CartItem[];

/** Rounded line by line, as the sale is recorded, so that the screen and the receipt add up alike. */
export const cartLineTotalCents = (line: CartItem): number =>
  wholeCents(roundQuantity(line.price_cents * line.quantity));

export const cartTotalCents = (lines: Lines): number => sumBy(lines, cartLineTotalCents);

export const cartItemCount = (lines: Lines): number => roundQuantity(sumBy(lines, (line) => line.quantity));

function taxIn(line: CartItem, tax: TaxSettings) {
  const gross = cartLineTotalCents(line);
  if (tax.components?.length || !line.tax_exempt) return decomposeLine(gross, tax, line.tax_exempt).components;
  // Under a single rate an exempt line still names the tax that it doesn't pay.
  return decomposeInclusiveFlat(0, decomposeLine(1, tax).components).components;
}

/** The tax that the prices already hold. */
export function getTaxBreakdown(lines: Lines, tax: TaxSettings) {
  const components = tax.taxEnabled ? mergeComponentAmounts(...lines.map((line) => taxIn(line, tax))) : [];
  return {
    taxCents: sumBy(components, ({ cents }) => cents),
    components,
    snapshot: buildTaxBreakdownSnapshot(components),
  };
}
