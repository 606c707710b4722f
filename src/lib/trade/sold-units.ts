// A carton and a piece make no sum, so what was sold is written unit by unit.
import { sumBy } from '../values.ts';

interface OfUnit {
  quantity: number;
  unit: string;
}

/** SQL over a line `line` of a ticket. */
export const UNIT_SQL = "COALESCE(NULLIF(line.selected_uom_abbreviation, ''), NULLIF(line.selected_uom_name, ''), '')";

const numbers = new Intl.NumberFormat('en', { maximumFractionDigits: 3 });

/** "2 box · 5 pcs" */
export const soldText = (lines: readonly OfUnit[]): string =>
  [...Map.groupBy(lines, ({ unit }) => unit)]
    .map(([unit, own]) => ({ unit, quantity: sumBy(own, (line) => line.quantity) }))
    .filter(({ quantity }) => Math.abs(quantity) > 1e-4)
    .sort((a, b) => a.unit.localeCompare(b.unit))
    .map(({ unit, quantity }) => `${numbers.format(quantity)} ${unit}`.trim())
    .join(' · ');
