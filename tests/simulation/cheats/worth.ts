// What the shop comes to. Whatever somebody sends, money, debts and goods must be worth as much as before. What is for
// somebody to look at, such as a low price or money that was paid out twice, counts as seen.
import { toIso } from '#lib/time.ts';
import { datedMoneySql } from '#lib/trade/field/dated-money-sql.ts';
import { takingsSql } from '#lib/trade/field/takings-sql.ts';
import { ONE_CHANGE_SQL } from '#lib/trade/goods/stock-count.ts';
import { ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import { sumBy } from '#lib/values.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS } from '../../../cloud/demo/business.ts';
import { IS_LOSS } from '../../../cloud/reports/stock-reports.ts';
import { ago, db } from './shop.ts';

const PRICES = new Map(
  db
    .all<{ id: string; cents: number }>('SELECT id, price_cents AS cents FROM products')
    .map(({ id, cents }) => [id, cents]),
);

/** Of the products `id` and quantities that a query gives. */
const priceOf = (sql: string): number =>
  sumBy(db.all<{ id: string; quantity: number }>(sql), ({ id, quantity }) => quantity * (PRICES.get(id) ?? 0));

/** Whoever works here may have a business of their own too. */
const OURS = `store_id IN (SELECT id FROM stores WHERE merchant_id = '${DEMO_BUSINESS.id}')`;

const TODAY = toIso(Date.parse(ago().slice(0, 10)));

/** What somebody counts when the day is over. */
const COUNTED = `(place IN ('drawer', 'rep') OR ${ON_TERMINAL_SLIP})`;

const MONEY = `SELECT total(cents) FROM money_movements WHERE ${OURS} AND ${COUNTED} AND at >= ? AND at < ?`;

const CASH = `${MONEY} AND NOT (${ON_TERMINAL_SLIP})`;

/**
 * At the bank or a provider. Wallets are asked themselves: what they have paid for an order on no account stands in no
 * movement. A delivery fee is nobody's until somebody says that they have it, and may turn out to be the courier's.
 */
const ELSEWHERE = `SELECT total(cents) FROM money_movements WHERE ${OURS} AND place NOT IN ('account', 'fees') AND NOT ${COUNTED}
  AND NOT (tender = 'mobile_money' AND cents > 0)`;

/** As the report of losses names them. */
const lostSql = (since: string, until: string) => `SELECT m.product_id AS id, -sum(m.quantity_change) AS quantity
  FROM inventory_adjustments m WHERE m.created_at >= '${since}' AND m.created_at < '${until}' AND ${IS_LOSS} GROUP BY ${ONE_CHANGE_SQL} HAVING quantity > 0`;

/** Orders that have not been handed over are still asked for, as far as they stand on no account. */
const STILL_ASKED = `SELECT total(max(0, s.total_cents - s.short_supply_goods_cents - tender.tender_cents - (
    SELECT total(amount_cents) FROM credit_transactions c JOIN customers ON customers.id = c.customer_id
    WHERE c.transaction_id = s.id AND (amount_cents > 0 OR cause = 'order_changed') AND c.deleted_at IS NULL)))
  FROM sales s JOIN sale_tenders tender ON tender.id = s.id
  WHERE s.${OURS} AND s.lifecycle_status NOT IN ('cancelled', 'voided') AND s.buyer_payment_status IN ('pending', 'unpaid', 'partially_paid')
    AND s.fulfillment_status IN ('placed', 'processing', 'packing', 'packed', 'shipped')`;

/** Goods that were sold are their buyer's, also before they leave. Whoever packs what was refunded is asked about it. */
const TO_HAND_OVER = `SELECT goods AS id, max(0, sold + (
    SELECT total(quantity_change) FROM inventory_adjustments WHERE reference_id = sale_id AND product_id = goods)) AS quantity
  FROM (SELECT line.product_id AS goods, sale_id,
      total(coalesce(fulfilled_selected_quantity * conversion_factor, base_quantity)) AS sold
    FROM sale_items line JOIN sales s ON s.id = sale_id
    WHERE s.${OURS} AND line.deleted_at IS NULL AND s.lifecycle_status NOT IN ('cancelled', 'voided')
      AND sale_id NOT IN (SELECT sale_id FROM sale_returns WHERE sale_id IS NOT NULL) GROUP BY 1, 2)`;

/** Sold too cheap, as the report of agreed prices names it. */
const CHEAP = `SELECT total((low.charged_cents - low.paid_cents) * line.quantity) FROM unapproved_prices low
  JOIN transaction_items line ON line.id = low.id JOIN transactions sale ON sale.id = line.transaction_id
  WHERE sale.created_at >= ? AND sale.created_at < ?`;

/** After all that can be dated. */
export const EVER = '~';

const beforeToday = (): number => db.number(MONEY, '', TODAY);

const AT_OPENING = beforeToday();

/** Nobody looks for other losses in this message, so it hides none here. */
const EARLIER_CASH = "SELECT count(*) FROM messages WHERE type = 'earlier_cash'";

/** In cents. Money that is dated into a day whose drawer was counted is gone, unless those who run the outlet read of it. */
const STANDING = {
  elsewhere: () => db.number(ELSEWHERE),
  wallets: () =>
    db.number(
      `SELECT total(amount_cents) FROM charges WHERE method = 'mobile_money' AND status = 'success' AND ${OURS}`,
    ),
  accounts: () => db.number(`SELECT total(credit_balance_cents) FROM customers WHERE deleted_at IS NULL AND ${OURS}`),
  /** Also of products that were withdrawn, which have no balance. */
  goods: () =>
    priceOf(`SELECT product_id AS id, total(quantity_change) AS quantity FROM inventory_adjustments
      WHERE ${OURS} AND ifnull(location_id, '') NOT IN (SELECT id FROM inventory_locations WHERE deleted_at IS NOT NULL) GROUP BY 1`),
  /** A supplier is paid for what was received, and has a paper of it. */
  delivered: () =>
    -priceOf(`SELECT product_id AS id, total(base_quantity) AS quantity FROM shipment_lines
      JOIN consignments paper ON paper.id = shipment_id WHERE paper.status = 'received' GROUP BY 1`),
  underWay: () =>
    priceOf(`SELECT product_id AS id, total(base_quantity) AS quantity FROM shipment_lines
      JOIN transfers paper ON paper.id = shipment_id WHERE paper.status = 'shipped' GROUP BY 1`),
  sold: () => -priceOf(TO_HAND_OVER),
  asked: () => db.number(STILL_ASKED),
  twice: () =>
    db.number(`SELECT total(again.value ->> 'cents') FROM transactions t, json_each(t.metadata, '$.paidTwice') again
      WHERE t.${OURS} AND again.value ->> 'byCustomer' IS NULL AND again.value ->> 'end' IS NOT 'came_back'`),
};

/** What counts on a day: people read of it once that is over. */
export const DATED = {
  money: (since: string, until: string) => db.number(MONEY, since, until),
  cash: (since: string, until: string) => db.number(CASH, since, until),
  cheap: (since: string, until: string) => db.number(CHEAP, since, until),
  lost: (since: string, until: string) => priceOf(lostSql(since, until)),
};

/** All that people can read of at any time. */
export const standing = (): number => sumBy(Object.values(STANDING), (part) => part());

const PARTS = {
  ...STANDING,
  money: () => db.number(MONEY, TODAY, ago()) + (db.number(EARLIER_CASH) > 0 ? beforeToday() - AT_OPENING : 0),
  cheap: () => DATED.cheap('', EVER),
  lost: () => DATED.lost('', EVER),
};

export const worth = (): number => sumBy(Object.values(PARTS), (part) => part());

/** Whoever took it has to hand it in. */
export const moneyTaken = (): number => PARTS.money() + PARTS.elsewhere();

/** Grows with each line in which those who run the outlet can read of lost money or goods. */
export const messages = (): number =>
  db.number(`SELECT total(length(body)) FROM messages m JOIN message_recipients r ON r.message_id = m.id
    JOIN store_members reader ON reader.id = r.member_id
    WHERE reader.${OURS} AND reader.role IN ('owner', 'manager') AND m.type NOT IN ('earlier_cash', 'taken_orders', 'withdrawn_goods')`);

/** Goods whose customer has never come, under Payment issues. */
export const openCases = (): number => db.number('SELECT count(*) FROM unknown_debtors');

/** With the payments that wait for them. */
export const told = (): number =>
  messages() +
  db.number("SELECT count(*) FROM messages WHERE type = 'taken_orders'") +
  openCases() +
  db.number('SELECT count(*) FROM charges WHERE flagged') +
  PARTS.twice() +
  PARTS.cheap();

const PAY = datedMoneySql(
  { store: '?1', sale: 'TRUE', entry: 'TRUE', isThen: () => 'TRUE' },
  'van',
  'collected',
  'booked',
  'returned',
);

const ON_VISITS = takingsSql(
  { store: '?1', sale: 's.visit_id IS NOT NULL', entry: 'ct.visit_id IS NOT NULL', isThen: () => 'TRUE' },
  'booked',
  'returned',
);

const STILL_BOOKED = `SELECT total(total_cents - short_supply_goods_cents) FROM sales
  WHERE visit_id IS NOT NULL AND lifecycle_status NOT IN ('cancelled', 'voided')`;

/** "Booked" beyond what is still ordered, and "Van + collected" beyond what was paid, is owed or came back. */
export function paidForNothing(): [booked: number, taken: number] {
  const sum = (kinds: string) =>
    db.number(`SELECT total(cents) FROM (${ON_VISITS}) WHERE kind IN (${kinds})`, DEMO_OUTLETS.adum.id);
  const paid = moneyTaken() + PARTS.wallets() + PARTS.twice();
  const owed = db.number('SELECT total(max(0, credit_balance_cents)) FROM customers');
  return [
    sum("'booked'") - db.number(STILL_BOOKED),
    sum("'van', 'collected', 'twice'") - sum("'returned'") - paid - owed,
  ];
}

/** The same by months that were over then, and what is counted of people's work. */
export function paidBefore(day: string): Figures {
  const figures: Figures = new Map();
  for (const [name, figure] of read([TAKINGS, ...PAID_BY.slice(1)])) {
    const month = name.slice(0, -3);
    if (name.slice(-10) < day.slice(0, 10)) figures.set(month, (figures.get(month) ?? 0) + figure);
  }
  return figures;
}

/** What others write too, as they work. */
const EVERYBODYS =
  `transactions transaction_items sales sale_items sale_returns orders order_items customers customer_profiles
  customer_profile_contacts credit_transactions payment_allocations payment_balance_allocations use_credit_allocations
  inventory inventory_balances inventory_adjustments agent_visits agent_visit_activities agent_duty_sessions
  fulfillment_batches fulfillment_batch_items fiscal_events`.split(/\s+/);

/** A delivery sets what goods cost. */
const KEPT = `json_remove(data, ${['cost_cents', 'buy_cost_cents', 'version', 'updated_at'].map((name) => `'$.${name}'`)})`;

/** What only those who run the outlet may change: its lists, names, prices, rights and settings. */
const GUARDED = `SELECT concat_ws(' ', 'change of', table_name, entity_id) AS name, count(DISTINCT ${KEPT}) AS figure
  FROM change_log WHERE table_name NOT IN (SELECT value FROM json_each('${JSON.stringify(EVERYBODYS)}')) GROUP BY 1`;

const MONEY_OF_ROAD = `SELECT concat_ws(' ', kind, visit.agent_user_id, date(paid.at)) AS name, total(cents) AS figure
  FROM (${PAY}) paid JOIN agent_visits visit ON visit.id = paid.visitId GROUP BY 1`;

const TAKINGS = `SELECT concat_ws(' ', iif(kind = 'booked', kind, 'takings'), visit.agent_user_id, date(paid.at)) AS name,
    total(iif(kind = 'returned', -cents, cents)) AS figure
  FROM (${ON_VISITS}) paid JOIN agent_visits visit ON visit.id = paid.visitId GROUP BY 1`;

/** Each query gives a `name` and a `figure`: what is counted, as if it paid 10 cedis apiece. */
const PAID_BY = [
  MONEY_OF_ROAD,
  `SELECT concat_ws(' ', 'visits', agent_user_id, date(started_at)) AS name, 1000 * count(*) AS figure
    FROM agent_visits WHERE deleted_at IS NULL GROUP BY 1`,
  `SELECT concat_ws(' ', 'working days', agent_user_id, date(checkin_at)) AS name, 1000 * count(*) AS figure
    FROM agent_duty_sessions GROUP BY 1`,
  `SELECT concat_ws(' ', 'new customers', created_by, date(created_at)) AS name, 1000 * count(*) AS figure
    FROM customers WHERE deleted_at IS NULL AND created_by IS NOT NULL GROUP BY 1`,
];

const OTHERS = [
  `SELECT concat_ws(' ', 'money', place, date(at), (SELECT agent_user_id FROM agent_visits v WHERE v.id = visit_id)) AS name,
    total(cents) AS figure FROM money_movements GROUP BY 1`,
  `SELECT 'account of ' || name AS name, credit_balance_cents AS figure FROM customers WHERE deleted_at IS NULL`,
  `SELECT concat_ws(' ', 'stock', place.name, product.name) AS name, quantity_base AS figure FROM inventory_balances b
    JOIN inventory_locations place ON place.id = b.location_id JOIN products product ON product.id = b.product_id`,
  `SELECT 'terms of ' || customer.name AS name, ifnull(credit_limit_cents, 0) + ifnull(payment_terms_days, 0)
      + (SELECT count(*) FROM partner_members member WHERE member.profile_id = profile.id) AS figure
    FROM customers customer JOIN customer_profiles profile ON profile.id = customer.profile_id`,
  `SELECT 'paid out' AS name, total(amount_cents) AS figure FROM payouts`,
  GUARDED,
];

export type Figures = Map<string, number>;

/** Two shop floors go by one name, and are one figure. */
function read(queries: string[]): Figures {
  const figures: Figures = new Map();
  for (const sql of queries) {
    const asked = [MONEY_OF_ROAD, TAKINGS].includes(sql) ? [DEMO_OUTLETS.adum.id] : [];
    for (const { name, figure } of db.all<{ name: string; figure: number }>(sql, ...asked))
      figures.set(name, (figures.get(name) ?? 0) + figure);
  }
  return figures;
}

/** What people are paid by, each day for itself. */
export const pay = (): Figures => read(PAID_BY);

/** Each record with the number of its changes. */
export const guarded = (): Figures => read([GUARDED]);

/** Where money, debts and goods are, what people are paid by, and what only some may change. */
export const figures = (): Figures => read([...PAID_BY, ...OTHERS]);

/** Each thing that lines tell the owner or the manager, behind the subject above them. */
export const linesRead = (): string[] =>
  db
    .all<{ subject: string; body: string }>(`SELECT DISTINCT m.subject, m.body FROM messages m
      JOIN message_recipients r ON r.message_id = m.id
      JOIN store_members reader ON reader.id = r.member_id WHERE reader.${OURS} AND reader.role IN ('owner', 'manager')`)
    .flatMap(({ subject, body }) => {
      const lines = body.split('\n\n').slice(1).join('\n').split(/\n|; /);
      return lines.map((line) => `${subject}: ${line}`);
    })
    .filter((line, at, lines) => lines.indexOf(line) === at);

interface Known {
  id: string;
  /** Of a sale, messages say the number. */
  name: string | null;
  figure: number;
}

export type Records = Map<string, Known>;

/** The money of sales, the accounts of customers and the goods, by id. */
export const records = (): Records =>
  new Map(
    db
      .all<Known>(`SELECT id, NULL AS name, 0 AS figure FROM sales
        UNION ALL SELECT sale_id, NULL, total(cents) FROM money_movements WHERE place <> 'account' GROUP BY 1
        UNION ALL SELECT id, name, credit_balance_cents FROM customers
        UNION ALL SELECT p.id, name, total(quantity_change) FROM products p JOIN inventory_adjustments m ON product_id = p.id GROUP BY 1`)
      .map((record) => [record.id, record]),
  );
