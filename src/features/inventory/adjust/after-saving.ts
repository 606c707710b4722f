import type { KeyValue } from '#ui/index.ts';

/** What the record will say. `null` while nothing is typed. */
export const afterSaving = (quantity: number | null, textOf: (quantity: number) => string): KeyValue => ({
  label: 'After saving',
  value: quantity === null ? '—' : textOf(quantity),
  tone: (quantity ?? 0) < 0 ? 'danger' : undefined,
  strong: true,
});
