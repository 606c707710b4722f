import { deleteRow, upsertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';

// What the cloud has just accepted is written here at once, so that the till sees it before the next sync. Nothing
// is queued for upload.

interface MirroredRow {
  store_id: string;
  product_id: string;
  is_active: boolean;
  marketplace_enabled?: boolean | null;
  version?: number;
  updated_at?: string;
}

interface MirroredListing extends MirroredRow {
  /** Left out, the stored price stays. */
  price_cents?: number | null;
}

interface MirroredSellOption extends MirroredRow {
  uom_id: string;
  sell_price_cents?: number | null;
}

const commonColumns = (row: MirroredRow, now: string) => ({
  store_id: row.store_id,
  product_id: row.product_id,
  is_active: Number(row.is_active),
  marketplace_enabled: row.marketplace_enabled == null ? null : Number(row.marketplace_enabled),
  version: row.version ?? 1,
  updated_at: row.updated_at ?? now,
});

const named = (reason: string) => ({ reason, label: `catalog:${reason}` });

export async function syncStoreProductsLocally(listings: readonly MirroredListing[], db?: LocalDb): Promise<void> {
  if (listings.length === 0) return;
  const now = nowIso();
  const rows = listings.map((listing) => ({ ...commonColumns(listing, now), price_cents: listing.price_cents }));
  const listed = rows.filter((row) => row.is_active);
  await withDbTransaction(
    async (db) => {
      await upsertRows('store_products', listed, db);
      for (const row of rows) if (!row.is_active) await deleteRow('store_products', row, db);
    },
    { db, ...named('store-products-local-sync') },
  );
}

/** A unit that is switched off keeps its row: one without a row is sold, at the catalog's price. */
export async function syncStoreProductSellOptionsLocally(
  units: readonly MirroredSellOption[],
  db?: LocalDb,
): Promise<void> {
  if (units.length === 0) return;
  const now = nowIso();
  const rows = units.map((unit) => ({
    ...commonColumns(unit, now),
    uom_id: unit.uom_id,
    sell_price_cents: unit.sell_price_cents ?? null,
  }));
  await withDbTransaction((db) => upsertRows('store_product_sell_options', rows, db), {
    db,
    ...named('store-product-sell-options-local-sync'),
  });
}

/** The outlet-wide marketplace switch. What the till sells, and at what price, stays as it is. */
export function applyOutletMarketplaceAvailabilityLocally(
  storeId: string,
  enabled: boolean,
  db?: LocalDb,
): Promise<void> {
  const tables = ['store_products', 'store_product_sell_options'] as const;
  return withDbTransaction(
    async (db) => {
      for (const table of tables) {
        await db.run(`UPDATE ${table} SET marketplace_enabled = ? WHERE store_id = ?`, [enabled, storeId]);
      }
    },
    { db, reason: 'outlet-marketplace-availability' },
  );
}
