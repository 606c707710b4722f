// Which event tells of which change. Events are hints: the feed carries the same rows.

import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { LoggedChange } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import type { TableName } from '../core/tables.ts';
import { rowFor } from '../sync/feed.ts';

type CloudEvent = [name: string, payload?: unknown];

const MAX_SINGLE_EVENTS = 20;

interface Seen extends Omit<LoggedChange, 'data'> {
  /** Among the changes of its commit. */
  place: number;
  data: JsonRecord;
  /** id, version and timestamp: how most events begin. */
  stamp: JsonRecord;
  /** The columns that differ from before; all of a new row. */
  changed: JsonRecord;
}

interface Context {
  cloud: Cloud;
  storeId: string;
  all: LoggedChange[];
}

const SYNC_NOW: CloudEvent = ['sync:start'];

const syncNow = (): CloudEvent[] => [SYNC_NOW];

/** The event holds no unit, price or photo, so the devices are asked to fetch it too. */
function partOfProduct({ data, stamp }: Seen, { cloud }: Context): CloudEvent[] {
  const { version } = cloud.db.get('products', String(data.product_id)) ?? {};
  return [['product:update', { id: data.product_id, version, timestamp: stamp.timestamp, changes: {} }], SYNC_NOW];
}

function paymentChanges({ data }: Seen, { cloud }: Context): JsonRecord {
  const metadata = asRecord(data.metadata);
  const order = cloud.db.get('orders', String(data.id));
  return {
    ...pick(data, ['store_id', 'payment_ref', 'payment_method', 'payment_status']),
    ...pick(metadata, ['fulfillmentStatus', 'expectedDeliveryAt', 'deliveredAt']),
    paymentStatus: data.payment_status,
    storeFundsStatus: cloud.db.get('sales', String(data.id))?.store_funds_status,
    escrowStatus: order?.escrow_status,
    payoutStatus: order?.payout_status,
    orderStatus: order?.status,
    updatedAt: data.updated_at,
  };
}

/** Its payments may have told more of it in the same commit, and a till can lose its line before it asks again. */
function newTransaction({ data, stamp }: Seen, { cloud }: Context): CloudEvent[] {
  const metadata = asRecord(cloud.db.get('transactions', String(data.id))?.metadata);
  return [['transaction:created', { ...stamp, changes: { ...data, metadata } }]];
}

/**
 * Of the outlet's figure that was saved with this balance. One commit may move a product again, and with the last version
 * a till would take the figure in between for the newest.
 */
const storeLevelVersion = ({ place, data }: Seen, all: LoggedChange[]): unknown =>
  all.find(
    ({ table, row }, index) =>
      index > place && table === 'inventory' && row.product_id === data.product_id && row.store_id === data.store_id,
  )?.row.version;

const fieldPlan =
  (scope: string) =>
  ({ data }: Seen): CloudEvent[] => [['field-plan:update', { scope, agent_user_id: data.agent_user_id ?? null }]];

