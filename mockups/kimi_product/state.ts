/*
 * Holds the state of the kimi_product wizard, with the rules for editing units, saving them and
 * moving between views. The pricing screen writes its simple prices down to the base at once, but
 * what is edited on the units view comes back to them only through saveUom, after the units pass
 * its checks. Pack prices not set by hand are derived again after each edit. The base and the pack
 * array are changed in place, because the screens hold on to them.
 */
import { amount, autoAmt, sameName, whole } from '../shared/numbers.ts';
import { scrollToTop, toaster } from '../shared/page.tsx';
import { normalizeMins, tierValidity } from '../shared/tiers.ts';
import type { CardRules } from '../shared/unit-card.tsx';
import {
  appendTier,
  catalogOf,
  hasName,
  makeBase,
  makeUnit,
  maximumOf,
  PRICE_KINDS,
  remove,
  typePrice,
  type Unit,
  withRecent,
} from '../shared/units.ts';

export const CATALOG = catalogOf(`Bag bag, Bale bal, Bottle btl, Box bx, Bucket bkt, Bundle bdl, Can can, Carton ctn,
  Case cs, Crate crt, Dozen dz, Kilogram kg, Pack pk, Piece pc, Sachet sht, Tray try`);

export type View = 'details' | 'pricing' | 'uom' | 'stock';

export const state = {
  view: 'details' as View,
  base: makeBase('Bottle', '25.00', '15.00'),
  /** The pricing screen's own fields, which hear of the units view only when that is saved. */
  simple: { sell: '25.00', cost: '15.00' },
  packs: [
    makeUnit('Pack'),
    makeUnit('Crate', { qty: '24', sell: '500.00', cost: '400.00', sellManual: true, costManual: true }),
  ],
  recent: ['Crate', 'Dozen'],
  uomConfigured: false,
  dirty: false,
};

const { base, packs } = state;

export const toast = toaster(2600);

/**
 * Shows the text and returns false, so a caller can refuse and leave in a single return statement.
 */
function refuse(text: string): false {
  toast(text, true);
  return false;
}

/**
 * A price that cannot be worked out is blanked, so a pack never keeps one that belonged to an
 * earlier base price or quantity.
 */
function derivePackPrices(): void {
  for (const pack of packs) {
    for (const kind of PRICE_KINDS) if (!pack[`${kind}Manual`]) pack[kind] = autoAmt(base[kind], pack.qty) ?? '';
  }
}
// Run once at load so that the sample Pack has its prices before the first render. The Crate keeps
// its own, as both its flags are manual.
derivePackPrices();

export function go(view: View): void {
  state.view = view;
  scrollToTop();
}

export function onSimpleMoney(): void {
  // The copy must come first, since the derived pack prices are read from the base.
  Object.assign(base, state.simple);
  derivePackPrices();
}

export const rules: CardRules = {
  takes: 'onLeave',
  edit(change, what) {
    change();
    // Runs after the change whatever it was, so a new quantity, a new base price or a newly added
    // pack needs no derive call of its own.
    derivePackPrices();
    // Changing the discount setting alone does not make the units unsaved.
    if (what !== 'discount') state.dirty = true;
  },
  setPrice: typePrice,
  setQty: (unit, qty) => Object.assign(unit, { qty }),
  maximum: maximumOf,
  addTier(unit) {
    appendTier(unit);
    // Minimums are put in order again after the new tier is in, measured from the unit's minimum
    // order.
    normalizeMins(unit.tiers, unit.moq);
  },
  setTierMin(unit, tier, text) {
    if (whole(text) <= 0) return;
    tier.min = whole(text);
    normalizeMins(unit.tiers, unit.moq);
  },
  setTierPrice(tier, text) {
    // Blank or unreadable text fails this test and leaves the price as it was, while 0 is
    // accepted.
    if (Number.parseFloat(text) >= 0) tier.price = amount(text);
  },
  removePack(pack) {
    remove(packs, pack);
    toast(`${pack.name} removed.`);
  },
};

export function pickBase(name: string): boolean {
  // Only the packs are searched, so picking the base's present name again is allowed.
  if (hasName(packs, name)) return refuse(`A pack already uses "${name}".`);
  rules.edit(() => Object.assign(base, { name }));
  return true;
}

export function addPack(name: string): boolean {
  if (!name) return false;
  if (sameName(name, base.name)) return refuse('That is already the base unit.');
  if (hasName(packs, name)) return refuse(`"${name}" is already added.`);
  // Reached only once the name has passed the checks, so refused names do not enter the recent
  // list.
  state.recent = withRecent(state.recent, name);
  rules.edit(() => packs.push(makeUnit(name)));
  return true;
}

function tierProblem(unit: Unit): string | undefined {
  // Finds the first tier that is out of range; later ones are not reported until that one is put
  // right.
  const validity = unit.tiers
    .map(({ min }) => tierValidity(min, unit.moq, maximumOf(unit)))
    .find((each) => each !== 'valid');
  if (validity === 'below') return 'A volume tier must begin above its unit minimum order.';
  // With no bad tier validity is undefined, and so is the result, which callers read as no
  // problem.
  return validity && 'A volume tier cannot begin above its unit maximum order.';
}

// Names are picked, never edited, so none can be blank or stand twice.
function unitsProblem(): string | undefined {
  if (amount(base.sell) <= 0) return `Base price required — enter the selling price for one ${base.name}.`;
  // Packs that are neither bought nor sold are skipped, so an unfinished one does not block
  // saving. A pack must hold more than one: a quantity of 1 is refused. The first problem in pack
  // order is the one returned.
  return packs
    .filter(({ buy, sellOn }) => buy || sellOn)
    .map((pack) =>
      amount(pack.qty) > 1 ? tierProblem(pack) : `"${pack.name}" must contain more than one ${base.name}.`,
    )
    .find(Boolean);
}

export function saveUom(): void {
  const problem = unitsProblem();
  if (problem) {
    refuse(problem);
    return;
  }
  // Simple gets a new object with the base prices, so the pricing screen shows what was just
  // saved. This is done before go leaves the view.
  Object.assign(state, { uomConfigured: true, dirty: false, simple: { sell: base.sell, cost: base.cost } });
  toast('Units saved.');
  go('pricing');
}

export const leaveWizard = () => toast('Back to catalog (mock)');

export function topBack(): void {
  const { view, uomConfigured } = state;
  if (view === 'details') leaveWizard();
  else if (view === 'stock') go(uomConfigured ? 'uom' : 'pricing');
  else go(view === 'uom' ? 'pricing' : 'details');
}

export function topNext(): void {
  if (state.view === 'uom') saveUom();
  else if (state.view === 'stock') toast('Finished (mock)');
  else go(state.view === 'details' ? 'pricing' : 'stock');
}
