/*
 * Builds one business day of an outlet's field work as a single list, newest first.
 * `loadFieldLedger` turns the day into a start and an end in the store's time zone and runs three
 * queries with the same parameters: money that moved, cheques entered, and visits begun. Movements
 * of the same sale or payment are folded into one row by `moneyRow`, and a cheque gets a row of
 * its own only if no money row carries its id. `bookCollections` is awaited before the queries
 * run.
 */
import type { LocalDb } from '#db/types.ts';
// One business day of an outlet's work on the road, line by line: what its figures on the scoreboard are made of. Only
// what is stamped with a visit counts.

import { withLocalDb } from '#db/connection.ts';
import { bookCollections } from '#db/money-book.ts';
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/business-dates.ts';
import { parseTimeMs } from '#lib/time.ts';
import { datedMoneySql, inDays, WORK_UNDONE_AT, wasWorkOn } from '#lib/trade/field/dated-money-sql.ts';
import { PRODUCTIVE_VISIT_PRED } from '#lib/trade/field/work-sql.ts';
import { clearingSql } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER, type ClearsLaterId, type PaymentEntry } from '#lib/trade/money/payment-methods.ts';
import { soldQuantitySql } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';

/**
 * Kept as a value, not just a type, so that text from an address can be checked against it.
 */
export const FIELD_LEDGER_ROW_KINDS = ['van_sale', 'booked_order', 'collection', 'stop'] as const;

export type FieldLedgerKind = (typeof FIELD_LEDGER_ROW_KINDS)[number];

/**
 * The columns that the three queries have in common. Their SQL aliases must match these names,
 * because the rows are spread into the result without renaming.
 */
interface Stamped {
  id: string;
  occurredAt: string;
  agentUserId: string | null;
  agentName: string | null;
  customerId: string | null;
  customerName: string | null;
  visitId: string;
  /** Below zero for what was taken back on a later day than it was done. */
  amountCents: number;
}

/**
 * The optional fields depend on `kind`: sales carry `lines` and `soldAt`, collections a tender,
 * and stops their status and `noSale`.
 */
export interface FieldLedgerRow extends Stamped {
  kind: FieldLedgerKind;
  saleId?: string;
  /** When it was made, which may be an earlier day. */
  soldAt?: string;
  collectionTender?: 'cash' | Exclude<PaymentEntry, 'payment'>;
  /** Of a cheque that brought nothing on this day: what became of it. */
  clearing?: string;
  noSale?: boolean;
  unproductiveReason?: string | null;
  stopStatus?: string;
  /** Of a van sale: it was booked before. */
  isDelivered?: boolean;
  /** Of a booked order: it was booked on an earlier day. */
  isChange?: boolean;
  lines?: { productName: string | null; quantity: number; uom: string | null }[];
}

/**
 * Only an exact `false` counts as unproductive; when `productive` is undefined, the reason alone
 * decides.
 */
export const isNoSaleStop = (visit: { unproductiveReason?: string | null; productive?: boolean }): boolean =>
  firstText(visit.unproductiveReason) !== null || visit.productive === false;

const KINDS = { van: 'van_sale', booked: 'booked_order', collected: 'collection' } as const;

/** The rep is the visit's; `by` stands in while that visit has not reached this device. */
const whoSql = (by: string, customer: string) => `COALESCE(v.agent_user_id, ${by}) AS agentUserId,
  (SELECT ${personNameSql('u')} FROM users u WHERE u.id = COALESCE(v.agent_user_id, ${by})) AS agentName,
  ${customer} AS customerId, (SELECT name FROM customers WHERE id = ${customer}) AS customerName`;

/**
 * The start and the end of the day. The queries share one parameter list, so these numbers must
 * keep their places in it.
 */
const DAY = inDays('?2', '?3');

