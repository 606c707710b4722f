import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { BASE_UNIT_SQL } from '#lib/trade/goods/unit-counts.ts';
import { sumBy } from '#lib/values.ts';

export interface BagStockLine {
  product_id: string;
  product_name: string;
  sku: string | null;
  barcode: string | null;
  quantity_base: number;
  /** That the quantity is counted in. */
  unit: string | null;
  image_url: string | null;
  image_thumbnail_url: string | null;
  image_path: string | null;
}

export interface LocalAgentBag {
  id: string;
  name: string | null;
  code: string | null;
}

const VAN_SQL = `
  SELECT id, NULLIF(name, '') AS name, NULLIF(code, '') AS code FROM inventory_locations
  WHERE store_id = ? AND assigned_user_id = ? AND location_type = 'agent_bag' AND deleted_at IS NULL`;

const VAN_STOCK_SQL = `
  SELECT b.product_id, p.name AS product_name, p.sku, p.barcode, b.quantity_base, ${BASE_UNIT_SQL} AS unit,
    p.image_url, p.image_thumbnail_url, p.image_path
  FROM inventory_balances b JOIN products p ON p.id = b.product_id AND COALESCE(p.deleted_at, '') = ''
  WHERE b.store_id = ? AND b.location_id = ?
  ORDER BY p.name`;

export const getLocalAgentBagLocation = (storeId: string, userId: string | null, db?: LocalDb) =>
  withLocalDb((db) => db.first<LocalAgentBag>(VAN_SQL, [storeId, userId]), db);

export const getLocalAgentBagLocationId = async (storeId: string, userId: string | null, db?: LocalDb) =>
  (await getLocalAgentBagLocation(storeId, userId, db))?.id ?? null;

/** With what two phones have sold beyond the stock, which stands below zero. */
export const listVanRecord = (storeId: string, locationId: string | null, db?: LocalDb) =>
  withLocalDb((db) => db.all<BagStockLine>(VAN_STOCK_SQL, [storeId, locationId]), db);

/** What is sold out stays in the list, at zero. */
export const listLocalBagStockByLocationId = async (storeId: string, locationId: string | null, db?: LocalDb) =>
  (await listVanRecord(storeId, locationId, db)).filter((line) => line.quantity_base >= 0);

/** What the rep's van holds; nothing when they have no van. */
export const listLocalBagStock = async (storeId: string, userId: string, db?: LocalDb): Promise<BagStockLine[]> =>
  listLocalBagStockByLocationId(storeId, await getLocalAgentBagLocationId(storeId, userId, db), db);

interface NeededLine {
  productId: string | null;
  baseQuantity: number;
}

/** The goods of an order that the van holds too few of, each with all of its lines. What has no product is in no stock. */
export const lacksForOrder = <Line extends NeededLine>(
  van: readonly Pick<BagStockLine, 'product_id' | 'quantity_base'>[],
  lines: readonly Line[],
) =>
  [...Map.groupBy(lines, (line) => line.productId)].flatMap(([productId, same]) => {
    const needed = roundQuantity(sumBy(same, (line) => line.baseQuantity));
    const held = van.find((line) => line.product_id === productId)?.quantity_base ?? 0;
    return productId && needed > held ? { needed, held, lines: same } : [];
  });

/** Only what is in the van, with the van's figure as its stock. */
export function overlayCatalogWithFieldStock<P extends { id: string }>(
  products: readonly P[],
  van: readonly Pick<BagStockLine, 'product_id' | 'quantity_base'>[],
) {
  const stock = new Map(van.map((line) => [line.product_id, line.quantity_base]));
  return products
    .filter(({ id }) => stock.has(id))
    .map((product) => ({ ...product, stock_quantity: stock.get(product.id) ?? 0 }));
}

export const shouldScopeRegisterToVanInventory = (where: { isFieldWorkspace: boolean; visitId?: string | null }) =>
  where.isFieldWorkspace || Boolean(where.visitId?.trim());
