// The notes and coins that came in and went out, by the day on which they moved. The day close's "Cash expected" is
// no guide to that: it follows paid cash sales, and knows nothing of part payments, collections and refunds.
import { withLocalDb } from '#db/connection.ts';
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import type { Movement, MovementKind } from '#lib/trade/money/movements.ts';
import { sumBy } from '#lib/values.ts';
import { readInParts } from '../read-in-parts.ts';

export interface CashDrawer {
  /** Handed over with a sale, part payments too. */
  salesCents: number;
  /** Paid on debts and deliveries, or left on an account. */
  collectedCents: number;
  refundedCents: number;
  /** Handed back for sales of days before the period. */
  voidedCents: number;
  totalCents: number;
  /** Taken on field visits, so in none of the above. */
  withRepsCents: number;
}

export const DRAWER_NOTE =
  'Without the opening float, delivery fees and money paid out. All tills of this outlet, as last synced.';

export const CASH_EXPECTED_NOTE = '“Cash expected” is only the cash sales that are paid in full, before refunds.';

interface DrawerLine {
  label: string;
  cents: number;
  isTotal?: boolean;
}

/** What moved beside the sales of the day. */
const besideSales = (drawer: CashDrawer): DrawerLine[] => [
  { label: 'Debts and deliveries', cents: drawer.collectedCents },
  { label: 'Cash refunds', cents: 0 - drawer.refundedCents },
  ...(drawer.voidedCents === 0 ? [] : [{ label: 'Voids of earlier sales', cents: 0 - drawer.voidedCents }]),
];

/** Leads from the one figure of the day's cash to the other, by the drawer's own lines. */
export function cashToCountLine(expectedCents: number, drawer: CashDrawer, money: (cents: number) => string) {
  const other = drawer.salesCents - expectedCents;
  const steps = [
    { label: other > 0 ? 'part payments, other cash' : 'other cash', cents: other },
    ...besideSales(drawer),
  ]
    .filter(({ cents }) => cents !== 0)
    .map(({ label, cents }) => `${cents > 0 ? '+' : '−'} ${label.toLowerCase()} ${money(Math.abs(cents))} `);
  return `Cash expected ${money(expectedCents)} ${steps.join('')}= Cash to count ${money(drawer.totalCents)}`;
}

export const drawerLines = (drawer: CashDrawer): DrawerLine[] => [
  { label: 'Taken with sales', cents: drawer.salesCents },
  ...besideSales(drawer),
  { label: 'Cash to count', cents: drawer.totalCents, isTotal: true },
  ...(drawer.withRepsCents === 0 ? [] : [{ label: 'With Sales Reps', cents: drawer.withRepsCents }]),
];

type Line = 'salesCents' | 'collectedCents' | 'refundedCents' | 'voidedCents';

const LINES: Record<MovementKind, Line> = {
  sale: 'salesCents',
  payment: 'collectedCents',
  payment_back: 'voidedCents',
  refund: 'refundedCents',
  void: 'voidedCents',
};

type Sum = Pick<Movement, 'kind' | 'place' | 'cents'> & { voidedId: string | null };

/** Added up, as a month has tens of thousands. Only voids come one by one. */
const CASH = `SELECT kind, place, iif(kind = 'void', sale_id, NULL) AS voidedId, sum(cents) AS cents FROM money_movements
  WHERE store_id = ? AND at >= ? AND at < ? AND place IN ('drawer', 'rep') GROUP BY 1, 2, 3`;

/** What was both sold and voided in the period, which mostly comes to nothing. */
const SOLD_AND_VOIDED = `SELECT m.kind, m.place, m.sale_id AS voidedId, m.cents FROM money_movements m
    JOIN money_movements sold ON sold.sale_id = m.sale_id AND sold.part = 'sale' AND sold.at >= ?2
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
  const moved = await readInParts<Sum>(CASH, storeId, Date.parse(from), Date.parse(until), undefined, db);
  const voidedIds = JSON.stringify(moved.flatMap(({ voidedId }) => voidedId ?? []));
  const undone = await withLocalDb((db) => db.all<Sum>(SOLD_AND_VOIDED, [voidedIds, from, until]), db);

  const inDrawer = moved.filter(({ place }) => place === 'drawer');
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
    totalCents: sumBy(inDrawer, ({ cents }) => cents),
    withRepsCents: sumBy(moved, ({ place, cents }) => (place === 'rep' ? cents : 0)),
  };
}
