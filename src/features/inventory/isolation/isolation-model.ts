/*
 * Supplies the wording and the small calculations of the isolation depot: titles, row labels,
 * search, totals and the check on a quantity. The functions hold no state and work only on the
 * rows or numbers they are given. Quantities are in base units, and a package size serves only to
 * put them into words.
 */
import { titleOf } from '#features/shell/routing/pages.ts';
import { counted, roundQuantity, splitsNoUnit } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { dotted, sumBy } from '#lib/values.ts';
import type { IsolationRow } from '#services/warehouse/isolation.ts';

export type IsolationAction = 'write_off' | 'release';

export const ISOLATION_DEPOT_TITLE = titleOf('/inventory-isolation');
export const ISOLATION_DEPOT_SUBTITLE = 'Damaged and expired stock held under review (non-sellable)';
export const ISOLATION_DEPOT_SEARCH_PLACEHOLDER = 'Search isolated products...';
export const ISOLATION_DEPOT_EMPTY_COPY = 'No items in Isolation Depot';
export const ISOLATION_DEPOT_EMPTY_HINT =
  'All returns and floor stock are currently active on the floor or accounted for.';
export const ISOLATION_DEPOT_FILTERED_EMPTY_COPY = 'Try clearing filters or another search term.';
export const ISOLATION_DEPOT_HINT =
  'Damaged or expired items sit here until written off to shrinkage or released back to the sales floor.';
export const ISOLATION_DEPOT_PHONE_HINT = 'Tap a SKU for Write off and Release to floor';
export const ISOLATION_WRITE_OFF_LABEL = 'Write off';
export const ISOLATION_RELEASE_LABEL = 'Release to floor';

/**
 * The ids are the reasons that the sheet sends with a write-off, so they have to match the values
 * its form allows.
 */
export const ISOLATION_WRITE_OFF_REASONS = [
  { id: 'damage', label: 'Damage' },
  { id: 'loss', label: 'Loss / Expiry' },
] as const;

export const isolationActionSheetTitle = (action: IsolationAction): string =>
  action === 'write_off' ? 'Write Off Stock' : 'Release to Floor';

export const isolationConfirmLabel = (action: IsolationAction): string =>
  action === 'write_off' ? 'Confirm Write Off' : 'Release to Floor';

/**
 * The SKU goes first, then the barcode. An empty text counts as missing, so with both empty the
 * fixed label is shown.
 */
export function isolationSkuLabel({ sku, barcode }: IsolationRow): string {
  if (sku) return `SKU: ${sku}`;
  return barcode ? `Barcode: ${barcode}` : 'Standard SKU';
}

export function isolationPackagingLabel({
  packaging_type,
  units_per_package,
  quantity_base,
}: IsolationRow): string | null {
  // Pieces need no conversion. A package size of 0 is turned away along with a missing one, which
  // keeps the division below from giving Infinity.
  if (!packaging_type || packaging_type.toLowerCase() === 'piece' || !units_per_package) return null;
  // With 30 base units at 12 to a case this gives "(2.5 cases)".
  return `(${(quantity_base / units_per_package).toFixed(1)} ${packaging_type}s)`;
}

export const isolationRowSubtitle = (row: IsolationRow): string =>
  dotted(isolationSkuLabel(row), isolationPackagingLabel(row));

export const isolationUnitsLabel = (quantity: number): string => counted(quantity, 'unit');

/**
 * Joins the three fields into one text to search. Array.join writes a null as nothing, so a
 * missing SKU does not match the word "null".
 */
export const filterIsolationBySearch = (rows: readonly IsolationRow[], query: string): IsolationRow[] =>
  rows.filter((row) => holdsSearch(query, [row.product_name, row.sku, row.barcode].join(' ')));

/**
 * Rounded after adding, since a sum of parts can pick up noise: 0.1 + 0.2 gives
 * 0.30000000000000004.
 */
export const isolationDepotTotalUnits = (rows: readonly IsolationRow[]): number =>
  roundQuantity(sumBy(rows, (row) => row.quantity_base));

export const isolationDepotKpiChipLabel = (label: string, count: number): string => `${label} · ${count}`;

/**
 * The whole line is put in capitals, the words for the units included.
 */
export const isolationDepotMetaTitle = (skus: number, units: number): string =>
  `${counted(skus, 'SKU')} · ${counted(units, 'blocked unit')}`.toUpperCase();

/**
 * Returns the first refusal, or null when the quantity is fine. With 5 available, 0 is refused as
 * not positive and 6 as too many, while 5 itself is within the limit. takesParts defaults to true,
 * so a caller that leaves it out gets no check for whole numbers.
 */
export function isolationQtyError(quantity: number, available: number, takesParts = true): string | null {
  if (quantity <= 0) return 'Please enter a valid positive quantity.';
  if (quantity > available) return `Cannot process more than ${available} available unit(s).`;
  return takesParts || splitsNoUnit(quantity, available) ? null : 'Enter a whole number';
}
