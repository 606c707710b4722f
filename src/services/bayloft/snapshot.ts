import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { firstNumber } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { STOCK_TABLES } from '../inventory/stock-rows.ts';
import { getSuppliers } from '../warehouse/suppliers.ts';
import { loadStockRecords, projectDocuments } from './documents.ts';
import type { BayloftLiveContext } from './live-types.ts';
import type { BayloftPlace, BayloftSnapshot, BayloftSupplier } from './model.ts';
import { loadPlaces } from './places.ts';
import { loadProducts } from './products.ts';

export const BAYLOFT_LOCAL_TABLES = [
  ...STOCK_TABLES,
  'inventory_locations',
  'product_uom_stacks',
  'store_settings',
] as const;

export const emptySnapshot = (context: Omit<BayloftLiveContext, 'can'>): BayloftSnapshot => ({
  storeId: context.storeId,
  merchantId: context.merchantId,
  actorUserId: context.actorUserId,
  actorName: context.actorName,
  floor: null,
  locations: [],
  products: [],
  suppliers: [],
  balances: {},
  documents: [],
  stockRecords: [],
});

export const resolvePlaceGridQty = (locationType: string, floorQty: unknown, balanceQty: unknown): number =>
  firstNumber(locationType === 'floor' ? floorQty : balanceQty) ?? 0;

async function loadPlaceBalances(places: readonly BayloftPlace[]): Promise<Map<string, number>> {
  const sql = `
    SELECT product_id || ':' || location_id AS cell, SUM(quantity_base) AS quantity FROM inventory_balances
    WHERE location_id IN ${SQL_LIST} GROUP BY location_id, product_id`;
  const ids = listOf(places.map(({ id }) => id));
  const rows = await withLocalDb((db) => db.all<{ cell: string; quantity: number }>(sql, [ids]));
  return new Map(rows.map(({ cell, quantity }) => [cell, quantity]));
}

async function loadSuppliers(): Promise<BayloftSupplier[]> {
  const rows = (await isOnline()) ? await attempt('[Bayloft] loadSuppliers failed', () => getSuppliers()) : [];
  return (rows ?? []).map(({ id, vendor_name }) => ({ id, name: vendor_name, area: '' }));
}

export async function loadSnapshot(context: BayloftLiveContext): Promise<BayloftSnapshot> {
  const { storeId } = context;
  const merchantId = context.merchantId ?? (await getRow('stores', storeId))?.merchant_id ?? null;
  // The cloud is asked first, so that the figures are not old by the time a slow answer comes.
  const [locations, suppliers] = await Promise.all([loadPlaces(context, merchantId), loadSuppliers()]);
  const [listed, stored, documents] = await Promise.all([
    loadProducts(storeId),
    loadPlaceBalances(locations.filter(({ locationType }) => locationType !== 'floor')),
    projectDocuments(context, locations),
  ]);
  const gridRow = (productId: string, floorQty: number) =>
    Object.fromEntries(
      locations.map(({ id, locationType }) => [
        id,
        resolvePlaceGridQty(locationType, floorQty, stored.get(`${productId}:${id}`)),
      ]),
    );
  const grid = {
    ...emptySnapshot({ ...context, merchantId }),
    floor: locations.find(({ locationType }) => locationType === 'floor') ?? null,
    products: listed.map(({ product }) => product),
    balances: Object.fromEntries(listed.map(({ product, floorQty }) => [product.id, gridRow(product.id, floorQty)])),
    locations,
    suppliers,
    documents,
  };
  return { ...grid, stockRecords: await loadStockRecords(grid) };
}
