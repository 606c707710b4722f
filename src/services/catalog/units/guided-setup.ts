// The answers of the guided unit set-up, as typed, and what they are saved as.

import { newSyncUuid } from '#lib/ids.ts';
import { QUANTITY_DECIMALS, readMoney, readNumber, UNREADABLE } from '#lib/typed-number.ts';
import { type CatalogUnit, normalizeUnitKey, resolveCatalogUnitId, unitNamed } from './unit-catalog.ts';
import { formatCents } from './unit-economics.ts';
import { pluralUnitLabel } from './unit-labels.ts';
import type { Problem, SellingUnit, UomConfiguratorPayload } from './unit-payload.ts';
import type { UnitPreset } from './unit-presets.ts';
import { BASE_UNIT_REQUIRED, duplicateUnitProblem } from './units-draft.ts';

/**
 * Size and price stay as typed text until `guidedSetupProblem` checks them and
 * `resolveGuidedSetup` turns them into numbers.
 */
export interface GuidedPack {
  /**
   * Tells the packs of a form apart. It is the unit's id for a stored pack and a new one
   * otherwise, and it is not part of what is saved.
   */
  key: string;
  name: string;
  qty: string;
  price: string;
  posEnabled: boolean;
  marketplaceEnabled: boolean;
}

export interface GuidedSetup {
  baseUnit: string;
  basePrice: string;
  purchaseUnit: string;
  purchaseQty: string;
  /**
   * For one purchase unit, or for a single where the goods are not bought in packs.
   */
  purchaseCost: string;
  sellingUnits: GuidedPack[];
}

export const centsOf = (text: string): number | null => readMoney(text).value;

/**
 * A text without a value becomes 0, so the `<= 1` checks below refuse it together with sizes that
 * are too small.
 */
export const sizeOf = (text: string): number => readNumber(text, { decimals: QUANTITY_DECIMALS }).value ?? 0;

/**
 * `formatCents` would turn a missing amount into "0.00", which reads as an answer. So null gives
 * an empty text, and 450 gives "4.50".
 */
const textOf = (cents: number | null | undefined) => (cents == null ? '' : formatCents(cents));

export function guidedPack(pack: {
  key?: string;
  name: string;
  qty?: number;
  priceCents?: number | null;
  posEnabled?: boolean;
  marketplaceEnabled?: boolean;
}): GuidedPack {
  const { name, posEnabled = true, marketplaceEnabled = true } = pack;
  return {
    key: pack.key ?? newSyncUuid(),
    name,
    qty: String(pack.qty ?? ''),
    price: textOf(pack.priceCents),
    posEnabled,
    marketplaceEnabled,
  };
}

/**
 * Packs of a preset have no key, so each gets a new one whenever a preset is applied.
 */
export const setupFromPreset = (preset: UnitPreset): GuidedSetup => ({
  baseUnit: preset.baseUnit,
  basePrice: textOf(preset.basePriceCents),
  purchaseUnit: preset.purchaseUnit,
  purchaseQty: String(preset.purchaseQty),
  purchaseCost: textOf(preset.purchaseCostCents),
  sellingUnits: preset.sellingUnits.map(guidedPack),
});

/**
 * Ids become names, because `resolveGuidedSetup` looks units up by name again. An id that the
 * catalog lacks is shown as it is, and without a payload the texts are empty.
 */
export function setupFromPayload(
  payload: UomConfiguratorPayload | undefined,
  catalog: readonly CatalogUnit[],
): GuidedSetup {
  const nameOf = (uomId = '') => catalog.find(({ id }) => id === uomId)?.name ?? uomId;
  return {
    baseUnit: nameOf(payload?.baseUomId),
    basePrice: textOf(payload?.basePriceCents),
    purchaseUnit: nameOf(payload?.purchaseUnit?.uomId),
    purchaseQty: String(payload?.purchaseUnit?.conversionFactor ?? ''),
    purchaseCost: textOf(payload?.purchaseUnit?.buyCostCents),
    sellingUnits: (payload?.sellingUnits ?? []).map((unit) =>
      guidedPack({
        ...unit,
        key: unit.uomId,
        name: unit.displayName || nameOf(unit.uomId),
        qty: unit.conversionFactor,
        priceCents: unit.sellPriceCents,
      }),
    ),
  };
}

