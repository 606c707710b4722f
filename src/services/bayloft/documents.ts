// The ledger's rows, put together into the documents that made them.
import { withLocalDb } from '#db/connection.ts';
import { listOf } from '#db/json-sql.ts';
import type { Row, WordOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import type { MovementKind } from '#lib/trade/goods/movement-kinds.ts';
import { readStockReason } from '#lib/trade/goods/stock-reasons.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { firstNumber, firstText, statusWord, sumBy } from '#lib/values.ts';
import type { BayloftLiveContext } from './live-types.ts';
import { type BayloftDocType, type BayloftDocument, type BayloftSnapshot, qtyAt, type StockRecord } from './model.ts';

type Movement = Row<'inventory_adjustments'>;
type Figures = Pick<Movement, 'quantity_before' | 'quantity_after' | 'quantity_change'>;
type LedgerRow = Movement & {
  actor_name: string | null;
  username: string | null;
  cost_cents: number | null;
  depot_name: string | null;
  /** Of the sale that moved the goods. */
  payment_ref: string | null;
};

const figure = (value: unknown) => firstNumber(value) ?? 0;

export const isPlaceholderLedgerMirror = (row: Figures): boolean =>
  figure(row.quantity_before) === 0 && figure(row.quantity_after) === figure(row.quantity_change);

/**
 * A movement of the cloud can stand twice here: as a placeholder, and with its real figures. The first of several equal
 * lines looks like a placeholder where the shelf was empty, but the next one goes on from it.
 */
export function collapseMirrorLedgerRows<R extends Figures & Pick<Movement, 'product_id' | 'location_id'>>(
  rows: readonly R[],
): R[] {
  const groups = Map.groupBy(rows, (row) => `${row.product_id}:${row.location_id ?? ''}:${row.quantity_change}`);
  return [...groups.values()].flatMap((group) => {
    const starts = new Set(group.map((row) => row.quantity_before));
    const real = group.filter((row) => !isPlaceholderLedgerMirror(row) || starts.has(row.quantity_after));
    const distinct = Map.groupBy(
      real.length > 0 ? real : group,
      (row) => `${row.quantity_before}:${row.quantity_after}`,
    );
    return [...distinct.values()].flatMap((same) => same.slice(0, 1));
  });
}

type Cause = Partial<Pick<Movement, 'reference_type' | 'reference_id' | 'adjustment_type' | 'reason'>>;

const DOCUMENT_OF_REFERENCE: Record<WordOf<'inventory_adjustments', 'reference_type'>, BayloftDocType> = {
  opening: 'opening',
  count: 'count',
  consignment: 'receive',
  transfer: 'transfer',
  isolation_release: 'transfer',
  isolation_write_off: 'write_off',
  sale: 'sale',
  return: 'return',
  void: 'void',
};

/** Of a movement without a reference. */
const DOCUMENT_OF_KIND: Record<MovementKind, BayloftDocType> = {
  restock: 'receive',
  received: 'receive',
  consignment: 'receive',
  transfer: 'transfer',
  sale: 'sale',
  return: 'return',
  damage: 'correction',
  loss: 'correction',
  correction: 'correction',
  manual: 'correction',
};

/** Undefined for a word of another build. */
function typeIn(types: Record<string, BayloftDocType>, stored: string | null | undefined) {
  const word = statusWord(stored);
  return Object.hasOwn(types, word) ? types[word] : undefined;
}

const chosenReason = (row: Cause) => (row.reference_type ? undefined : readStockReason(row.reason ?? ''));

export function mapAdjustmentToDocType(row: Cause): BayloftDocType {
  const known = typeIn(DOCUMENT_OF_REFERENCE, row.reference_type) ?? chosenReason(row)?.document;
  if (known) return known;
  // Older rows, and those of a warehouse, say it only in the words with which the program began their reason.
  const reason = statusWord(row.reason);
  if (/^(opening|initial) stock/.test(reason)) return 'opening';
  if (reason.startsWith('physical count')) return 'count';
  if (row.reference_id && reason.startsWith('void')) return 'void';
  return typeIn(DOCUMENT_OF_KIND, row.adjustment_type) ?? 'correction';
}

/** What the cloud corrected of a count afterwards belongs to its line. Rows come newest first. */
const withCorrections = (rows: LedgerRow[]): LedgerRow[] =>
  [...Map.groupBy(rows, (row) => `${row.product_id}:${row.location_id}`).values()].flatMap((own) =>
    own
      .slice(0, 1)
      .map((last) => ({ ...last, quantity_change: withoutDust(sumBy(own, (row) => row.quantity_change)) })),
  );

const AS_SHOWN: { [type in BayloftDocType]?: (rows: LedgerRow[]) => LedgerRow[] } = {
  transfer: collapseMirrorLedgerRows,
  receive: collapseMirrorLedgerRows,
  count: withCorrections,
  opening: withCorrections,
};

const actorOf = (row: LedgerRow): string => firstText(row.actor_name) ?? 'Staff';

function toDocument(group: LedgerRow[]): BayloftDocument[] {
  const type = group[0] && mapAdjustmentToDocType(group[0]);
  const rows = (type && AS_SHOWN[type]?.(group)) ?? group;
  const [first] = rows;
  if (!first || !type) return [];
  const chosen = chosenReason(first);
  const places = [...new Set(rows.flatMap(({ location_id }) => location_id ?? []))];
  const end = (sign: number) => rows.find((row) => Math.sign(row.quantity_change) === sign)?.location_id ?? undefined;
  const lines = rows.map((row) => ({
    productId: row.product_id,
    qty: row.quantity_change,
    placeId: row.location_id ?? undefined,
    placeName: row.depot_name ?? undefined,
    ...(row.created_at !== first.created_at && { at: row.created_at, actor: actorOf(row) }),
    ...(type === 'count' && {
      systemQty: withoutDust(row.quantity_after - row.quantity_change),
      countedQty: row.quantity_after,
      varianceQty: row.quantity_change,
      varianceValueGhs: (row.quantity_change * (row.cost_cents ?? 0)) / 100,
    }),
  }));
  return [
    {
      id: first.reference_id || first.id,
      type,
      title: chosen?.label,
      at: first.created_at,
      actor: actorOf(first),
      placeId: places.length === 1 ? places[0] : undefined,
      ...(type === 'transfer' && { fromPlaceId: end(-1), toPlaceId: end(1) }),
      note: chosen?.typed ?? first.reason ?? undefined,
      ...((type === 'sale' || type === 'void') &&
        first.reference_id && { referenceNumber: orderNumber(first.reference_id, first.payment_ref) }),
      lines,
    },
  ];
}

export const LEDGER_ROWS_SHOWN = 500;

const NEWEST = `ORDER BY created_at DESC LIMIT ${LEDGER_ROWS_SHOWN}`;

/** The cloud files a warehouse's rows under any outlet of the business, so they are found by their location. */
const RECENT_SQL = `
  WITH recent(row) AS (
    SELECT * FROM (SELECT rowid FROM inventory_adjustments WHERE store_id = ? ${NEWEST})
    UNION
    SELECT a.rowid FROM json_each(?) warehouse CROSS JOIN inventory_adjustments a
    WHERE a.rowid IN (SELECT rowid FROM inventory_adjustments WHERE location_id = warehouse.value ${NEWEST}))
  SELECT a.*, ${personNameSql('u')} AS actor_name, p.cost_cents,
    depot.name AS depot_name, sale.payment_ref
  FROM recent CROSS JOIN inventory_adjustments a ON a.rowid = recent.row
  LEFT JOIN users u ON u.id = a.adjusted_by LEFT JOIN products p ON p.id = a.product_id
  LEFT JOIN transactions sale ON sale.id = a.reference_id
  LEFT JOIN inventory_locations depot ON depot.id = a.location_id AND depot.location_type = 'isolation'
  ORDER BY a.created_at DESC, a.rowid DESC LIMIT ${LEDGER_ROWS_SHOWN}`;

function documentKey(row: LedgerRow): string {
  // The second half of a release names the first, which names none.
  if (row.reference_type) return `${row.reference_type}:${row.reference_id || row.id}`;
  // Without a reference, what one person posted at one place in one minute is one count.
  if (mapAdjustmentToDocType(row) === 'count')
    return `${row.location_id}:${row.adjusted_by}:${row.created_at.slice(0, 16)}`;
  // Spoilt goods leave the floor and reach the Isolation Depot in one moment.
  return chosenReason(row) ? `${row.product_id}:${row.adjusted_by}:${row.created_at}` : row.id;
}

/** Newest first, as the rows come. */
export async function projectDocuments(
  { storeId }: Pick<BayloftLiveContext, 'storeId'>,
  places: BayloftSnapshot['locations'],
  db?: LocalDb,
): Promise<BayloftDocument[]> {
  const warehouses = listOf(places.filter(({ locationType }) => locationType === 'warehouse').map(({ id }) => id));
  const rows = await withLocalDb((db) => db.all<LedgerRow>(RECENT_SQL, [storeId, warehouses]), db);
  return [...Map.groupBy(rows, documentKey).values()].flatMap(toDocument);
}

/** At a warehouse or in a van, where less moves than there are products. */
const MOVED_ELSEWHERE_SQL = 'SELECT DISTINCT product_id AS productId FROM inventory_adjustments WHERE location_id = ?';

/**
 * On a floor, of the products that it lacks. The ledger's index runs by product, outlet and location. Its few outlets are
 * listed first, null last, so that each product is a seek and not a walk through all its sales. A row without a location
 * is the floor's.
 */
const MOVED_ON_FLOOR_SQL = `
  WITH RECURSIVE outlet(id) AS MATERIALIZED (
    SELECT min(store_id) FROM inventory_adjustments
    UNION ALL
    SELECT (SELECT min(store_id) FROM inventory_adjustments WHERE store_id > outlet.id) FROM outlet WHERE id NOTNULL)
  SELECT product.value AS productId FROM json_each(?1) product
  WHERE EXISTS (
      SELECT 1 FROM outlet CROSS JOIN inventory_adjustments a
      WHERE a.product_id = product.value AND a.store_id IS outlet.id AND a.location_id = ?2)
    OR EXISTS (
      SELECT 1 FROM inventory_adjustments WHERE product_id = product.value AND store_id = ?3 AND location_id IS NULL)`;

/** For each place, the products that are not there now but have been. */
export function loadStockRecords(
  grid: Pick<BayloftSnapshot, 'storeId' | 'locations' | 'products' | 'balances'>,
  db?: LocalDb,
): Promise<StockRecord[]> {
  return Promise.all(
    grid.locations.map(async ({ id: placeId, locationType }) => {
      const absent = new Set(grid.products.map(({ id }) => id).filter((id) => qtyAt(grid.balances, id, placeId) <= 0));
      const [sql, values] =
        locationType === 'floor'
          ? [MOVED_ON_FLOOR_SQL, [listOf(absent), placeId, grid.storeId]]
          : [MOVED_ELSEWHERE_SQL, [placeId]];
      const moved = await withLocalDb((db) => db.all<{ productId: string }>(sql, values), db);
      return { placeId, lines: moved.filter(({ productId }) => absent.has(productId)) };
    }),
  );
}
