/*
 * Checks the unit helpers by their results alone, from typed amounts and catalog look-ups to price
 * figures, volume tiers and the two set-up checks. The builders `tier` and `unit` give drafts that
 * each table row changes in a few fields, so the message shows which rule spoke. The checks report
 * one problem at a time, which is why a row has to pass the earlier rules to reach its own.
 */
import { expect, test } from 'vitest';
import { guidedPack, guidedSetupProblem, setupFromPreset } from './guided-setup.ts';
import { formatTierMargin, formatTierSaving, tierSavingLabel } from './tier-labels.ts';
import { parseOptionalCostCents, parseRequiredPriceCents, stepNumericInputValue } from './typed-amounts.ts';
import { customUnitFromQuery, filterGlobalUnitCatalog, pickDefaultBaseUnit, unitNamed } from './unit-catalog.ts';
import { computeEconomics } from './unit-economics.ts';
import { buildQuickUnitPills, formatChainMargin, formatChainMoney, orderLimitSummary } from './unit-labels.ts';
import { getPresetById, guessQuickAddUnit, type UnitPreset } from './unit-presets.ts';
import { type PackDraft, packDraftOf, unitsDraftProblem } from './units-draft.ts';
import {
  buildVolumeTierDraft,
  closeTierRanges,
  normalizeTierMins,
  type PriceTierDraft,
  suggestVolumeTiers,
  validateProductPriceTiers,
} from './volume-tiers.ts';

const tier = (minQuantity: number, changes: Partial<PriceTierDraft> = {}) => ({
  ...buildVolumeTierDraft({ uomId: 'tin', minQuantity, unitPrice: 9, displayOrder: 0 }),
  ...changes,
});

test('typed amounts', () => {
  expect(['1,234.50', '0', '', '0.004', '1.005', '12abc', '-3'].map(parseRequiredPriceCents)).toEqual([
    123450,
    null,
    null,
    0,
    100,
    1200,
    null,
  ]);
  // Unlike a required price, a cost may be blank or 0; only negative amounts and plain words are
  // invalid.
  expect(['', '-1', '0', 'abc'].map((text) => parseOptionalCostCents(text).invalid)).toEqual([
    false,
    true,
    false,
    true,
  ]);
  expect(['', '1,000', '2.7'].map((text) => stepNumericInputValue(text, 1))).toEqual(['2', '1001', '3']);
  expect(stepNumericInputValue('0.25', -1, { min: 0.25, step: 0.25, integer: false })).toBe('0.25');
});

test('the catalog offers each name once, and a typed name only when it is new', () => {
  const units = [
    { id: '1', name: 'Box', abbr: 'bx' },
    { id: '2', name: 'box ', abbr: '' },
    { id: '3', name: 'Tin', abbr: '' },
  ];
  expect(filterGlobalUnitCatalog(units, '', new Set(['tin'])).map(({ id }) => id)).toEqual(['1']);
  expect(filterGlobalUnitCatalog([], 'ca').map(({ name }) => name)).toEqual(['Can']);
  expect([' BOX ', 'J', 'Jerrycan'].map((query) => customUnitFromQuery(query, units)?.abbr)).toEqual([
    undefined,
    undefined,
    'JERR',
  ]);
  // The name hints at the unit: water gives a built-in sachet, as this catalog has none, while a
  // can is matched to the catalog's own Tin. Rice gives no hint.
  expect(['Pure Water 500ml', 'Malt drink can', 'Rice'].map((name) => pickDefaultBaseUnit(units, name).id)).toEqual([
    'fallback-sachet',
    '3',
    'fallback-unit',
  ]);
  expect(buildQuickUnitPills({ excludeKeys: ['Carton'], recent: ['box'] })).toEqual(['box', 'Case', 'Crate']);
});

test('figures and their words', () => {
  // One base unit costs 12000 / 40 = 300. The margin is taken on that cost, 150 / 300 = 50%, not
  // on the price of 450.
  expect(
    computeEconomics({ basePriceCents: 450, purchaseUnit: { buyCostCents: 12000, conversionFactor: 40 } }),
  ).toEqual({ costPerBaseCents: 300, profitPerBaseCents: 150, marginPercent: 50 });
  expect([9, 10, 10.25].map((price) => tierSavingLabel(10, price).text)).toEqual(['−10%', '0%', '+2%']);
  expect([formatTierSaving(10, 11, 'value').text, formatTierMargin(8, 10, 'percent').text]).toEqual([
    'GH₵1.00 more',
    'Loss 25.0%',
  ]);
  expect([1234, 0.5, -3].map(formatChainMoney)).toEqual(['GH₵1,234', 'GH₵0.50', 'Not set']);
  expect([formatChainMargin(16.666, 2), orderLimitSummary('0.5', ' 9')]).toEqual(['+16.67%', 'Min 1 · Max 9']);
  // 8280 is the cost of 7200 plus 15%, not 24 singles at 450, which would be 10800.
  expect(guessQuickAddUnit('Carton', { basePriceCents: 450, purchaseQty: 24, purchaseCostCents: 7200 })).toEqual({
    qty: 24,
    priceCents: 8280,
  });
});

