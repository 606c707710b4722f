// The outlet's cheques as a list: what needs attention, and what may be done next.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { DAY_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { chequeStatus, clearingSql, mayStillClearSql } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { firstText, statusWord } from '#lib/values.ts';
import {
  allowedChequeTransitions,
  type ChequeDetails,
  chequeLifecycleLabel,
  type NextChequeStatus,
  parseChequeDetails,
  serializeChequeDetails,
  TO_GIVE_BACK,
} from './details.ts';

type MaybeStatus = string | null | undefined;

export interface ChequeRow {
  id: string;
  /** A cheque, or what else clears later. */
  type: string;
  customerId: string;
  customerName: string;
  /**
   * Without its sign: a ledger row of -5000 shows as 5000.
   */
  amountCents: number;
  storeId: string;
  transactionId: string | null;
  recordedById: string | null;
  recordedByName: string;
  visitId: string | null;
  createdAt: string;
  chequeDetails: ChequeDetails | null;
  /**
   * May be "to give back", which is never in chequeDetails, so screens and filters have to go by
   * this field and not by the stored status.
   */
  status: string | null;
}

/**
 * The extra columns exist only where the query selects them. Without is_called_off,
 * chequeRowFromCreditRow keeps the stored status.
 */
type NamedCreditRow = Row<'credit_transactions'> & {
  customer_name?: string | null;
  recorder_name?: string | null;
  is_called_off?: number;
};

export const CHEQUE_FILTER_CHIPS = [
  { id: 'all', label: 'All' },
  { id: 'open', label: 'Open' },
  { id: 'post_dated', label: 'Post-dated' },
  { id: 'due_soon', label: 'Due soon' },
  { id: 'overdue', label: 'Overdue' },
] as const;

/**
 * Taken from the chips, so a new chip also needs its own branch in chequeFilterMatches; without
 * one it would act as "Due soon".
 */
export type ChequeFilter = (typeof CHEQUE_FILTER_CHIPS)[number]['id'];

const DUE_SOON_DAYS = 7;

export const chequeRowFromCreditRow = (row: NamedCreditRow): ChequeRow => ({
  id: row.id,
  type: row.type,
  customerId: row.customer_id,
  customerName: firstText(row.customer_name) ?? 'Customer',
  amountCents: Math.abs(row.amount_cents),
  storeId: row.store_id,
  transactionId: row.transaction_id,
  recordedById: row.recorded_by,
  recordedByName: firstText(row.recorder_name) ?? 'Staff',
  visitId: row.visit_id,
  createdAt: row.created_at,
  chequeDetails: parseChequeDetails(row.cheque_details),
  status: row.is_called_off ? TO_GIVE_BACK : chequeStatus(row.cheque_details),
});

/**
 * Open means that a next step exists. Cleared, bounced and "to give back" have none, while a
 * missing status is read as pending and is open.
 */
export const isChequeOpen = (status: MaybeStatus): boolean => allowedChequeTransitions(status).length > 0;

export const countOpenCheques = (rows: readonly ChequeRow[]): number =>
  rows.filter((row) => isChequeOpen(row.status)).length;

/**
 * The agreed due date goes before the date written on the cheque.
 */
export const chequeDueDate = (details: ChequeDetails | null): string | null =>
  firstText(details?.due_date, details?.cheque_date);

/** Returned goods have cleared what the cheque was to pay. */
const IS_RETURNED = `abs(entry.amount_cents) <= (SELECT -sum(amount_cents) FROM credit_transactions
  WHERE transaction_id = entry.transaction_id AND deleted_at IS NULL
    AND cause IN ('goods_returned', 'return_refused'))`;

/** Over the ledger row `entry`. A cheque that is at the bank already becomes store credit once it clears. */
export const IS_TO_GIVE_BACK = `(${clearingSql('entry')} = 'pending' AND (coalesce(${IS_RETURNED}, 0)
  OR EXISTS (SELECT 1 FROM sales WHERE id = entry.transaction_id AND ${CALLED_OFF.sql('lifecycle_status')})))`;

/**
 * Needs the ledger table under the name "entry" and takes one parameter, the store. It lets in
 * every type that clears later, not cheques alone.
 */
const IS_OF_STORE = `entry.store_id = ? AND entry.type IN ${CLEARS_LATER.list} AND entry.deleted_at IS NULL`;

/** Newest first. */
export async function listStoreCheques(storeId: string, db?: LocalDb): Promise<ChequeRow[]> {
  // Rows created at the same moment are ordered by rowid, so the later insert comes first.
  const sql = `SELECT entry.*, ${IS_TO_GIVE_BACK} AS is_called_off, customer.name AS customer_name,
      ${personNameSql('u')} AS recorder_name
    FROM credit_transactions entry
    LEFT JOIN customers customer ON customer.id = entry.customer_id LEFT JOIN users u ON u.id = entry.recorded_by
    WHERE ${IS_OF_STORE} ORDER BY entry.created_at DESC, entry.rowid DESC`;
  return (await withLocalDb((db) => db.all<NamedCreditRow>(sql, [storeId]), db)).map(chequeRowFromCreditRow);
}

