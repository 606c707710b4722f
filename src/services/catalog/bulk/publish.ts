// Makes one product for each row. A row always comes to the same product and the same opening stock, however often
// it is published.
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { listedStockId } from '#lib/trade/goods/movement-ids.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { readMoney } from '#lib/typed-number.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, chunk, errorMessage, firstText, type JsonRecord, withEach } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError } from '#services/cloud/api-error.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { createCategory, getOfferedCategories } from '../category-service.ts';
import { attachMediaToProduct } from '../media-library.ts';
import { readOutletCatalog } from '../outlet-catalog.ts';
import { productService } from '../product-service.ts';
import { createMaster } from '../products/create-master.ts';
import { type ImportedField, LISTED_TEXTS } from '../products/product-columns.ts';
import {
  isMeasure,
  loadGlobalUnitCatalog,
  normalizeUnitKey,
  resolveCatalogUnitId,
  unitNamed,
} from '../units/unit-catalog.ts';
import { type BulkRow, bulkRowSeed, isBulkRowValid, normalizeBulkUom, selectBulkRowsToPublish } from './bulk-row.ts';
import {
  bulkStockOf,
  codeKey,
  missingBulkCatalogMessage,
  parseBulkStockQty,
  resolveBulkCostCents,
  wholeCode,
} from './review.ts';

const TAG = '[bulk-products]';
/** A cashier on the same device does not notice so many. */
const ROWS_AT_ONCE = 10;

/**
 * Sent as a group of rows starts, before its products are made. `current` counts from 1 over the
 * rows chosen for publishing, so it ends equal to `total`.
 */
export interface BulkProgress {
  current: number;
  total: number;
  lastName: string;
}

interface PublishInput {
  rows: readonly BulkRow[];
  storeId?: string | null;
  /** The outlet that the products are for, where that is not the open one. */
  originStoreId?: string | null;
  userId?: string | null;
  merchantId?: string | null;
  catalogId: string | null;
  onProgress?(progress: BulkProgress): void;
}

/**
 * `productId` and `note` come only with `ok: true`, and `error` only with `ok: false`.
 */
export interface BulkPublishRowResult {
  rowId: string;
  name: string;
  ok: boolean;
  productId?: string;
  error?: string;
  /** The product is there, but not quite as the row has it. */
  note?: string;
  /** The product was there, and took its price from the file. */
  isRepriced?: boolean;
}

export interface BulkPublishSummary {
  succeeded: number;
  failed: number;
  results: BulkPublishRowResult[];
}

/**
 * One is made per call of publishBulkProducts and shared by its rows: the resolvers hold their
 * caches in it, and makeMaster changes `isLineDead` in place, so it must not be copied per row.
 */
interface Run extends PublishInput {
  catalogId: string;
  /**
   * True only where the open outlet sells from the catalog that is being published to.
   */
  listAtStore: boolean;
  unitIdOf(name: string): Promise<string>;
  labelIdOf(name: string): Promise<string | null>;
  /** After one time-out the other rows do not each wait for theirs. */
  isLineDead?: boolean;
}

/**
 * Without canonical balances no movement is due, because writeProduct has then put the quantity on
 * the product itself. The same goes for a product made on the device alone, which is why
 * `createdViaCatalog` must hold too.
 */
export const shouldApplyBulkOpeningStockAdjustment = (row: {
  stockQty: number;
  hasStoreId: boolean;
  createdViaCatalog: boolean;
  balancesCanonical: boolean;
}): boolean => row.stockQty > 0 && row.hasStoreId && row.createdViaCatalog && row.balancesCanonical;

export const isNonRetryableCatalogCreateError = (error: unknown): boolean =>
  error instanceof ApiError && (error.statusCode === 409 || error.code === 'BARCODE_EXISTS');

/**
 * An error without a status counts as no answer, and so does 500 or above. A 4xx is an answer: it
 * fails the row and does not lead to a local create.
 */
const isUnreachable = (error: unknown): error is ApiError =>
  error instanceof ApiError && (error.statusCode === undefined || error.statusCode >= 500);

function conflictMessage(error: ApiError): string {
  const holder = firstText(asRecord(error.payload).existing_name);
  if (!holder) return error.message || 'This barcode or SKU already exists.';
  return error.code === 'SKU_EXISTS' ? `SKU already used by “${holder}”.` : `Barcode already used by “${holder}”.`;
}

/**
 * The map holds promises, not finished ids. Rows are prepared side by side, so two that name the
 * same unit share one lookup even while it is still running. No await may come between the `get`
 * and the `set`, or both would miss.
 */
