// Two months of an ordinary provisions shop, thrown with dice that are the same all day. Only plans: the seeds carry it out.
import { createDice, type Dice } from '#lib/dice.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { clamp, sumBy } from '#lib/values.ts';
import { floorId } from '../stock/locations.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, type DemoOutletKey, type DemoPersonKey } from './business.ts';
import { DEMO_GOODS, type DemoGood, demoGood, type Pack, packOf, TAFO_GOODS } from './goods.ts';
import { baseQuantity, type PastSale, type SoldLine } from './past-sales.ts';
import { BUYERS } from './seed-customers.ts';
import { ROUTE } from './seed-field.ts';
import type { Timeline } from './timeline.ts';
import type { PastPayment, Trade } from './trade.ts';

/** From Sunday on: how many customers come, against an ordinary day. */
const BUSTLE = [0.1, 1, 0.85, 0.9, 1, 1.35, 1.6];

const CUSTOMERS_A_DAY = { adum: 9, tafo: 3 };

const HOURS = [7, 8, 8, 9, 9, 10, 11, 12, 13, 14, 15, 15, 16, 16, 17, 17, 18];

const CASHIERS: Record<DemoOutletKey, DemoPersonKey[]> = {
  adum: ['akosua', 'akosua', 'akosua', 'akosua', 'kwabena', 'kwabena', 'abena'],
  tafo: ['kwabena', 'kwabena', 'abena'],
};

const DAILY_NEEDS = 'NP-101 NP-105 NP-113 NP-117 NP-119 NP-124 NP-125 NP-127 NP-132 NP-137 NP-144 NP-146 NP-150 NP-156';

/** What stands lower than this today has not been restocked since the business opened. */
const RESTOCKED_FROM = 60;

const WAREHOUSE_DAYS = [1, 4];

const NO_SALE_REASONS = ['sufficient_stock', 'sufficient_stock', 'owner_absent', 'insufficient_funds', 'store_closed'];

const VAN_LOADS: SoldLine[] = [
  ['NP-137', 1, 'Carton'],
  ['NP-125', 6, 'Roll'],
  ['NP-127', 4, 'Roll'],
  ['NP-117', 30],
  ['NP-124', 16],
  ['NP-156', 8],
];

interface Shelf {
  place: string;
  goods: DemoGood[];
  today: Map<string, number>;
  /** In base units, since the last delivery. */
  sold: Map<string, number>;
}

function shelfOf(place: string, stock: [sku: string, quantity: number][]): Shelf {
  const goods = stock.map(([sku]) => demoGood(sku));
  const popular = goods.filter(({ sku }) => DAILY_NEEDS.includes(sku));
  return { place, goods: [...goods, ...popular, ...popular], today: new Map(stock), sold: new Map() };
}

const isRestocked = ({ today }: Shelf, sku: string) => (today.get(sku) ?? 0) >= RESTOCKED_FROM;

/** Half of today's stock may go between two deliveries, so that no shelf was ever short. */
const roomFor = (shelf: Shelf, sku: string): number =>
  isRestocked(shelf, sku) ? (shelf.today.get(sku) ?? 0) / 2 - (shelf.sold.get(sku) ?? 0) : 12;

function take(shelf: Shelf, lines: SoldLine[]): void {
  for (const line of lines) shelf.sold.set(line[0], (shelf.sold.get(line[0]) ?? 0) + baseQuantity(line));
}

function basketFrom(dice: Dice, shelf: Shelf, budgetCents: number, packs: (good: DemoGood) => Pack[]): SoldLine[] {
  const lines = new Map<string, SoldLine>();
  const count = dice.between(1, 4);
  for (let tries = 0; tries < 12 && lines.size < count; tries += 1) {
    const good = dice.pick(shelf.goods);
    const [unit, size, price] = dice.pick(packs(good));
    const most = Math.min(Math.floor(budgetCents / count / price), Math.floor(roomFor(shelf, good.sku) / size), 12);
    if (most > 0) lines.set(good.sku, [good.sku, dice.between(Math.ceil(most / 2), most), unit]);
  }
  return [...lines.values()];
}

const retail = (good: DemoGood): Pack[] => [packOf(good)];
const wholesale = (good: DemoGood): Pack[] => (good.packs.length > 0 ? good.packs : retail(good));

