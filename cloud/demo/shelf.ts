import type { Dice } from '#lib/dice.ts';
import { type DemoGood, demoGood, type Pack, packOf } from './goods.ts';
import { baseQuantity, type SoldLine } from './past-sales.ts';

const DAILY_NEEDS = 'NP-101 NP-105 NP-113 NP-117 NP-119 NP-124 NP-125 NP-127 NP-132 NP-137 NP-144 NP-146 NP-150 NP-156';

/** What stands lower than this today has not been restocked since the business opened. */
const RESTOCKED_FROM = 60;

const MOST_OF_A_LINE = 12;

/** A shop floor, as the planned sales and deliveries leave it. */
export interface Shelf {
  place: string;
  /** What sells often is there several times. */
  goods: DemoGood[];
  today: Map<string, number>;
  /** In base units, since the last delivery. */
  sold: Map<string, number>;
}

export function shelfOf(place: string, stock: [sku: string, quantity: number][]): Shelf {
  const goods = stock.map(([sku]) => demoGood(sku));
  const popular = goods.filter(({ sku }) => DAILY_NEEDS.includes(sku));
  return { place, goods: [...goods, ...popular, ...popular], today: new Map(stock), sold: new Map() };
}

const isRestocked = ({ today }: Shelf, sku: string) => (today.get(sku) ?? 0) >= RESTOCKED_FROM;

/** Half of today's stock may go between two deliveries, so that no shelf was ever short. */
const roomFor = (shelf: Shelf, sku: string): number =>
  isRestocked(shelf, sku) ? (shelf.today.get(sku) ?? 0) / 2 - (shelf.sold.get(sku) ?? 0) : MOST_OF_A_LINE;

export function take(shelf: Shelf, lines: SoldLine[]): void {
  for (const line of lines) shelf.sold.set(line[0], (shelf.sold.get(line[0]) ?? 0) + baseQuantity(line));
}

const piece = (good: DemoGood): Pack[] => [packOf(good)];
const wholesale = (good: DemoGood): Pack[] => (good.packs.length > 0 ? good.packs : piece(good));

export function fillBasket(dice: Dice, shelf: Shelf, budgetCents: number, isWholesale: boolean): SoldLine[] {
  const lines = new Map<string, SoldLine>();
  const count = dice.between(1, 4);
  for (let tries = 0; tries < 12 && lines.size < count; tries += 1) {
    const good = dice.pick(shelf.goods);
    const [unit, size, price] = dice.pick(isWholesale ? wholesale(good) : piece(good));
    const room = Math.floor(roomFor(shelf, good.sku) / size);
    const most = Math.min(Math.floor(budgetCents / count / price), room, MOST_OF_A_LINE);
    if (most > 0) lines.set(good.sku, [good.sku, dice.between(Math.ceil(most / 2), most), unit]);
  }
  return [...lines.values()];
}

/** Whole packs, once a quarter of a shelf has gone. */
export function refill(shelf: Shelf): SoldLine[] {
  return [...shelf.sold].flatMap(([sku, sold]): SoldLine[] => {
    const [unit, size] = demoGood(sku).packs.at(-1) ?? packOf(demoGood(sku));
    const isDue = isRestocked(shelf, sku) && sold >= (shelf.today.get(sku) ?? 0) / 4;
    const quantity = isDue ? Math.floor(sold / size) : 0;
    if (quantity <= 0) return [];
    shelf.sold.set(sku, sold - quantity * size);
    return [[sku, quantity, unit]];
  });
}
