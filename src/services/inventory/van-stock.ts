import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';

export interface BagStockLine {
  product_id: string;
  quantity_base: number;
}

const VAN_STOCK_SQL = `
  SELECT b.product_id, b.quantity_base
  FROM inventory_balances b JOIN products p ON p.id = b.product_id AND COALESCE(p.deleted_at, '') = ''
  WHERE b.store_id = ?1 AND b.quantity_base >= 0 AND b.location_id = (
    SELECT id FROM inventory_locations
    WHERE store_id = ?1 AND assigned_user_id = ?2 AND location_type = 'agent_bag' AND deleted_at IS NULL)
  ORDER BY p.name`;

/** What the rep's van holds; nothing when they have no van. */
export const listLocalBagStock = (storeId: string, userId: string, db?: LocalDb): Promise<BagStockLine[]> =>
  withLocalDb((db) => db.all<BagStockLine>(VAN_STOCK_SQL, [storeId, userId]), db);

/** Only what is in the van, with the van's figure as its stock. */
export function overlayCatalogWithFieldStock<P extends { id: string }>(
  products: readonly P[],
  van: readonly BagStockLine[],
) {
  const stock = new Map(van.map((line) => [line.product_id, line.quantity_base]));
  return products
    .filter(({ id }) => stock.has(id))
    .map((product) => ({ ...product, stock_quantity: stock.get(product.id) ?? 0 }));
}

export const shouldScopeRegisterToVanInventory = (where: { isFieldWorkspace: boolean; visitId?: string | null }) =>
  where.isFieldWorkspace || Boolean(where.visitId?.trim());
