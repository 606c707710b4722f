// The save behind the Pricing step. It can run again and again, and always comes to one product.
import type { Row } from '#db/schema/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { TitledError } from '#lib/titled-error.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecords, firstText, type JsonRecord, withEach } from '#lib/values.ts';
import { catalogsOrNone, readOutletCatalog, STORE_HAS_NO_CATALOG_MESSAGE } from '#services/catalog/outlet-catalog.ts';
import { productService } from '#services/catalog/product-service.ts';
import { createMaster } from '#services/catalog/products/create-master.ts';
import { type NewProductField, PRODUCT_TEXTS } from '#services/catalog/products/product-columns.ts';
import { fetchSubcategorySchema } from '#services/catalog/taxonomy/platform-catalog.ts';
import { validateSpecForm } from '#services/catalog/taxonomy/spec-values.ts';
import { parseOptionalCostCents, parseRequiredPriceCents } from '#services/catalog/units/typed-amounts.ts';
import { type CatalogUnit, isMeasure, resolveCatalogUnitId } from '#services/catalog/units/unit-catalog.ts';
import { buildDefaultBaseStackPayload } from '#services/catalog/units/unit-payload.ts';
import { buildPayloadFromStack, persistUomConfiguratorPayload } from '#services/warehouse/unit-setup.ts';
import { getProductUomStacksLocal } from '#services/warehouse/unit-stacks.ts';
import { attachPhoto } from './attach-photo.ts';
import type { ProductForm, ProductHome, SetProductForm } from './product-form.ts';

/**
 * Thrown when a write gives back no row, and in the wizard also the fallback text for an error
 * that the classifier doesn't know.
 */
export const SAVE_FAILED = 'Failed to save product details.';

/**
 * A refusal that already has its own title and message. The wizard shows it as it is, without
 * sending it through the classifier of save errors.
 */
export class SaveRefused extends TitledError {}

/** What earlier attempts have achieved. The save writes to it as it goes, so that a failure loses nothing. */
export interface SaveProgress {
  /** Chosen beforehand: after a lost answer the cloud knows the master again, and makes no second one. */
  masterId: string;
  /**
   * Set as soon as the create call has answered, before the local product is written. `create`
   * spreads these fields over the draft.
   */
  master?: { id: string; storeId: string | null; uomStacks: JsonRecord[] };
  /**
   * Once this is set, a later save updates the row and creates nothing.
   */
  product?: Row<'products'>;
  /**
   * The key of the picture that was attached, so that a repeated save doesn't send the same one
   * again.
   */
  attachedPhoto?: string;
}

/**
 * The id must outlive a failed attempt, so one progress object serves the whole run of the wizard.
 * A new one for each press would give each attempt another master.
 */
export const newSaveProgress = (): SaveProgress => ({ masterId: newSyncUuid() });

interface SaveContext extends ProductHome {
  mayWriteCatalog: boolean;
  progress: SaveProgress;
  set: SetProductForm;
}

/**
 * A catalog picked in master mode wins, and the outlet isn't read at all. Without a merchant or a
 * picked catalog, master mode too falls back on the outlet's own catalog, which needs a store id.
 */
async function resolveCatalog(form: ProductForm, { isMaster, storeId, merchantId, mayWriteCatalog }: SaveContext) {
  if (isMaster && merchantId && form.catalogId) return { merchantId, catalogId: form.catalogId };
  if (!storeId) throw new SaveRefused('Store Not Ready', 'Determine store context failed.');
  const outlet = await readOutletCatalog(storeId);
  if (outlet.catalogId) return { merchantId: outlet.merchantId ?? merchantId, catalogId: outlet.catalogId };
  // Someone who may write catalogs is told to make or assign one. Others get the message for
  // people who can't.
  const advice = mayWriteCatalog
    ? 'Create a catalog or assign an existing one before saving this product.'
    : STORE_HAS_NO_CATALOG_MESSAGE;
  throw new SaveRefused('This store has no catalog', advice);
}

/**
 * Without a subcategory there is no schema to hold the answers against, so nothing is fetched and
 * the check passes.
 */
async function checkSpecs({ subcategoryId, specValues }: ProductForm['taxonomy']): Promise<void> {
  if (!subcategoryId) return;
  // One message is enough to stop the save, so the first is taken. With no messages `missing` is
  // undefined.
  const [missing] = Object.values(validateSpecForm((await fetchSubcategorySchema(subcategoryId)).fields, specValues));
  if (missing) throw new SaveRefused('Validation Error', missing);
}

/**
 * Turns typed text into stored values. `satisfies` makes a forgotten column a type error, yet
 * keeps the exact types that `Draft` is built from.
 */
function fieldsOf(form: ProductForm, baseUomId: string) {
  // An empty text gives NaN and so the default. A typed 0 stays 0, because the test below is for
  // NaN and not for a falsy number.
  const threshold = Number.parseInt(form.lowStockThreshold, 10);
  return {
    ...form.taxonomy,
    ...withEach({ name: form.name.trim() }, PRODUCT_TEXTS, (column) => firstText(form[column])),
    priceCents: parseRequiredPriceCents(form.price) ?? 0,
    costCents: parseOptionalCostCents(form.cost).cents,
    baseUomId,
    lowStockThreshold: Number.isNaN(threshold) ? DEFAULT_LOW_STOCK_THRESHOLD : threshold,
    taxExempt: form.taxExempt,
    expiresOn: form.expiresOn || null,
    expiryKind: form.expiryKind,
  } satisfies Record<NewProductField, unknown>;
}

