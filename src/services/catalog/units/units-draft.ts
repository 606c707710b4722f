// A product's units while they are edited: every number is the text as typed.
import { formatAmount } from '#lib/money.ts';
import { UNREADABLE } from '#lib/typed-number.ts';
import { parseMoneyAmount, parsePositiveNumber, typedCents } from './typed-amounts.ts';
import { type CatalogUnit, fallbackUnitId, isMeasure, normalizeUnitKey, resolveCatalogUnitId } from './unit-catalog.ts';
import type { Problem, SellingUnit, UnitSettings, UomConfiguratorPayload } from './unit-payload.ts';
import {
  checkTierMinValidity,
  closeTierRanges,
  type PriceTierDraft,
  validateProductPriceTiers,
} from './volume-tiers.ts';

/** One unit. The base unit is held like a pack of 1. */
export interface PackDraft {
  /** A catalog id, or a placeholder for a unit that is new. */
  id: string;
  name: string;
  qty: string;
  /** Blank on a pack: its size times the base unit's. */
  sellPrice: string;
  /**
   * Blank when the stored cost is zero or missing, as moneyText shows only amounts above 0.
   */
  buyCost: string;
  allowBuying: boolean;
  allowSelling: boolean;
  posEnabled: boolean;
  marketplaceEnabled: boolean;
  isFractional: boolean;
  minSell: string;
  maxSell: string;
  /** Switched off, the tiers are kept until the save, which drops them. */
  volumeEnabled: boolean;
  /**
   * Their uomId may lag behind the unit's id, so tiersOf stamps the current one on the way out.
   */
  tiers: PriceTierDraft[];
  expanded: boolean;
}

export interface UnitsDraft {
  base: PackDraft;
  packs: PackDraft[];
  /** Tiers of units that the stack does not hold. Null when the tiers could not be read: then none are written. */
  otherTiers: PriceTierDraft[] | null;
}

/**
 * Zero, negative and missing amounts all come out blank. On a pack's selling price, blank means an
 * automatic price, so a stored 0 is not taken for a typed one.
 */
export const moneyText = (cents: number | null | undefined): string => (cents && cents > 0 ? formatAmount(cents) : '');

/**
 * Moves the minimum order along when a unit changes between whole and fractional sale. A minimum
 * of 1 becomes 0.25 when parts may be sold, and 0.25 goes back to 1 when they may not; a typed 2
 * survives both ways.
 */
export function minSellFor(minSell: string, isFractional: boolean): string {
  const min = parseMoneyAmount(minSell);
  if (isFractional) return min === null || min === 1 ? '0.25' : minSell;
  return min === null || min < 1 ? '1' : minSell;
}

/** Its smallest order and its volume prices follow. */
export const withFractions = (unit: PackDraft, isFractional: boolean): PackDraft => ({
  ...unit,
  isFractional,
  minSell: minSellFor(unit.minSell, isFractional),
  tiers: closeTierRanges(unit.tiers, isFractional),
});

/** What is weighed or poured sells in parts, until somebody says otherwise. */
export const withBaseUnit = ({ base, ...draft }: UnitsDraft, { id, name }: CatalogUnit): UnitsDraft => ({
  ...draft,
  base: { ...(id === base.id ? base : withFractions(base, isMeasure(name))), id, name: name.trim() },
});

/**
 * Serves new units and stored ones alike. With no `unit` given, the row is sold but not bought and
 * has no size yet. Tiers stay empty here; draftFromPayload adds them.
 */
export function packDraftOf(
  { id, name }: Pick<CatalogUnit, 'id' | 'name'>,
  unit: Partial<SellingUnit> = {},
): PackDraft {
  // These defaults replace undefined only, so a null minimum gets its 1 further down. An automatic
  // price is left blank: shown as text it would count as typed and no longer follow the base
  // price.
  const { isFractional = isMeasure(name), allowSelling = true, isPriceAutomatic = false, minSellQuantity } = unit;
  return {
    id,
    name: name.trim(),
    qty: String(unit.conversionFactor ?? ''),
    sellPrice: allowSelling && !isPriceAutomatic ? moneyText(unit.sellPriceCents) : '',
    buyCost: moneyText(unit.buyCostCents),
    allowBuying: unit.allowBuying === true,
    allowSelling,
    posEnabled: unit.posEnabled ?? true,
    marketplaceEnabled: unit.marketplaceEnabled ?? true,
    isFractional,
    minSell: minSellFor(String(minSellQuantity ?? 1), isFractional),
    maxSell: String(unit.maxSellQuantity ?? ''),
    volumeEnabled: false,
    tiers: [],
    expanded: false,
  };
}

/**
 * Matches the stored tiers to their units by id and sets the rest aside in otherTiers, so that a
 * save writes them back. Null tiers leave otherTiers null, and unitsOfDraft then returns no tier
 * list at all.
 */
