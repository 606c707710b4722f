// The places of an outlet that one person may see.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { firstText } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { isConnectivityFailure } from '../cloud/api-failures.ts';
import { suggestedRepStockName } from '../inventory/field-stock-api.ts';
import { FLOOR_LOCATION_CODE } from '../inventory/floor-stock.ts';

import { grantsAllWarehouses, warehouseScopeIn } from '../inventory/warehouse-scope.ts';
import { getWarehouses } from '../warehouse/warehouses.ts';
import type { BayloftLiveContext } from './live-types.ts';
import type { BayloftPlace } from './model.ts';

type Can = BayloftLiveContext['can'];
type Location = Row<'inventory_locations'>;

/**
 * The code stands in the text itself, so a query that takes this in needs no further bind value
 * for it. The column has no alias and suits a query on one table.
 */
export const FLOOR_LOCATION_SQL = `code = '${FLOOR_LOCATION_CODE}'`;

/**
 * One of these rights is enough. Who has none of them still gets the vans assigned to them, see
 * loadVans.
 */
const seesAllVans = (can: Can) =>
  can('agents', 'manage') || can('warehouse', 'transfer_out') || can('warehouse', 'read') || can('settings', 'update');

/** All that a snapshot depends on of somebody's rights. */
export const placeRightsKey = (can: Can): string => `${grantsAllWarehouses(can)}:${seesAllVans(can)}`;

/**
 * The order within a type stays as it came, and a place of another type than these three drops
 * out. A bag, a warehouse and a floor come back as floor, warehouse, bag.
 */
export const orderedStockLocations = <Place extends { locationType: string }>(places: readonly Place[]): Place[] =>
  ['floor', 'warehouse', 'agent_bag'].flatMap((type) => places.filter(({ locationType }) => locationType === type));

/**
 * The device's order is kept, and an id that only the server names is not added.
 */
export const filterWarehouseIdsForOutlet = (localIds: readonly string[], serverIds: readonly string[]): string[] =>
  localIds.filter((id) => serverIds.includes(id));

async function loadFloor(storeId: string, db?: LocalDb): Promise<BayloftPlace[]> {
  const sql = `SELECT * FROM inventory_locations WHERE store_id = ? AND ${FLOOR_LOCATION_SQL} AND deleted_at IS NULL`;
  const row = await withLocalDb((db) => db.first<Location>(sql, [storeId]), db);
  if (!row) return [];
  // A missing is_sellable counts as sellable for the floor, while warehouses and vans below need a
  // value that is set.
  const [name, isSellable] = [row.name || 'Floor', row.is_sellable !== 0];
  return [{ id: row.id, name, code: FLOOR_LOCATION_CODE, locationType: 'floor', isSellable }];
}

const localWarehouseIds = (
  { can, actorUserId }: BayloftLiveContext,
  merchantId: string,
  db?: LocalDb,
): Promise<string[]> =>
  withLocalDb(async (db) => {
    const scope = await warehouseScopeIn(merchantId, actorUserId ?? '', grantsAllWarehouses(can), db);
    return scope.accessibleWarehouseIds;
  }, db);

/** The floor can be counted without the cloud, so a dead line must not keep it waiting. */
const CLOUD_PATIENCE_MS = 3000;

/** What the cloud said last, and to which question. The stock is read again after every sale, but this seldom changes. */
let answered: { question: string; scope: Map<string, string | null> } | undefined;

/** The next load asks the cloud again. */
export function forgetWarehouseScope(): void {
  answered = undefined;
}

