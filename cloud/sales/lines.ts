import { nonNegativeCents } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { remove, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { linesOf, orderedLinesOf } from './returns.ts';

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
  const conversion_factor = Math.abs(said - holds) <= holds * NEARLY ? said : holds;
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
  const packs = uom_id ? db.where('product_uom_stacks', { product_id: product.id, uom_id }) : [];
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
    const id = firstText(sent.id) ?? seededUuid(`line:${transaction.id}:${transaction.version}:${index}`);
    const stored = cloud.db.get('transaction_items', id);
    if (stored && stored.transaction_id !== transaction.id)
      throw conflict('A line of this sale belongs to another sale.');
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
