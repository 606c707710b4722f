// What this device has not sent yet. Read once for a page or a download, inside its transaction.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, isFlagOn, type JsonRecord, pick } from '#lib/values.ts';
import { readUnsentMovements, type UnsentMovement } from '#services/inventory/unsent-stock.ts';
import { isEdit, replacedFields } from '#services/outbox/edit-payload.ts';
import { SQL_KEPT_HERE, SQL_MADE_HERE_ALONE } from '#services/outbox/kept-here.ts';
import { isRemoval, SQL_OPEN, SQL_QUEUE_ORDER, sqlOutboxStillSending } from '#services/outbox/rules.ts';
import { BRINGS_GOODS_BACK, IS_STANDING_RETURN } from '#services/sales/transactions/returns-sql.ts';

interface ListingChange {
  is_active?: boolean;
  shelf_label_id?: string;
}

export interface LocalWork {
  /** The entity ids of a type that have an open outbox row, or were made here and left here. */
  idsOf(entityType: string): ReadonlySet<string>;
  /** Those of them that were deleted here, so that they may have no row. */
  removedIdsOf(entityType: string): ReadonlySet<string>;
  /** Of records where nothing but edits is open: the fields that those have set. Orders are left out. */
  editsOf(entityType: string): ReadonlyMap<string, JsonRecord>;
  /** Sales with anything unsent: the sale itself, a change of its order, its cancellation, a payment, a return. */
  saleIds: ReadonlySet<string>;
  /** By "outlet:product": what the unsent changes of the listing have set. */
  listings: ReadonlyMap<string, ListingChange>;
  movements: readonly UnsentMovement[];
  /** Whether anything was left on this device alone. */
  isAnyKeptHere: boolean;
}

interface OpenRow {
  id: string;
  entity_type: string;
  entity_id: string;
  operation: string;
  payload: string | null;
  server_timestamp: string | null;
  clock_ahead_ms: number | null;
  clock_set_ms: number | null;
}

const SALE_TYPES = ['transactions', 'sales', 'orders', 'order_cancellations'];

const NONE: ReadonlySet<string> = new Set();
const NO_EDITS: ReadonlyMap<string, JsonRecord> = new Map();

const withoutOutlet = (entityId: string) => entityId.slice(entityId.indexOf(':') + 1);

const salesOfUnsent = (table: 'payment_allocations' | 'use_credit_allocations') =>
  `SELECT a.sale_id FROM sync_queue q JOIN ${table} a ON a.id = q.entity_id
   WHERE q.entity_type = '${table}' AND ${sqlOutboxStillSending('q')}`;

function toListing(rows: readonly OpenRow[]): ListingChange {
  const { is_active, shelf_label_id } = Object.assign({}, ...rows.map(({ payload }) => asRecord(payload)));
  return { is_active: is_active == null ? undefined : isFlagOn(is_active), shelf_label_id };
}

/** Null when the record is new here, or another row of it goes up whole. */
function fieldsSetBy(rows: readonly OpenRow[]): JsonRecord | null {
  const edits = rows.map(({ payload }) => asRecord(payload));
  if (!edits.every(isEdit)) return null;
  return Object.assign({}, ...edits.map((edit) => pick(edit, replacedFields(edit))));
}

function toEdits(rows: readonly OpenRow[]): ReadonlyMap<string, JsonRecord> {
  const byRecord = Map.groupBy(rows, (row) => row.entity_id);
  return new Map(
    [...byRecord].flatMap(([id, ofRecord]) => {
      const fields = fieldsSetBy(ofRecord);
      return fields ? [[id, fields] as const] : [];
    }),
  );
}

export async function readLocalWork(db: LocalDb): Promise<LocalWork> {
  const open = await db.all<OpenRow>(
    `SELECT id, entity_type, entity_id, operation, server_timestamp, clock_ahead_ms, clock_set_ms,
       CASE WHEN entity_type IN ('inventory', 'store_products') THEN payload
         WHEN entity_type NOT IN ${SQL_LIST} AND instr(payload, '"base_version"') > 0 THEN payload END AS payload
     FROM sync_queue WHERE ${SQL_OPEN} OR ${SQL_MADE_HERE_ALONE} ORDER BY ${SQL_QUEUE_ORDER}`,
    [listOf(SALE_TYPES)],
  );
  const changedHere = await db.all<{ id: string }>(
    `SELECT id FROM transactions WHERE synced = 0 AND upload_intent = 1
     UNION SELECT payment_ref FROM transactions t WHERE synced = 0 AND upload_intent = 1 AND ${IS_STANDING_RETURN}
       AND ${BRINGS_GOODS_BACK}
     UNION ${salesOfUnsent('payment_allocations')} UNION ${salesOfUnsent('use_credit_allocations')}`,
  );

  const byType = Map.groupBy(open, (row) => row.entity_type);
  const rowsOf = (entityType: string) => byType.get(entityType) ?? [];
  const ids = new Map([...byType].map(([type, rows]) => [type, new Set(rows.map((row) => row.entity_id))]));
  const edits = new Map([...byType].map(([type, rows]) => [type, toEdits(rows)]));
  const queuedSales = SALE_TYPES.flatMap(rowsOf).map((row) => withoutOutlet(row.entity_id));
  return {
    idsOf: (entityType) => ids.get(entityType) ?? NONE,
    editsOf: (entityType) => edits.get(entityType) ?? NO_EDITS,
    removedIdsOf: (entityType) =>
      new Set(
        rowsOf(entityType).flatMap((row) =>
          row.operation === 'delete' || isRemoval(row.payload) ? row.entity_id : [],
        ),
      ),
    saleIds: new Set([...queuedSales, ...changedHere.map((sale) => sale.id)]),
    listings: new Map(
      [...Map.groupBy(rowsOf('store_products'), (row) => row.entity_id)].map(([id, rows]) => [id, toListing(rows)]),
    ),
    movements: await readUnsentMovements(rowsOf('inventory'), db),
    isAnyKeptHere: (await db.first(`SELECT 1 FROM sync_queue WHERE ${SQL_KEPT_HERE} LIMIT 1`)) !== null,
  };
}