const EVENTS: Partial<Record<TableName, (change: Seen, context: Context) => CloudEvent[]>> = {
  products: ({ operation, data, stamp, changed }) =>
    operation === 'delete'
      ? [['product:delete', { id: data.id, retired: true, unlisted: false, deleted_at: data.deleted_at }]]
      : [['product:update', { ...stamp, changes: changed }]],
  store_products: (change, context) => {
    const { product_id: id, store_id, is_active, version } = change.data;
    // One upload may hide and show it, and tills of earlier builds don't ask for the version.
    const stands = context.cloud.db.find('store_products', { store_id: String(store_id), product_id: String(id) });
    if (is_active || stands?.is_active) return partOfProduct(change, context);
    return [['product:delete', { id, retired: false, unlisted: true, deleted_at: null, version }]];
  },
  product_uom_stacks: partOfProduct,
  product_price_tiers: partOfProduct,
  product_images: partOfProduct,
  store_product_sell_options: partOfProduct,
  product_categories: ({ data }) => [['category:update', { id: data.id }]],

  inventory_balances: (change, { cloud, storeId, all }) => {
    const { data, stamp, operation } = change;
    if (operation === 'delete') return [];
    const { product_id, store_id, location_id, quantity_base } = data;
    const isFloor = cloud.db.get('inventory_locations', String(location_id))?.location_type === 'floor';
    if (isFloor && store_id !== storeId) return [];
    const version = isFloor ? storeLevelVersion(change, all) : undefined;
    const changes = { location_quantity: quantity_base, stock_quantity: isFloor ? quantity_base : undefined };
    return [['inventory:update', { ...stamp, id: product_id, version, store_id, location_id, changes }]];
  },

  customers: ({ data, stamp, changed }, { all }) => {
    // A device that hears of the ledger row adds it to the balance itself.
    const isToldByLedger = all.some(
      ({ table, row, before }) =>
        table === 'credit_transactions' && [row.customer_id, before?.customer_id].includes(String(data.id)),
    );
    return [
      [
        'customer:update',
        { ...stamp, customerId: data.id, changes: omit(changed, isToldByLedger ? ['credit_balance_cents'] : []) },
      ],
    ];
  },
  credit_transactions: ({ data }) => [['credit:update', { id: data.id, customerId: data.customer_id, changes: data }]],

  transactions: (change, context) =>
    change.operation === 'create'
      ? newTransaction(change, context)
      : [['transaction:updated', { ...change.stamp, changes: paymentChanges(change, context) }]],
  sales: ({ data, stamp }) => [['sale:update', { ...stamp, changes: data }]],
  orders: ({ data, stamp, operation }, { cloud }) => {
    const items = cloud.db.where('order_items', { order_id: String(data.id), deleted_at: null });
    return [['order:update', { ...stamp, operation, changes: { ...data, items } }]];
  },

  store_settings: ({ data, changed }) => [
    ['settings:update', { id: data.store_id, changes: pick(changed, ['store_protocol_version', 'stock_authority']) }],
  ],
  stores: ({ data, changed }) => [
    'catalog_id' in changed
      ? ['catalog:update', { reason: 'catalog_changed' }]
      : ['settings:update', { id: data.id, changes: {} }],
  ],

  agent_duty_sessions: ({ data, operation }) => [['duty:update', { id: data.id, operation }]],
  agent_targets: fieldPlan('targets'),
  agent_routes: fieldPlan('routes'),
  outlet_product_sales_targets: fieldPlan('products'),

  store_members: syncNow,
  role_definitions: syncNow,
  customer_service_covers: syncNow,
  partners: syncNow,
  partner_members: syncNow,
  partner_outlets: syncNow,
  price_books: syncNow,
  price_book_sell_options: syncNow,
};

function see(change: LoggedChange, { cloud, storeId, all }: Context): Seen {
  const { table, before, row } = change;
  const data = rowFor(cloud, storeId, table, change.data);
  const changed = before
    ? pick(
        data,
        Object.keys(row).filter((column) => row[column] !== before[column]),
      )
    : data;
  return {
    ...change,
    place: all.indexOf(change),
    data,
    changed,
    stamp: { id: data.id, version: data.version, timestamp: data.updated_at },
  };
}

/** The events of one commit for one outlet. Many of a kind become one. */
export function eventsOf(context: Context): CloudEvent[] {
  const { all } = context;
  const newProducts = new Set(
    all.filter(({ table, operation }) => table === 'products' && operation === 'create').map(({ row }) => row.id),
  );
  const isImport = newProducts.size > MAX_SINGLE_EVENTS;
  const isBulkStock = all.filter(({ table }) => table === 'inventory_adjustments').length > MAX_SINGLE_EVENTS;
  const isToldInBulk = ({ table, row }: LoggedChange) =>
    table === 'inventory_balances' ? isBulkStock : isImport && newProducts.has(row.product_id ?? row.id);

  const events = all.flatMap((change) =>
    isToldInBulk(change) ? [] : (EVENTS[change.table]?.(see(change, context), context) ?? []),
  );
  if (isImport) events.push(['products:bulk_create', { count: newProducts.size }]);
  if (isBulkStock) events.push(['inventory:bulk_update']);
  return events.includes(SYNC_NOW) ? [...events.filter((event) => event !== SYNC_NOW), SYNC_NOW] : events;
}