function unitResolver(): Run['unitIdOf'] {
  const ids = new Map<string, Promise<string>>();
  let catalog: ReturnType<typeof loadGlobalUnitCatalog> | undefined;
  return async (name) => {
    catalog ??= loadGlobalUnitCatalog(TAG);
    const [units, key] = [await catalog, normalizeUnitKey(name)];
    const named = unitNamed(units, name);
    // A name that is found only as a fallback gets a second try against the abbreviations. If that
    // finds nothing, the fallback unit stands.
    const unit = (named.isFallback && units.find(({ abbr }) => normalizeUnitKey(abbr) === key)) || named;
    const id = ids.get(key) ?? resolveCatalogUnitId(unit);
    ids.set(key, id);
    return id;
  };
}

/** A shelf that the file names and the outlet lacks is made there, once. */
function labelResolver(storeId: string | null | undefined): Run['labelIdOf'] {
  const ids = new Map<string, Promise<string>>();
  async function find(name: string, storeId: string): Promise<string> {
    // Compared by codeKey, so "Soft  Drinks" in the file finds the shelf "soft drinks" and no
    // second one is made.
    const known = (await getOfferedCategories(storeId)).find((label) => codeKey(label.name) === codeKey(name));
    return (known ?? (await createCategory({ storeId, name }))).id;
  }
  return async (typed) => {
    const name = typed.trim();
    if (!name || !storeId) return null;
    const id = ids.get(codeKey(name)) ?? find(name, storeId);
    // Stored before it is awaited: ten rows with the same new shelf then wait for one
    // createCategory call instead of making ten shelves.
    ids.set(codeKey(name), id);
    return id;
  };
}

/**
 * Both checks come before the shelf and unit are resolved, so a row that is refused here leaves no
 * new shelf behind. What it throws ends up as the error of that row alone.
 */
async function draftOf(row: BulkRow, run: Run) {
  if (!isBulkRowValid(row)) throw new UserError('Name and unit price (> 0) are required.');
  const priceCents = readMoney(row.price).value;
  if (!priceCents) throw new UserError('Invalid unit price.');
  const threshold = parseBulkStockQty(row.lowStockThreshold, DEFAULT_LOW_STOCK_THRESHOLD);
  return {
    ...withEach({ name: row.name.trim() }, LISTED_TEXTS, (column) => firstText(wholeCode(row[column]))),
    shelfLabelId: row.shelfLabelId ?? (await run.labelIdOf(row.shelfLabelName)),
    priceCents,
    costCents: resolveBulkCostCents(row.cost),
    lowStockThreshold: Math.floor(threshold),
    stockQuantity: bulkStockOf(row),
    baseUomId: await run.unitIdOf(normalizeBulkUom(row.uom)),
    isFractional: isMeasure(row.uom),
    merchantId: run.merchantId ?? null,
    catalogId: run.catalogId,
  } satisfies JsonRecord & Record<ImportedField, unknown>;
}

type Draft = Awaited<ReturnType<typeof draftOf>>;

/** Null when the cloud cannot be reached. A refusal is final: the outbox would only meet it again. */
async function makeMaster(id: string, draft: Draft, run: Run) {
  // Null sends the row on to a local create: there is no merchant to make the master for, or an
  // earlier row has already timed out.
  if (!run.merchantId || run.isLineDead) return null;
  try {
    return await createMaster(run.merchantId, run.catalogId, draft, {
      id,
      stock_quantity: draft.stockQuantity,
      is_fractional: draft.isFractional,
      origin_store_id: run.originStoreId ?? run.storeId,
    });
  } catch (error) {
    if (isNonRetryableCatalogCreateError(error))
      throw new UserError(conflictMessage(error as ApiError), { cause: error });
    // Other refusals go up unchanged and fail the row. Only an unreachable cloud may go on to the
    // local create below.
    if (!isUnreachable(error)) throw error;
    console.warn(`${TAG} createCatalogProductMaster failed, using local create`, error.message);
    // A local product needs an outlet to belong to, so without one the row fails here and not
    // later in the write.
    if (!run.storeId) {
      throw new UserError('Could not create on the catalog. Open an outlet session to save offline, then try again.');
    }
    // Only a time-out sets it: after a 503 the next rows still ask the cloud. Rows of the same
    // group are already on their way, so it mainly spares the groups that follow.
    run.isLineDead = error.reason === API_ERROR_REASON.NETWORK_TIMEOUT;
    return null;
  }
}