/**
 * A movement belongs to a payment entry or to a sale, and `id` takes the entry first. For an entry
 * the `lines` subquery matches nothing and yields "[]", so the text can still be parsed. The left
 * joins keep a movement whose visit is not on this device. `moneyRow` relies on the order by time.
 */
const MONEY_SQL = `
  SELECT money.kind, money.at AS occurredAt, money.cents AS amountCents, money.stopId AS visitId, money.bookedAt,
    COALESCE(money.entryId, money.saleId) AS id, iif(money.entryId IS NULL, s.id, NULL) AS saleId, s.placed_at AS placedAt,
    lower(trim(ct.type)) AS type, ${whoSql('COALESCE(ct.recorded_by, s.cashier_id)', 'COALESCE(ct.customer_id, s.customer_id)')},
    (SELECT json_group_array(json_object('productName', line.product_name,
       'quantity', ${soldQuantitySql('s', 'COALESCE(line.selected_quantity, line.quantity)')},
       'uom', COALESCE(line.selected_uom_abbreviation, line.selected_uom_name)))
     FROM sale_items line WHERE money.entryId IS NULL AND line.sale_id = s.id AND line.deleted_at IS NULL) AS lines
  FROM (${datedMoneySql(
    { store: '?1', sale: `s.visit_id <> ''`, entry: `ct.visit_id <> ''`, ...DAY },
    'van',
    'booked',
    'collected',
  )}) money
    LEFT JOIN sales s ON s.id = money.saleId LEFT JOIN credit_transactions ct ON ct.id = money.entryId
    LEFT JOIN agent_visits v ON v.id = money.visitId
  ORDER BY money.at`;

/**
 * Goes by the time of entry, not by when money came. `ABS` makes the amount positive whichever
 * sign the entry was stored with.
 */
const CHEQUES_SQL = `
  SELECT ct.id, ct.created_at AS occurredAt, ABS(ct.amount_cents) AS amountCents, ct.visit_id AS visitId,
    lower(trim(ct.type)) AS type, ${clearingSql('ct')} AS clearing, ${whoSql('ct.recorded_by', 'ct.customer_id')}
  FROM credit_transactions ct LEFT JOIN agent_visits v ON v.id = ct.visit_id
  WHERE ct.store_id = ?1 AND ct.deleted_at IS NULL AND ct.visit_id <> '' AND ${DAY.isThen('ct.created_at')}
    AND lower(trim(ct.type)) IN ${CLEARS_LATER.list}`;

/**
 * The amount is a constant 0, which gives visits the same shape as the money rows. Comparing
 * `visit_id` or a status in lower case is left to SQL, so `stopStatus` comes through as stored.
 */
const VISITS_SQL = `
  SELECT v.id, v.started_at AS occurredAt, 0 AS amountCents, v.id AS visitId, v.status AS stopStatus,
    v.unproductive_reason AS unproductiveReason, ${PRODUCTIVE_VISIT_PRED} AS isWork, ${WORK_UNDONE_AT} AS undoneAt,
    ${whoSql('v.agent_user_id', 'v.customer_id')}
  FROM agent_visits v
  WHERE v.store_id = ?1 AND v.deleted_at IS NULL AND ${DAY.isThen('v.started_at')} AND lower(trim(v.status)) <> 'cancelled'`;

/**
 * A movement as the query returns it. `type` comes from the payment entry and is null for a sale,
 * which is how `moneyRow` tells them apart.
 */
interface Moved extends Stamped {
  kind: keyof typeof KINDS;
  saleId: string | null;
  type: PaymentEntry | null;
  bookedAt: string | null;
  placedAt: string | null;
  lines: string;
}

const tenderOf = (type: PaymentEntry) => (type === 'payment' ? 'cash' : type);

