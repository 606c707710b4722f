// Money that came in for a sale stays in the drawer, with the rep or at the provider, until people see it go: as a refund,
// by a void, or onto what the customer owes. Where the money book expects less of it for any other reason, those who run
// the outlet read of it, whatever it was that a device has said.
import { formatCurrency } from '#lib/money.ts';
import { isBeyondSale, isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import type { BookedMovement } from '#lib/trade/money/money-book.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming } from '../customers/ledger.ts';
import { displayName, isReadAbout, joinSenders, readAboutOf } from '../members/members.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { ROUNDING_CENTS } from './lines.ts';

const sumOf = (rows: readonly BookedMovement[], ...kinds: BookedMovement['kind'][]): number =>
  sumBy(rows, ({ kind, place, cents }) => (place !== 'account' && kinds.includes(kind) ? cents : 0));

const broughtBy = (rows: readonly BookedMovement[]): number => sumOf(rows, 'sale', 'payment');

const paidOutOf = (rows: readonly BookedMovement[]): number => 0 - sumOf(rows, 'refund', 'void', 'payment_back');

/** What a row of the account adds to what its customer owes for the sale. */
function owedBy(saleId: string, row: JsonRecord | undefined): number {
  if (!row || row.deleted_at || row.transaction_id !== saleId) return 0;
  // These go with a void or a return, which people see.
  if (isCausedBy(row, 'sale_voided', 'goods_returned', 'return_refused')) return 0;
  return creditRowBalanceAmount(row);
}

/** With an old void the sale's own money went back, and the change that was left with it. */
function paidOutUnnoted(cloud: Cloud, saleId: string, before: readonly BookedMovement[]): number {
  if (undoingOf(cloud.db.get('transactions', saleId)) !== 'old_void') return 0;
  const isOfSale = ({ kind, entry_id }: BookedMovement) =>
    kind === 'sale' || isBeyondSale(cloud.db.get('credit_transactions', entry_id) ?? {});
  return broughtBy(before.filter(isOfSale));
}

/** It counted as cash until its customer came, and nothing else changes how a sale is paid. */
function owedByWhoCame(cloud: Cloud, saleId: string): number {
  const change = cloud.changes.find(({ table, row }) => table === 'transactions' && row.id === saleId);
  if (!change?.before || change.before.payment_method === cloud.db.get('transactions', saleId)?.payment_method)
    return 0;
  return sumBy(entriesNaming(cloud, saleId), (row) => owedBy(saleId, row));
}

const MOVEMENTS = 'SELECT * FROM money_movements WHERE sale_id = ?';

function lostCents(cloud: Cloud, saleId: string, before: readonly BookedMovement[]): number {
  const after = cloud.db.all<BookedMovement>(MOVEMENTS, saleId);
  const missing = broughtBy(before) - broughtBy(after);
  if (missing <= 0) return 0;
  // Where less has gone out than was said before, that much is expected again.
  const paidOut = Math.abs(paidOutOf(after) - paidOutOf(before)) + paidOutUnnoted(cloud, saleId, before);
  const entries = cloud.changes.filter(({ table }) => table === 'credit_transactions');
  const owed = sumBy(entries, (change) => owedBy(saleId, change.row) - owedBy(saleId, change.before));
  const lost = missing - paidOut - Math.max(0, owed, owedByWhoCame(cloud, saleId));
  // What goes back or is owed is rounded by itself. Else it could go by a pesewa at a time.
  return lost === missing || lost > ROUNDING_CENTS ? lost : 0;
}

/** The sales of which the running request has made money disappear. */
export function lostMoney(cloud: Cloud): { saleId: string; cents: number }[] {
  return [...cloud.db.earlierMoney]
    .filter(([, before]) => before.length > 0)
    .map(([saleId, before]) => ({ saleId, cents: lostCents(cloud, saleId, before) }))
    .filter(({ saleId, cents }) => {
      const sale = cloud.db.get('transactions', saleId);
      // Only those of sample goods are deleted, which is told by itself, also where they came with the same request.
      return sale && !sale.deleted_at && cents > 0;
    });
}

/** Of the sale, and of what hangs on it. */
const changesOf = (cloud: Cloud, saleId: string): Cloud['changes'] =>
  cloud.changes.filter(({ row }) => [row.id, row.transaction_id, row.sale_id, row.payment_ref].includes(saleId));

/** Who has sent these. What was due is sent by nobody, whoever's request it came up with. */
export function changesSentBy(cloud: Cloud, saleId: string): string | null {
  const changes = changesOf(cloud, saleId);
  return changes.length > 0 ? joinSenders(...changes.map(({ sentBy }) => sentBy)) : cloud.sentBy;
}

/**
 * Who has changed the sale, or what hangs on it: of several people, one whom somebody reads about. What was due, and done by
 * nobody, is its seller's.
 */
export function changedBy(cloud: Cloud, saleId: string): string | null {
  const { store_id = '', cashier_id = null } = cloud.db.get('transactions', saleId) ?? {};
  const people = new Set(
    changesOf(cloud, saleId).map(({ by = null, workerId = null }) =>
      readAboutOf(cloud, store_id, by ?? cashier_id, workerId ?? cashier_id),
    ),
  );
  if (people.size < 2) return [...people, cloud.userId ?? cashier_id][0] ?? null;
  return [...people].find((by) => isReadAbout(cloud, store_id, by)) ?? null;
}

interface Lost {
  saleId: string;
  cents: number;
  /** Whose change it was. */
  by: string | null;
  /** Who says that the money had come in, where nothing else does. */
  saidBy?: string | null;
  /** Where it is known what has become of it. */
  words?: { subject: string; body: string };
}

/** `readers`: where nothing proves who is right. */
export function tellOfLost(cloud: Cloud, lost: Lost, readers?: Row<'store_members'>[]): void {
  const { saleId, cents, by, saidBy = by } = lost;
  const sale = cloud.db.get('transactions', saleId);
  const store = cloud.db.get('stores', sale?.store_id);
  if (!sale || !store) return;
  const [name, claimant] = [displayName(cloud, by), displayName(cloud, saidBy)];
  const words =
    lost.words ??
    (saidBy === by
      ? {
          subject: `Money no longer expected after a change by ${name}`,
          body: `This money had come in for sales. After a change by ${name} it is no longer expected, and no refund or void says where it went. Please count the cash and ask ${name}.`,
        }
      : {
          subject: `Sales brought more money, says ${claimant}`,
          body: `${claimant} says that this money had come in for sales. ${name} had sent them with less before, and no more than that is expected. Please count the cash and ask both.`,
        });
  const amount = formatCurrency(cents, store.currency_code);
  const line = `${amount} of sale ${saleNumber(cloud, saleId, sale.payment_ref)}`;
  tellOf(cloud, { store_id: store.id, by, type: 'lost_money', ...words, at: cloud.nowIso(), line }, readers);
}

export function tellOfLostMoney(cloud: Cloud): void {
  for (const lost of lostMoney(cloud)) {
    const by = changedBy(cloud, lost.saleId);
    // Nothing that is merely due takes any money away: what the cloud has changed follows from what somebody has sent.
    const sender = changesSentBy(cloud, lost.saleId) ?? cloud.sentBy;
    cloud.asSentBy(sender, () => tellOfLost(cloud, { ...lost, by }));
  }
}
