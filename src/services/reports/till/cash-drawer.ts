// The notes and coins that came in and went out, by the day on which they moved. The day close's "Cash expected" is
// no guide to that: it follows paid cash sales, and knows nothing of part payments, collections and refunds.
import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { MAY_BE_PAID_BACK, PAID_BACK_TWICE } from '#db/schema/index-conditions.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { CLEARS_LATER, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { refundedSql } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { sumBy } from '#lib/values.ts';
import { IS_CALLED_OFF, IS_REFUSED_RETURN } from '#services/sales/transactions/returns-sql.ts';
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
  'All tills of this outlet, as last synced. Without the opening float, delivery fees and money paid out.';

export const CASH_EXPECTED_NOTE =
  '“Cash expected” is only the cash sales that are paid in full, before refunds: count the drawer against “Cash to count”.';

export const drawerLines = (drawer: CashDrawer) => [
  { label: 'Taken with sales', cents: drawer.salesCents },
  { label: 'Paid on accounts', cents: drawer.collectedCents },
  { label: 'Cash refunds', cents: 0 - drawer.refundedCents },
  ...(drawer.voidedCents === 0 ? [] : [{ label: 'Voids of earlier sales', cents: 0 - drawer.voidedCents }]),
  { label: 'Cash to count', cents: drawer.totalCents, isTotal: true },
  ...(drawer.withRepsCents === 0 ? [] : [{ label: 'With Sales Reps', cents: drawer.withRepsCents }]),
];

/** That of a cancelled order goes to the customer's account, and the cash stays. */
const isVoid = (sale: string) => `${sale}.outcome IS 'voided'`;

const voidedAt = (sale: string) => `${jsonOrEmpty(`${sale}.metadata`)} ->> '$.void.at'`;

/** Cancelled, or nothing of it was found. What its customer had left on the account besides is still there. */
const IS_CALLED_OFF_ORDER = `COALESCE(${jsonOrEmpty('sale.metadata')} ->> '$.shortPick',
  ${jsonOrEmpty('sale.metadata')} ->> '$.cancelReason') IS NOT NULL`;

const IN_DAY = 't.store_id = ? AND t.created_at >= ? AND t.created_at < ? AND t.deleted_at IS NULL';

const noted = (key: string) => `${jsonOrEmpty('t.metadata')} ->> '${key}'`;

const decidedCents = (row: string) => `iif(${jsonOrEmpty(`${row}.metadata`)} ->> '$.decidedRefund.way' = 'cash',
  ${jsonOrEmpty(`${row}.metadata`)} ->> '$.decidedRefund.cents', 0)`;

/**
 * Below zero. What was paid for it went to the account, and its cash stayed. 100 paid and then cut to 60 is 60 and 40.
 */
const TAKEN_OFF_SINCE = `(SELECT total(amount_cents) FROM credit_transactions
  WHERE transaction_id = t.id AND type = 'adjustment' AND cause = 'order_changed' AND deleted_at IS NULL)`;

/** A cheque may cover what the cash left. */
const BROUGHT_CASH = `(${CLEARS_LATER.sql('t.payment_method')}
  OR ${IN_CASH.sql('t.payment_method')} AND NOT ${PAID_LATER.sql('t.payment_method')})`;

/**
 * Paid out beyond a refund, because its till had not heard that the order was changed. Cut from 100 to 60 elsewhere and
 * packed here with 40, it was refunded 60 where 20 was due: 40.
 */
const EXCESS_REFUNDS = `SELECT t.visit_id AS visitId, t.amount_cents AS cents
  FROM credit_transactions t WHERE ${IN_DAY} AND t.cause = 'refunded_twice'`;

/** What no provider could send back was paid in cash when somebody decided so, which may be days after the return. */
const DECIDED = `SELECT t.visit_id AS visitId, ${decidedCents('t')} AS cents FROM transactions t
  WHERE t.store_id = ? AND t.deleted_at IS NULL AND ${MAY_BE_PAID_BACK} AND (t.total_cents < 0 OR ${CALLED_OFF.sql('t.payment_status')})
    AND ${noted('$.decidedRefund.at')} >= ? AND ${noted('$.decidedRefund.at')} < ?`;

/** Handed over again by a till that had not heard of the refund, unless a row of its own tells of that cash. */
const PAID_TWICE = `SELECT visit_id AS visitId, paid.value ->> '$.cents' AS cents
  FROM transactions, json_each(${jsonOrEmpty('metadata')}, '$.paidTwice') paid
  WHERE store_id = ? AND deleted_at IS NULL AND ${PAID_BACK_TWICE}`;

const PAID_APART = `${PAID_TWICE} AND paid.value ->> '$.apart' AND paid.key >= ? AND paid.key < ?`;

