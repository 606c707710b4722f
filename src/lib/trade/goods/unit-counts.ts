// A carton and a piece make no sum, so quantities are written unit by unit.
import { numberText, unitNameFor } from '../../quantity.ts';
import { sumBy } from '../../values.ts';

interface OfUnit {
  quantity: number;
  unit: string;
}

/** SQL over a line `line` of a ticket. */
export const UNIT_SQL = "COALESCE(NULLIF(line.selected_uom_abbreviation, ''), NULLIF(line.selected_uom_name, ''), '')";

/** SQL over a product `p`: the unit that its stock is counted in. */
export const BASE_UNIT_SQL =
  "(SELECT COALESCE(NULLIF(abbreviation, ''), name) FROM global_units WHERE id = p.base_uom_id)";

/** "2 boxes" */
export const countText = ({ quantity, unit }: OfUnit): string =>
  `${numberText(quantity)} ${unitNameFor(quantity, unit)}`.trim();

/** "2 boxes · 5 pcs" */
export const unitsText = (lines: readonly OfUnit[]): string =>
  [...Map.groupBy(lines, ({ unit }) => unit)]
    .map(([unit, own]) => ({ unit, quantity: sumBy(own, (line) => line.quantity) }))
    .filter(({ quantity }) => Math.abs(quantity) > 1e-4)
    .sort((a, b) => a.unit.localeCompare(b.unit))
    .map(countText)
    .join(' · ');
