// How a stock movement's `metadata` says that it is a count: what lay there, and when somebody looked. Only the cloud
// knows all that has moved, so it works out the difference.
import { HOUR_MS } from '../../time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord } from '../../values.ts';

interface StockCount {
  quantity: number;
  at: string | null;
}

export const countMetadata = ({ quantity, at }: StockCount): JsonRecord => ({
  counted_quantity: quantity,
  counted_at: at,
});

export function readStockCount(metadata: unknown): StockCount | null {
  const { counted_quantity, counted_at } = asRecord(metadata);
  const quantity = firstNumber(counted_quantity);
  return quantity === null ? null : { quantity, at: firstText(counted_at) };
}

/** The earliest builds told of a count only by how much it differed, and by what their own record said from then on. */
export function countIn({ metadata, reference_type, quantity_change, quantity_after }: JsonRecord): StockCount | null {
  const left = firstNumber(quantity_after);
  const isOfEarliest = statusWord(reference_type) === 'count' && Number(quantity_change) !== 0;
  return readStockCount(metadata) ?? (isOfEarliest && left !== null ? { quantity: left, at: null } : null);
}

/** What is typed anew soon after is one change with its count, while nobody else has counted. */
export const TYPED_ANEW_WITHIN_MS = HOUR_MS;

/** About as long as it takes to go round a shop. */
const UNSAID_MS = 2 * HOUR_MS;

/**
 * How long a line stood on the sheet that was left at the record, and posted without a figure: whoever counted may have
 * looked at any time until then. Earlier tills don't say.
 */
export const readOpenMs = (metadata: unknown): number =>
  Math.max(0, firstNumber(asRecord(metadata).open_ms) ?? UNSAID_MS);

/**
 * Groups the ledger's rows `m` by what people did: a count and its corrections are one change, any other row is its own. What
 * somebody else takes away under the id of a count that found more is not made good by that.
 */
export const ONE_CHANGE_SQL = `CASE WHEN m.reference_type = 'count'
  THEN json_array(m.reference_id, m.product_id, m.location_id, m.adjusted_by) ELSE m.rowid END`;

export const CHANGE_TYPE_SQL = `CASE WHEN m.reference_type = 'count' THEN 'correction' ELSE m.adjustment_type END`;