const CAME_BACK = `${PAID_TWICE} AND paid.value ->> '$.end' = 'came_back'
    AND paid.value ->> '$.closedAt' >= ? AND paid.value ->> '$.closedAt' < ?`;

/** By tills that voided it as well, before they heard of the first void. */
const PAID_AGAIN = `(SELECT total(value) FROM json_each(${jsonOrEmpty('sale.metadata')}, '$.void.paidAgain'))`;

/** With what a decision has paid since left to that. */
const VOIDS = `SELECT sale.visit_id AS visitId, iif(sale.created_at >= ?2, sale.id, NULL) AS voidedId,
    COALESCE(${jsonOrEmpty('sale.metadata')} ->> '$.void.refundedBy.cash', 0) + ${PAID_AGAIN}
      - ${decidedCents('sale')} AS cents,
    ${jsonOrEmpty('sale.metadata')} ->> '$.void.refundedCents' AS earlierCents
  FROM transactions sale WHERE sale.store_id = ?1 AND ${MAY_BE_PAID_BACK} AND ${isVoid('sale')} AND sale.deleted_at IS NULL
    AND ${voidedAt('sale')} >= ?2 AND ${voidedAt('sale')} < ?3`;

/**
 * The movements of a period, from its first time until the one after its last. Those of a sale that was both made and
 * voided in it name that sale, as together they mostly come to nothing; the void of an earlier one is a movement by
 * itself. So the day close of a past day stays what it was, whatever is voided since.
 */
function movementsSql(from: string, until: string) {
  /** From before voids noted what they handed back. Such a sale moved nothing. */
  const isOldVoid = (saleId: string, condition = 'TRUE') => `EXISTS (SELECT 1 FROM transactions sale
    WHERE sale.id = ${saleId} AND ${isVoid('sale')} AND ${condition} AND ${voidedAt('sale')} IS NULL)`;
  const voidedId = (saleId: string, condition = 'TRUE') => `(SELECT sale.id FROM transactions sale
    WHERE sale.id = ${saleId} AND ${isVoid('sale')} AND ${condition}
      AND sale.created_at >= '${from}' AND ${voidedAt('sale')} < '${until}') AS voidedId`;

  /**
   * Added up, as a month has tens of thousands. What was kept beyond the sale is a payment on the account, and is counted
   * there: 200 kept for a sale of 100 is 100 here.
   */
  const TENDERS = `WITH tender AS MATERIALIZED (
    SELECT t.visit_id AS visitId, iif(${isVoid('t')} AND ${voidedAt('t')} < '${until}', t.id, NULL) AS voidedId,
      ${CLEARS_LATER.sql('t.payment_method')} OR ${noted('isPartial')} AS isPart,
      t.total_cents - COALESCE(${noted('creditApplied')}, 0) - ${TAKEN_OFF_SINCE} AS due,
      COALESCE(${noted('amountReceivedCents')} - COALESCE(${noted('changeDueCents')}, 0), 0) AS kept
    FROM transactions t WHERE ${IN_DAY} AND t.total_cents > 0 AND ${BROUGHT_CASH}
      AND t.payment_status NOT IN ('pending', 'processing', 'failed')
      AND NOT (${isVoid('t')} AND ${voidedAt('t')} IS NULL))
  SELECT visitId, voidedId, sum(max(0, min(iif(isPart OR kept <> 0, kept, due), due))) AS cents
  FROM tender GROUP BY visitId, voidedId`;

  /**
   * A void hands back what the sale cost in the end. What a cut had credited before stays on the account, and its cash
   * here. Of 100 that was cut to 60 and then voided, 40 stays.
   */
  const KEPT_OF_VOIDED = `SELECT t.visit_id AS visitId, max(0, -(SELECT total(amount_cents) FROM credit_transactions
    WHERE transaction_id = t.id AND type IN ('debit', 'adjustment') AND deleted_at IS NULL)) AS cents
  FROM transactions t WHERE ${IN_DAY} AND t.total_cents > 0 AND ${MAY_BE_PAID_BACK} AND ${BROUGHT_CASH}
    AND ${isVoid('t')} AND ${voidedAt('t')} IS NULL`;

  /**
   * What the cloud refused afterwards had left the drawer all the same, besides whatever a void handed back. A sale for
   * 100 is voided at another till while 30 of it is refunded here: 130 has gone out, and the 30 counts here.
   */
  const REFUNDS = `SELECT t.visit_id AS visitId, ${voidedId('t.payment_ref', `NOT ${IS_REFUSED_RETURN}`)},
    ${refundedSql('t', IN_CASH)} - ${decidedCents('t')} AS cents
  FROM transactions t WHERE ${IN_DAY} AND ${MAY_BE_PAID_BACK} AND t.total_cents < 0
    AND (${IS_REFUSED_RETURN} OR NOT ${IS_CALLED_OFF} AND NOT ${isOldVoid('t.payment_ref')})`;

  /**
   * A void takes back the change that was left on the account at the sale itself. A debt's later payment stays there as
   * credit, and its cash here: a delivery that was paid with 100 and then voided leaves 100. So does all that was left
   * with an order of which nothing was found.
   */
  const COLLECTIONS = `SELECT t.visit_id AS visitId, ${voidedId('t.transaction_id', "sale.payment_method = 'cash'")},
    -t.amount_cents AS cents
  FROM credit_transactions t WHERE ${IN_DAY} AND t.type = 'payment' AND t.tender IS NOT 'card'
    AND NOT ${isOldVoid('t.transaction_id', `sale.payment_method = 'cash' AND NOT ${IS_CALLED_OFF_ORDER}`)}`;

  return { TENDERS, KEPT_OF_VOIDED, REFUNDS, COLLECTIONS };
}

