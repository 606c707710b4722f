// What it is worth when an order is packed with less than was ordered. The device and the cloud reckon alike.

import { allocateCents, splitCents, wholeCents } from '../../money.ts';
import { roundQuantity } from '../../quantity.ts';
import { seededUuid } from '../../seeded-ids.ts';
import { asRecords, clamp, firstNumber, firstText, sumBy } from '../../values.ts';
import { CALLED_OFF } from './called-off.ts';

interface OrderedLine {
  id: string;
  quantity: number;
  selected_quantity: number | null;
  subtotal_cents: number;
  tax_cents: number;
}

/** Every till that packs the order books its refund under this id, so it is one refund. */
export const shortRefundIdForSale = (saleId: string): string => seededUuid(`tavo:short-supply-refund:${saleId}`);

export const isShortRefund = ({ id, payment_ref }: { id?: unknown; payment_ref?: unknown }): boolean =>
  typeof payment_ref === 'string' && id === shortRefundIdForSale(payment_ref);

/** SQL over a row of `transactions`, a return: the same. It brings nothing back. */
export const isShortRefundSql = (refund: string): string =>
  `COALESCE(iif(json_valid(${refund}.metadata), json_array_length(${refund}.metadata, '$.returnedItems'), NULL) = 0, FALSE)`;

/**
 * SQL over a row of `sales`: what its missing goods would have cost. The sale counts without them. What was handed back
 * for them counts as a return instead, on the day when that was. With 40 missing, a sale for 100 counts 60. Once the 40
 * is handed back it counts 100, and the return -40.
 */
export const leftBehindSql = (sale: string): string => `iif(${sale}.short_supply_goods_cents > 0,
  max(0, ${sale}.short_supply_goods_cents - COALESCE((SELECT sum(abs(refund.total_cents)) FROM transactions refund
    WHERE refund.payment_ref = ${sale}.id AND refund.deleted_at IS NULL AND NOT ${CALLED_OFF.sql('refund.payment_status')}
      AND refund.outcome IS NOT 'refused' AND ${isShortRefundSql('refund')}), 0)), 0)`;

/** SQL over a row of `sales`: the tax in that, as its lines hold it. */
export function leftBehindTaxSql(sale: string): string {
  const short = `${sale}.short_supply_goods_cents`;
  const tax = `COALESCE(${sale}.short_supply_tax_cents, round(1.0 * ${sale}.tax_cents * ${short} / ${sale}.total_cents))`;
  return `iif(${short} > 0, ${tax} - round(1.0 * ${tax} * (${short} - ${leftBehindSql(sale)}) / ${short}), 0)`;
}

/** SQL over a row of `sales`: what it comes to by that rule. */
export const soldTotalSql = (sale: string): string => `(${sale}.total_cents - ${leftBehindSql(sale)})`;

/** Of a sale that lacked nothing. */
export const NOTHING_SHORT = { short_supply_goods_cents: 0, short_supply_shipping_cents: 0 };

/** What was missing of an order when it was packed, with what its delivery cost less. */
export const shortSupplyCents = (
  sale: Record<'short_supply_goods_cents' | 'short_supply_shipping_cents', number>,
): number => sale.short_supply_goods_cents + sale.short_supply_shipping_cents;

/** The tax in an order's missing goods. A sale that an older build has packed only says what these cost. */
export const missingTaxCents = (
  sale: Record<'short_supply_goods_cents' | 'tax_cents' | 'total_cents', number> & {
    short_supply_tax_cents: number | null;
  },
): number =>
  sale.short_supply_tax_cents ?? allocateCents(sale.tax_cents, sale.short_supply_goods_cents, sale.total_cents);

interface SaleAmounts {
  subtotal_cents: number;
  tax_cents: number;
  total_cents: number;
  left_behind_cents: number;
  left_behind_tax_cents: number;
}

/** The amounts for what was packed. With 40 missing that hold 4 of tax, 100 with 10 of tax is 60 with 6. */
export function suppliedAmounts<Sale extends SaleAmounts>(sale: Sale): Sale {
  if (!sale.left_behind_cents) return sale;
  const total_cents = sale.total_cents - sale.left_behind_cents;
  const tax_cents = sale.tax_cents - sale.left_behind_tax_cents;
  const subtotal_cents = sale.subtotal_cents - sale.left_behind_cents + sale.tax_cents - tax_cents;
  return { ...sale, subtotal_cents, tax_cents, total_cents };
}

const MISSING_SHARE = '(1.0 * line.unavailable_selected_quantity / COALESCE(line.selected_quantity, line.quantity))';

/** SQL over a line `line` of a sale: how much of it left the shop, whatever was paid or handed back for the rest. */
export const SUPPLIED_SHARE_SQL = `(1 - COALESCE(${MISSING_SHARE}, 0))`;