/**
 * False for a blank purchase unit and for the base unit under another spelling: "Bottle." and
 * "bottle" have the same key.
 */
export const buysInPacks = ({ purchaseUnit, baseUnit }: GuidedSetup): boolean =>
  !['', normalizeUnitKey(baseUnit)].includes(normalizeUnitKey(purchaseUnit));

/**
 * Gives the first problem only, from the base unit down to the packs. It has to pass before
 * `resolveGuidedSetup`, which checks nothing itself and saves a missing price as 0.
 */
export function guidedSetupProblem(setup: GuidedSetup): Problem | null {
  const [base, purchase] = [normalizeUnitKey(setup.baseUnit), normalizeUnitKey(setup.purchaseUnit)];
  if (!base) return BASE_UNIT_REQUIRED;
  // Refuses 0 as well as a missing price, unlike the packs below, where 0 is an answer.
  if (!centsOf(setup.basePrice))
    return { title: 'Base price required', message: 'Enter the retail price for one base unit.' };
  if (buysInPacks(setup) && sizeOf(setup.purchaseQty) <= 1) {
    return {
      title: 'Purchase quantity',
      message: `Enter how many ${pluralUnitLabel(base)} are inside one ${purchase} (more than 1).`,
    };
  }
  // A cost of 0 passes; only a missing one is refused.
  if (buysInPacks(setup) && centsOf(setup.purchaseCost) === null)
    return { title: 'Purchase cost', message: `Enter the cost of one ${purchase}.` };

  // Matters for goods bought as singles: their cost may be left empty, but not be unreadable.
  if (setup.purchaseCost === UNREADABLE) return { title: 'Purchase cost', message: 'This cost is no number.' };

  // Holds only the names before the current one, so no pack is compared with itself and the second
  // of two equal names is reported.
  const earlier: string[] = [];
  for (const { name, qty, price } of setup.sellingUnits) {
    if (!name.trim()) return { title: 'Selling unit name', message: 'Every selling unit needs a name.' };
    if (sizeOf(qty) <= 1) return { title: 'Selling unit size', message: `"${name}" must contain more than 1 ${base}.` };
    if (centsOf(price) === null) return { title: 'Selling unit price', message: `Set a sell price for "${name}".` };
    const duplicate = duplicateUnitProblem(name, base, earlier);
    if (duplicate) return duplicate;
    earlier.push(name);
  }
  return null;
}

/**
 * Not a mere conversion: a unit that is new is created while its id is looked up, before the
 * product itself is saved. The lookups run one after another, since two at once for the same new
 * name could both find nothing and create it twice.
 */
export async function resolveGuidedSetup(
  setup: GuidedSetup,
  catalog: readonly CatalogUnit[],
): Promise<UomConfiguratorPayload> {
  const idOf = (name: string) => resolveCatalogUnitId(unitNamed(catalog, name));
  const baseUomId = await idOf(setup.baseUnit);
  const purchaseUnit = buysInPacks(setup)
    ? {
        uomId: await idOf(setup.purchaseUnit),
        conversionFactor: sizeOf(setup.purchaseQty),
        buyCostCents: centsOf(setup.purchaseCost),
      }
    : null;
  const sellingUnits: SellingUnit[] = [];
  for (const { name, qty, price, posEnabled, marketplaceEnabled } of setup.sellingUnits) {
    // At 0 `allowSelling` is left undefined rather than false, which by the payload's rule keeps
    // the stored setting.
    const sellPriceCents = centsOf(price) ?? 0;
    // A pack that is only bought is listed at 0.00, and goes on sale once it has a price.
    const allowSelling = sellPriceCents > 0 || undefined;
    sellingUnits.push({
      uomId: await idOf(name),
      displayName: name.trim(),
      conversionFactor: sizeOf(qty),
      sellPriceCents,
      allowSelling,
      posEnabled,
      marketplaceEnabled,
    });
  }
  // What singles cost belongs to the base unit.
  const baseAdvanced = purchaseUnit ? undefined : { buyCostCents: centsOf(setup.purchaseCost) ?? undefined };
  // An empty cost of singles is passed on as undefined, not null, so that the stored cost stays.
  return { baseUomId, basePriceCents: centsOf(setup.basePrice) ?? 0, purchaseUnit, sellingUnits, baseAdvanced };
}
