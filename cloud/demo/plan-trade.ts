// Two months of an ordinary provisions shop, thrown with dice that fall alike all day. It only plans: the seeds record it.
import { createDice, type Dice } from '#lib/dice.ts';
import { DAY_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { clamp, sumBy } from '#lib/values.ts';
import { floorId } from '../stock/locations.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, type DemoOutletKey, type DemoPersonKey } from './business.ts';
import { DEMO_GOODS, demoGood, packOf, TAFO_GOODS } from './goods.ts';
import type { PastSale, SoldLine } from './past-sales.ts';
import { planRounds } from './plan-rounds.ts';
import { BUYERS } from './seed-customers.ts';
import { fillBasket, refill, type Shelf, shelfOf, take } from './shelf.ts';
import type { Timeline } from './timeline.ts';
import type { PastPayment, Trade } from './trade.ts';

/** From Sunday on: how many customers come, against an ordinary day. */
const BUSTLE = [0.1, 1, 0.85, 0.9, 1, 1.35, 1.6];

/**
 * An hour listed twice is twice as likely to be picked, which makes the morning and the late
 * afternoon busy.
 */
const HOURS = [7, 8, 8, 9, 9, 10, 11, 12, 13, 14, 15, 15, 16, 16, 17, 17, 18];

interface Till {
  customersADay: number;
  walkIn: string;
  /** What a passer-by spends, in cedis. */
  purse: [least: number, most: number];
  cashiers: DemoPersonKey[];
}

const TILLS: Record<DemoOutletKey, Till> = {
  adum: {
    customersADay: 8,
    walkIn: 'walkin',
    purse: [15, 220],
    cashiers: ['akosua', 'akosua', 'akosua', 'akosua', 'kwabena', 'kwabena', 'abena'],
  },
  tafo: { customersADay: 3, walkIn: 'tafo-walkin', purse: [15, 130], cashiers: ['kwabena', 'kwabena', 'abena'] },
};

/**
 * Numbered as getUTCDay does. A weekday modulo SATURDAY is zero for both Sunday (0) and Saturday
 * (6), which is how planTrade keeps the van's round to Monday through Friday.
 */
const [MONDAY, THURSDAY, SATURDAY] = [1, 4, 6];

/** So many bills of last month are still half unpaid. */
const SLOW_PAYERS = 2;

export interface Planner {
  dice: Dice;
  trade: Trade;
  shelves: Record<DemoOutletKey, Shelf>;
  /** Plans an order as far as it has come by now, with its payment at the door. */
  orderOf(sale: PastSale, daysAgo: number): void;
  pay(payment: PastPayment): void;
}

/**
 * At list prices, with the price of the pack and not of its base units: one Sack of NP-105 counts
 * 62000, not 50 × 1400.
 */
const totalOf = (lines: SoldLine[]) =>
  sumBy(lines, ([sku, quantity, unit]) => quantity * packOf(demoGood(sku), unit)[2]);

function createPlanner(time: Timeline): Planner & { isPast(daysAgo: number, hour: number): boolean } {
  // All planning draws from this one generator in turn, so adding or removing a throw anywhere
  // changes what follows it.
  const dice = createDice(Math.floor(time.startMs / DAY_MS));
  const now = new Date(time.startMs);
  // Counts back to the first day of last month: on 15 March of a common year that is 28 + 14 = 42
  // days. In January the month becomes -1, which Date.UTC reads as December of the year before.
  const days = (time.daysAgo(0, 0) - Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - 1, 1)) / DAY_MS;
  const trade: Trade = { days, sales: [], returns: [], payments: [], deliveries: [], visits: [] };
  const shelves = {
    adum: shelfOf(
      floorId(DEMO_OUTLETS.adum.id),
      DEMO_GOODS.map(({ sku, stock }) => [sku, stock]),
    ),
    tafo: shelfOf(
      floorId(DEMO_OUTLETS.tafo.id),
      TAFO_GOODS.map(([sku, , stock]) => [sku, stock]),
    ),
  };
  // The ten minutes keep planned events clear of the present moment. A negative `daysAgo` lies
  // ahead and is never past, and `pay` relies on that to drop payments that are still to come.
  const isPast = (daysAgo: number, hour: number) => time.daysAgo(daysAgo, hour) < time.startMs - 10 * MINUTE_MS;
  const pay = (payment: PastPayment) => {
    if (isPast(payment.daysAgo, payment.hour)) trade.payments.push(payment);
  };

  // One counter serves all lists of stages, so open orders take turns instead of all standing at
  // the same point.
  let openOrders = 0;
  const nextOf = (stages: string[]) => stages[openOrders++ % stages.length];

  function orderOf(sale: PastSale, daysAgo: number): void {
    const isNextDaySunday = new Date(time.daysAgo(daysAgo - 1)).getUTCDay() === 0;
    // Nothing is delivered on a Sunday: an order taken on Saturday 5 days ago arrives on Monday, 3
    // days ago. The halved throw gives a time between 10:00 and 16:00.
    const [arrived, hour] = [daysAgo - (isNextDaySunday ? 2 : 1), dice.between(20, 32) / 2];
    if (daysAgo === 0) {
      // Nothing has been taken off the shelf for it.
      trade.sales.push({ ...sale, stage: nextOf(['placed', 'processing', 'packing']), from: null, dueInDays: 1 });
      return;
    }
    const isDelivered = daysAgo > 1 && isPast(arrived, hour);
    // `dueInDays` counts from today, so an order of 5 days ago was promised for -4, the day after
    // it was placed, even if a Sunday delayed it.
    const order = isDelivered
      ? { ...sale, stage: 'delivered', dueInDays: 1 - daysAgo, deliveredAt: toIso(time.daysAgo(arrived, hour)) }
      : { ...sale, stage: nextOf(['shipped', 'packed']), dueInDays: 0 };
    // Delivered or on its way, the goods have left Adum's shelf; only a delivered order has been
    // paid for.
    trade.sales.push(order);
    take(shelves.adum, sale.lines);
    if (isDelivered) pay({ sale: order, type: 'payment', daysAgo: arrived, hour });
  }
  return { dice, trade, shelves, orderOf, pay, isPast };
}