const totalOf = (lines: SoldLine[]) =>
  sumBy(lines, ([sku, quantity, unit]) => quantity * packOf(demoGood(sku), unit)[2]);

function restock(trade: Trade, shelf: Shelf, daysAgo: number): void {
  const lines: SoldLine[] = [];
  for (const [sku, sold] of shelf.sold) {
    const good = demoGood(sku);
    const [unit, size] = good.packs.at(-1) ?? packOf(good);
    const quantity = isRestocked(shelf, sku) ? Math.floor(sold / size) : 0;
    if (quantity === 0) continue;
    lines.push([sku, quantity, unit]);
    shelf.sold.set(sku, sold - quantity * size);
  }
  const isGrain = ([sku]: SoldLine) => /^(Rice|Flour|Oils)/.test(demoGood(sku).shelf);
  const { warehouseId } = DEMO_BUSINESS;
  for (const [supplier, own] of [
    ['ashanti', lines.filter(isGrain)],
    ['tema', lines.filter((line) => !isGrain(line))],
  ] as const) {
    if (own.length > 0) trade.deliveries.push({ supplier, to: warehouseId, lines: own, daysAgo, hour: 6 });
  }
  if (lines.length > 0) trade.deliveries.push({ from: warehouseId, to: shelf.place, lines, daysAgo, hour: 6.75 });
}

/** The stage that an order has reached by now. Nothing is delivered on a Sunday. */
function stageOf(dice: Dice, time: Timeline, daysAgo: number): Partial<PastSale> {
  if (daysAgo === 0) return { stage: dice.pick(['placed', 'placed', 'processing']), from: null, dueInDays: 1 };
  if (daysAgo === 1) return { stage: dice.pick(['packed', 'shipped']), dueInDays: 0 };
  const isSunday = new Date(time.daysAgo(daysAgo - 1)).getUTCDay() === 0;
  const deliveredMs = time.daysAgo(daysAgo - (isSunday ? 2 : 1), dice.between(20, 32) / 2);
  return deliveredMs < time.startMs
    ? { stage: 'delivered', dueInDays: 1 - daysAgo, deliveredAt: toIso(deliveredMs) }
    : { stage: 'shipped', dueInDays: 0 };
}

