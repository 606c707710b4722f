/*
 * Turns the entered fields into columns, the columns into a sync payload, and sends that to the
 * cloud as a new product of the catalog.
 */
import { withLocalDb } from '#db/connection.ts';
import { UNPRICED } from '#lib/trade/money/product-prices.ts';
import type { JsonRecord } from '#lib/values.ts';
import { createCatalogProductMaster } from '#services/cloud/business/catalogs.ts';
import { productFieldsToSyncPayload } from '../sync-payloads.ts';
import type { ProductFields } from './product-columns.ts';
import { productColumns } from './product-fields.ts';

interface NewMaster extends ProductFields {
  name: string;
  priceCents: number;
}

/** Makes the product in a catalog of the business. `more` is what no column holds. */
export async function createMaster(merchantId: string, catalogId: string, product: NewMaster, more: JsonRecord) {
  const { name, priceCents: price_cents, subcategoryId: taxonomy_leaf_id } = product;
  // A catalog's product belongs to no outlet, hence the null `store_id`.
  const columns = await withLocalDb((db) => productColumns(product, { ...UNPRICED, store_id: null }, db));
  const payload = productFieldsToSyncPayload({ ...columns, taxonomy_leaf_id });
  // Later spreads win: `more` can replace a field of the payload, but not the name or the price.
  return createCatalogProductMaster(merchantId, catalogId, { ...payload, ...more, name, price_cents });
}