type AccountRow = Pick<Row<'credit_transactions'>, 'id' | 'cheque_details'>;

/** The rows of a customer's account. A cheque that is to be given back says so there too. */
export async function withChequesToGiveBack<Entry extends AccountRow>(
  customerId: string,
  rows: readonly Entry[],
  db?: LocalDb,
): Promise<Entry[]> {
  // The alias "entry" is required, because IS_TO_GIVE_BACK refers to the ledger row by that name.
  const sql = `SELECT id FROM credit_transactions entry
    WHERE customer_id = ? AND deleted_at IS NULL AND ${IS_TO_GIVE_BACK}`;
  const found = await withLocalDb((db) => db.all<{ id: string }>(sql, [customerId]), db);
  const marked = (row: Entry): Entry => {
    // The mark goes on a copy, after the stored details so that it replaces their status. These
    // rows are for showing: saving one would store a status that is meant to be worked out anew
    // each time.
    const details = { ...parseChequeDetails(row.cheque_details), status: TO_GIVE_BACK };
    return { ...row, cheque_details: serializeChequeDetails(details) };
  };
  return rows.map((row) => (found.some(({ id }) => id === row.id) ? marked(row) : row));
}

export async function countOpenChequesForStore(storeId: string, db?: LocalDb): Promise<number> {
  // Cheques to give back are left out because nothing more can be done with them in the queue, in
  // line with countOpenCheques.
  const sql = `SELECT COUNT(*) AS count FROM credit_transactions entry WHERE ${IS_OF_STORE}
    AND ${mayStillClearSql('entry')} AND NOT ${IS_TO_GIVE_BACK}`;
  return (await withLocalDb((db) => db.first<{ count: number }>(sql, [storeId]), db))?.count ?? 0;
}

/** Whole days from today to the date, both by the UTC calendar. */
function daysUntil(date: string | null, today: Date | number): number | null {
  // Only the day part is used, set to noon UTC. Missing dates give null.
  const ms = date ? parseTimeMs(`${date.slice(0, 10)}T12:00:00Z`) : null;
  // Both sides are cut to whole days before subtracting, so hours do not matter: at 23:00 UTC a
  // cheque for tomorrow is 1 day away, though its noon is only 13 hours off.
  return ms === null ? null : Math.floor(ms / DAY_MS) - Math.floor(Number(today) / DAY_MS);
}

export function chequeFilterMatches(row: ChequeRow, filter: ChequeFilter, today: Date | number = nowMs()): boolean {
  if (filter === 'all') return true;
  // Finished cheques, and those to give back, are found under "all" alone.
  if (!isChequeOpen(row.status)) return false;
  if (filter === 'open') return true;
  // Goes by the date on the cheque, not the due date. A cheque without one counts as 0 days away
  // and so is not post-dated.
  if (filter === 'post_dated') return (daysUntil(firstText(row.chequeDetails?.cheque_date), today) ?? 0) > 0;
  const days = daysUntil(chequeDueDate(row.chequeDetails), today);
  // Due today (0) up to 7 days ahead is due soon, -1 is overdue, and 8 is neither. Without any
  // date a cheque matches neither filter.
  return days !== null && (filter === 'overdue' ? days < 0 : days >= 0 && days <= DUE_SOON_DAYS);
}

export const chequeListStatusLabel = chequeLifecycleLabel;

/**
 * The status label is part of the text, so typing "bounced" finds bounced cheques. Missing parts
 * are left out before joining.
 */
const searchTextOf = (row: ChequeRow): string =>
  [
    row.customerName,
    row.recordedByName,
    row.chequeDetails?.cheque_number,
    chequeListStatusLabel(row.status),
    row.transactionId,
  ]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();

/**
 * The search is normalised because the text it is looked for in is all lower case.
 */
export const filterChequeRows = (rows: readonly ChequeRow[], filter: ChequeFilter, search = ''): ChequeRow[] =>
  rows.filter((row) => chequeFilterMatches(row, filter) && searchTextOf(row).includes(statusWord(search)));

/**
 * mayConfirm covers clearing and bouncing alike. For a pending cheque, mayDeposit alone leaves
 * "deposited", and mayConfirm alone leaves "bounced".
 */
export const nextChequeActions = (status: MaybeStatus, mayDeposit: boolean, mayConfirm: boolean): NextChequeStatus[] =>
  allowedChequeTransitions(status).filter((next) => (next === 'deposited' ? mayDeposit : mayConfirm));

/**
 * The three statuses a cheque can be moved to read as an action, "Mark cleared"; any other gets
 * its plain label.
 */
export const formatChequeActionLabel = (status: string): string =>
  ['deposited', 'cleared', 'bounced'].includes(status) ? `Mark ${status}` : chequeListStatusLabel(status);
