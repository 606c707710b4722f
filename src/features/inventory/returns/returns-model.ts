/*
 * Holds the texts and rules that the returns screen, its tables and its sheet share. Restocked and
 * isolated units are weighed into one outcome kind, and labels, tones, filters and chip counts all
 * follow from that same reckoning. The functions are pure and take log entries and product
 * summaries alike.
 */
import { counted, roundQuantity } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import type { ProductReturnSummary, ReturnLogEntry } from '#services/sales/returns/return-log.ts';

export type ReturnsView = 'log' | 'product';
export type ReturnsKpi = 'all' | 'restocked' | 'isolated';

/** An entry of the log, or a product's summary. */
type Returned = { restockedUnits: number } & ({ unitCount: number } | { units: number });

export const INVENTORY_RETURNS_VIEW_CHIPS = [
  { id: 'log', label: 'Return log' },
  { id: 'product', label: 'By product' },
] as const;

export const VIEW_TEXTS = {
  log: {
    subtitle: 'Completed returns for this store',
    placeholder: 'Search customer, product, reason, or sale ID...',
    empty: 'Completed returns will appear here after they are processed from Orders.',
    hint: 'Completed return log · created from Orders',
    all: 'Returns',
  },
  product: {
    subtitle: 'See which products come back, and why',
    placeholder: 'Search product, SKU, or reason...',
    empty: 'When customers return items, they will be grouped here by product and reason.',
    hint: 'Tap a product to open its return log',
    all: 'Products',
  },
};

/**
 * The keys 'isolated' and 'restocked' are also ids of the KPI chips, which take their labels from
 * here, so renaming one means renaming both.
 */
const OUTCOMES = {
  isolated: { label: 'Isolated', badgeTone: 'warning', trailingTone: 'warning' },
  restocked: { label: 'Restocked', badgeTone: 'success', trailingTone: 'neutral' },
  mixed: { label: 'Mixed', badgeTone: 'warning', trailingTone: 'warning' },
  returned: { label: 'Returned', badgeTone: 'neutral', trailingTone: 'neutral' },
} as const;

/**
 * Tells the two shapes apart by whether the field is there, not by its value, so a row with
 * `units: 0` still reads `units`.
 */
export const unitsOf = (row: Returned): number => ('units' in row ? row.units : row.unitCount);

/**
 * Whatever was not restocked counts as isolated: 5 units with 3 restocked gives 2. The difference
 * is rounded because fractional quantities leave a residue (0.3 - 0.1 is 0.19999999999999998), and
 * it never falls below 0.
 */
export const isolationUnits = (row: Returned): number => Math.max(0, roundQuantity(unitsOf(row) - row.restockedUnits));

/**
 * Of 5 units, 3 restocked is 'mixed', 0 is 'isolated' and 5 is 'restocked'. With 0 units and 0
 * restocked it is 'returned'.
 */
export function inventoryReturnsOutcomeKind(row: Returned): keyof typeof OUTCOMES {
  if (isolationUnits(row) > 0) return row.restockedUnits > 0 ? 'mixed' : 'isolated';
  return row.restockedUnits > 0 ? 'restocked' : 'returned';
}

export const outcomeOf = (row: Returned) => OUTCOMES[inventoryReturnsOutcomeKind(row)];

/**
 * A mixed row passes both 'restocked' and 'isolated', so those two counts can add up to more than
 * 'all'.
 */
export const filterByKpi = <Row extends Returned>(rows: readonly Row[], kpi: ReturnsKpi): Row[] =>
  rows.filter((row) => kpi === 'all' || (kpi === 'restocked' ? row.restockedUnits : isolationUnits(row)) > 0);

/**
 * Give it rows that have not been through `filterByKpi`, or each chip would count within the
 * chosen one.
 */
export const inventoryReturnsKpiChips = (rows: readonly Returned[], view: ReturnsView) =>
  (['all', 'restocked', 'isolated'] as const).map((id) => ({
    id,
    label: id === 'all' ? VIEW_TEXTS[view].all : OUTCOMES[id].label,
    count: filterByKpi(rows, id).length,
  }));

/**
 * Choosing the active chip again goes back to 'all'.
 */
export const toggleInventoryReturnsKpi = (current: ReturnsKpi, chosen: ReturnsKpi): ReturnsKpi =>
  chosen === current ? 'all' : chosen;

export const saleNumberOf = ({ saleNumber }: ReturnLogEntry): string => saleNumber ?? 'Not linked';

/**
 * Gives text such as "Damaged (2) · Too small (1)", or a dash when there are no reasons.
 */
export const formatReasonTallies = (reasons: ProductReturnSummary['reasons']): string =>
  reasons.map(({ reason, count }) => `${reason} (${count})`).join(' · ') || '—';

export const inventoryReturnsLogSubtitle = (entry: ReturnLogEntry): string => dotted(entry.productsLabel, entry.reason);

export const inventoryReturnsLogUnitsLabel = (row: Returned): string =>
  `${counted(unitsOf(row), 'unit')} · ${row.restockedUnits} restocked · ${isolationUnits(row)} isolated`;