/**
 * `stored` and `master` are not both set, as the cloud is asked only when the device has no such
 * product. With both null, the device makes the product by itself.
 */
interface Prepared {
  row: BulkRow;
  draft: Draft;
  id: string;
  /** As an earlier import has left it. */
  stored: Row<'products'> | null;
  master: Awaited<ReturnType<typeof makeMaster>>;
}

/** All that needs the network. */
async function prepare(row: BulkRow, run: Run): Promise<Prepared> {
  const missing = missingBulkCatalogMessage(run.catalogId);
  if (missing) throw new UserError(missing);
  const draft = await draftOf(row, run);
  // The seed comes from the row and the catalog, so publishing again arrives at the same id. If
  // the product of seed "s" is deleted, "s+" is tried, then "s++", until an id is free or its
  // product is still in use.
  for (let seed = bulkRowSeed(row, run.catalogId); ; seed += '+') {
    const id = seededUuid(seed);
    const stored = await getRow('products', id);
    const master = stored ? null : await makeMaster(id, draft, run);
    // A product that was imported and then deleted keeps its id, so its successor takes the next.
    if (!(stored ?? master)?.deleted_at) return { row, draft, id, stored, master };
  }
}

/**
 * Called only where nothing is stored under the id. An outlet named by the master goes before the
 * open one.
 */
async function writeProduct(db: LocalDb, { draft, id, master }: Prepared, run: Run): Promise<Row<'products'>> {
  const storeId = firstText(master?.store_id, run.storeId);
  if (!storeId) throw new UserError('Open an outlet session, or assign this catalog to an outlet, then try again.');
  // The opening quantity must be counted once. Take 12 pieces in a listed catalog: with a master
  // and canonical balances the product starts at 0 and openStock adds 12 by a movement; otherwise
  // the product itself starts at 12 and openStock adds nothing.
  const opensByMovement = master !== null && (await isBalancesCanonical(storeId, db));
  // The order of the spreads matters: the master's fields come last, so its id and units win over
  // those of the draft. They also turn off the sync enqueue and the listing for a product that the
  // cloud has already made.
  const product = {
    ...draft,
    id,
    storeId,
    stockQuantity: run.listAtStore && !opensByMovement ? draft.stockQuantity : 0,
    listAtStore: run.listAtStore,
    uomStacks: [{ uom_id: draft.baseUomId, is_fractional: draft.isFractional }],
    ...(master && {
      id: master.id,
      skipSyncEnqueue: true,
      listAtStore: false,
      baseUomId: firstText(master.base_uom_id) ?? draft.baseUomId,
      uomStacks: asRecords(master.uom_stacks),
    }),
  };
  return productService.create(product, db);
}

/** Also for a product of an earlier attempt, which may have ended just before this. */
async function openStock(db: LocalDb, product: Row<'products'>, { draft, stored, master }: Prepared, run: Run) {
  const { stockQuantity: stockQty } = draft;
  const storeId = firstText(product.store_id, run.storeId);
  if (!storeId || stockQty === 0) return;
  const balancesCanonical = await isBalancesCanonical(storeId, db);
  // A stored product counts as made through the catalog here; the query below then decides whether
  // its stock was opened before.
  const facts = { stockQty, hasStoreId: true, createdViaCatalog: Boolean(stored ?? master), balancesCanonical };
  if (!shouldApplyBulkOpeningStockAdjustment(facts)) return;
  // The device may no longer hold an old product's first movements, but it holds its balance.
  const sql = `SELECT 1 FROM inventory_adjustments WHERE product_id = ?1
    UNION ALL SELECT 1 FROM inventory_balances WHERE product_id = ?1 AND quantity_base <> 0`;
  // A movement or a balance other than zero shows that the stock was opened, so a repeated import
  // does not add it again. A product made just now is not looked up.
  if (stored && (await db.first(sql, [product.id]))) return;
  const movement = {
    adjustmentId: listedStockId(product.id),
    storeId,
    productId: product.id,
    delta: stockQty,
    reason: 'Initial Stock (bulk add)',
    adjustmentType: 'restock',
    adjustedBy: run.userId ?? null,
  } as const;
  // The movement's id is derived from the product's id, so another attempt carries the same one.
  // It is given the caller's `db`, to be written along with the product.
  await recordInventoryAdjustment(movement, { db });
}

/**
 * Runs inside one savepoint, so a failure in openStock also takes back the product that was just
 * written. A stored product is not rewritten; only its missing opening stock may be added.
 */
