/*
 * Holds the state of the grok_product wizard and the functions that change it. The screens call
 * these instead of setting the view themselves: goNext checks what a step needs before show
 * switches the view, and goBack walks the other way. Edits on the unit cards come in through
 * rules, where edit clears savedUom and the price and quantity rules refill pack prices that were
 * not set by hand.
 */
import { amount, autoAmt, sameName, whole } from '../shared/numbers.ts';
import { scrollToTop, toaster } from '../shared/page.tsx';
import type { CardRules } from '../shared/unit-card.tsx';
import {
  appendTier,
  catalogOf,
  hasName,
  isBase,
  makeBase,
  makeUnit,
  PRICE_KINDS,
  remove,
  typePrice,
  type Unit,
} from '../shared/units.ts';

export const CATALOG = catalogOf(`Piece pc, Bottle btl, Can can, Sachet sht, Pack pk, Box box, Crate crt, Carton ctn,
  Dozen doz, Bag bag, Tray try, Bale ble, Bundle bdl, Case cs, Tin tin, Jar jar, Tube tb, Roll rl, Pair pr, Set set,
  Kit kit, Sheet sht, Bar bar, Block blk, Cup cup, Liter L, Kg kg, Gram g, Meter m, Yard yd, Sleeve slv, Wrapper wrp,
  Pouch pch, Drum drm, Pallet plt, Strip stp`);

type View = 'about' | 'price' | 'uom' | 'stock';

export const state = {
  view: 'about' as View,
  name: '',
  base: makeBase('Box', '', ''),
  packs: [] as Unit[],
  savedUom: false,
};

export const toast = toaster(1600, { pile: true });
export const sayNothingWritten = () => toast('Mock only — nothing was written.');

export function show(view: View): void {
  state.view = view;
  scrollToTop();
}

/** Where the base price or the quantity is missing, a pack keeps what it shows. */
export function syncPackAutos(packs = state.packs): void {
  for (const pack of packs) {
    for (const kind of PRICE_KINDS) {
      // The flag's name is built from the kind, as in sellManual, so a price set by hand is left
      // alone for that kind only.
      if (!pack[`${kind}Manual`]) pack[kind] = autoAmt(state.base[kind], pack.qty) ?? pack[kind];
    }
  }
}

export function openUnits(): void {
  // Only blank prices get a sample value; a typed '0' is a non-empty string and stays. This comes
  // before the sync so that the packs are worked out from the filled-in base.
  state.base.sell ||= '200.00';
  state.base.cost ||= '180.00';
  syncPackAutos();
  show('uom');
}

export function addPack(name: string): void {
  if (!name || hasName([state.base, ...state.packs], name)) return;
  const pack = makeUnit(name, sameName(name, 'pack') ? { qty: '2' } : {});
  // The new pack is not in state.packs yet, so it is passed on its own to be priced before it is
  // added.
  syncPackAutos([pack]);
  rules.edit(() => state.packs.push(pack));
}

export function goNext(): void {
  const { view, name, base } = state;
  if (view === 'stock') sayNothingWritten();
  else if (view === 'uom') {
    state.savedUom = true;
    toast('Units saved.');
    show('price');
  } else if (view === 'price') {
    if (amount(base.sell) > 0) show('stock');
    else toast('Enter a selling price to continue.');
  } else if (name.trim()) {
    // The trimmed name is stored, so later screens never show the outer spaces.
    state.name = name.trim();
    show('price');
  } else toast('Add a product name first.');
}

export function goBack(): void {
  // Both uom and stock lead back to price.
  if (state.view === 'about') toast('Mock only — would return to catalog.');
  else show(state.view === 'price' ? 'about' : 'price');
}

export const rules: CardRules = {
  takes: 'onText',
  edit(change) {
    change();
    state.savedUom = false;
  },
  setPrice(unit, kind, text) {
    typePrice(unit, kind, text);
    // Pack prices are derived from the base, so only a change to the base has to reach the others.
    if (isBase(unit)) syncPackAutos();
  },
  setQty(unit, text) {
    unit.qty = text;
    syncPackAutos([unit]);
  },
  // A blank or non-positive maximum becomes null, meaning no limit.
  maximum: ({ max }) => (amount(max) > 0 ? amount(max) : null),
  addTier: appendTier,
  setTierMin(_unit, tier, text) {
    // Text that gives no usable whole number, zero included, keeps the old minimum.
    tier.min = whole(text) || tier.min;
  },
  setTierPrice(tier, text) {
    tier.price = amount(text);
  },
  removePack: (unit) => remove(state.packs, unit),
};
