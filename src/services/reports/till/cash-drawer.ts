// The notes and coins that came in and went out, by the day on which they moved. The day close's "Cash expected" is
// no guide to that: it follows paid cash sales, and knows nothing of part payments, collections and refunds.
import { withLocalDb } from '#db/connection.ts';
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { BEYOND_SALE } from '#lib/trade/money/ledger-cause.ts';
import type { Movement, MovementKind } from '#lib/trade/money/movements.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { sumBy } from '#lib/values.ts';
import { readInParts } from '../read-in-parts.ts';
import type { SumLine } from '../sum-lines.ts';
import type { DayClose } from './day-close.ts';

export interface CashDrawer {
  /** Handed over with a sale, part payments too. */
  salesCents: number;
  /** Paid on debts and deliveries, or left on an account. */
  collectedCents: number;
  /** Of that, what became store credit: change that was left, and money paid ahead. */
  keptCents: number;
  /** Of that, what paid for sales of days before the period. */
  earlierCents: number;
  refundedCents: number;
  /** Handed back for sales of days before the period. */
  voidedCents: number;
  totalCents: number;
  /** Taken on field visits, so in none of the above. */
  withRepsCents: number;
  /** Of that, what was handed over with a sale. */
  repSalesCents: number;
  /** Of that, what has paid for sales of the period, with them or later. */
  repOwnCents: number;
}

export const EMPTY_DRAWER: CashDrawer = {
  salesCents: 0,
  collectedCents: 0,
  keptCents: 0,
  earlierCents: 0,
  refundedCents: 0,
  voidedCents: 0,
  totalCents: 0,
  withRepsCents: 0,
  repSalesCents: 0,
  repOwnCents: 0,
};

export const DRAWER_NOTE =
  'Without the opening float, delivery fees and money paid out. Fees that were collected come on top, less what couriers have had of them. All tills of this outlet, as last synced.';

export const CASH_EXPECTED_NOTE = '“Cash expected” is only the cash sales that are paid in full, before refunds.';

export const KEPT = 'Kept as store credit';
export const VOIDED = 'Voids of earlier sales';
export const TO_COUNT = 'Cash to count';
export const WITH_REPS = 'With Sales Reps';

export const drawerLines = (drawer: CashDrawer): SumLine[] => [
  { label: 'Taken with sales', cents: drawer.salesCents },
  { label: 'Debts and deliveries', cents: drawer.collectedCents - drawer.keptCents },
  ...(drawer.keptCents === 0 ? [] : [{ label: KEPT, cents: drawer.keptCents }]),
  { label: 'Cash refunds', cents: 0 - drawer.refundedCents },
  ...(drawer.voidedCents === 0 ? [] : [{ label: VOIDED, cents: 0 - drawer.voidedCents }]),
  { label: TO_COUNT, cents: drawer.totalCents, isTotal: true },
];

type CashOfSales = Pick<CashDrawer, 'salesCents' | 'repSalesCents'>;

/** Handed over with a sale, beyond what `cashExpectedCents` counts. */
export const otherCashCents = (close: Pick<DayClose, 'cashExpectedCents'>, drawer: CashOfSales): number =>
  drawer.salesCents + drawer.repSalesCents - close.cashExpectedCents;

/** Leads from the cash sales, by way of the expected cash, to the first line of the drawer. */
export function cashSalesLines(close: Pick<DayClose, 'tender' | 'cashExpectedCents'>, drawer: CashOfSales): SumLine[] {
  const soldCents = sumBy(close.tender, ({ method, cents }) => (method === 'cash' ? cents : 0));
  const otherCents = otherCashCents(close, drawer);
  return [
    { label: 'Cash sales', cents: soldCents },
    { label: 'Not all paid in cash', cents: close.cashExpectedCents - soldCents },
    { label: 'Cash expected', cents: close.cashExpectedCents, isTotal: true },
    { label: otherCents > 0 ? 'Part payments, other cash' : 'Other cash', cents: otherCents },
    { label: WITH_REPS, cents: 0 - drawer.repSalesCents },
    { label: 'Taken with sales', cents: drawer.salesCents, isTotal: true },
  ];
}

type DrawerKind = Exclude<MovementKind, 'fee'>;

type Line = 'salesCents' | 'collectedCents' | 'refundedCents' | 'voidedCents';

const LINES: Record<DrawerKind, Line> = {
  sale: 'salesCents',
  payment: 'collectedCents',
  payment_back: 'voidedCents',
  refund: 'refundedCents',
  void: 'voidedCents',
};

