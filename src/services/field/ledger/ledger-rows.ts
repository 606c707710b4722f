// One business day of an outlet's work on the road, line by line. Only what is stamped with a visit counts.
import { withLocalDb } from '#db/connection.ts';
import { storeLocalDayBounds } from '#lib/calendar/business-dates.ts';
import { parseTimeMs } from '#lib/time.ts';
import { LIVE_SALE_PRED, PRODUCTIVE_VISIT_PRED, SOLD_CENTS } from '#lib/trade/field/work-sql.ts';
import { hasComeInSql } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER, type ClearsLaterId } from '#lib/trade/money/payment-methods.ts';
import { HANDED_OVER, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { soldQuantitySql } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { asRecord, firstText, statusWord } from '#lib/values.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { readDeliveryFieldsFromSource } from '#services/sales/delivery-fields.ts';

export const FIELD_LEDGER_ROW_KINDS = ['van_sale', 'booked_order', 'collection', 'stop'] as const;

export type FieldLedgerKind = (typeof FIELD_LEDGER_ROW_KINDS)[number];

interface Stamped {
  id: string;
  occurredAt: string;
  agentUserId: string | null;
  agentName: string | null;
  customerId: string | null;
  customerName: string | null;
  visitId: string;
  amountCents: number;
}

export interface FieldLedgerRow extends Stamped {
  kind: FieldLedgerKind;
  saleId?: string;
  collectionTender?: 'cash' | ClearsLaterId;
  isPending?: boolean;
  noSale?: boolean;
  unproductiveReason?: string | null;
  stopStatus?: string;
  /** Of a booked order: it counts as a van sale by now. */
  isDelivered?: boolean;
  lines?: { productName: string | null; quantity: number; uom: string | null }[];
}

export const fieldLedgerSaleKind = (sale: { fulfillmentMode?: unknown; fulfillmentStatus?: unknown }) =>
  statusWord(sale.fulfillmentMode) === 'deliver_later' || OPEN_STAGES.includes(sale.fulfillmentStatus)
    ? 'booked_order'
    : 'van_sale';

export const isNoSaleStop = (visit: { unproductiveReason?: string | null; productive?: boolean }): boolean =>
  firstText(visit.unproductiveReason) !== null || visit.productive === false;

/** The rep is the visit's; `by` stands in while that visit has not reached this device. */
const stampedSql = (table: string, { at, visit, by }: Record<'at' | 'visit' | 'by', string>, columns: string) => `
  SELECT s.id, ${at} AS occurredAt, COALESCE(v.agent_user_id, ${by}) AS agentUserId, ${personNameSql('u')} AS agentName,
    s.customer_id AS customerId, c.name AS customerName, trim(${visit}) AS visitId, ${columns}
  FROM ${table} s LEFT JOIN agent_visits v ON v.id = ${visit} LEFT JOIN customers c ON c.id = s.customer_id
  LEFT JOIN users u ON u.id = COALESCE(v.agent_user_id, ${by})
  WHERE s.store_id = ?1 AND s.deleted_at IS NULL AND trim(${visit}) <> ''
    AND unixepoch(${at}) >= unixepoch(?2) AND unixepoch(${at}) < unixepoch(?3)`;

const SALES_SQL = `${stampedSql(
  'sales',
  { at: 's.placed_at', visit: 's.visit_id', by: 's.cashier_id' },
  `${SOLD_CENTS} AS amountCents, s.source, s.fulfillment_status AS fulfillmentStatus,
   (SELECT json_group_array(json_object('productName', line.product_name,
      'quantity', ${soldQuantitySql('s', 'COALESCE(line.selected_quantity, line.quantity)')},
      'uom', COALESCE(line.selected_uom_abbreviation, line.selected_uom_name)))
    FROM sale_items line WHERE line.sale_id = s.id AND line.deleted_at IS NULL) AS lines`,
)} AND ${LIVE_SALE_PRED}`;

const COLLECTIONS_SQL = `${stampedSql(
  'credit_transactions',
  { at: 's.created_at', visit: 's.visit_id', by: 's.recorded_by' },
  `ABS(s.amount_cents) AS amountCents, lower(trim(s.type)) AS type, NOT ${hasComeInSql('s')} AS isPending`,
)} AND lower(trim(s.type)) IN ${wordGroup('payment', ...CLEARS_LATER.words).list}`;

const VISITS_SQL = `${stampedSql(
  'agent_visits',
  { at: 's.started_at', visit: 's.id', by: 's.agent_user_id' },
  `0 AS amountCents, s.status AS stopStatus, s.unproductive_reason AS unproductiveReason,
   ${PRODUCTIVE_VISIT_PRED} AS hasWork`,
)} AND lower(trim(s.status)) <> 'cancelled'`;

/** Newest first. */
export async function loadFieldLedger(storeId: string, dateYmd: string): Promise<FieldLedgerRow[]> {
  const { startIso, endExclusiveIso } = storeLocalDayBounds(dateYmd, await loadStoreTimezone(storeId));
  const [sales, collections, visits] = await withLocalDb((db) => {
    const all = <More>(sql: string) => db.all<Stamped & More>(sql, [storeId, startIso, endExclusiveIso]);
    return Promise.all([
      all<{ source: string | null; fulfillmentStatus: string | null; lines: string }>(SALES_SQL),
      all<{ type: 'payment' | ClearsLaterId; isPending: number }>(COLLECTIONS_SQL),
      all<{ stopStatus: string; unproductiveReason: string | null; hasWork: number }>(VISITS_SQL),
    ]);
  });
  const rows: FieldLedgerRow[] = [
    ...sales.map(({ source, fulfillmentStatus, lines, ...row }): FieldLedgerRow => {
      const fulfillmentMode = readDeliveryFieldsFromSource(asRecord(source)).fulfillment_mode;
      const kind = fieldLedgerSaleKind({ fulfillmentMode, fulfillmentStatus });
      const isDelivered = kind === 'booked_order' && HANDED_OVER.includes(fulfillmentStatus);
      return { ...row, kind, isDelivered, saleId: row.id, lines: JSON.parse(lines) };
    }),
    ...collections.map(
      ({ type, isPending, ...row }): FieldLedgerRow => ({
        ...row,
        kind: 'collection',
        collectionTender: type === 'payment' ? 'cash' : type,
        isPending: isPending === 1,
      }),
    ),
    // A visit that ends with the day is given the reason "other" whatever was sold there.
    ...visits.map(
      ({ hasWork, ...row }): FieldLedgerRow => ({
        ...row,
        kind: 'stop',
        noSale: !hasWork && isNoSaleStop({ ...row, productive: row.stopStatus === 'active' }),
      }),
    ),
  ];
  const timeOf = (row: FieldLedgerRow) => parseTimeMs(row.occurredAt) ?? 0;
  return rows.map((row) => ({ ...row, id: `${row.kind}:${row.id}` })).sort((a, b) => timeOf(b) - timeOf(a));
}
