// A code belongs to one product of the business, active or not. Only a deleted product gives its codes up.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { barcodeSpellings } from '#lib/barcode.ts';
import { firstText } from '#lib/values.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { SELLABLE_LISTING_SQL } from '../listing-mode.ts';
import { allocateUniqueBarcode, allocateUniqueSku } from './codes.ts';
import { barcodeExistsError, type CodeKind, skuExistsError } from './save-errors.ts';

/**
 * `merchantId` goes before `storeId` when the owner is chosen. `excludeProductId` names the
 * product being saved, so that its own codes don't count as taken.
 */
export interface ProductScope {
  storeId?: string | null;
  merchantId?: string | null;
  excludeProductId?: string | null;
}

/**
 * `sellableOnly` narrows the search just when `storeId` is given too.
 */
type Lookup = ProductScope & { sellableOnly?: boolean };
type Typed = string | null | undefined;

async function findHolder(kind: CodeKind, typed: Typed, lookup: Lookup, db?: LocalDb) {
  const { storeId, excludeProductId = null, sellableOnly } = lookup;
  const code = firstText(typed);
  const merchantId = lookup.merchantId || (await resolveMerchantId(storeId, db));
  const owner = merchantId || storeId;
  // Null also means that there was nothing to search for, not just that the code is free.
  if (!code || !owner) return null;

  // This array decides both whether the clause is added and whether its parameter is, so
  // placeholders and values stay equal in number.
  const soldAt = sellableOnly && storeId ? [storeId] : [];
  const isSold = `AND EXISTS (SELECT 1 FROM store_products sp WHERE sp.product_id = p.id AND ${SELLABLE_LISTING_SQL})`;
  // SQLite lowers both sides: it knows only A to Z, and would never match a code that JavaScript had lowered further.
  const sql = `SELECT p.id, p.name FROM products p
    WHERE p.deleted_at IS NULL AND lower(trim(p.${kind})) IN (lower(?), lower(?)) AND p.${merchantId ? 'merchant_id' : 'store_id'} = ?
      AND p.id IS NOT ? ${soldAt.length > 0 ? isSold : ''} LIMIT 1`;
  // The query has two places for the code. A SKU, or a barcode with a single spelling, fills both
  // with the same text.
  const twin = (kind === 'barcode' && barcodeSpellings(code)[1]) || code;
  // The order follows the placeholders. A null exclusion leaves out no product, because `IS NOT
  // NULL` holds for every id.
  const params = [code, twin, owner, excludeProductId, ...soldAt];
  return withLocalDb((db) => db.first<{ id: string; name: string }>(sql, params), db);
}

export const findProductBySku = (lookup: Lookup & { sku: Typed }, db?: LocalDb) =>
  findHolder('sku', lookup.sku, lookup, db);

export const findProductByBarcode = (lookup: Lookup & { barcode: Typed }, db?: LocalDb) =>
  findHolder('barcode', lookup.barcode, lookup, db);

/** The typed code if it is free, a new one if none was typed. */
export async function resolveCode(
  kind: CodeKind,
  typed: Typed,
  product: ProductScope & { name?: Typed },
  db?: LocalDb,
) {
  const code = firstText(typed);
  if (!code) {
    // Generated codes go through the same lookup as typed ones, within the same business and with
    // the same exclusion.
    const isTaken = async (candidate: string) => (await findHolder(kind, candidate, product, db)) !== null;
    return kind === 'sku' ? allocateUniqueSku({ name: product.name, isTaken }) : allocateUniqueBarcode({ isTaken });
  }
  const holder = await findHolder(kind, code, product, db);
  if (holder) throw kind === 'sku' ? skuExistsError(holder.name) : barcodeExistsError(holder.name);
  // The code keeps the spelling it was typed in, since the lookup compares the other spelling
  // itself.
  return code;
}

/**
 * The SKU is settled first, so when both codes are taken the SKU's error is the one thrown.
 */
export const resolveCreateIdentifiers = async (
  product: ProductScope & { name?: Typed; sku?: Typed; barcode?: Typed },
  db?: LocalDb,
) => ({
  sku: await resolveCode('sku', product.sku, product, db),
  barcode: await resolveCode('barcode', product.barcode, product, db),
});