export const WAS_SUPPLIED_SQL = `${SUPPLIED_SHARE_SQL} > 0`;

const ofShortLine = (sale: string, ordered: string, supplied: string): string =>
  `iif(${sale}.short_supply_goods_cents > 0 AND line.unavailable_selected_quantity > 0, ${supplied}, ${ordered})`;

/**
 * SQL over a line `line` of a sale: its amount by the same rule, so that lines and totals tell one story. Of 2 cartons
 * for 456 with 1 missing, 228 counts.
 */
export const soldCentsSql = (sale: string): string =>
  ofShortLine(
    sale,
    'line.subtotal_cents',
    `line.subtotal_cents - round(1.0 * line.subtotal_cents * ${MISSING_SHARE} * ${leftBehindSql(sale)} / ${sale}.short_supply_goods_cents)`,
  );

/** Likewise the line's count. The refund for missing goods lists all of them, so then they count as sold before. */
export const soldQuantitySql = (sale: string, quantity = 'line.quantity'): string =>
  ofShortLine(
    sale,
    quantity,
    `iif(${leftBehindSql(sale)} < ${sale}.short_supply_goods_cents, ${quantity}, round(${quantity} * (1 - ${MISSING_SHARE}), 4))`,
  );

interface PackedLine {
  selectedQuantity: number;
  unavailableSelectedQuantity: number;
}

const suppliedShare = (line: PackedLine): number => 1 - line.unavailableSelectedQuantity / (line.selectedQuantity || 1);

/** What a line comes to without what was missing of it. */
export const suppliedLineCents = (line: PackedLine & { lineTotalCents: number }): number =>
  wholeCents(line.lineTotalCents * suppliedShare(line));

/**
 * An order's lines as they leave the shop, whatever was paid or handed back for the rest. A line of which nothing was
 * there is left out.
 */
export const suppliedLines = <
  Line extends PackedLine & { quantity: number; baseQuantity: number; subtotalCents: number },
>(
  lines: readonly Line[],
): Line[] =>
  lines
    .map((line) => {
      if (!line.unavailableSelectedQuantity) return line;
      const share = suppliedShare(line);
      return {
        ...line,
        quantity: roundQuantity(line.quantity * share),
        selectedQuantity: roundQuantity(line.selectedQuantity * share),
        baseQuantity: roundQuantity(line.baseQuantity * share),
        subtotalCents: wholeCents(line.subtotalCents * share),
        unavailableSelectedQuantity: 0,
      };
    })
    .filter((line) => line.quantity !== 0);

/** A coupon takes its share off each line's tax, so that together they hold the tax of the sale. */
export function taxesAsPaid(saleTaxCents: number, lineTaxes: readonly number[]): number[] {
  const off = splitCents(Math.max(0, sumBy(lineTaxes, (cents) => cents) - saleTaxCents), lineTaxes);
  return lineTaxes.map((cents, index) => cents - (off[index] ?? 0));
}

/** A line that `decided` does not name is supplied in full. */
export function planShortSupply(
  sale: { total_cents: number; tax_cents: number },
  ordered: readonly OrderedLine[],
  decided: unknown,
) {
  const decisions = new Map(asRecords(decided).map((line) => [line.itemId, line]));
  const taxes = taxesAsPaid(
    sale.tax_cents,
    ordered.map((line) => line.tax_cents),
  );
  const lines = ordered.map((line, index) => {
    const asked = line.selected_quantity ?? line.quantity;
    const decision = decisions.get(line.id);
    const supplied = clamp(firstNumber(decision?.fulfilledSelectedQuantity) ?? asked, 0, asked);
    const missing = roundQuantity(asked - supplied);
    const columns = {
      id: line.id,
      fulfilled_selected_quantity: supplied,
      unavailable_selected_quantity: missing,
      short_reason: missing > 0 ? (firstText(decision?.shortReason) ?? 'unavailable') : null,
    };
    const missingCents = missing > 0 ? (line.subtotal_cents * missing) / asked : 0;
    return { columns, missingCents, missingTaxCents: allocateCents(taxes[index] ?? 0, missing, asked) };
  });
  // As a share of the total, so that tax and discount shrink with the goods.
  const share = sumBy(lines, (line) => line.missingCents) / (sumBy(ordered, (line) => line.subtotal_cents) || 1);
  return {
    lines: lines.map(({ columns }) => columns),
    short: {
      short_supply_goods_cents: Math.round(sale.total_cents * clamp(share, 0, 1)),
      // Some lines come without their tax. Then it is not known which of it is missing.
      short_supply_tax_cents: taxes.some(Boolean) ? sumBy(lines, (line) => line.missingTaxCents) : null,
    },
    isShort: lines.some(({ columns }) => columns.unavailable_selected_quantity > 0),
    anythingShips: lines.length === 0 || lines.some(({ columns }) => columns.fulfilled_selected_quantity > 0),
  };
}
