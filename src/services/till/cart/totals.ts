import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import {
  buildTaxBreakdownSnapshot,
  decomposeInclusiveFlat,
  decomposeLine,
  mergeComponentAmounts,
  type TaxSettings,
} from '#lib/trade/money/tax.ts';
import { sumBy } from '#lib/values.ts';
import type { CartItem } from '#state/cart-types.ts';

type Lines = readonly CartItem[];

type PricedLine = Pick<CartItem, 'price_cents' | 'quantity'> &
  Partial<Pick<CartItem, 'agreed_total_cents' | 'agreed_approved_quantity'>>;

/** Rounded line by line, as the sale is recorded, so that the screen and the receipt add up alike. */
export function cartLineTotalCents({ price_cents, quantity, ...agreed }: PricedLine): number {
  const { agreed_total_cents: total, agreed_approved_quantity: of } = agreed;
  return wholeCents(roundQuantity(total && of ? (total * quantity) / of : price_cents * quantity));
}

export const cartTotalCents = (lines: Lines): number => sumBy(lines, cartLineTotalCents);

export const cartItemCount = (lines: Lines): number => roundQuantity(sumBy(lines, (line) => line.quantity));

/** Keeps the answer for as long as the same lines are asked for at the same rates: a changed line is another object. */
function keptFor<Of extends object, Answer>(work: (of: Of, tax: TaxSettings) => Answer) {
  const kept = new WeakMap<Of, { tax: TaxSettings; answer: Answer }>();
  return (of: Of, tax: TaxSettings): Answer => {
    const known = kept.get(of);
    if (known?.tax === tax) return known.answer;
    const answer = work(of, tax);
    kept.set(of, { tax, answer });
    return answer;
  };
}

/** The tax in the line's total, not in each unit. */
export const cartLineTax = keptFor((line: CartItem, tax) =>
  decomposeLine(cartLineTotalCents(line), tax, line.tax_exempt),
);

function taxIn(line: CartItem, tax: TaxSettings) {
  if (tax.components?.length || !line.tax_exempt) return cartLineTax(line, tax).components;
  // Under a single rate an exempt line still names the tax that it doesn't pay.
  return decomposeInclusiveFlat(0, decomposeLine(1, tax).components).components;
}

/** The tax that the prices already hold. */
export const getTaxBreakdown = keptFor((lines: Lines, tax) => {
  const components = tax.taxEnabled ? mergeComponentAmounts(...lines.map((line) => taxIn(line, tax))) : [];
  return {
    taxCents: sumBy(components, ({ cents }) => cents),
    components,
    snapshot: buildTaxBreakdownSnapshot(components),
  };
});
