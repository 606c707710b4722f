// The device's copy of the fiscal documents. The cloud makes and stamps them; nothing here moves a status.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { upsertRow, upsertRows } from '#db/rows.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import { flag } from '#services/cloud/reply.ts';
import { owedSlips } from './owed-slips.ts';

/**
 * A missing or null column reaches the reader as null and no type is refused, so the one schema
 * serves both the cloud's replies and the rows of the local database.
 */
const read = <T>(reader: (value: unknown) => T) => v.pipe(v.optional(v.unknown(), null), v.transform(reader));
const textOr = (fallback: string) => read((value) => firstText(value) ?? fallback);
const optionalText = read(firstText);

/**
 * A missing id, or one that is neither text nor number, fails the parse; a number becomes text, so
 * 17 and '17' name the same document. Keys not listed here are dropped.
 */
export const fiscalEventSchema = v.object({
  id: v.pipe(v.union([v.string(), v.number()]), v.transform(String)),
  store_id: textOr(''),
  doc_type: textOr('sale'),
  sale_id: optionalText,
  return_id: optionalText,
  credit_note_id: optionalText,
  invoice_number: optionalText,
  original_invoice_number: optionalText,
  status: textOr('queued'),
  mode: textOr('simulator'),
  sdc_id: optionalText,
  receipt_number: optionalText,
  internal_data: optionalText,
  signature: optionalText,
  mrc: optionalText,
  stamped_at: optionalText,
  line_item_count: read(firstNumber),
  qr_payload: optionalText,
  reprint_needed: flag,
  reprinted_at: optionalText,
  last_error: optionalText,
});

export type FiscalEvent = v.InferOutput<typeof fiscalEventSchema>;

type GivenFields = { [Column in keyof FiscalEvent]?: unknown };

/** Columns that `event` leaves out keep what they hold: a bare change of status must not wipe a stamp. */
function rowOf(event: GivenFields) {
  // The parse fills every gap with a default: for a bare { id } the status would read 'queued'.
  // The filter below therefore asks the raw `event`, not `whole`, which columns were given.
  const whole = v.parse(fiscalEventSchema, event);
  // The flag goes in as 0 or 1, since the queries compare it with 1. A null counts as given and
  // overwrites, except in reprinted_at, where it would erase the time of a print made here. So {
  // id, status: 'stamped' } writes these two columns and the two added below.
  const given = Object.entries({ ...whole, reprint_needed: Number(whole.reprint_needed) }).filter(
    // The cloud learns of an offline print later.
    ([column, value]) =>
      event[column as keyof FiscalEvent] !== undefined && !(column === 'reprinted_at' && value === null),
  );
  // Each write renews updated_at, which the lists sort by, and brings a row marked as deleted back
  // into them.
  return { ...Object.fromEntries(given), updated_at: nowIso(), deleted_at: null };
}

export async function upsertLocalFiscalEvent(event: GivenFields, db?: LocalDb): Promise<void> {
  await upsertRow('fiscal_events', rowOf(event), db);
}

export async function upsertLocalFiscalEvents(events: readonly GivenFields[], db?: LocalDb): Promise<void> {
  // All events are parsed before the first write, so one malformed event fails the whole call and
  // leaves the table as it was.
  await upsertRows('fiscal_events', events.map(rowOf), db);
}

async function loadEvents(sql: string, params: SqlParams, db?: LocalDb): Promise<FiscalEvent[]> {
  return v.parse(v.array(fiscalEventSchema), await withLocalDb((db) => db.all(sql, params), db));
}

/** The cloud asks for some slips again; the others left this device without their stamp. */
const IS_OWED = `(reprint_needed = 1 OR
  status = 'stamped' AND credit_note_id IS NULL AND COALESCE(return_id, sale_id) IN ${SQL_LIST})`;
const OF_OUTLET = 'FROM fiscal_events WHERE store_id = ? AND deleted_at IS NULL';
/**
 * rowid decides between rows that share the same updated_at, so the order stays fixed.
 */
const NEWEST_FIRST = 'ORDER BY updated_at DESC, rowid DESC';

export const loadLocalFiscalEventsForSale = (storeId: string, saleId: string, db?: LocalDb): Promise<FiscalEvent[]> =>
  loadEvents(`SELECT * ${OF_OUTLET} AND sale_id = ? ${NEWEST_FIRST}`, [storeId, saleId], db);

/**
 * The first half of IS_OWED accepts any status, so 'stamped' is asked for again outside it:
 * without a stamp there is no slip to print. The parameters follow the placeholders, outlet first
 * and then the owed slips.
 */
export const loadReprintNeededEvents = (storeId: string, db?: LocalDb): Promise<FiscalEvent[]> =>
  loadEvents(
    `SELECT * ${OF_OUTLET} AND ${IS_OWED} AND status = 'stamped' ${NEWEST_FIRST} LIMIT 40`,
    [storeId, listOf(owedSlips())],
    db,
  );

export const loadOpenFiscalEvents = (storeId: string, db?: LocalDb): Promise<FiscalEvent[]> =>
  loadEvents(`SELECT * ${OF_OUTLET} AND (reprint_needed = 1 OR status <> 'stamped') ${NEWEST_FIRST}`, [storeId], db);

/** An event may count in two of them. */
export interface TillFiscalBadge {
  reprintNeeded: number;
  pending: number;
  failed: number;
}

/**
 * The placeholder of the owed slips stands in the SELECT, ahead of the outlet's in the WHERE, so
 * the parameters go in the opposite order from loadReprintNeededEvents.
 */
const BADGE_SQL = `
  SELECT COUNT(*) FILTER (WHERE ${IS_OWED}) AS reprintNeeded,
         COUNT(*) FILTER (WHERE status IN ('queued', 'sent')) AS pending,
         COUNT(*) FILTER (WHERE status IN ('failed', 'callback_needed')) AS failed
  ${OF_OUTLET}`;

export async function loadTillFiscalBadge(storeId: string, db?: LocalDb): Promise<TillFiscalBadge> {
  const badge = await withLocalDb((db) => db.first<TillFiscalBadge>(BADGE_SQL, [listOf(owedSlips()), storeId]), db);
  // COUNT without GROUP BY gives one row of zeros for an outlet without events; the fallback
  // covers an answer with no row at all.
  return badge ?? { reprintNeeded: 0, pending: 0, failed: 0 };
}
