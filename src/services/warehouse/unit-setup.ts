// Between a product's stored units and volume prices, and what the editors of units hold.
import { getRow } from '#db/rows.ts';
import type { EnteredColumn } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { getGlobalUnits } from '../catalog/global-units.ts';
import { productService } from '../catalog/product-service.ts';
import { validateUomStackBeforeSave } from '../catalog/unit-stack.ts';
import { setupFromPayload } from '../catalog/units/guided-setup.ts';
import {
  type CatalogUnit,
  catalogUnitOf,
  guessBaseUnitFromProductName,
  isMeasure,
} from '../catalog/units/unit-catalog.ts';
import type { SellingUnit, UnitSettings, UomConfiguratorPayload } from '../catalog/units/unit-payload.ts';
import { draftFromPayload, resolveUnitsDraft, type UnitsDraft, unitsOfDraft } from '../catalog/units/units-draft.ts';
import { type PriceTierDraft, validateProductPriceTiers } from '../catalog/units/volume-tiers.ts';
import { getProductPriceTiers, saveProductPriceTiers } from './price-tiers.ts';
import {
  getProductUomStack,
  getProductUomStacksLocal,
  isPricedByContents,
  saveProductUomStack,
  type UomStackEntry,
  type UomStackRow,
} from './unit-stacks.ts';

/**
 * Required makes the compiler ask for every optional setting, so one added to UnitSettings cannot
 * be forgotten here.
 */
const settingsOf = (row: UomStackRow): Required<UnitSettings> => ({
  posEnabled: row.pos_enabled,
  marketplaceEnabled: row.marketplace_enabled,
  isFractional: row.is_fractional,
  minSellQuantity: row.min_sell_quantity,
  maxSellQuantity: row.max_sell_quantity,
  buyCostCents: row.buy_cost_cents,
});

/**
 * Every live row but the base becomes a selling unit, also one that is only bought, since a unit
 * missing from the payload would be dropped by the next save. The isPriceAutomatic key is set only
 * for a pack without its own price, and is otherwise left out rather than false.
 */
export function buildPayloadFromStack(rows: readonly UomStackRow[], baseUomId: string | null): UomConfiguratorPayload {
  const live = rows.filter((row) => !row.deleted_at).sort((a, b) => a.display_order - b.display_order);
  // With a base id the row is found by that id alone, whatever its factor; without one, the first
  // row with factor 1 serves. If neither finds a row, a given id is still kept and the price is 0.
  const base = live.find((row) => (baseUomId ? row.uom_id === baseUomId : row.conversion_factor === 1));
  const bought = live.filter((row) => row.allow_buying);
  // The flagged purchase unit wins, then the first bought unit in display order. When nothing is
  // bought the payload says null.
  const purchase = bought.find((row) => row.is_default_buy) ?? bought[0];
  return {
    baseUomId: baseUomId || (base?.uom_id ?? ''),
    basePriceCents: base?.sell_price_cents ?? 0,
    baseAdvanced: base && settingsOf(base),
    purchaseUnit: purchase
      ? { uomId: purchase.uom_id, conversionFactor: purchase.conversion_factor, buyCostCents: purchase.buy_cost_cents }
      : null,
    sellingUnits: live
      .filter((row) => row !== base)
      .map((row) => ({
        uomId: row.uom_id,
        displayName: row.display_name ?? '',
        conversionFactor: row.conversion_factor,
        sellPriceCents: row.sell_price_cents ?? 0,
        ...(isPricedByContents(row) && { isPriceAutomatic: true }),
        allowBuying: row.allow_buying,
        allowSelling: row.allow_selling,
        ...settingsOf(row),
      })),
  };
}

/**
 * The base, the selling units and the purchase unit have only these two fields in common. Any
 * other may be undefined, which makes buildStackFromPayload fall back to the stored row.
 */
type Unit = Partial<SellingUnit> & Pick<SellingUnit, 'uomId' | 'conversionFactor'>;

type DefaultFlag = 'is_default_sell' | 'is_default_pos' | 'is_default_marketplace';

