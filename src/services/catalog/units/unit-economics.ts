// What a unit costs and earns. Names that end in Cents take cents; the others take amounts as they are typed.

export interface Economics {
  costPerBaseCents: number | null;
  profitPerBaseCents: number | null;
  /** Profit over cost. */
  marginPercent: number | null;
}

const isPositive = (value: number | null | undefined): value is number => Number.isFinite(value) && Number(value) > 0;

export const computeCostPerBaseCents = (buyCostCents: number | null | undefined, factor: number | null | undefined) =>
  isPositive(buyCostCents) && isPositive(factor) ? Math.round(buyCostCents / factor) : null;

export function computeEconomics(product: {
  basePriceCents: number;
  purchaseUnit: { buyCostCents: number | null; conversionFactor: number } | null;
}): Economics {
  const cost = computeCostPerBaseCents(product.purchaseUnit?.buyCostCents, product.purchaseUnit?.conversionFactor);
  if (cost === null) return { costPerBaseCents: null, profitPerBaseCents: null, marginPercent: null };
  const profit = product.basePriceCents - cost;
  return { costPerBaseCents: cost, profitPerBaseCents: profit, marginPercent: cost ? (profit / cost) * 100 : null };
}

/** Against buying singles. */
export const computeSavingsCents = (basePriceCents: number, units: number, packPriceCents: number): number =>
  basePriceCents * units - packPriceCents;

export const formatCents = (cents: number | null | undefined): string =>
  (Number.isFinite(cents) ? Number(cents) / 100 : 0).toFixed(2);

/** The margin is profit over price, the markup profit over cost. */
export function computeUnitMargin(sell: number | null, cost: number | null) {
  if (!isPositive(sell) || !isPositive(cost)) return null;
  const profit = sell - cost;
  return { profit, marginPct: (profit / sell) * 100, markupPct: (profit / cost) * 100 };
}

export const autoPackAmount = (baseAmount: number | null, units: number | null): number | null =>
  isPositive(baseAmount) && isPositive(units) ? baseAmount * units : null;

/** One digit too many makes an amount ten times larger. */
const SUSPECT_FACTOR = 5;

export const isBigChange = (before: number | null | undefined, after: number | null | undefined): boolean =>
  isPositive(before) && isPositive(after) && (after >= before * SUSPECT_FACTOR || after * SUSPECT_FACTOR <= before);

/** In cents, of one base unit. */
export interface NewCost {
  cost: number;
  /** Null where none was known. */
  last: number | null;
  price: number | null;
}

/** Above what the goods sell for, or far from what they cost until now. */
export const isDoubtfulCost = ({ cost, last, price }: NewCost): boolean =>
  isBigChange(last, cost) || (isPositive(price) && cost > Math.max(price, last ?? 0));