type Sum = Pick<Movement, 'place' | 'cents'> & { kind: DrawerKind; voidedId: string | null; keptCents: number };

const IS_KEPT = wordGroup('change_kept', 'added_to_credit').sql('entry.cause');

/** What a payment has paid for sales since `?4`: its shares of them, or all of it where it only names its sale. */
const SHARES = 'payment_allocations share WHERE share.credit_transaction_id = entry.id AND share.deleted_at IS NULL';
const isSoldSince = (saleId: string) => `(SELECT created_at FROM transactions WHERE id = ${saleId}) >= ?4`;
const PAID_SINCE = `iif(EXISTS (SELECT 1 FROM ${SHARES}),
  (SELECT total(share.amount_cents) FROM ${SHARES} AND ${isSoldSince('share.sale_id')}),
  iif(${isSoldSince('m.sale_id')} AND NOT ${BEYOND_SALE.sql('entry.cause')}, m.cents, 0))`;

/** Added up, as a month has tens of thousands. Only voids come one by one. */
const CASH = `SELECT m.kind, m.place, iif(m.kind = 'void', m.sale_id, NULL) AS voidedId, sum(m.cents) AS cents,
    total(iif(${IS_KEPT}, m.cents, 0)) AS keptCents,
    total(iif(m.kind = 'payment' AND NOT ${IS_KEPT}, m.cents - ${PAID_SINCE}, 0)) AS earlierCents
  FROM money_movements m LEFT JOIN credit_transactions entry ON entry.id = m.entry_id AND m.kind = 'payment'
  WHERE m.store_id = ?1 AND m.at >= ?2 AND m.at < ?3 AND m.place IN ('drawer', 'rep') GROUP BY 1, 2, 3`;

/** What was both sold and voided in the period, which mostly comes to nothing. */
const SOLD_AND_VOIDED = `SELECT m.kind, m.place, m.sale_id AS voidedId, m.cents, iif(${IS_KEPT}, m.cents, 0) AS keptCents
  FROM money_movements m
    JOIN money_movements sold ON sold.sale_id = m.sale_id AND sold.part = 'sale' AND sold.at >= ?2
    LEFT JOIN credit_transactions entry ON entry.id = m.entry_id AND m.kind = 'payment'
  WHERE m.sale_id IN (SELECT value FROM json_each(?1)) AND m.place = 'drawer' AND m.at >= ?2 AND m.at < ?3`;

export async function loadCashDrawer(
  storeId: string,
  start: string,
  end: string,
  timezone: string,
  db?: LocalDb,
): Promise<CashDrawer> {
  const { startIso: from, endExclusiveIso: until } = businessDaysBounds(start, end, timezone);
  await bookRemainingMoney(db);
  const moved = await readInParts<Sum & { earlierCents: number }>(
    CASH,
    storeId,
    Date.parse(from),
    Date.parse(until),
    { values: [from] },
    db,
  );
  const voidedIds = JSON.stringify(moved.flatMap(({ voidedId }) => voidedId ?? []));
  const undone = await withLocalDb((db) => db.all<Sum>(SOLD_AND_VOIDED, [voidedIds, from, until]), db);

  const { drawer: inDrawer = [], rep: withReps = [] } = Object.groupBy(moved, ({ place }) => place);
  const lines: Record<Line, number> = { salesCents: 0, collectedCents: 0, refundedCents: 0, voidedCents: 0 };
  for (const { kind, cents } of inDrawer) lines[LINES[kind]] += cents;
  for (const { kind, cents } of undone) lines[LINES[kind]] -= cents;
  for (const ofSale of Map.groupBy(undone, ({ voidedId }) => voidedId).values()) {
    // Below zero, its customer was paid twice.
    const left = sumBy(ofSale, ({ cents }) => cents);
    lines[left > 0 ? 'salesCents' : 'refundedCents'] += left;
  }
  return {
    ...lines,
    refundedCents: 0 - lines.refundedCents,
    voidedCents: 0 - lines.voidedCents,
    keptCents: sumBy(inDrawer, ({ keptCents }) => keptCents) - sumBy(undone, ({ keptCents }) => keptCents),
    earlierCents: sumBy(inDrawer, ({ earlierCents }) => earlierCents),
    totalCents: sumBy(inDrawer, ({ cents }) => cents),
    withRepsCents: sumBy(withReps, ({ cents }) => cents),
    repSalesCents: sumBy(withReps, ({ kind, cents }) => (kind === 'sale' ? cents : 0)),
    repOwnCents: sumBy(withReps, ({ cents, keptCents, earlierCents }) => cents - keptCents - earlierCents),
  };
}