async function write(db: LocalDb, prepared: Prepared, run: Run): Promise<string> {
  const product = prepared.stored ?? (await writeProduct(db, prepared, run));
  await openStock(db, product, prepared, run);
  return product.id;
}

/**
 * Runs after the transaction, when the product is already saved. A picture that fails to attach
 * therefore becomes a note, and the row still counts as published.
 */
async function notesOn({ row, draft, stored }: Prepared, productId: string, run: Run): Promise<string | undefined> {
  const notes: string[] = [];
  if (stored) notes.push('Imported before, and left as it is.');
  else if (draft.stockQuantity > 0 && !run.listAtStore) {
    notes.push('The open outlet does not sell from this catalog: check the opening stock.');
  }
  if (!stored && !run.storeId && row.shelfLabelName.trim() !== '')
    notes.push('Shelf label left out: shelves belong to an outlet. Open it, and choose one on the product page.');
  if (row.mediaAssetId) {
    await attachMediaToProduct(productId, row.mediaAssetId, { confirmReuse: true, makePrimary: true }).catch((error) =>
      notes.push(`The picture was not attached: ${errorMessage(error)}`),
    );
  }
  return notes.join(' ') || undefined;
}

/** The cloud is asked for all rows at once, and the device writes them in one go. Each may still fail by itself. */
async function publishTogether(rows: readonly BulkRow[], run: Run): Promise<BulkPublishRowResult[]> {
  // Settled before the transaction opens, so the database is not held while the cloud answers.
  // `asked` keeps the order of `rows`, and the code below matches them by position.
  const asked = await Promise.allSettled(rows.map((row) => prepare(row, run)));
  const written = await withDbTransaction(
    async (db) => {
      const ids: PromiseSettledResult<string>[] = [];
      for (const each of asked) {
        // Rows are written one after another, each in its own savepoint, and a failure is kept as
        // a value so that the loop goes on. A row that failed in prepare is rejected again here,
        // which carries its reason along and keeps `ids` in step with `rows`.
        const [id] = await Promise.allSettled([
          each.status === 'rejected'
            ? Promise.reject(each.reason)
            : withSavepoint(db, (part) => write(part, each.value, run)),
        ]);
        ids.push(id);
      }
      return ids;
    },
    { reason: 'product:import' },
  );
  return Promise.all(
    rows.map(async (row, at): Promise<BulkPublishRowResult> => {
      const about = { rowId: row.id, name: row.name.trim() };
      const [prepared, saved] = [asked[at], written[at]];
      if (prepared?.status !== 'fulfilled' || saved?.status !== 'fulfilled') {
        const reason = saved?.status === 'rejected' ? saved.reason : undefined;
        return { ...about, ok: false, error: errorMessage(reason, 'Failed to create product.') };
      }
      return { ...about, ok: true, productId: saved.value, note: await notesOn(prepared.value, saved.value, run) };
    }),
  );
}

/**
 * A row's failure lands in `results` and does not stop the rest. Rows left out by
 * selectBulkRowsToPublish appear in neither the total nor the results.
 */
export async function publishBulkProducts(input: PublishInput): Promise<BulkPublishSummary> {
  const { storeId } = input;
  // With no catalog the run still goes on, and prepare refuses its rows with the message to choose
  // one.
  const catalogId = input.catalogId ?? '';
  const outlet = storeId ? await attempt(`${TAG} No outlet catalog:`, () => readOutletCatalog(storeId)) : null;
  const run: Run = {
    ...input,
    catalogId,
    listAtStore: outlet?.catalogId === catalogId,
    unitIdOf: unitResolver(),
    labelIdOf: labelResolver(storeId),
  };
  const rows = selectBulkRowsToPublish(input.rows);
  const results: BulkPublishRowResult[] = [];
  for (const together of chunk(rows, ROWS_AT_ONCE)) {
    for (const [at, { name }] of together.entries()) {
      // `results` gains one entry per row, so its length is the number of rows done. With 23 rows
      // the calls are 1 to 10, 11 to 20 and 21 to 23; the third row of the second group is 10 + 2
      // + 1 = 13.
      const current = results.length + at + 1;
      input.onProgress?.({ current, total: rows.length, lastName: name.trim() || `Row ${current}` });
    }
    results.push(...(await publishTogether(together, run)));
  }
  // Rows whose product was there from an earlier import count as succeeded too.
  const succeeded = results.filter(({ ok }) => ok).length;
  // The outlets' listings of the new masters come with the next pull.
  if (succeeded > 0) requestSync();
  return { succeeded, failed: results.length - succeeded, results };
}
