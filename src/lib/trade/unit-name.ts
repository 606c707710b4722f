import { firstText } from '../values.ts';

type Name = 'display_name' | 'uom_name' | 'uom_abbr' | 'uom_abbreviation';

/** By the name that the product gives its pack, else by the unit's own. */
export const unitName = (unit: { [name in Name]?: unknown } | null | undefined): string =>
  firstText(unit?.display_name, unit?.uom_name, unit?.uom_abbr, unit?.uom_abbreviation) ?? 'Unit';
