/*
 * Holds the form's values as text, with the functions that keep the derived ones in step. Simple
 * prices flow into base prices, and base cost times factor flows into the pack cost until one is
 * typed.
 */
import { leading } from '../shared/numbers.ts';
import { scrollToTop } from '../shared/page.tsx';

export const state = {
  step: 1,
  showsUnits: false,
  name: 'Box',
  /** The seed has a plural; a unit that is picked later stands as the list spells it. */
  names: 'Boxes',
  stockPackName: 'Packs',
  simpleSell: '15.00',
  simpleCost: '10.00',
  baseSell: '15.00',
  baseCost: '10.00',
  packName: 'Pack',
  factor: '2',
  packCost: '20.00',
  isPackCostTyped: false,
  packSell: '26.00',
};

/** Only a profit is shown. */
export function marginText(sell: number, cost: number): string | null {
  // The margin is a share of the selling price: 15 against 10 gives +33.3%, while a cost of 0
  // gives null.
  return cost > 0 && sell > cost ? `+${(((sell - cost) / sell) * 100).toFixed(1)}%` : null;
}

export const packName = () => state.packName || 'Pack';
/**
 * A factor that reads as 0 counts as 1.
 */
export const packFactor = () => leading(state.factor) || 1;

export function switchStep(step: number): void {
  state.step = step;
  scrollToTop();
}

export function recalcSimpleMargin(): void {
  state.baseSell = leading(state.simpleSell).toFixed(2);
  state.baseCost = leading(state.simpleCost).toFixed(2);
}

/**
 * Clears the typed mark too, so a cost entered by hand lasts until the next recalculation.
 */
export function recalcUomChain(): void {
  state.packCost = (leading(state.baseCost) * packFactor()).toFixed(2);
  state.isPackCostTyped = false;
  state.stockPackName = packName();
}

export function overridePackCost(): void {
  state.isPackCostTyped = true;
}

export function toggleUomDetailView(isShown: boolean): void {
  state.showsUnits = isShown;
  if (isShown) recalcUomChain();
}

export function updateBaseUnitName(name: string): void {
  Object.assign(state, { name, names: name });
  recalcUomChain();
}