/**
 * Undefined means that the payload is silent, while null clears the value, so a plain ?? would
 * bring a cleared limit back. With 5 stored, undefined gives 5 and null gives null.
 */
const orStored = (given: number | null | undefined, stored: number | null = null) =>
  given === undefined ? stored : given;

/** What the payload does not speak of stays as in `stored`: a new price must not change the till's default unit. */
export function buildStackFromPayload(payload: UomConfiguratorPayload, stored: readonly UomStackRow[] = []) {
  const { baseUomId, purchaseUnit } = payload;
  const storedRow = (uomId: string) => stored.find((row) => row.uom_id === uomId);
  const base = {
    ...payload.baseAdvanced,
    uomId: baseUomId,
    conversionFactor: 1,
    sellPriceCents: payload.basePriceCents,
  };
  const units: Unit[] = [base, ...payload.sellingUnits];
  // A purchase unit that is neither the base nor a selling unit gets a row of its own, bought but
  // not sold. Without it no row would match the purchase unit, and none would be the default to
  // buy.
  if (purchaseUnit && !units.some(({ uomId }) => uomId === purchaseUnit.uomId)) {
    units.push({ ...purchaseUnit, allowSelling: false, posEnabled: false });
  }

  // Position in the list becomes display_order: the base is 0, then the selling units, then an
  // added purchase unit. Most fields take the payload's value first, then the stored one, then a
  // default; by default the base is bought and other units are not.
  const rows = units.map((unit, display_order) => {
    // A pack that becomes the base unit starts afresh.
    const was = stored.find((row) => row.uom_id === unit.uomId && (unit !== base || row.conversion_factor === 1));
    const purchase = unit.uomId === purchaseUnit?.uomId ? purchaseUnit : null;
    // Worked out ahead of the row because the price depends on it too: a unit that is not sold
    // loses its price, except the base, from which the automatic packs are priced.
    const allow_selling = unit.allowSelling ?? was?.allow_selling ?? true;
    return {
      uom_id: unit.uomId,
      conversion_factor: unit.conversionFactor,
      display_name: unit.displayName ?? was?.display_name,
      display_order,
      allow_selling,
      allow_buying: purchase !== null || (unit.allowBuying ?? was?.allow_buying ?? unit === base),
      is_default_buy: unit.uomId === (purchaseUnit?.uomId ?? baseUomId),
      pos_enabled: unit.posEnabled ?? was?.pos_enabled ?? true,
      marketplace_enabled: unit.marketplaceEnabled ?? was?.marketplace_enabled ?? true,
      warehouse_enabled: was?.warehouse_enabled,
      is_fractional: unit.isFractional ?? was?.is_fractional,
      min_sell_quantity: orStored(unit.minSellQuantity, was?.min_sell_quantity),
      max_sell_quantity: orStored(unit.maxSellQuantity, was?.max_sell_quantity),
      sell_price_cents: allow_selling || unit === base ? unit.sellPriceCents : null,
      buy_cost_cents: purchase ? purchase.buyCostCents : orStored(unit.buyCostCents, was?.buy_cost_cents),
    } satisfies Record<'uom_id' | Exclude<EnteredColumn<'product_uom_stacks'>, DefaultFlag>, unknown>;
  });

  const sold = rows.filter((row) => row.allow_selling);
  // A default stays with the unit that holds it in storage while that unit is still a candidate,
  // and otherwise goes to the first candidate. If the till's default was a box that is no longer
  // sold, the first sold unit with pos_enabled takes over. With no candidates this is undefined,
  // so no row gets the flag.
  const defaultOf = (among: typeof rows, flag: DefaultFlag) =>
    among.find((row) => storedRow(row.uom_id)?.[flag]) ?? among[0];
  const stack = rows.map((row) => ({
    ...row,
    is_default_sell: row === defaultOf(sold, 'is_default_sell'),
    is_default_pos:
      row ===
      defaultOf(
        sold.filter((unit) => unit.pos_enabled),
        'is_default_pos',
      ),
    is_default_marketplace:
      row ===
      defaultOf(
        sold.filter((unit) => unit.marketplace_enabled),
        'is_default_marketplace',
      ),
  }));
  return { stack, baseUomId };
}

