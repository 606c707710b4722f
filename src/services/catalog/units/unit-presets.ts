// Starting points for the guided set-up: common goods, and packs with a likely size and price.
import { normalizeUnitKey } from './unit-catalog.ts';

/**
 * The size counts base units, and the price is for the whole pack.
 */
const pack = (name: string, qty: number, priceCents: number) => ({
  name,
  qty,
  priceCents,
  posEnabled: true,
  marketplaceEnabled: true,
});

/**
 * The purchase cost is for the whole purchase unit: noodles cost 12000 for 40, so 300 each, and
 * sell at 450. Each preset also sells its purchase unit, in the same size; keep the two quantities
 * equal when changing one.
 */
export const GH_FMCG_PRESETS = [
  {
    id: 'noodles',
    name: 'Sika Chicken Noodles (70g)',
    category: 'Noodles',
    baseUnit: 'Pack',
    basePriceCents: 450,
    purchaseUnit: 'Carton',
    purchaseQty: 40,
    purchaseCostCents: 12000,
    sellingUnits: [pack('Carton', 40, 16000), pack('3-Pack', 3, 1300)],
  },
  {
    id: 'water',
    name: 'Nsupa Mineral Water (750ml)',
    category: 'Water & Sachets',
    baseUnit: 'Bottle',
    basePriceCents: 450,
    purchaseUnit: 'Carton',
    purchaseQty: 24,
    purchaseCostCents: 7200,
    sellingUnits: [pack('Carton', 24, 9600), pack('12-Pack', 12, 5000)],
  },
  {
    id: 'purewater',
    name: 'Sachet Water (Standard Bag)',
    category: 'Water & Sachets',
    baseUnit: 'Sachet',
    basePriceCents: 50,
    purchaseUnit: 'Bag',
    purchaseQty: 30,
    purchaseCostCents: 1000,
    sellingUnits: [pack('Bag', 30, 1200)],
  },
  {
    id: 'milk',
    name: 'Anopa Milk Tin (160g)',
    category: 'Dairy & Milk',
    baseUnit: 'Tin',
    basePriceCents: 1350,
    purchaseUnit: 'Carton',
    purchaseQty: 24,
    purchaseCostCents: 26400,
    sellingUnits: [pack('Carton', 24, 30000)],
  },
];

export type UnitPreset = (typeof GH_FMCG_PRESETS)[number];

/**
 * Null and an unknown id both give null.
 */
export const getPresetById = (id: string | null): UnitPreset | null =>
  GH_FMCG_PRESETS.find((preset) => preset.id === id) ?? null;

/**
 * Each label needs its lower-case key in `PACK_GUESSES`, apart from "Carton", which
 * `guessQuickAddUnit` handles itself. Without one it gets the general guess of 10.
 */
export const QUICK_ADD_CHIP_LABELS = ['Carton', 'Crate', 'Bag', '3-Pack', 'Half Crate', 'Bundle'];

/** How many a pack holds, and for how many singles it sells. */
const PACK_GUESSES = new Map<string, [qty: number, paidFor: number]>([
  ['crate', [24, 22]],
  ['bag', [30, 27]],
  ['3-pack', [3, 2.8]],
  ['half crate', [12, 11]],
  ['bundle', [6, 5.5]],
]);

/**
 * At a base price of 450 a crate gives 24 for 9900, the price of 22 singles. A label that is not
 * known gives 10 for the price of 9, so 4050.
 */
export function guessQuickAddUnit(
  label: string,
  product: { basePriceCents: number; purchaseQty?: number | null; purchaseCostCents?: number | null },
): { qty: number; priceCents: number } {
  const key = normalizeUnitKey(label);
  // A carton is priced from its cost plus 15%: 12000 becomes 13800, and an unknown cost gives 0. A
  // purchase quantity that is missing or 0 becomes 40. Multiplying by 115 before dividing keeps to
  // whole numbers, as 1.15 has no exact binary form.
  if (key === 'carton')
    return { qty: product.purchaseQty || 40, priceCents: Math.round(((product.purchaseCostCents ?? 0) * 115) / 100) };
  const [qty, paidFor] = PACK_GUESSES.get(key) ?? [10, 9];
  return { qty, priceCents: Math.round(product.basePriceCents * paidFor) };
}
