// A sale or a return as a till would have recorded it at that moment.
import { GHANA_TAXES } from '#lib/trade/money/ghana-taxes.ts';
import { amountsOfLines, decomposeInclusiveFlat, type TaxComponentAmount } from '#lib/trade/money/tax.ts';
import { firstNumber, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { found } from '../core/refusal.ts';
import type { Patch } from '../core/tables.ts';
import { stamp } from '../fiscal/stamping.ts';
import { saveTransaction } from '../sales/transactions.ts';
import { DEMO_PEOPLE, demoId, demoProductId, demoUnitId } from './business.ts';
import { barcodeOf, demoGood, packOf, shortUnit } from './goods.ts';
import { baseQuantity, type SoldLine } from './past-sales.ts';
import { moveDemoStock } from './seed-stock.ts';

/**
 * Derived from the key alone, so other code can refer to a recorded sale without looking it up.
 */
export const saleId = (key: string): string => demoId('transactions', key);

/** Ghana's taxes inside a line. A return gives back what its sale took. */
export function taxesIn(grossCents: number) {
  // The taxes are worked out on the positive amount and the sign is put back afterwards, so
  // rounding is the same both ways and a return of -3200 cancels a sale of 3200 to the pesewa.
  const sign = Math.sign(grossCents);
  const { components, taxAmount } = decomposeInclusiveFlat(Math.abs(grossCents), GHANA_TAXES);
  return { components: components.map((tax) => ({ ...tax, cents: sign * tax.cents })), cents: sign * taxAmount };
}

type LineDetails = JsonRecord & { tax_components: TaxComponentAmount[] };

/**
 * Prices one line in the unit it is sold by; a negative quantity makes it a return. One Sack of
 * NP-105 has a subtotal of 62000, a base quantity of 50 and a unit cost of 1050 × 50 = 52500. The
 * id comes from the key and the SKU, so a sale must not list the same SKU twice.
 */
export function lineOf(key: string, line: SoldLine, outletPrice?: number) {
  const [sku, quantity, unitName] = line;
  const good = demoGood(sku);
  const [unit, size, price] = packOf(good, unitName);
  const subtotal_cents = (outletPrice ?? price) * quantity;
  const taxes = taxesIn(subtotal_cents);
  return {
    id: demoId('transaction_items', `${key}:${sku}`),
    product_id: demoProductId(sku),
    product_name: good.name,
    quantity,
    selected_quantity: quantity,
    base_quantity: baseQuantity(line),
    conversion_factor: size,
    selected_uom_id: demoUnitId(unit),
    selected_uom_name: unit,
    selected_uom_abbreviation: shortUnit(unit),
    unit_price_cents: outletPrice ?? price,
    unit_cost_cents: good.costCents * size,
    subtotal_cents,
    tax_cents: taxes.cents,
    price_source: 'public',
    metadata: { sku, barcode: barcodeOf(good), tax_components: taxes.components } as LineDetails,
  };
}

export type Line = ReturnType<typeof lineOf>;

/**
 * The line already has the price that was paid, so the public price is found by adding: a Bale at
 * 76000 with 2000 off is shown against 78000, and the total stays as it was.
 */
export const agreed = (cloud: Cloud, line: Line, offCents: number) => ({
  ...line,
  price_source: 'agreed',
  public_unit_price_cents: line.unit_price_cents + offCents,
  prior_unit_price_cents: line.unit_price_cents + offCents,
  agreed_approver_user_id: DEMO_PEOPLE.kwabena.id,
  agreed_approved_at: cloud.nowIso(),
});

export const totalOf = (lines: Line[]): number => sumBy(lines, (line) => line.subtotal_cents);

/** Records it as a till would: the transaction, and a movement for each line that left `locationId`. */
export function record(
  cloud: Cloud,
  storeId: string,
  key: string,
  lines: Line[],
  locationId: string | null,
  fields: Patch<'transactions'> & { metadata: JsonRecord },
) {
  const id = saleId(key);
  // The discount comes off before the amounts are worked out, so they fit what was really paid.
  const total_cents = totalOf(lines) - (firstNumber(fields.metadata.discount_cents) ?? 0);
  const { amounts, tax_breakdown } = amountsOfLines(lines, total_cents);
  const metadata = { ...fields.metadata, tax_breakdown };
  // `fields` may replace the cashier and the payment status, but the amounts, the id and the
  // metadata come after it and win.
  const transaction = {
    cashier_id: DEMO_PEOPLE.akosua.id,
    payment_status: 'completed',
    ...fields,
    ...amounts,
    total_amount_cents: total_cents,
    id,
    metadata,
  };
  // A total of zero counts as a sale. The stock movement below negates the base quantity, so a
  // return, whose lines are negative, adds to the location.
  const kind = total_cents < 0 ? 'return' : 'sale';
  const cause = {
    adjustment_type: kind,
    reference_type: kind,
    reference_id: id,
    adjusted_by: transaction.cashier_id,
  };
  // An order is packed only once its goods have left.
  if (locationId)
    for (const { product_id, base_quantity } of lines)
      moveDemoStock(cloud, locationId, { ...cause, product_id, quantity_change: -base_quantity });
  saveTransaction(cloud, found(cloud.db.get('stores', storeId), 'Outlet'), { transaction, lines });
  // Takes every queued document, also one that was waiting before this sale.
  for (const document of cloud.db.where('fiscal_events', { status: 'queued' }))
    stamp(cloud, document, key === 'drinks');
}
