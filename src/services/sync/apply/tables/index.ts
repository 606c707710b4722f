/*
 * Joins the appliers of all table groups into one map by table name, whose insertion order doubles
 * as the order of dependence. A lookup by name goes through the map, while a batch of changes is
 * grouped by table and sorted by that same order. Moving a group in the list therefore changes the
 * order of every batch.
 */
import type { Applier } from '../applier.ts';
import type { SyncChange } from '../change.ts';
import { CATALOG_APPLIERS } from './catalog.ts';
import { CUSTOMER_APPLIERS } from './customers.ts';
import { FIELD_APPLIERS } from './field.ts';
import { LEDGER_APPLIERS } from './ledger.ts';
import { OUTLET_APPLIERS } from './outlets.ts';
import { SALE_APPLIERS } from './sales.ts';
import { STOCK_APPLIERS } from './stock.ts';

/** Every table that the cloud may write, each after those that its rows refer to. */
export const APPLIERS: ReadonlyMap<string, Applier> = new Map(
  [
    ...OUTLET_APPLIERS,
    ...CATALOG_APPLIERS,
    ...STOCK_APPLIERS,
    ...CUSTOMER_APPLIERS,
    ...FIELD_APPLIERS,
    ...SALE_APPLIERS,
    ...LEDGER_APPLIERS,
  ].map((applier) => [applier.table, applier]),
);

export function applierOf(table: string): Applier {
  const applier = APPLIERS.get(table);
  if (!applier) throw new Error(`[applyMappedRow] No row-mapping contract for ${table}`);
  return applier;
}

/**
 * A Map iterates in insertion order, so a key's index is its table's rank.
 */
const POSITIONS = new Map([...APPLIERS.keys()].map((table, position) => [table, position]));

/** Each table's changes in the order they came, parents' tables first. */
export function groupChangesByTable(changes: readonly SyncChange[]): [string, SyncChange[]][] {
  const positionOf = (table: string) => POSITIONS.get(table) ?? POSITIONS.size;
  // The sort is stable: unknown tables all rank last and keep the order in which they first
  // appeared.
  return [...Map.groupBy(changes, (change) => change.table)].sort(([a], [b]) => positionOf(a) - positionOf(b));
}