function planDelivery({ trade }: Planner, shelf: Shelf, daysAgo: number): void {
  const lines = refill(shelf);
  // Goes by how the shelf label begins, so renaming a shelf in SHELVES can move its goods to the
  // other supplier.
  const isGrain = ([sku]: SoldLine) => /^(Rice|Flour|Oils)/.test(demoGood(sku).shelf);
  const { warehouseId } = DEMO_BUSINESS;
  const bySupplier = { ashanti: lines.filter(isGrain), tema: lines.filter((line) => !isGrain(line)) };
  for (const [supplier, own] of Object.entries(bySupplier))
    if (own.length > 0) trade.deliveries.push({ supplier, to: warehouseId, lines: own, daysAgo, hour: 6 });
  // The same lines pass through the warehouse: in from the suppliers at 6:00, out to the shop at
  // 6:45. The later hour makes sure they are there before they leave.
  if (lines.length > 0) trade.deliveries.push({ from: warehouseId, to: shelf.place, lines, daysAgo, hour: 6.75 });
}

/**
 * Returns the function that plans one customer at a till. What it remembers about buyers and bills
 * builds up from sale to sale, so it must be called with the oldest day first.
 */
function planTill(planner: ReturnType<typeof createPlanner>) {
  const { dice, trade, shelves, orderOf, pay, isPast } = planner;
  const lastSeen = new Map<string, number>();
  /** The day on which a customer's bill is paid. One at a time keeps everybody within their limit. */
  const owesUntil = new Map<string, number>();
  let slowPayers = 0;

  function planReturn(sale: PastSale, daysAgo: number): void {
    const [line] = sale.lines;
    // The goods come back at 12:15 on the day after the sale, so that moment must have passed.
    if (!line || daysAgo === 0 || !isPast(daysAgo - 1, 12.25)) return;
    const back: SoldLine = [line[0], 1, line[2]];
    trade.returns.push({ key: `return:${sale.key}`, sale, line: back, daysAgo: daysAgo - 1, hour: 12.25 });
    // A negative quantity puts the unit back on the shelf.
    take(shelves.adum, [[line[0], -1, line[2]]]);
  }

  function planBill(sale: PastSale, daysAgo: number): void {
    // Days are planned from the oldest on, so the first two bills older than 32 days become the
    // slow ones.
    const isSlow = daysAgo > 32 && slowPayers < SLOW_PAYERS;
    if (isSlow) slowPayers += 1;
    // A bill of 4 to 13 days ago is often settled today; the others 3 to 16 days after the sale. A
    // result below zero lies ahead, and `pay` then leaves the bill open.
    const paidOn = daysAgo > 3 && daysAgo < 14 && dice.chance(0.6) ? 0 : daysAgo - dice.between(3, 16);
    // With -1 a slow payer gets no more credit, since no day planned here is below that.
    owesUntil.set(sale.customer, isSlow ? -1 : paidOn);
    pay({ sale, type: dice.pick(['payment', 'payment', 'mobile_money']), daysAgo: paidOn, hour: 11.5, isHalf: isSlow });
  }

  return (outlet: DemoOutletKey, daysAgo: number, hour: number): void => {
    const { walkIn, purse, cashiers } = TILLS[outlet];
    const buyers = outlet === 'adum' ? BUYERS.filter((buyer) => lastSeen.get(buyer) !== daysAgo) : [];
    const isKnown = buyers.length > 0 && dice.chance(0.45);
    const customer = isKnown ? dice.pick(buyers) : walkIn;
    const budget = isKnown ? dice.between(300, 1800) : dice.between(...purse);
    const lines = fillBasket(dice, shelves[outlet], budget * 100, isKnown);
    if (lines.length === 0) return;

    lastSeen.set(customer, daysAgo);
    const key = `${outlet}:${daysAgo}:${trade.sales.length}`;
    const cashier = dice.pick(cashiers);
    const sale: PastSale = { key, daysAgo, hour, outlet, customer, cashier, lines, method: 'cash', from: 'floor' };
    // orderOf pushes the sale and empties the shelf itself, so the branch returns before the lines
    // below would do both again.
    if (isKnown && dice.chance(daysAgo < 2 ? 0.5 : 0.2)) {
      orderOf({ ...sale, method: 'cod' }, daysAgo);
      return;
    }

    // Pushed before its method is settled: the branches below change this same object, so the
    // trade sees their result.
    trade.sales.push(sale);
    take(shelves[outlet], lines);
    // Credit returns on the day after the payment: a bill paid 12 days ago allows a new one from
    // 11 days ago. A buyer without a bill passes through Infinity.
    const hasCredit = isKnown && (owesUntil.get(customer) ?? Infinity) > daysAgo;
    if (hasCredit && dice.chance(0.3)) {
      sale.method = 'on_account';
      planBill(sale, daysAgo);
    } else if (hasCredit && dice.chance(0.1)) {
      const chequeNumber = String(4000 + trade.sales.length).padStart(6, '0');
      Object.assign(sale, { method: 'cheque', chequeNumber, dueInDays: 2 - daysAgo });
    } else {
      if (dice.chance(0.28)) Object.assign(sale, { method: 'mobile_money', isHeld: true });
      // The Guest House has its partner's coupon.
      if (customer === 'boadi') sale.couponCents = Math.round(totalOf(lines) / 20);
      else if (isKnown && lines.length === 1 && dice.chance(0.3)) sale.agreedOffCents = dice.pick([200, 500, 1000]);
      else if (outlet === 'adum' && sale.method === 'cash' && dice.chance(daysAgo === 1 ? 0.4 : 0.03))
        planReturn(sale, daysAgo);
    }
  };
}

