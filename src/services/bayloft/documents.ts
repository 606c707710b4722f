// The ledger's rows, put together into the documents that made them.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import { firstNumber, firstText, statusWord } from '#lib/values.ts';
import type { BayloftLiveContext } from './live-types.ts';
import type { BayloftDocType, BayloftDocument, BayloftPlace, StockRecord } from './model.ts';

type Movement = Row<'inventory_adjustments'>;
type Figures = Pick<Movement, 'quantity_before' | 'quantity_after' | 'quantity_change'>;
type LedgerRow = Movement & { actor_name: string; username: string | null };

const figure = (value: unknown) => firstNumber(value) ?? 0;

export const isPlaceholderLedgerMirror = (row: Figures): boolean =>
  figure(row.quantity_before) === 0 && figure(row.quantity_after) === figure(row.quantity_change);

/** A movement of the cloud can stand twice here: as a placeholder, and with its real figures. */
export function collapseMirrorLedgerRows<R extends Figures & Pick<Movement, 'product_id' | 'location_id'>>(
  rows: readonly R[],
): R[] {
  const groups = Map.groupBy(rows, (row) => `${row.product_id}:${row.location_id ?? ''}:${row.quantity_change}`);
  return [...groups.values()].flatMap((group) => {
    const real = group.filter((row) => !isPlaceholderLedgerMirror(row));
    const distinct = Map.groupBy(
      real.length > 0 ? real : group,
      (row) => `${row.quantity_before}:${row.quantity_after}`,
    );
    return [...distinct.values()].flatMap((same) => same.slice(0, 1));
  });
}

export function mapAdjustmentToDocType(
  row: Partial<Pick<Movement, 'reference_type' | 'adjustment_type' | 'reason'>>,
): BayloftDocType | null {
  const [reference, type] = [statusWord(row.reference_type), statusWord(row.adjustment_type)];
  const reason = statusWord(row.reason);
  if (reference === 'opening' || /(opening|initial) stock/.test(reason)) return 'opening';
  if (reference === 'count') return 'count';
  if (reference === 'consignment' || type === 'received' || type === 'consignment') return 'receive';
  if (reference === 'transfer' || type === 'transfer') return 'transfer';
  if (type === 'sale') return 'sale';
  if (type === 'return' || reference === 'return') return 'return';
  return reference === 'void' || reason.includes('void') ? 'void' : null;
}

function toDocument(group: LedgerRow[]): BayloftDocument[] {
  const type = group[0] && mapAdjustmentToDocType(group[0]);
  const rows = type === 'transfer' || type === 'receive' ? collapseMirrorLedgerRows(group) : group;
  const [first] = rows;
  if (!first || !type) return [];
  const places = [...new Set(rows.flatMap(({ location_id }) => location_id ?? []))];
  const end = (sign: number) => rows.find((row) => Math.sign(row.quantity_change) === sign)?.location_id ?? undefined;
  const lines = rows.map((row) => ({
    productId: row.product_id,
    qty: row.quantity_change,
    placeId: row.location_id ?? undefined,
    ...(type === 'count' && {
      systemQty: row.quantity_before,
      countedQty: row.quantity_after,
      varianceQty: row.quantity_change,
    }),
  }));
  return [
    {
      id: first.reference_id || first.id,
      type,
      at: first.created_at,
      actor: firstText(first.actor_name, first.username) ?? 'Staff',
      placeId: places.length === 1 ? places[0] : undefined,
      ...(type === 'transfer' && { fromPlaceId: end(-1), toPlaceId: end(1) }),
      note: first.reason ?? undefined,
      lines,
    },
  ];
}

const RECENT_SQL = `
  SELECT a.*, COALESCE(u.first_name, '') || ' ' || COALESCE(u.last_name, '') AS actor_name, u.username
  FROM inventory_adjustments a LEFT JOIN users u ON u.id = a.adjusted_by
  WHERE a.store_id = ? ORDER BY a.created_at DESC LIMIT 500`;

/** Newest first, as the rows come. */
export async function projectDocuments({ storeId }: Pick<BayloftLiveContext, 'storeId'>): Promise<BayloftDocument[]> {
  const rows = await withLocalDb((db) => db.all<LedgerRow>(RECENT_SQL, [storeId]));
  const groups = Map.groupBy(rows.filter(mapAdjustmentToDocType), (row) =>
    row.reference_type && row.reference_id ? `${row.reference_type}:${row.reference_id}` : row.id,
  );
  return [...groups.values()].flatMap(toDocument);
}

/** Where each product has ever moved. A row without a location is the floor's; a warehouse's may be any outlet's. */
export async function loadStockRecords(storeId: string, places: readonly BayloftPlace[]): Promise<StockRecord[]> {
  const sql = `
    SELECT DISTINCT product_id, store_id, location_id FROM inventory_adjustments
    WHERE location_id IN ${SQL_LIST} OR (location_id IS NULL AND store_id = ?)`;
  const ids = listOf(places.map(({ id }) => id));
  const rows = await withLocalDb((db) => db.all<Pick<Movement, 'product_id' | 'location_id'>>(sql, [ids, storeId]));
  const floorId = places.find(({ locationType }) => locationType === 'floor')?.id;
  return [{ lines: rows.map((row) => ({ productId: row.product_id, placeId: row.location_id ?? floorId })) }];
}
