// A way to sell a product: its base unit, or a pack of them.
import { amount, sameName } from './numbers.ts';
import { type DiscountMode, newTier, nextTierMin, type Tier, tierPrice } from './tiers.ts';

export type PriceKind = 'cost' | 'sell';
export const PRICE_KINDS: readonly PriceKind[] = ['cost', 'sell'];

/** Numbers are kept as they were typed. */
export interface Unit {
  id: string;
  name: string;
  /** Base units in one pack. */
  qty: string;
  sell: string;
  cost: string;
  /** Typed over, so no longer following the base unit. */
  sellManual: boolean;
  costManual: boolean;
  pos: boolean;
  mkt: boolean;
  moq: string;
  max: string;
  maxOn: boolean;
  frac: boolean;
  buy: boolean;
  sellOn: boolean;
  vol: boolean;
  discMode: DiscountMode;
  disc: string;
  tiers: Tier[];
}

let made = 0;

export const makeUnit = (name: string, fields: Partial<Unit> = {}): Unit => ({
  id: `u${++made}`,
  name,
  qty: sameName(name, 'dozen') ? '12' : '6',
  sell: '',
  cost: '',
  sellManual: false,
  costManual: false,
  pos: true,
  mkt: true,
  moq: '1',
  max: '',
  maxOn: false,
  frac: false,
  buy: true,
  sellOn: true,
  vol: false,
  discMode: 'percent',
  disc: '5',
  tiers: [],
  ...fields,
});

export const makeBase = (name: string, sell: string, cost: string): Unit =>
  makeUnit(name, { id: 'base', qty: '1', sell, cost });

export const isBase = (unit: Unit): boolean => unit.id === 'base';

export const maximumOf = ({ max }: Unit): number | null =>
  Number.isFinite(Number.parseFloat(max)) ? amount(max) : null;

export const presetsOf = (unit: Unit): number[] => [1, 5, isBase(unit) ? 10 : 20];

/** An emptied field hands the price back to the base unit. */
export function typePrice(unit: Unit, kind: PriceKind, text: string): void {
  unit[kind] = text;
  unit[`${kind}Manual`] = text.trim() !== '';
}

export function appendTier(unit: Unit): void {
  const previous = unit.tiers.at(-1)?.price ?? amount(unit.sell);
  unit.tiers.push(newTier(nextTierMin(unit.tiers, unit.moq), tierPrice(previous, unit.discMode, amount(unit.disc))));
}

export function switchVolume(unit: Unit): void {
  unit.vol = !unit.vol;
  unit.tiers = [];
  if (unit.vol) appendTier(unit);
}

export function remove<T>(list: T[], item: T): void {
  list.splice(list.indexOf(item), 1);
}

export const hasName = (units: readonly Unit[], name: string): boolean =>
  units.some((unit) => sameName(unit.name, name));

export const withRecent = (recent: readonly string[], name: string): string[] =>
  [name, ...recent.filter((other) => !sameName(other, name))].slice(0, 12);

/** The first three names of the pool that no unit has. */
export const quickPicks = (pool: readonly string[], units: readonly Unit[]): string[] =>
  pool
    .filter((name, index) => !hasName(units, name) && pool.findIndex((other) => sameName(other, name)) === index)
    .slice(0, 3);

export interface CatalogUnit {
  name: string;
  abbr: string;
}

/** From "Piece pc, Bottle btl". */
export const catalogOf = (list: string): CatalogUnit[] =>
  list.split(/,\s*/).map((entry) => {
    const [name = '', abbr = ''] = entry.split(' ');
    return { name, abbr };
  });
