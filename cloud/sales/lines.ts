// The lines of a sale or a return: which goods they name, how many, and what these cost.

import { nonNegativeCents } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { asRecord, asRecords, clamp, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { remove, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

export const TOLERANCE = 1e-4;

/** Each line of a sale is rounded by itself. */
export const ROUNDING_CENTS = 5;

/** More than rounding takes off all the lines of a sale: cut into thousands of them, its goods would cost nothing. */
export const MOST_ROUNDED_CENTS = 10;

/**
 * Under which id the line of a sale stands that its till calls so. Whoever has seen the sale there may have sent the same id
 * first, in a sale of their own.
 */
export function lineIdIn(cloud: Cloud, saleId: string, sentId: string): string {
  const known = cloud.db.get('transaction_items', sentId);
  return known && known.transaction_id !== saleId
    ? lineIdIn(cloud, saleId, seededUuid(`line:${saleId}:${sentId}`))
    : sentId;
}

/** How much of each line somebody says that there is. */
export const foundIn = (cloud: Cloud, saleId: string, decision: unknown): JsonRecord[] =>
  asRecords(asRecord(decision).lines).map((line) => ({
    ...line,
    itemId: lineIdIn(cloud, saleId, firstText(line.itemId) ?? ''),
  }));

/**
 * A return names a line of its sale. Where that is kept without a product, the till has made one up for the return.
 * Whatever else names a line is what it says itself.
 */
export function goodsOf(cloud: Cloud, line: JsonRecord, returnedId?: string | null): unknown {
  const soldId = returnedId && firstText(asRecord(line.metadata).originalItemId);
  const sold = soldId && cloud.db.get('transaction_items', lineIdIn(cloud, returnedId, soldId));
  const { product_id, product_name } = sold || line;
  // People may type anything for a name, also the id of other goods.
  return product_id ?? `named ${product_name}`;
}

export const baseOf = (line: JsonRecord): number =>
  Math.abs(
    firstNumber(line.base_quantity) ?? (firstNumber(line.quantity) ?? 0) * (firstNumber(line.conversion_factor) ?? 1),
  );

/** Base units by product: goods may come back in another unit than they were sold in. */
export function quantitiesOf(cloud: Cloud, lines: JsonRecord[], returnedId?: string | null): Map<unknown, number> {
  const quantities = new Map<unknown, number>();
  for (const line of lines) {
    const goods = goodsOf(cloud, line, returnedId);
    quantities.set(goods, (quantities.get(goods) ?? 0) + baseOf(line));
  }
  return quantities;
}

export const linesOf = (cloud: Cloud, transactionId: string) =>
  cloud.db.where('transaction_items', { transaction_id: transactionId, deleted_at: null });

/** Of an order, with what was found of each. */
export const orderedLinesOf = (cloud: Cloud, saleId: string) =>
  cloud.db.where('sale_items', { sale_id: saleId, deleted_at: null });

/** Somebody has looked for its goods, and said what was there. */
export const hasShortPickDecision = (cloud: Cloud, saleId: string): boolean =>
  orderedLinesOf(cloud, saleId).some((line) => line.fulfilled_selected_quantity !== null);

export const soldOf = (cloud: Cloud, saleId: string) => quantitiesOf(cloud, linesOf(cloud, saleId));

/** Of what its lines come to, so much was paid for a sale: a coupon takes its share off each. */
function paidShareOf(lines: { subtotal_cents: number }[], total_cents: number | undefined): number {
  const listed = sumBy(lines, (line) => line.subtotal_cents);
  return listed > 0 && total_cents !== undefined ? clamp(total_cents / listed, 0, 1) : 1;
}

/** What comes out even stays so, whatever the last digits say. */
const roundedUp = (cents: number): number => Math.ceil(cents - TOLERANCE);

/**
 * What these goods of a sale cost at most: some may have been cheaper than others. Tills round each line by itself, so
 * only where a price leaves a fraction may a line bring the whole pesewa.
 */
export function costliestOf(cloud: Cloud, saleId: string, lines: JsonRecord[]): number {
  const prices = new Map<unknown, number>();
  const sold = linesOf(cloud, saleId);
  const paidShare = paidShareOf(sold, cloud.db.get('transactions', saleId)?.total_cents);
  for (const line of sold) {
    const goods = goodsOf(cloud, line);
    const price = roundedUp(paidShare * line.subtotal_cents) / (baseOf(line) || 1);
    prices.set(goods, Math.max(prices.get(goods) ?? 0, price));
  }
  const worth = lines.map((line) => baseOf(line) * (prices.get(goodsOf(cloud, line, saleId)) ?? 0));
  return Math.min(sumBy(worth, roundedUp), roundedUp(sumBy(worth, (cents) => cents)) + MOST_ROUNDED_CENTS);
}

const QUANTITIES = ['quantity', 'selected_quantity', 'base_quantity', 'conversion_factor'];
const AMOUNTS = ['unit_price_cents', 'subtotal_cents', 'tax_cents'];

/** Nobody sells less than nothing, or for less: such a line would hide what the goods were sold for. */
function asSold(sent: JsonRecord): JsonRecord {
  const sold = { ...sent };
  for (const [fields, bound] of [
    [QUANTITIES, Math.abs],
    [AMOUNTS, nonNegativeCents],
  ] as const)
    for (const field of fields) {
      const figure = firstNumber(sent[field]);
      if (figure !== null) sold[field] = bound(figure);
    }
  return sold;
}

function unitQuantities(sent: JsonRecord): JsonRecord {
  const quantity = firstNumber(sent.quantity) ?? 0;
  return {
    selected_quantity: firstNumber(sent.selected_quantity) ?? quantity,
    // Whoever packs it takes goods for each of them, also where a till says that they hold none.
    base_quantity: firstNumber(sent.base_quantity) || quantity * (firstNumber(sent.conversion_factor) || 1),
  };
}

/** A quantity may have been rounded. */
const NEARLY = 0.001;

/**
 * Prices are judged by the goods that leave, and what is missing or changed later is reckoned by the unit: one that holds
 * more than the line says would bring the rest for nothing.
 */
function inOneUnit(line: JsonRecord): JsonRecord {
  const base = Number(line.base_quantity);
  const quantity = Number(line.quantity ?? 0) || base;
  const said = firstNumber(line.conversion_factor) ?? 1;
  const holds = quantity > 0 && base > 0 ? base / quantity : 1;
  // Of many, the rest would be goods that nobody finds.
  const isRounded = Math.abs(said - holds) * Math.max(1, quantity) <= holds * NEARLY;
  const conversion_factor = isRounded ? said : holds;
  return { ...line, quantity, selected_quantity: quantity, conversion_factor };
}

/** Whoever packs goods or takes them back reads what they are, and not what a device calls them. */
function byItsName(cloud: Cloud, line: JsonRecord): JsonRecord {
  const { db } = cloud;
  const product = db.get('products', firstText(line.product_id));
  if (!product) return line;
  const holds = firstNumber(line.conversion_factor) ?? 1;
  // Another till may have added a unit of that name before.
  const uom_id = survivorId(cloud, 'global_units', firstText(line.selected_uom_id));
  const packs = uom_id ? db.where('product_uom_stacks', { product_id: product.id, uom_id, deleted_at: null }) : [];
  const isKnown = packs.some(({ conversion_factor }) => Math.abs(conversion_factor - holds) <= holds * NEARLY);
  const unit = db.get('global_units', isKnown ? packs[0]?.uom_id : product.base_uom_id);
  const isPlain = isKnown || holds === 1;
  return {
    ...line,
    product_name: product.name,
    ...(uom_id && { selected_uom_id: uom_id }),
    selected_uom_name: isPlain ? unit?.name : `× ${quantityText(holds)}`,
    selected_uom_abbreviation: isPlain ? unit?.abbreviation : null,
  };
}

/** Makes the stored lines those that were sent; none sent leaves them alone. */
export function saveLines(
  cloud: Cloud,
  transaction: Row<'transactions'>,
  sentLines: JsonRecord[],
  isSale: boolean,
): void {
  if (sentLines.length === 0) return;
  const before = linesOf(cloud, transaction.id);
  const gone = new Set(before.map(({ id }) => id));
  // Once these are known, what is written here joins them, and the log need not read it again.
  if (isSale) orderedLinesOf(cloud, transaction.id);

  sentLines.forEach((given, index) => {
    const sent = isSale ? asSold(given) : given;
    const sentId = firstText(sent.id) ?? seededUuid(`line:${transaction.id}:${transaction.version}:${index}`);
    const id = lineIdIn(cloud, transaction.id, sentId);
    const stored = cloud.db.get('transaction_items', id);
    gone.delete(id);

    const metadata = {
      ...asRecord(stored?.metadata),
      ...pick(sent, ['sku', 'barcode', 'tax_exempt']),
      ...asRecord(sent.metadata),
    };
    const line = { ...sent, ...unitQuantities(sent) };
    const fields = {
      created_at: transaction.created_at,
      ...byItsName(cloud, isSale ? inOneUnit(line) : line),
      id,
      metadata,
      deleted_at: null,
    };
    save(cloud, 'transaction_items', { ...fields, transaction_id: transaction.id });
    if (isSale) save(cloud, 'sale_items', { ...fields, sale_id: transaction.id });
  });

  for (const id of gone) {
    remove(cloud, 'transaction_items', { id });
    remove(cloud, 'sale_items', { id });
  }
}