/** The guided set-up doesn't ask whether a unit that it has chosen sells in parts. */
async function sellingMeasuresInParts(payload: UomConfiguratorPayload, stored: readonly UomStackRow[] = []) {
  const { baseUomId, baseAdvanced } = payload;
  // A stored base row has its own answer already, which must stand. The factor must be 1, because
  // a pack that becomes the base starts afresh and is asked about like a new unit.
  const isStored = stored.some((row) => row.uom_id === baseUomId && row.conversion_factor === 1);
  if (isStored || baseAdvanced?.isFractional !== undefined) return payload;
  const isFractional = isMeasure((await getRow('global_units', baseUomId))?.name ?? '');
  return { ...payload, baseAdvanced: { ...baseAdvanced, isFractional } };
}

/** The units that a payload makes of the `stored` ones. */
async function unitsOf(given: UomConfiguratorPayload, stored?: readonly UomStackRow[]) {
  // The opened payload takes this same path in persistUomConfiguratorPayload, so an answer filled
  // in here does not look like a change made in the editor.
  const payload = await sellingMeasuresInParts(given, stored);
  const { stack, baseUomId } = buildStackFromPayload(payload, stored);
  const priceBefore = stored?.find(({ uom_id }) => uom_id === baseUomId)?.sell_price_cents ?? 0;
  // An explicit flag decides. Without one, a pack stored without its own price stays automatic if
  // its price came back as it was shown: with a base of 250 and a factor of 12, 3000 is stored as
  // null, while 2900 becomes the pack's own price.
  const isAutomatic = ({ uom_id, sell_price_cents }: UomStackEntry) => {
    const given = payload.sellingUnits.find(({ uomId }) => uomId === uom_id)?.isPriceAutomatic;
    const was = stored?.find((row) => row.uom_id === uom_id);
    // Measured against the base price before this save. If the base goes from 250 to 300 and the
    // pack still carries 3000, it stays automatic and is read as 3600 afterwards.
    const isAsShown = sell_price_cents === Math.round(priceBefore * (was?.conversion_factor ?? 0));
    return uom_id !== baseUomId && (given ?? (was !== undefined && isPricedByContents(was) && isAsShown));
  };
  return {
    /** With what each pack costs, also where that follows from the base unit's price. */
    priced: stack,
    stack: stack.map((row) => (isAutomatic(row) ? { ...row, sell_price_cents: null } : row)),
    baseUomId,
  };
}

/** With what the editor was `opened` with, only what was changed there is saved. */
export async function persistUomConfiguratorPayload(
  productId: string,
  payload: UomConfiguratorPayload,
  opened?: UomConfiguratorPayload,
): Promise<void> {
  const stored = (await getProductUomStacksLocal([productId])).get(productId);
  const { priced, stack, baseUomId } = await unitsOf(payload, stored);
  // The check gets the stack with its prices filled in, as an automatic pack would otherwise look
  // like one whose price is missing.
  const problem = validateUomStackBeforeSave(priced, undefined, baseUomId);
  if (problem) throw new UserError(problem);
  // Saving matches rows by uom_id, so two entries for one unit would both be written to the same
  // stored row.
  if (new Set(stack.map((row) => row.uom_id)).size < stack.length)
    throw new UserError('Two packs are the same unit. Remove one of them.');
  // Both payloads are built on the same stored rows, so units left alone come out equal on both
  // sides. Without stored rows there is nothing to merge with, and the whole stack is saved.
  await saveProductUomStack(productId, stack, baseUomId, opened && stored && (await unitsOf(opened, stored)));
}

/** Replaces the product's volume prices; with those that the editor was `opened` with, only what was changed there. */
export async function persistProductPriceTiers(
  productId: string,
  tiers: readonly PriceTierDraft[],
  opened?: readonly PriceTierDraft[] | null,
): Promise<void> {
  const problem = validateProductPriceTiers(tiers);
  if (problem) throw new UserError(problem);
  await saveProductPriceTiers(productId, tiers, opened ?? undefined);
}

