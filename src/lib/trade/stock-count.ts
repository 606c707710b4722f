// How a stock movement's `metadata` says that it is a count: what lay there, and when somebody looked. Only the cloud
// knows all that has moved, so it works out the difference.
import { asRecord, firstNumber, firstText, type JsonRecord } from '../values.ts';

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