type Draft = ReturnType<typeof fieldsOf> & {
  merchantId: string | null;
  catalogId: string;
  alsoListAtStoreIds: string[];
};

/**
 * Sends the id from `progress`, not a new one, so a repeat after a lost answer names the same
 * master. The origin is the outlet of the route, or else the current one.
 */
async function makeMaster(merchantId: string, draft: Draft, { storeId, originStoreId, progress }: SaveContext) {
  const made = await createMaster(merchantId, draft.catalogId, draft, {
    id: progress.masterId,
    also_list_at_store_ids: draft.alsoListAtStoreIds,
    origin_store_id: originStoreId ?? storeId,
  });
  return { id: String(made.id), storeId: firstText(made.store_id), uomStacks: asRecords(made.uom_stacks) };
}

async function create(draft: Draft, context: SaveContext) {
  const { isMaster, progress } = context;
  // `??=` skips the call when an earlier attempt got its master. If the local write below fails,
  // the next attempt goes on from here.
  if (isMaster && draft.merchantId) progress.master ??= await makeMaster(draft.merchantId, draft, context);
  const { master } = progress;
  // The catalog may have been given an outlet since the master was made.
  const storeId =
    master?.storeId ??
    context.storeId ??
    (await catalogsOrNone(draft.merchantId)).find(({ id }) => id === draft.catalogId)?.assigned_stores[0]?.id;
  // Reached when neither the master, the context nor the catalog's first assigned outlet gives a
  // store.
  if (!storeId)
    throw new SaveRefused(
      'No outlet for catalog',
      'Assign this catalog to an outlet (Outlet assets), then add products again.',
    );
  // The order of the spreads matters: `master` may hold a null `storeId`, so the one found above
  // comes after it. Stock starts at 0, since the wizard records the opening stock later as a
  // movement.
  return productService.create({
    ...draft,
    ...master,
    storeId,
    stockQuantity: 0,
    listAtStore: !isMaster,
    skipSyncEnqueue: Boolean(master),
  });
}

/** The form has passed its rules. Throws `SaveRefused`, a code conflict, or whatever a write threw. */
export async function saveProduct(form: ProductForm & { unit: CatalogUnit }, context: SaveContext): Promise<void> {
  const { progress, storeId } = context;
  const catalog = await resolveCatalog(form, context);
  // A repeated save would otherwise find its own SKU or barcode in use. Before any answer has
  // come, the id chosen beforehand stands in.
  const excludeProductId = progress.product?.id ?? progress.master?.id ?? progress.masterId;
  const codes = await productService
    .resolveCreateIdentifiers({
      storeId,
      merchantId: catalog.merchantId,
      name: form.name.trim(),
      sku: form.sku,
      barcode: form.barcode,
      excludeProductId,
    })
    .catch((error) => {
      // An error with a message goes on unchanged, so that the caller can still recognise a code
      // conflict.
      throw error?.message ? error : new SaveRefused('Error', 'Could not save SKU or barcode.', { cause: error });
    });
  // The form gets the codes before the later steps can fail, so the next attempt sends the same
  // ones. `form` here is still the old value, which is why `codes` is spread over it below.
  context.set(codes);
  await checkSpecs(form.taxonomy);

  const fields = fieldsOf({ ...form, ...codes }, await resolveCatalogUnitId(form.unit));
  const earlier = progress.product;
  // Read before the update, while the stored base unit is still the old one.
  const rows = earlier && (await getProductUomStacksLocal([earlier.id])).get(earlier.id);
  // Undefined on a first save, which has no packs to carry over.
  const withPacks = rows && buildPayloadFromStack(rows, null);
  const product = earlier
    ? await productService.update({ ...fields, id: earlier.id })
    : await create({ ...fields, ...catalog, alsoListAtStoreIds: form.alsoListAtStoreIds }, context);
  if (!product) throw new UserError(SAVE_FAILED);
  // Noted before the units and the picture are written. If one of those fails, the next attempt
  // updates this product.
  progress.product = product;

  // A pack whose unit has become the base unit drops out. With a stored base of piece and a carton
  // pack, choosing carton as the base leaves no packs.
  const packs = withPacks?.sellingUnits.filter(({ uomId }) => uomId !== fields.baseUomId) ?? [];
  const single = buildDefaultBaseStackPayload(fields);
  // The stored purchase unit stays only while its pack is among those kept. Otherwise the default
  // of the single unit takes its place.
  await persistUomConfiguratorPayload(product.id, {
    ...single,
    sellingUnits: packs,
    purchaseUnit: packs.some(({ uomId }) => uomId === withPacks?.purchaseUnit?.uomId)
      ? (withPacks?.purchaseUnit ?? null)
      : single.purchaseUnit,
    baseAdvanced: {
      buyCostCents: fields.costCents,
      // Whoever has switched it off for this unit keeps that.
      ...(withPacks?.baseUomId !== fields.baseUomId && { isFractional: isMeasure(form.unit.name) }),
    },
  });

  // Last, since the cloud then has a newer state of the product, and would refuse an edit made from this one.
  const photoKey = form.photo?.mediaAssetId ?? form.photo?.uri;
  // A falsy answer from `attachPhoto` leaves the key unset, so the next save tries the picture
  // again.
  if (form.photo && photoKey !== progress.attachedPhoto && (await attachPhoto(product, form.photo)))
    progress.attachedPhoto = photoKey;
}