interface Movement {
  visitId: string | null;
  /** The sale, if it was made and voided in the same period. */
  voidedId?: string | null;
  cents: number;
}

interface Void extends Movement {
  /** Paid back by returns before it, as far as its till had heard. */
  earlierCents: number | null;
}

const negative = (rows: Movement[]): Movement[] => rows.map((row) => ({ ...row, cents: 0 - row.cents }));

/**
 * What is left of each sale that was voided. Below zero when its customer was paid twice: of 100 with 40 returned here,
 * a till that had not heard of it hands back 100.
 */
function leftOfVoided(tenders: Movement[], since: Movement[], voids: Void[]): Movement[] {
  // An order that nobody had paid yet has the same row as one that was paid in cash.
  const unpaid = new Set(voids.flatMap((row) => (row.cents + (row.earlierCents ?? 0) === 0 ? row.voidedId : [])));
  const rows = [...tenders.filter(({ voidedId }) => !unpaid.has(voidedId)), ...since, ...negative(voids)];
  const left = new Map<string, Movement>();
  for (const { visitId, voidedId, cents } of rows)
    if (voidedId) left.set(voidedId, { visitId, cents: cents + (left.get(voidedId)?.cents ?? 0) });
  return [...left.values()];
}

const isOfStanding = ({ voidedId }: Movement): boolean => !voidedId;

const inShop = (rows: Movement[]): number => sumBy(rows, (row) => (row.visitId ? 0 : row.cents));

const inField = (rows: Movement[]): number => sumBy(rows, (row) => (row.visitId ? row.cents : 0));

export async function loadCashDrawer(
  storeId: string,
  start: string,
  end: string,
  timezone: string,
): Promise<CashDrawer> {
  const { startIso: from, endExclusiveIso: until } = businessDaysBounds(start, end, timezone);
  const [opening, closing] = [Date.parse(from), Date.parse(until)];
  const { TENDERS, KEPT_OF_VOIDED, REFUNDS, COLLECTIONS } = movementsSql(from, until);
  const tenders = await readInParts<Movement>(TENDERS, storeId, opening, closing);
  const collections = await readInParts<Movement>(COLLECTIONS, storeId, opening, closing);
  const refunds = await readInParts<Movement>(REFUNDS, storeId, opening, closing);
  const voids = await withLocalDb((db) => db.all<Void>(VOIDS, [storeId, from, until]));
  const left = leftOfVoided(tenders, [...collections, ...negative(refunds)], voids);
  const sales = [
    ...tenders.filter(isOfStanding),
    ...(await readInParts<Movement>(KEPT_OF_VOIDED, storeId, opening, closing)),
    ...left.filter(({ cents }) => cents > 0),
  ];
  const collected = collections.filter(isOfStanding);
  const refunded = [
    ...refunds.filter(isOfStanding),
    ...negative(left.filter(({ cents }) => cents < 0)),
    ...(await readInParts<Movement>(EXCESS_REFUNDS, storeId, opening, closing)),
    ...(await withLocalDb((db) => db.all<Movement>(DECIDED, [storeId, from, until]))),
    ...(await withLocalDb((db) => db.all<Movement>(PAID_APART, [storeId, from, until]))),
    ...negative(await withLocalDb((db) => db.all<Movement>(CAME_BACK, [storeId, from, until]))),
  ];
  const voided = voids.filter(isOfStanding);
  return {
    salesCents: inShop(sales),
    collectedCents: inShop(collected),
    refundedCents: inShop(refunded),
    voidedCents: inShop(voided),
    totalCents: inShop(sales) + inShop(collected) - inShop(refunded) - inShop(voided),
    withRepsCents: inField(sales) + inField(collected) - inField(refunded) - inField(voided),
  };
}
