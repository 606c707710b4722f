/*
 * Keeps the product being edited in module-level objects that are changed in place: the list of
 * units, its base unit and the screen state. `state.selected` points at an object in `units`, so
 * an edit to it shows wherever the list is read. Of the functions here, only the delayed step of
 * `saveWays` calls `redraw` itself.
 */
import { amount, leading, sameName } from '../shared/numbers.ts';
import { redraw, scrollToTop, toaster } from '../shared/page.tsx';
import { type DiscountMode, newTier } from '../shared/tiers.ts';
import { isBase, makeBase, makeUnit, remove, type Unit } from '../shared/units.ts';

type View = 'about' | 'price' | 'units' | 'stock';

const TIER_FACTOR = 0.95;
const SAVED_PAUSE_MS = 350;

export const base = makeBase('Bottle', '18', '14.2');
const pack = makeUnit('Pack', {
  cost: '78',
  sell: '102',
  max: '12',
  vol: true,
  tiers: [newTier(3, 97), newTier(6, 92)],
});
export const units = [base, pack, makeUnit('Crate', { qty: '24', cost: '300', sell: '396', pos: false, moq: '2' })];

export const state = {
  view: 'about' as View,
  /** The price screen's fields have nothing to do with the base unit's. */
  sell: '18.00',
  cost: '14.20',
  selected: pack,
  discountMode: 'percent' as DiscountMode,
  isAdding: false,
  search: '',
  /** The ways to sell as they were last saved. */
  summary: [] as { id: string; text: string }[],
};

export const toast = toaster(1800);

export const basePlural = () => `${base.name}s`;

/**
 * A zero price gives 0.0% instead of a division by zero; 18 against a cost of 14.2 gives 21.1%.
 */
export const marginText = (price: number, cost: number) =>
  `${(price > 0 ? ((price - cost) / price) * 100 : 0).toFixed(1)}%`;

export function setScreen(view: View): void {
  state.view = view;
  scrollToTop();
}

export function isLargestBuyUnit(unit: Unit): boolean {
  // The sort is stable, so of two equal quantities the earlier in `units` wins; with no buying
  // unit `largest` is undefined.
  const [largest] = units.filter(({ buy }) => buy).toSorted((a, b) => leading(b.qty) - leading(a.qty));
  return largest === unit;
}

export function addUnit(name: string): void {
  let unit = units.find((each) => sameName(each.name, name));
  if (!unit) {
    unit = makeUnit(name);
    const factor = leading(unit.qty);
    units.push(
      Object.assign(unit, { cost: String(amount(base.cost) * factor), sell: String(amount(base.sell) * factor) }),
    );
  }
  Object.assign(state, { selected: unit, isAdding: false });
  toast(`${name} added`);
}

export function deleteUnit(unit: Unit): void {
  remove(units, unit);
  // Otherwise the editor would go on showing a unit that has left the list.
  state.selected = base;
  toast(`${unit.name} removed`);
}

export function addTier({ tiers, moq, sell }: Unit): void {
  const last = tiers.at(-1);
  // With a minimum order of 1, the first tier starts at 2; after a tier at 6 for 92, the next
  // starts at 7 for 87.4.
  const min = leading(moq) + (last?.min ?? 1);
  tiers.push(newTier(min, Math.max(0, (last?.price ?? amount(sell)) * TIER_FACTOR)));
}

export function suggestTiers(unit: Unit): void {
  const [min, price] = [leading(unit.moq), amount(unit.sell)];
  // Replaces any earlier tiers. A minimum of 2 and a price of 396 give 3 for 376.2 and 5 for
  // 356.4.
  unit.tiers = [newTier(min + 1, price * TIER_FACTOR), newTier(min + 1 + Math.max(2, min), price * 0.9)];
  toast('Suggested two price breaks');
}

export function saveWays(): void {
  state.summary = units.map((unit) => ({
    id: unit.id,
    text: `✓ ${unit.name} · ${isBase(unit) ? 'regular' : `${unit.qty} ${basePlural()}`}`,
  }));
  toast('Ways to sell saved');
  setTimeout(() => {
    setScreen('price');
    redraw();
  }, SAVED_PAUSE_MS);
}
