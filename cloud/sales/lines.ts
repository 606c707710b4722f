import { seededUuid } from '#lib/seeded-ids.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

type Line = Row<'transaction_items'>;

const isSameLine = (stored: Line, sent: JsonRecord): boolean =>
  stored.product_id === (sent.product_id ?? null) &&
  stored.unit_price_cents === firstNumber(sent.unit_price_cents) &&
  (sent.selected_uom_id === undefined || stored.selected_uom_id === sent.selected_uom_id);

const QUANTITIES = ['quantity', 'selected_quantity', 'base_quantity', 'conversion_factor'];

/** Nobody sells less than nothing: such a line would hide what the goods were sold for. */
const asSold = (sent: JsonRecord): JsonRecord => ({
  ...sent,
  ...Object.fromEntries(
    QUANTITIES.flatMap((field) => {
      const quantity = firstNumber(sent[field]);
      return quantity === null ? [] : [[field, Math.abs(quantity)]];
    }),
  ),
});

function newLineDefaults(sent: JsonRecord): JsonRecord {
  const quantity = firstNumber(sent.quantity) ?? 0;
  return {
    selected_quantity: firstNumber(sent.selected_quantity) ?? quantity,
    base_quantity: firstNumber(sent.base_quantity) ?? quantity * (firstNumber(sent.conversion_factor) ?? 1),
  };
}

/** Makes the stored lines those that were sent; none sent leaves them alone. Tells whether anything changed. */
export function saveLines(
  cloud: Cloud,
  transaction: Row<'transactions'>,
  sentLines: JsonRecord[],
  isSale: boolean,
): boolean {
  if (sentLines.length === 0) return false;
  const unmatched = new Set(cloud.db.where('transaction_items', { transaction_id: transaction.id, deleted_at: null }));
  let changed = false;

  sentLines.forEach((given, index) => {
    const sent = isSale ? asSold(given) : given;
    const sentId = firstText(sent.id);
    const stored = [...unmatched].find((line) => (sentId ? line.id === sentId : isSameLine(line, sent)));
    if (stored) unmatched.delete(stored);
    const id = stored?.id ?? sentId ?? seededUuid(`line:${transaction.id}:${transaction.version}:${index}`);
    const holder = stored ?? cloud.db.get('transaction_items', id);
    if (holder && holder.transaction_id !== transaction.id)
      throw conflict('A line of this sale belongs to another sale.');

    const metadata = {
      ...asRecord(stored?.metadata),
      ...pick(sent, ['sku', 'barcode', 'tax_exempt']),
      ...asRecord(sent.metadata),
    };
    const fields = {
      created_at: transaction.created_at,
      ...sent,
      ...(!stored && newLineDefaults(sent)),
      id,
      metadata,
      deleted_at: null,
    };
    const line = save(cloud, 'transaction_items', { ...fields, transaction_id: transaction.id });
    if (isSale) save(cloud, 'sale_items', { ...fields, sale_id: transaction.id });
    changed ||= line.version !== stored?.version;
  });

  for (const { id } of unmatched) {
    remove(cloud, 'transaction_items', { id });
    remove(cloud, 'sale_items', { id });
  }
  return changed || unmatched.size > 0;
}