export function planTrade(time: Timeline): Trade {
  const planner = createPlanner(time);
  const { dice, trade, shelves, isPast } = planner;
  const [sellAt, sendOut] = [planTill(planner), planRounds(planner)];

  // Oldest day first, because shelves run down and debts build up as the days go by, and within a
  // day the delivery comes before the sales it supplies.
  for (let daysAgo = trade.days; daysAgo >= 0; daysAgo -= 1) {
    const weekday = new Date(time.daysAgo(daysAgo)).getUTCDay();
    if ([MONDAY, THURSDAY].includes(weekday) && isPast(daysAgo, 7))
      for (const shelf of Object.values(shelves)) planDelivery(planner, shelf, daysAgo);
    // Yesterday's round is among the sales that are always there.
    if (daysAgo > 1 && weekday % SATURDAY > 0) sendOut(daysAgo);
    for (const outlet of ['adum', 'tafo'] as const) {
      // Up to a fifth more or less than usual. On a Sunday Adum's 8 customers shrink to between
      // 0.64 and 0.96, which rounds to one, and Tafo's 3 round to none.
      const bustle = (BUSTLE[weekday] ?? 1) * (dice.between(80, 120) / 100);
      for (let n = Math.round(TILLS[outlet].customersADay * bustle); n > 0; n -= 1) {
        const hour = clamp(dice.pick(HOURS) + dice.between(0, 59) / 60, 7.25, 18.9);
        if (isPast(daysAgo, hour)) sellAt(outlet, daysAgo, hour);
      }
    }
  }
  return trade;
}
