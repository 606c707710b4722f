/*
 * Lists what is in one van of the outlet, for a viewer who need not be its rep. The cloud's
 * quantities are used when its answer is about this very van, and the device's record otherwise.
 * Product details are joined on from the device's own table, since the cloud names little more
 * than product, SKU and quantity. Nothing is written.
 */
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { BASE_UNIT_SQL } from '#lib/trade/goods/unit-counts.ts';
import { firstText } from '#lib/values.ts';
import { type BagStockLine, listVanRecord } from '#services/inventory/van-stock.ts';
import { fetchAgentBag } from './agent-bag.ts';

const PRODUCTS_SQL = `
  SELECT id AS product_id, name AS product_name, sku, barcode, ${BASE_UNIT_SQL} AS unit,
    image_url, image_thumbnail_url, image_path
  FROM products p WHERE id IN ${SQL_LIST}`;

const UNKNOWN = { barcode: null, unit: null, image_url: null, image_thumbnail_url: null, image_path: null };

export interface VanOfOutlet {
  storeId: string;
  id: string;
  repId: string | null;
}

/** Also what stands below zero: until it is counted, the van can't be put away. */
const isOnRecord = (line: { quantity_base: number }): boolean => line.quantity_base !== 0;

export const listLocalVanItems = async ({ storeId, id }: VanOfOutlet): Promise<BagStockLine[]> =>
  (await listVanRecord(storeId, id)).filter(isOnRecord);

/** The cloud lists a van's goods by its rep, so those of an unassigned one come from the device. */
export async function loadVanItems(van: VanOfOutlet): Promise<BagStockLine[]> {
  const snapshot = van.repId ? await fetchAgentBag(van.storeId, van.repId) : null;
  // Covers no rep, being offline, a 404, and a rep who by now has another van: goods of a
  // different van must not appear under this one. Other request errors are thrown, not answered
  // from the device.
  if (snapshot?.bag?.id !== van.id) return listLocalVanItems(van);
  const items = snapshot.items.filter(isOnRecord);
  const ids = listOf(items.map((item) => item.product_id));
  const products = await withLocalDb((db) => db.all<Omit<BagStockLine, 'quantity_base'>>(PRODUCTS_SQL, [ids]));
  const known = new Map(products.map((product) => [product.product_id, product]));
  return items
    .map(({ product_id, quantity_base, product_name, sku }) => {
      const told = { ...UNKNOWN, product_id, product_name: firstText(product_name) ?? 'Product', sku };
      // The order matters: the device's product row overrides the cloud's name and SKU, and the
      // cloud's quantity goes last.
      return { ...told, ...known.get(product_id), quantity_base };
    })
    .sort((a, b) => a.product_name.localeCompare(b.product_name));
}
