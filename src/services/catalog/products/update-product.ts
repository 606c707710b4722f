import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { rebase } from '#lib/rebase.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { editRow, enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { setUnitMainPriceLocal } from '../price-changes.ts';
import { queueProductEdit } from '../sync-payloads.ts';
import { resolveCode } from './code-lookups.ts';
import type { ProductFields } from './product-columns.ts';
import { classificationOf, productColumns } from './product-fields.ts';
import type { CodeKind } from './save-errors.ts';

type Product = Row<'products'>;

/**
 * A code that stays as it is goes unchecked: a clash that came from elsewhere must not block every other edit. None
 * stays none too, because a made one would replace the code that a colleague typed meanwhile.
 */
function changedCode(kind: CodeKind, fields: ProductFields, stored: Product, db: LocalDb) {
  const typed = fields[kind];
  if (typed === undefined || firstText(typed) === firstText(stored[kind])) return undefined;
  const scope = { storeId: stored.store_id, merchantId: stored.merchant_id, excludeProductId: stored.id };
  return resolveCode(kind, typed, { ...scope, name: fields.name ?? stored.name }, db);
}

async function changesOf(fields: ProductFields, stored: Product, now: string, db: LocalDb): Promise<Partial<Product>> {
  const { subcategoryId, imageUrl, imageThumbnailUrl, imagePath, imagekitFileId } = fields;
  const isReclassified = subcategoryId !== undefined && (subcategoryId || null) !== stored.taxonomy_leaf_id;
  const hasNewImage = [imageUrl, imageThumbnailUrl, imagePath, imagekitFileId].some((field) => field !== undefined);
  return {
    ...(await productColumns(fields, stored, db)),
    ...(isReclassified && classificationOf(subcategoryId, now)),
    sku: await changedCode('sku', fields, stored, db),
    barcode: await changedCode('barcode', fields, stored, db),
    image_updated_at: hasNewImage ? now : undefined,
    updated_at: now,
  };
}

/** A cost on the base unit hides the product's own, on the units page and from the till's margin check. */
async function passCostToBaseUnit({ id, base_uom_id, cost_cents, updated_at }: Product, db: LocalDb): Promise<void> {
  const unit = await db.first<Row<'product_uom_stacks'>>(
    `SELECT * FROM product_uom_stacks
     WHERE product_id = ? AND uom_id = ? AND deleted_at IS NULL AND buy_cost_cents IS NOT NULL`,
    [id, base_uom_id],
  );
  if (unit) await editRow('product_uom_stacks', unit, { buy_cost_cents: cost_cents, updated_at }, db);
}

/**
 * Changes the given fields and no others. Null when the product is gone. `opened` is the product as a form showed it when
 * the typing began.
 */
export async function updateProduct(
  fields: ProductFields & { id: string },
  db?: LocalDb,
  opened?: Product,
): Promise<Product | null> {
  const { id, priceCents } = fields;
  await assertCanMutateOffline(db);
  return withDbTransaction(
    async (db) => {
      const stored = await getRow('products', id, db);
      if (!stored || stored.deleted_at) return null;
      const now = nowIso();
      const [shown, typed, specs] = [opened?.spec_values, fields.specValues, stored.spec_values];
      const specValues = opened && typed ? rebase(asRecord(shown), typed, asRecord(specs)) : typed;
      const changes = await changesOf({ ...fields, specValues }, stored, now, db);
      await updateRow('products', id, changes, db);
      await queueProductEdit(stored, changes, db, opened);
      const product = (await getRow('products', id, db)) as Product;
      if (priceCents !== undefined) {
        const price = { productId: id, priceCents, now, productRowWritten: true };
        // A unit that is there follows the product online as well, so that its price is taken or refused with it.
        const entries = await setUnitMainPriceLocal(db, price);
        for (const entry of entries) if (entry.operation === 'create') await enqueue(entry, db);
      }
      if (product.cost_cents !== stored.cost_cents) await passCostToBaseUnit(product, db);
      requestSync(db);
      return product;
    },
    { db, reason: 'product:update' },
  );
}
