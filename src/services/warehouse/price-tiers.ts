// The volume prices that hold at every outlet and for everybody. An outlet's own and a price book's are left alone.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { upsertRow } from '#db/rows.ts';
import type { EnteredColumn, Row, WordOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { rebase } from '#lib/rebase.ts';
import { nowIso } from '#lib/time.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull } from '../cloud/reply.ts';
import { editRow, enqueue } from '../outbox/enqueue.ts';
import { requestSync } from '../outbox/triggers.ts';

const TAG = '[warehouseService]';

/**
 * A tier without an `id` is new. Without a `displayOrder` it takes its position in the list.
 */
export interface ProductPriceTier {
  id?: string;
  uomId: string;
  minQuantity: number;
  /** Null: no upper bound. */
  maxQuantity: number | null;
  unitPriceCents: number;
  channel: WordOf<'product_price_tiers', 'channel'>;
  displayOrder?: number;
}

/**
 * Reads the cloud's reply and local rows alike, as both use the column names. A channel outside
 * the three becomes 'b2b', and a missing display order becomes 0.
 */
const Tiers = listOf(
  v.pipe(
    v.object({
      id: v.string(),
      uom_id: v.string(),
      min_quantity: numeric,
      max_quantity: numericOrNull,
      unit_price_cents: numeric,
      channel: v.fallback(v.picklist(['b2b', 'b2c', 'both']), 'b2b'),
      display_order: v.nullish(numeric, 0),
    }),
    v.transform((row) => ({
      id: row.id,
      uomId: row.uom_id,
      minQuantity: row.min_quantity,
      maxQuantity: row.max_quantity,
      unitPriceCents: row.unit_price_cents,
      channel: row.channel,
      displayOrder: row.display_order,
    })),
  ),
);

type TierColumns = Pick<Row<'product_price_tiers'>, EnteredColumn<'product_price_tiers'>>;

/**
 * The way back from `Tiers` to columns. It is passed straight to `map`, which supplies the index:
 * a third tier without an order gets 2.
 */
const toColumns = (tier: ProductPriceTier, index: number): TierColumns & { id?: string } => ({
  id: tier.id,
  uom_id: tier.uomId,
  min_quantity: tier.minQuantity,
  max_quantity: tier.maxQuantity ?? null,
  unit_price_cents: tier.unitPriceCents,
  channel: tier.channel,
  display_order: tier.displayOrder ?? index,
});

/**
 * `writeTiers` deletes whatever this returns and the new list lacks. The null checks on store and
 * price book are therefore what keeps other prices from being deleted along.
 */
const readTiers = (db: LocalDb, productId: string) =>
  db.all<Row<'product_price_tiers'>>(
    `SELECT * FROM product_price_tiers
     WHERE product_id = ? AND deleted_at IS NULL AND store_id IS NULL AND price_book_id IS NULL
     ORDER BY display_order, min_quantity`,
    [productId],
  );

const tiersPath = (productId: string) => apiPath`/products/${productId}/price-tiers`;

const getTiersFromApi = (productId: string) => checked(Tiers, apiClient.get(tiersPath(productId)));

/**
 * The parse runs inside the attempt, so a local row that doesn't fit also leads to the cloud. An
 * empty local list is an answer, and no request follows it.
 */
export async function getProductPriceTiers(productId: string, db?: LocalDb): Promise<Required<ProductPriceTier>[]> {
  const local = await attempt(`${TAG} Local getProductPriceTiers failed, falling back to API:`, async () =>
    v.parse(Tiers, await withLocalDb((db) => readTiers(db, productId), db)),
  );
  return local ?? getTiersFromApi(productId);
}

type Prices = readonly ProductPriceTier[];

/**
 * Works out the final list first, then deletes, then edits or creates. All of it runs on the `db`
 * it is given, so that the rows and their outbox entries belong to one transaction.
 */
async function writeTiers(db: LocalDb, product_id: string, wanted: Prices, opened?: Prices): Promise<void> {
  const now = nowIso();
  const live = await readTiers(db, product_id);
  // `live` is read just before, so changes that arrived while the editor was open are taken into
  // account.
  const tiers = opened ? rebase(opened, wanted, v.parse(Tiers, live)) : wanted;
  for (const known of live) {
    // If A and B are live and the list holds only A, B gets a deletion time and stays as a row. A
    // new tier has no id and so spares none.
    if (tiers.some((tier) => tier.id === known.id)) continue;
    await editRow('product_price_tiers', known, { deleted_at: now, updated_at: now }, db);
  }
  for (const tier of tiers.map(toColumns)) {
    const known = live.find(({ id }) => id === tier.id);
    if (known) {
      // The row as the editor first showed it, which can differ from `known`, the row as it is
      // now.
      const shown = opened?.map(toColumns).find(({ id }) => id === tier.id);
      await editRow('product_price_tiers', known, { ...tier, updated_at: now }, db, shown);
      continue;
    }
    // An id that came with the tier is kept even if no live row has it. The null store makes this
    // a price for every outlet, which is how `readTiers` finds it again.
    const row = {
      ...tier,
      id: tier.id || newSyncUuid(),
      product_id,
      store_id: null,
      deleted_at: null,
      updated_at: now,
    };
    await upsertRow('product_price_tiers', row, db);
    await enqueue({ entityType: 'product_price_tiers', entityId: row.id, operation: 'create', payload: row }, db);
  }
  requestSync(db);
}

/**
 * Replaces them all: a tier that is not in the list is deleted, so never pass a list that failed to load. With those that
 * the editor was `opened` with, only what was changed there is saved.
 */
export async function saveProductPriceTiers(
  productId: string,
  tiers: Prices,
  opened?: Prices,
): Promise<{ success: true }> {
  // Stands outside the `try`, so that its refusal reaches the caller and is not taken for a local
  // failure that the cloud should make good.
  await assertCanMutateOffline();
  try {
    await withDbTransaction((db) => writeTiers(db, productId, tiers, opened), {
      reason: 'price-tiers-save',
    });
  } catch (error) {
    console.warn(`${TAG} Local saveProductPriceTiers failed, falling back to API:`, error);
    // The local rows can't be relied on here, so the editor's changes are laid over the cloud's
    // current list. The request replaces the whole list, and if it fails too, the caller gets the
    // error.
    const changed = opened ? rebase(opened, tiers, await getTiersFromApi(productId)) : tiers;
    await apiClient.put(tiersPath(productId), { tiers: changed.map(toColumns) });
  }
  return { success: true };
}
