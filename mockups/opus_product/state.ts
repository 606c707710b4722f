/*
 * Holds the page's mutable state and the functions that change it. Changes to units run through
 * edit, which applies them, refills the prices that follow the base unit and marks the page as
 * unsaved. The screens read these objects directly while rendering, so a change becomes visible
 * with the next redraw.
 */
import { amount, autoAmt } from '../shared/numbers.ts';
import { scrollToTop } from '../shared/page.tsx';
import { DRINK } from '../shared/samples.ts';
import { tierValidity } from '../shared/tiers.ts';
import {
  catalogOf,
  hasName,
  makeBase,
  makeUnit,
  maximumOf,
  PRICE_KINDS,
  type Unit,
  withRecent,
} from '../shared/units.ts';

export const CATALOG = catalogOf(`Bag BAG, Bale BL, Bottle BTL, Box BX, Bucket BKT, Bundle BND, Can CAN, Carton CTN,
  Case CS, Crate CRT, Dozen DZ, Drum DRM, Gallon GAL, Gram G, Jar JAR, Keg KEG, Kilogram KG, Litre L, Metre M,
  Millilitre ML, Pack PK, Packet PKT, Pair PR, Pallet PLT, Piece PC, Plate PLT2, Pouch PCH, Roll RL, Sachet SCH,
  Set SET, Sheet SHT, Sleeve SLV, Strip STR, Tin TIN, Tray TRY, Tube TB`);

export type View = 'step1' | 'step2' | 'uom' | 'step3';

export const state = {
  view: 'step1' as View,
  name: DRINK,
  sku: 'KOLARO500',
  dirty: false,
  isRefused: false,
  base: makeBase('Piece', '200.00', '180.00'),
  units: [] as Unit[],
  recent: ['Carton', 'Box'],
  /** The ids of the open cards, and "id:row" of their open rows. */
  open: new Set<string>(),
  metricView: { saving: 'percent', margin: 'percent' },
};

/**
 * These are the same objects as in state, so change them in place: assigning a new array to
 * state.units would leave users of this export with the old one.
 */
export const { base, units } = state;

export const productName = () => state.name.trim() || 'Untitled product';

export function setView(view: View): void {
  Object.assign(state, { view, isRefused: false });
  scrollToTop();
}

export function toggleOpen(key: string): void {
  // delete returns false when the key was absent, which is the case where it must be added.
  if (!state.open.delete(key)) state.open.add(key);
}

/**
 * A price with its Manual flag set keeps its text; the others are derived again from the base
 * price and the pack's size, or emptied when autoAmt gives nothing.
 */
function recalcAuto(): void {
  for (const unit of units) {
    for (const kind of PRICE_KINDS)
      unit[kind] = unit[`${kind}Manual`] ? unit[kind] : (autoAmt(base[kind], unit.qty) ?? '');
  }
}

export function edit(change?: () => unknown): void {
  // The change comes first so that the refill sees the new size, price or flag.
  change?.();
  recalcAuto();
  Object.assign(state, { dirty: true, isRefused: false });
}

export const set = (unit: Unit, fields: Partial<Unit>): void => edit(() => Object.assign(unit, fields));

export const setBaseUnit = (name: string): void => set(base, { name });

/**
 * Returns false and changes nothing for an empty or taken name. A new unit starts with its card
 * open.
 */
export function addUnit(name: string): boolean {
  if (!name || hasName([base, ...units], name)) return false;
  const unit = makeUnit(name);
  state.open.add(unit.id);
  state.recent = withRecent(state.recent, name);
  edit(() => units.push(unit));
  return true;
}

export function save(): void {
  const faulty = [base, ...units].find((unit) =>
    unit.tiers.some(({ min }) => tierValidity(min, unit.moq, maximumOf(unit)) !== 'valid'),
  );
  state.isRefused = faulty !== undefined;
  // Opens the first faulty unit's card and its bulk row, using the key format of Row in
  // unit-card.tsx.
  if (faulty) state.open.add(faulty.id).add(`${faulty.id}:bulk`);
  else {
    state.dirty = false;
    setView('step3');
  }
}

/** What the arrow keys do in a field. */
export const stepper =
  (floor: number, decimals = 0) =>
  (text: string, by: number): string =>
    String(Number(Math.max(floor, (amount(text) || floor) + by).toFixed(decimals)));