/** A sale or a payment, with all that changed about it on this day. */
function moneyRow([first, ...others]: [Moved, ...Moved[]]): FieldLedgerRow[] {
  // The raw columns are taken out, so that `row` holds just the shared fields of the earliest
  // movement.
  const { kind, saleId, type, bookedAt, placedAt, lines, ...row } = first;
  const amountCents = row.amountCents + sumBy(others, (other) => other.amountCents);
  // A sale of 5000 taken back in full on the same day sums to 0 and disappears; with 2000 taken
  // back, one row of 3000 remains. A single movement of 0 is kept.
  if (amountCents === 0 && others.length > 0) return [];
  if (type) return [{ ...row, kind: KINDS[kind], amountCents, collectionTender: tenderOf(type) }];
  // A booking's first movement bears the time it was placed. If the day's first movement has
  // another time, the booking itself is not part of this day.
  const isChange = kind === 'booked' && row.occurredAt !== placedAt;
  return [
    {
      ...row,
      kind: KINDS[kind],
      amountCents,
      saleId: saleId ?? undefined,
      soldAt: placedAt ?? undefined,
      isDelivered: bookedAt !== null,
      isChange,
      lines: JSON.parse(lines),
    },
  ];
}

/** Newest first. */
export async function loadFieldLedger(storeId: string, dateYmd: string, db?: LocalDb): Promise<FieldLedgerRow[]> {
  const timezone = await loadStoreTimezone(storeId, db);
  await bookCollections(db);
  const { startIso, endExclusiveIso } = storeLocalDayBounds(dateYmd, timezone);
  // An unreadable time falls back to the epoch, so it lands on a day in or around 1970.
  const dayOf = (time: string) => businessDateInTimezone(parseTimeMs(time) ?? 0, timezone);
  const [money, cheques, visits] = await withLocalDb((db) => {
    const all = <Row>(sql: string) => db.all<Row>(sql, [storeId, startIso, endExclusiveIso]);
    return Promise.all([
      all<Moved>(MONEY_SQL),
      all<Stamped & { type: ClearsLaterId; clearing: string }>(CHEQUES_SQL),
      all<Stamped & { stopStatus: string; unproductiveReason: string | null; isWork: number; undoneAt: string | null }>(
        VISITS_SQL,
      ),
    ]);
  }, db);
  // The kind is part of the key because one sale can be booked and delivered on the same day,
  // which must give two rows. Grouping keeps the query's order, so the first of a group is its
  // earliest; a group is never empty, which the cast relies on.
  const moved = [...Map.groupBy(money, ({ kind, id }) => `${kind}:${id}`).values()] as [Moved, ...Moved[]][];
  // Cheques found here already have their money among the movements; listing them again would
  // count them twice.
  const cameIn = new Set(money.map(({ id }) => id));
  const rows: FieldLedgerRow[] = [
    ...moved.flatMap(moneyRow),
    ...cheques
      .filter(({ id }) => !cameIn.has(id))
      .map(({ type, ...row }): FieldLedgerRow => ({ ...row, kind: 'collection', collectionTender: type })),
    // A visit that ends with the day is given the reason "other" whatever was sold there.
    ...visits.map(({ isWork, undoneAt, ...row }): FieldLedgerRow => {
      // Work done on this day rules out `noSale`, whatever reason is stored. Without work, an
      // ended visit counts as no sale even with no reason, while an active one does so only if it
      // has a reason.
      const hasWork = wasWorkOn(dateYmd, { isWork, undoneAt }, dayOf);
      return {
        ...row,
        kind: 'stop',
        noSale: !hasWork && isNoSaleStop({ ...row, productive: row.stopStatus === 'active' }),
      };
    }),
  ];
  const timeOf = (row: FieldLedgerRow) => parseTimeMs(row.occurredAt) ?? 0;
  // The prefix keeps the ids apart when one sale appears as `booked_order` and as `van_sale`. Rows
  // with unreadable times sort last.
  return rows.map((row) => ({ ...row, id: `${row.kind}:${row.id}` })).sort((a, b) => timeOf(b) - timeOf(a));
}