export function draftFromPayload(
  payload: UomConfiguratorPayload,
  nameOf: (uomId: string) => string,
  tiers: PriceTierDraft[] | null,
): UnitsDraft {
  const { baseUomId, purchaseUnit, sellingUnits } = payload;
  const isBoughtSingly = purchaseUnit?.uomId === baseUomId;
  // A unit that is bought but not sold is missing from sellingUnits, for instance a carton whose
  // tins are sold singly. It gets a pack row with selling off, or its cost could not be edited.
  const isBoughtOnly =
    purchaseUnit && !isBoughtSingly && !sellingUnits.some(({ uomId }) => uomId === purchaseUnit.uomId);
  const boughtOnly = isBoughtOnly
    ? [{ ...purchaseUnit, allowBuying: true, allowSelling: false, posEnabled: false }]
    : [];

  function draftOf(unit: Partial<SellingUnit> & { uomId: string }): PackDraft {
    const own = tiers?.filter(({ uomId }) => uomId === unit.uomId) ?? [];
    const name = unit.displayName || nameOf(unit.uomId);
    return { ...packDraftOf({ id: unit.uomId, name }, unit), tiers: own, volumeEnabled: own.length > 0 };
  }
  // Later spreads win: the advanced settings go over the purchase unit's fields, and the fixed id,
  // size and price go over both.
  const base = draftOf({
    ...(isBoughtSingly && purchaseUnit),
    ...payload.baseAdvanced,
    uomId: baseUomId,
    conversionFactor: 1,
    sellPriceCents: payload.basePriceCents,
  });
  const packs = [...boughtOnly, ...sellingUnits].map(draftOf);
  const otherTiers = tiers?.filter(({ uomId }) => ![base, ...packs].some(({ id }) => id === uomId)) ?? null;
  return { base: { ...base, expanded: true }, packs, otherTiers };
}

/**
 * A pack that is neither bought nor sold counts as removed: it is not checked, makes no catalog
 * unit and is not saved, nor are its tiers.
 */
const packsInUse = ({ packs }: UnitsDraft) => packs.filter((pack) => pack.allowBuying || pack.allowSelling);

const tiersOf = (unit: PackDraft) =>
  unit.volumeEnabled ? unit.tiers.map((tier) => ({ ...tier, uomId: unit.id })) : [];

export const BASE_UNIT_REQUIRED: Problem = {
  title: 'Base unit required',
  message: 'Choose the smallest unit you sell.',
};

/** Two rows of one unit would be one row to the cloud, and two sell options at the till. */
export function duplicateUnitProblem(name: string, baseName: string, earlierNames: readonly string[]): Problem | null {
  const isSame = (other: string) => normalizeUnitKey(other) === normalizeUnitKey(name);
  const title = 'Duplicate unit';
  if (isSame(baseName)) return { title, message: 'A pack must have a different name from the base unit.' };
  return earlierNames.some(isSame)
    ? { title, message: `"${name.trim()}" is listed twice. Each pack needs its own name.` }
    : null;
}

function packProblem({ name, qty }: PackDraft, baseName: string, earlier: PackDraft[]): Problem | null {
  if (!name.trim()) return { title: 'Unit name required', message: 'Every unit needs a name.' };
  const duplicate = duplicateUnitProblem(
    name,
    baseName,
    earlier.map((pack) => pack.name),
  );
  // With a good size this returns `duplicate`, which is null unless a name clashes. Text that
  // gives no number counts as 0 and fails; so does exactly 1, the base unit's own size.
  if (duplicate || (parsePositiveNumber(qty) ?? 0) > 1) return duplicate;
  return { title: 'Unit size', message: `"${name}" must contain more than one base unit.` };
}

function quantityProblem({ name, qty, minSell, maxSell, sellPrice, buyCost }: PackDraft): Problem | null {
  if ([qty, minSell, maxSell, sellPrice, buyCost].includes(UNREADABLE))
    return { title: 'Check the number', message: `"${name}" has an amount that is no number.` };
  // No quantity could be ordered between such limits.
  const [min, max] = [parsePositiveNumber(minSell) ?? 1, parsePositiveNumber(maxSell)];
  // Equal limits pass, so a minimum and maximum of 5 allow orders of exactly 5.
  if (max === null || max >= min) return null;
  return { title: 'Order limits', message: `The maximum order of "${name}" is below its minimum order.` };
}

const TIER_MESSAGES = {
  ok: null,
  below_moq: 'A volume tier must begin above its unit minimum order.',
  above_max: 'A volume tier cannot begin above its unit maximum order.',
};

/**
 * Checks the tiers under an id made from the name, because a new unit has only a placeholder and
 * validateProductPriceTiers refuses an empty id or BASE_UNIT_ID.
 */