test('tiers are spaced, and closed so that every quantity has one price', () => {
  // In the last case the first tier sets the spacing: 12 is less than 10 + 10 and moves to 20,
  // while 30 already fits. In the second, a minimum order of 5 lifts the start to 6, and so the
  // next to 12.
  expect([normalizeTierMins([0, 5, 7], 1), normalizeTierMins([3, 4], 5), normalizeTierMins([10, 12, 30], 1)]).toEqual([
    [2, 5, 7],
    [6, 12],
    [10, 20, 30],
  ]);
  expect(suggestVolumeTiers(10, { mode: 'percent', value: 10 }, 1, 3)).toEqual([{ minQuantity: 2, unitPrice: 9 }]);
  // Without upper ends, the tier from 5 begins inside the one from 2. The b2b tier also starts at
  // 2 but does not clash, as channels are compared separately.
  const open = [tier(5), tier(2), tier(2, { channel: 'b2b' })];
  expect(validateProductPriceTiers(open)).toMatch(/overlap/);
  expect(closeTierRanges(open, true).map((each) => each.maxQuantity)).toEqual([null, 4.9999, null]);
  expect(validateProductPriceTiers(closeTierRanges(open, false))).toBeNull();
});

/**
 * The base in the table below is built here too. Its size of 12 does no harm, since only packs
 * have their size checked.
 */
const unit = (name: string, changes: Partial<PackDraft> = {}) => ({
  ...packDraftOf(unitNamed([], name), { conversionFactor: 12, sellPriceCents: 250 }),
  ...changes,
});

// In the last row the Box is neither bought nor sold, so its blank size is not looked at, and the
// Bag's tier from 1 is ignored because its volume prices are off.
test.each([
  [[unit(' TIN')], /different name from the base/],
  [[unit('Box'), unit('box')], /listed twice/],
  [[unit('Box', { qty: '1' })], /"Box" must contain more than one/],
  [[unit('Box', { buyCost: '?' })], /"Box" has an amount that is no number/],
  [[unit('Box', { qty: '1,200' })], /^none$/],
  [[unit('Box', { volumeEnabled: true, minSell: '5', tiers: [tier(5)] })], /above its unit minimum/],
  [[unit('Box', { volumeEnabled: true, maxSell: '4', tiers: [tier(5)] })], /above its unit maximum/],
  [[unit('Box', { volumeEnabled: true, tiers: [tier(5, { unitPriceCents: Number.NaN })] })], /needs a price/],
  [[unit('Box', { minSell: '10', maxSell: '5' })], /below its minimum order/],
  [[unit('Box', { qty: '', allowSelling: false }), unit('Bag', { tiers: [tier(1)] })], /^none$/],
])('the editor refuses what cannot be saved whole (%#)', (packs, message) => {
  expect(unitsDraftProblem({ base: unit('Tin'), packs, otherTiers: [] })?.message ?? 'none').toMatch(message);
});

// A purchase unit that is the base itself needs neither size nor cost, hence undefined in the
// second row.
test.each([
  [{ purchaseQty: '1' }, 'Enter how many bottles are inside one carton (more than 1).'],
  [{ purchaseUnit: ' BOTTLE', purchaseQty: '', purchaseCost: '' }, undefined],
  [{ sellingUnits: [guidedPack({ name: '6-Pack', qty: 6 })] }, 'Set a sell price for "6-Pack".'],
  [
    { sellingUnits: [guidedPack({ name: 'bottle', qty: 6, priceCents: 1 })] },
    'A pack must have a different name from the base unit.',
  ],
])('the guided set-up checks its answers (%#)', (changes, message) => {
  expect(guidedSetupProblem({ ...setupFromPreset(getPresetById('water') as UnitPreset), ...changes })?.message).toBe(
    message,
  );
});