/** Saves what was changed since `opened`, for a draft that `unitsDraftProblem` has passed. */
export async function saveUnitsDraft(productId: string, draft: UnitsDraft, opened?: UnitsDraft): Promise<void> {
  const [wanted, shown] = [await resolveUnitsDraft(draft), opened && unitsOfDraft(opened)];
  await persistUomConfiguratorPayload(productId, wanted.payload, shown?.payload);
  // The units go first, and if their save throws, the tiers are not written. A draft without tiers
  // leaves the stored ones alone, but an empty list is truthy and still reaches the save.
  if (wanted.tiers) await persistProductPriceTiers(productId, wanted.tiers, shown?.tiers);
}

/** The base price and cost are the product's own where its base row has none. */
export async function readUnitSetup(productId: string, db?: LocalDb) {
  const [rows, product] = await Promise.all([getProductUomStack(productId, db), productService.getById(productId, db)]);
  const payload = buildPayloadFromStack(rows, product?.base_uom_id ?? null);
  // Must come before the selling units are mapped, since automatic prices are multiplied from it.
  // With no price on the base row and 250 on the product, a pack of 12 shows 3000. A price of 0
  // falls back too.
  payload.basePriceCents ||= product?.price_cents ?? 0;
  const buyCostCents = payload.baseAdvanced?.buyCostCents || product?.cost_cents;
  const sellingUnits = payload.sellingUnits.map((unit) =>
    unit.isPriceAutomatic
      ? { ...unit, sellPriceCents: Math.round(payload.basePriceCents * unit.conversionFactor) }
      : unit,
  );
  // The result has a baseAdvanced even when there is no base row, so its presence does not show
  // that the base is stored. That is why sellingMeasuresInParts looks at isFractional itself.
  return { rows, payload: { ...payload, sellingUnits, baseAdvanced: { ...payload.baseAdvanced, buyCostCents } } };
}

/** The catalog may be slow to come, so it is asked only when a unit's name is not on the device. */
export async function loadUnitsDraft(
  productId: string,
  loadCatalog: () => Promise<CatalogUnit[]>,
  initialBaseName = '',
  db?: LocalDb,
): Promise<UnitsDraft> {
  const { rows, payload } = await readUnitSetup(productId, db);
  // A failed read of the tiers ends as null in the draft, and the units can still be edited.
  const tiers = await attempt('[MasterUnitsPricingEditor] price tiers load failed', () =>
    getProductPriceTiers(productId, db),
  );
  const names = new Map(rows.map((row) => [row.uom_id, row.uom_name || row.display_name]));
  // The base id is checked as well as the rows, because a product can name a base unit that has no
  // row. One missing name is enough to ask the catalog.
  const known = [payload.baseUomId, ...names.keys()].every((id) => names.get(id)) ? [] : await loadCatalog();
  // The name passed in by the caller counts for the base unit alone. The id is the last resort, so
  // a unit that nobody can name is still told apart.
  const nameOf = (id: string) =>
    names.get(id) ||
    known.find((unit) => unit.id === id)?.name ||
    (id === payload.baseUomId && initialBaseName.trim()) ||
    id;
  return draftFromPayload(payload, nameOf, tiers ?? null);
}

export const readSharedUnits = async (): Promise<CatalogUnit[]> => (await getGlobalUnits()).map(catalogUnitOf);

export async function loadGuidedSetup(productId: string, productName = '', db?: LocalDb) {
  const [shared, { rows, payload }] = await Promise.all([readSharedUnits(), readUnitSetup(productId, db)]);
  // A unit is found again by either of its names. Otherwise a pack with a name of its own would become another unit,
  // and lose its outlets' prices.
  const own = rows.flatMap(({ uom_id: id, uom_name, display_name }) =>
    [uom_name, display_name].flatMap((name) => (name ? { id, name, abbr: '' } : [])),
  );
  // The product's own names stand ahead of the shared ones, so a search that takes the first match
  // finds the unit it already has.
  const catalog = [...own, ...shared];
  const setup = setupFromPayload(payload, catalog);
  // The product's name is consulted only when the payload has no base unit; without a guess it
  // stays empty.
  setup.baseUnit ||= guessBaseUnitFromProductName(productName) ?? '';
  return { catalog, setup };
}
