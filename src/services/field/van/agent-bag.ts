// A rep's van as the cloud has it. The device's copy is read in `inventory/van-stock.ts`.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { getRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { type ApiRequestOptions, apiPath } from '#services/cloud/api-request.ts';
import { checked, numeric, textOrNull } from '#services/cloud/reply.ts';
import { writeBalances } from '#services/inventory/stock-rows.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';

const Snapshot = v.looseObject({
  bag: v.nullish(
    v.looseObject({
      id: v.string(),
      ...v.entriesFromList(['merchant_id', 'code', 'name', 'assigned_user_id'], textOrNull),
    }),
    null,
  ),
  items: v.nullish(
    v.array(
      v.looseObject({
        product_id: v.string(),
        quantity_base: v.nullish(numeric, 0),
        ...v.entriesFromList(['product_name', 'sku'], textOrNull),
      }),
    ),
  ),
});
export const AgentBagReply = v.nullish(v.looseObject({ data: v.nullish(Snapshot, null) }));

type Answer = v.InferOutput<typeof Snapshot>;

export interface BagItem {
  product_id: string;
  quantity_base: number;
}

export interface AgentBagSnapshot {
  bag: Answer['bag'];
  items: NonNullable<Answer['items']>;
}

async function getBag(storeId: string, whose: string, options?: ApiRequestOptions): Promise<Answer | null> {
  const path = apiPath`/stores/${storeId}/agent-bags/${whose}`;
  try {
    const reply = await checked(
      AgentBagReply,
      apiClient.get(path, undefined, { ...options, suppressExpectedNotFoundLog: true }),
    );
    return reply ? reply.data : { bag: null };
  } catch (error) {
    if (hasApiStatus(error, 404)) return { bag: null };
    throw error;
  }
}

const toSnapshot = (answer: Answer | null): AgentBagSnapshot | null =>
  answer && { bag: answer.bag, items: answer.items ?? [] };

const VAN_BALANCES_SQL = `
  SELECT b.location_id, b.product_id, b.quantity_base FROM inventory_locations l
  JOIN inventory_balances b ON b.location_id = l.id WHERE l.store_id = ? AND l.location_type = 'agent_bag'`;

/** The device's side of a refresh: its vans' balances, and the movements that the cloud may not have counted. */
async function readOwnState(storeId: string, db: LocalDb) {
  const balances = await db.all<BagItem & { location_id: string }>(VAN_BALANCES_SQL, [storeId]);
  const unsent = await selectOutboxRows(`entity_type = 'inventory' AND ${SQL_OPEN}`, [], db);
  return (vanId: string) => ({
    stock: new Map(
      balances.filter((row) => row.location_id === vanId).map((row) => [row.product_id, row.quantity_base]),
    ),
    moving: unsent.filter((row) => asRecord(row.payload).location_id === vanId).map((row) => row.entity_id),
  });
}

type OwnState = Awaited<ReturnType<typeof readOwnState>>;

/** A rep has one van. Were the last one still theirs, they could sell from that until the next sync. */
const LEAVE_OTHER_VANS_SQL = `
  UPDATE inventory_locations SET assigned_user_id = NULL
  WHERE store_id = ? AND assigned_user_id = ? AND location_type = 'agent_bag' AND id <> ?`;

async function keepCopy(store_id: string, { bag, items }: Answer, stateWhenAsked: OwnState, db: LocalDb) {
  if (!bag) return;
  const { id, assigned_user_id, merchant_id } = bag;
  const updated_at = nowIso();
  const names = { code: bag.code || `agent-bag-${id.slice(0, 8)}`, name: bag.name || 'Van Inventory' };
  const once = { merchant_id, is_sellable: 1, is_default: 0, is_default_floor: 0, created_at: updated_at } as const;
  const van = { ...names, id, store_id, location_type: 'agent_bag', assigned_user_id, updated_at, deleted_at: null };
  await upsertRow('inventory_locations', (await getRow('inventory_locations', id, db)) ? van : { ...van, ...once }, db);
  await db.run(LEAVE_OTHER_VANS_SQL, [store_id, assigned_user_id, id]);
  if (!items) return;

  const [before, now] = [stateWhenAsked(id), (await readOwnState(store_id, db))(id)];
  const moving = new Set([...before.moving, ...now.moving]);
  // The cloud's figure would bring back what was just sold. Such a product is left to the next sync.
  const isAtRest = (productId: string) =>
    !moving.has(`${store_id}:${productId}`) && before.stock.get(productId) === now.stock.get(productId);
  // What the answer does not name has left the van.
  const figures = new Map([...now.stock.keys()].map((productId) => [productId, 0]));
  for (const item of items) figures.set(item.product_id, item.quantity_base);
  const balances = [...figures]
    .filter(([productId]) => isAtRest(productId))
    .map(([productId, quantity]) => ({
      productId,
      storeId: store_id,
      locationId: id,
      quantity,
      timestamp: updated_at,
    }));
  // The answer bears no time of the cloud, and this device's clock must not hold off the feed's figures.
  await writeBalances(db, balances, 'device');
}

/** Brings the device's copy up to date, and announces nothing: read it again afterwards. Null when offline. */
export async function fetchMyAgentBag(storeId: string, options?: Pick<ApiRequestOptions, 'suppressPermissionDenied'>) {
  if (!(await isOnline())) return null;
  const stateWhenAsked = await withLocalDb((db) => readOwnState(storeId, db));
  const answer = await getBag(storeId, 'me', options);
  if (answer?.bag) await withDbTransaction((db) => keepCopy(storeId, answer, stateWhenAsked, db));
  return toSnapshot(answer);
}

/** Another rep's, of which no copy is kept. Null when offline. */
export const fetchAgentBag = async (storeId: string, userId?: string | null): Promise<AgentBagSnapshot | null> =>
  userId && (await isOnline()) ? toSnapshot(await getBag(storeId, userId)) : null;