function volumeProblem(unit: PackDraft): Problem | null {
  const [min, max] = [parsePositiveNumber(unit.minSell) ?? 1, parsePositiveNumber(unit.maxSell)];
  const tiers = tiersOf({ ...unit, id: fallbackUnitId(unit.name) });
  // Order limits come before ranges and prices. The minimum is floored, but to no less than 1: a
  // unit sold from 0.25 still needs its tiers above 1, so 1.5 passes and 1 does not.
  const message =
    tiers.map((tier) => TIER_MESSAGES[checkTierMinValidity(tier.minQuantity, min, max)]).find(Boolean) ??
    validateProductPriceTiers(tiers);
  return message ? { title: 'Invalid volume tier', message } : null;
}

/** Checks the volume prices too, so that nothing is written of a set-up that cannot be written whole. */
export function unitsDraftProblem(draft: UnitsDraft): Problem | null {
  const [{ base }, packs] = [draft, packsInUse(draft)];
  if (!base.name.trim()) return BASE_UNIT_REQUIRED;
  if (!typedCents(base.sellPrice))
    return { title: 'Base price required', message: 'Enter the selling price for one base unit.' };
  // The first problem is the one shown, so name and size faults of all packs go before the limits
  // and tiers of any unit.
  const problems = [
    ...packs.map((pack, index) => packProblem(pack, base.name, packs.slice(0, index))),
    ...[base, ...packs].map((unit) => quantityProblem(unit) ?? volumeProblem(unit)),
  ];
  return problems.find(Boolean) ?? null;
}

const settingsOf = (unit: PackDraft): Required<UnitSettings> => ({
  posEnabled: unit.posEnabled,
  marketplaceEnabled: unit.marketplaceEnabled,
  isFractional: unit.isFractional,
  minSellQuantity: parsePositiveNumber(unit.minSell),
  maxSellQuantity: parsePositiveNumber(unit.maxSell),
  buyCostCents: typedCents(unit.buyCost),
});

function payloadOf(base: PackDraft, packs: PackDraft[]): UomConfiguratorPayload {
  const [basePriceCents, baseAdvanced] = [typedCents(base.sellPrice) ?? 0, settingsOf(base)];
  const sellingUnits = packs.map((pack) => {
    const { allowBuying, allowSelling } = pack;
    const conversionFactor = parsePositiveNumber(pack.qty) ?? 0;
    const typed = typedCents(pack.sellPrice);
    // A blank price is size times base price: 12 at 250 cents gives 3000. Rounding keeps the cents
    // whole for a size such as 2.5. A pack that is not sold gets 0 and is not marked automatic.
    const sellPriceCents = allowSelling ? (typed ?? Math.round(conversionFactor * basePriceCents)) : 0;
    return {
      uomId: pack.id,
      displayName: pack.name.trim(),
      conversionFactor,
      sellPriceCents,
      isPriceAutomatic: allowSelling && typed === null,
      allowBuying,
      allowSelling,
      ...settingsOf(pack),
    };
  });
  // One purchase unit is kept, the bought pack with the most base units: a carton of 24 goes
  // before a box of 12. The sort works on the filtered copy, so sellingUnits keeps its order.
  const [largest] = sellingUnits
    .filter((unit) => unit.allowBuying)
    .sort((a, b) => b.conversionFactor - a.conversionFactor);
  // With no bought pack the base unit steps in at size 1, but only when it has a buying cost. A
  // bought pack is kept even without one.
  const { uomId, conversionFactor, buyCostCents } = largest ?? { ...baseAdvanced, uomId: base.id, conversionFactor: 1 };
  const purchaseUnit = largest || buyCostCents !== null ? { uomId, conversionFactor, buyCostCents } : null;
  return { baseUomId: base.id, basePriceCents, purchaseUnit, sellingUnits, baseAdvanced };
}

/** What a draft is saved as whose units are all in the catalog, such as one that nobody has edited yet. */
export function unitsOfDraft(draft: UnitsDraft) {
  const [{ base, otherTiers }, packs] = [draft, packsInUse(draft)];
  const units = [base, ...packs];
  // Filtered again because ids can change in resolveUnitsDraft: a new pack may turn out to be a
  // catalog unit whose tiers were set aside. The pack's own tiers then replace those.
  const others = otherTiers?.filter(({ uomId }) => !units.some(({ id }) => id === uomId));
  return { payload: payloadOf(base, packs), tiers: others ? [...units.flatMap(tiersOf), ...others] : null };
}

/** What a checked draft is saved as. Units that the catalog lacks are made here, one after another. */
export async function resolveUnitsDraft(draft: UnitsDraft) {
  const resolved = async (unit: PackDraft) => ({ ...unit, id: await resolveCatalogUnitId({ ...unit, abbr: '' }) });
  const base = await resolved(draft.base);
  const packs: PackDraft[] = [];
  // Works on the packs in use, so no catalog unit is made for a removed one.
  for (const pack of packsInUse(draft)) packs.push(await resolved(pack));
  return unitsOfDraft({ ...draft, base, packs });
}