export function planTrade(time: Timeline): Trade {
  const dice = createDice(Math.floor(time.startMs / DAY_MS));
  const today = new Date(time.startMs);
  const days = (time.daysAgo(0, 0) - Date.UTC(today.getUTCFullYear(), today.getUTCMonth() - 1, 1)) / DAY_MS;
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
  /** One unpaid bill a customer keeps everybody within their limit. */
  const owing = new Map<string, number>();

  const isPast = (daysAgo: number, hour: number) => time.daysAgo(daysAgo, hour) < time.startMs - HOUR_MS / 6;
  const pay = (payment: PastPayment) => {
    if (isPast(payment.daysAgo, payment.hour)) trade.payments.push(payment);
  };

  function sellTo(outlet: DemoOutletKey, daysAgo: number, hour: number): void {
    const shelf = shelves[outlet];
    const isKnown = outlet === 'adum' && dice.chance(0.45);
    const customer = isKnown ? dice.pick(BUYERS) : outlet === 'adum' ? 'walkin' : 'tafo-walkin';
    const budget = isKnown ? dice.between(300, 1800) * 100 : dice.between(15, outlet === 'adum' ? 220 : 60) * 100;
    const lines = basketFrom(dice, shelf, budget, isKnown ? wholesale : retail);
    if (lines.length === 0) return;

    const key = `${outlet}:${daysAgo}:${trade.sales.length}`;
    const isPaidByPhone = dice.chance(0.28);
    const sale: PastSale = {
      ...{ key, daysAgo, hour, outlet, customer, lines, from: 'floor' },
      cashier: dice.pick(CASHIERS[outlet]),
      method: isPaidByPhone ? 'mobile_money' : 'cash',
      isHeld: isPaidByPhone,
    };
    const isFree = isKnown && (owing.get(customer) ?? Infinity) > daysAgo;
    if (isKnown && dice.chance(daysAgo < 2 ? 0.5 : 0.2))
      Object.assign(sale, { method: 'cod', isHeld: false }, stageOf(dice, time, daysAgo));
    else if (isFree && dice.chance(0.3)) Object.assign(sale, { method: 'on_account', isHeld: false });
    else if (isFree && dice.chance(0.1)) {
      const chequeNumber = String(4000 + trade.sales.length).padStart(6, '0');
      Object.assign(sale, { method: 'cheque', isHeld: false, chequeNumber, dueInDays: 2 - daysAgo });
    } else if (isKnown && lines.length === 1 && dice.chance(0.3)) sale.agreedOffCents = dice.pick([200, 500, 1000]);
    // The Guest House has its partner's coupon.
    if (customer === 'boadi' && ['cash', 'mobile_money'].includes(sale.method))
      sale.couponCents = Math.round(totalOf(lines) / 20);
    trade.sales.push(sale);
    if (sale.from) take(shelf, lines);

    const paidIn = daysAgo > 3 && daysAgo < 14 && dice.chance(0.3) ? daysAgo : dice.between(3, 16);
    if (sale.method === 'on_account') {
      owing.set(customer, dice.chance(0.06) ? 0 : daysAgo - paidIn);
      if (owing.get(customer) !== 0)
        pay({ sale, type: dice.pick(['payment', 'payment', 'mobile_money']), daysAgo: daysAgo - paidIn, hour: 11.5 });
    }
    if (sale.deliveredAt) {
      const ms = Date.parse(sale.deliveredAt);
      const ago = Math.round((time.daysAgo(0, 0) - (ms - (ms % DAY_MS))) / DAY_MS);
      pay({ sale, type: 'payment', daysAgo: ago, hour: (ms % DAY_MS) / HOUR_MS });
    }
    const [line] = lines;
    if (
      sale.method === 'cash' &&
      outlet === 'adum' &&
      line &&
      !sale.agreedOffCents &&
      dice.chance(daysAgo === 1 ? 0.2 : 0.025)
    ) {
      const back = { daysAgo: Math.max(0, daysAgo - 1), hour: 12.25 };
      const returned: SoldLine = [line[0], 1, line[2]];
      if (daysAgo > 0 && isPast(back.daysAgo, back.hour)) {
        trade.returns.push({ ...back, key: `return:${key}`, sale, line: returned });
        take(shelf, [[line[0], -1, line[2]]]);
      }
    }
  }

  function sendOut(daysAgo: number): void {
    const loaded = new Map<string, SoldLine>();
    Object.entries(ROUTE).forEach(([customer, planned]) => {
      if (dice.chance(0.12)) return;
      const hour = Number.parseInt(planned, 10) + dice.between(0, 45) / 60;
      const id = `${customer}:${daysAgo}`;
      const [sku, quantity, unit] = dice.pick(VAN_LOADS);
      const isSold = !loaded.has(sku) && dice.chance(0.7);
      trade.visits.push({
        ...{ key: customer, id, daysAgo, hour },
        ...(!isSold && { unproductive_reason: dice.pick(NO_SALE_REASONS) }),
      });
      if (!isSold) return;
      loaded.set(sku, [sku, quantity, unit]);
      trade.sales.push({
        ...{ key: `van:${id}`, daysAgo, hour: hour + 0.2, customer, visit: id, from: 'van' },
        ...{ method: 'cash', lines: [[sku, quantity, unit]] },
      });
    });
    const lines = [...loaded.values()];
    if (lines.length === 0) return;
    trade.deliveries.push({ from: shelves.adum.place, to: DEMO_BUSINESS.vanId, lines, daysAgo, hour: 7.75 });
    take(shelves.adum, lines);
  }

  for (let daysAgo = days; daysAgo >= 0; daysAgo -= 1) {
    const weekday = new Date(time.daysAgo(daysAgo)).getUTCDay();
    if (WAREHOUSE_DAYS.includes(weekday) && isPast(daysAgo, 7))
      for (const shelf of Object.values(shelves)) restock(trade, shelf, daysAgo);
    // Yesterday's round is among the sales that are always there.
    if (daysAgo > 1 && weekday % 6 > 0) sendOut(daysAgo);
    for (const outlet of ['adum', 'tafo'] as const) {
      const customers = Math.round(CUSTOMERS_A_DAY[outlet] * (BUSTLE[weekday] ?? 1) * (dice.between(80, 120) / 100));
      for (let n = 0; n < customers; n += 1) {
        const hour = clamp(dice.pick(HOURS) + dice.between(0, 59) / 60, 7.25, 18.9);
        if (isPast(daysAgo, hour)) sellTo(outlet, daysAgo, hour);
      }
    }
  }
  return trade;
}
