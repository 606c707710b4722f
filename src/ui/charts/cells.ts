import { sumBy } from '#lib/values.ts';
import type { ThemeMode } from '../theme/theme-store.ts';
import { chartColorAt } from './colors.ts';

export interface PieCell {
  id: string;
  label: string;
  value: number;
  formattedValue: string;
  shareLabel: string;
  fill: string;
}

export function buildPieCells(
  items: readonly Pick<PieCell, 'id' | 'label' | 'value'>[],
  format: (value: number) => string,
  mode: ThemeMode,
): PieCell[] {
  const total = sumBy(items, ({ value }) => Math.max(0, value));
  return items.map(({ id, label, value }, index) => ({
    id,
    label,
    value,
    formattedValue: format(value),
    shareLabel: `${total > 0 ? Math.round((Math.max(0, value) / total) * 100) : 0}%`,
    fill: chartColorAt(index, mode),
  }));
}

export const spokenCell = (cell: PieCell): string => `${cell.label}, ${cell.formattedValue}, ${cell.shareLabel}`;