/** The warehouses' ids, each with its scope tag. Where the cloud is out of reach, what the device knows stands. */
async function loadOutletWarehouseScope(
  context: BayloftLiveContext,
  merchantId: string,
  askCloud: boolean,
  db?: LocalDb,
) {
  // The device's own list is the outer limit: the cloud's answer can take warehouses away from it
  // but add none.
  const ids = await localWarehouseIds(context, merchantId, db);
  const untagged = new Map<string, string | null>(ids.map((id) => [id, null]));
  // These ways out leave `answered` alone, so a later load that may ask and is online still does.
  if (ids.length === 0 || !askCloud || !(await isOnline())) return untagged;
  // The ids are part of the question, so a warehouse that appears on the device or leaves it makes
  // the old answer unfit. One answer is held at a time.
  const question = [context.storeId, context.actorUserId, merchantId, ...ids].join();
  if (answered?.question === question) return answered.scope;
  try {
    const signal = AbortSignal.timeout(CLOUD_PATIENCE_MS);
    const listed = await getWarehouses({ suppressPermissionDenied: true, signal });
    // A warehouse that names no merchant is kept; one of another merchant is not.
    const own = listed.filter(({ merchant_id }) => !merchant_id || merchant_id === merchantId);
    const tags = new Map(own.map(({ id, scope_tag }) => [id, scope_tag]));
    const scope = new Map(filterWarehouseIdsForOutlet(ids, [...tags.keys()]).map((id) => [id, tags.get(id) || null]));
    // Set on success only, so after a failure the next load tries again.
    answered = { question, scope };
    return scope;
  } catch (error) {
    // For a connectivity failure the local ids go back without tags. After another failure the map
    // is emptied and no warehouse is shown.
    console.warn('[Bayloft] outlet warehouse scope unavailable', error);
    // A router without its uplink still counts as online, and the totals must not lose the warehouses for that.
    if (!isConnectivityFailure(error)) untagged.clear();
    return untagged;
  }
}

async function loadWarehouses(context: BayloftLiveContext, askCloud: boolean, db?: LocalDb): Promise<BayloftPlace[]> {
  if (!context.merchantId) return [];
  const places: BayloftPlace[] = [];
  for (const [id, scopeTag] of await loadOutletWarehouseScope(context, context.merchantId, askCloud, db)) {
    // Name, code and sellability come from the device's row, and the cloud adds just the tag. An
    // id without a row is passed over.
    const row = await getRow('inventory_locations', id, db);
    if (!row) continue;
    const [code, isSellable] = [row.code ?? '', Boolean(row.is_sellable)];
    places.push({ id, name: row.name, code, locationType: 'warehouse', isSellable, scopeTag });
  }
  return places.sort((a, b) => a.name.localeCompare(b.name));
}

/**
 * The left join keeps a van that is assigned to nobody; its assignee is then null.
 */
const VANS_SQL = `
  SELECT l.*, ${personNameSql('u')} AS assignee
  FROM inventory_locations l LEFT JOIN users u ON u.id = l.assigned_user_id
  WHERE l.store_id = ? AND l.location_type = 'agent_bag' AND l.deleted_at IS NULL ORDER BY l.name`;

async function loadVans({ storeId, actorUserId, can }: BayloftLiveContext, db?: LocalDb): Promise<BayloftPlace[]> {
  const rows = await withLocalDb((db) => db.all<Location & { assignee: string | null }>(VANS_SQL, [storeId]), db);
  // The test for actorUserId matters: without it, a null one would equal the null of an unassigned
  // van.
  return rows
    .filter((row) => seesAllVans(can) || (actorUserId && row.assigned_user_id === actorUserId))
    .map((row) => ({
      id: row.id,
      name: firstText(row.name) ?? suggestedRepStockName(row.assignee),
      code: row.code || 'field-stock',
      locationType: 'agent_bag',
      isSellable: Boolean(row.is_sellable),
    }));
}

export async function loadPlaces(
  context: BayloftLiveContext,
  { askCloud = true } = {},
  db?: LocalDb,
): Promise<BayloftPlace[]> {
  const floor = await loadFloor(context.storeId, db);
  const warehouses = await loadWarehouses(context, askCloud, db);
  // The floor's row may turn up among the others as well and would then be listed twice. Without a
  // floor the comparison is with undefined and removes nothing.
  const others = [...warehouses, ...(await loadVans(context, db))].filter(({ id }) => id !== floor[0]?.id);
  return orderedStockLocations([...floor, ...others]);
}
