import { firstText } from '../../values.ts';

type Name = 'display_name' | 'uom_name' | 'uom_abbr' | 'uom_abbreviation';

/** By the name that the product gives its pack, else by the unit's own. */
export const unitName = (unit: { [name in Name]?: unknown } | null | undefined): string =>
  firstText(unit?.display_name, unit?.uom_name, unit?.uom_abbr, unit?.uom_abbreviation) ?? 'Unit';

/** The short name of the unit that a line was sold in. */
export const soldUnit = (line: {
  selectedUomAbbreviation?: string | null;
  selectedUomName?: string | null;
}): string | null => firstText(line.selectedUomAbbreviation, line.selectedUomName);

/** For a unit that nobody has given a short name. */
export const deriveAbbreviation = (name: string): string =>
  name
    .replace(/[^A-Za-z0-9]/g, '')
    .slice(0, 4)
    .toUpperCase() || 'UNIT';
