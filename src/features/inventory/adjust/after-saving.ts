import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { readChangeSince, UNMOVED } from '#services/inventory/since-count.ts';
import type { KeyValue } from '#ui/index.ts';

/** What has moved since somebody counted, which is not in the count. Nothing without a count. */
export function useChangeSince(place: Parameters<typeof readChangeSince>[0], countedAt: string | null) {
  const read = (db?: LocalDb) => readChangeSince(place, countedAt, db);
  const { storeId, productId, locationId } = place;
  return useLocalQuery(read, [storeId, productId, locationId, countedAt]).data ?? UNMOVED;
}

/** What the record will say. `null` while nothing is typed, or `missing` keeps one from telling. */
export const afterSaving = (
  quantity: number | null,
  textOf: (quantity: number) => string,
  missing = '—',
): KeyValue => ({
  label: 'After saving',
  value: quantity === null ? missing : textOf(quantity),
  tone: (quantity ?? 0) < 0 ? 'danger' : undefined,
  strong: true,
});
