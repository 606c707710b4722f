// What the local tables know of the records behind waiting uploads, with one query for each kind of record.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { payloadStoreId, queueRecordId } from '#services/outbox/entity.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import type { QueuedFacts } from './change-summary.ts';

/**
 * Missing ids are allowed, so that a list of ids can keep one place for each row; `selectFor`
 * drops the gaps.
 */
type Id = string | null | undefined;
type LookedUpTable =
  | 'users'
  | 'stores'
  | 'customers'
  | 'products'
  | 'transactions'
  | 'orders'
  | 'agent_visits'
  | 'product_categories'
  | 'global_units';

/**
 * The ids are bound as one list parameter, each of them once. With no id left, the database is not
 * asked at all.
 */
async function selectFor<T>(sql: string, ids: Id[], db?: LocalDb): Promise<T[]> {
  const distinct = [...new Set(ids)].filter(Boolean);
  return distinct.length === 0 ? [] : withLocalDb((db) => db.all<T>(sql, [listOf(distinct)]), db);
}

/**
 * The table name goes into the SQL text as it is, so `T` limits it to the tables listed above. An
 * id without a row is absent from the map, and looking it up gives undefined.
 */
export async function rowsById<T extends LookedUpTable>(table: T, ids: Id[], db?: LocalDb): Promise<Map<Id, Row<T>>> {
  const rows = await selectFor<Row<T> & { id: string }>(`SELECT * FROM ${table} WHERE id IN ${SQL_LIST}`, ids, db);
  return new Map(rows.map((row) => [row.id, row]));
}

/** The ids that a row names, by kind of record. */
function namedIds(
  row: OutboxRow,
): Partial<Record<'customer' | 'product' | 'sale' | 'order' | 'visit' | 'label' | 'unit', Id>> {
  const payload = asRecord(row.payload);
  // A sale can be queued with its outlet in front, as in `store-1:t1`, while the local tables are
  // searched by the record's own id.
  const id = queueRecordId(row.entity_type, row.entity_id);
  switch (row.entity_type) {
    case 'customers':
      return { customer: id };
    case 'products':
      return { product: id };
    case 'inventory':
    case 'inventory_adjustments':
      // The id of the upload is taken for the product only when the payload names none.
      return { product: firstText(payload.product_id, id) };
    case 'transactions':
    case 'sales':
      // The sale may be wrapped in `transaction` or be the payload itself; both shapes are read.
      return { sale: id, customer: firstText(asRecord(payload.transaction ?? payload).customer_id) };
    case 'order_cancellations':
      return { sale: id };
    case 'orders':
      return { order: id };
    case 'product_categories':
      return { label: id };
    case 'global_units':
      return { unit: id };
    case 'agent_visits':
      return { visit: id, customer: firstText(payload.customer_id) };
    default:
      return { customer: firstText(payload.customer_id), product: firstText(payload.product_id) };
  }
}

/** A record that is gone from this device may still be named by one of its uploads; the newest counts. */
async function namesInOutbox(entityType: 'customers' | 'agent_visits', ids: Id[], db?: LocalDb) {
  // The sync status is not looked at, so an upload that has long gone through can still give a
  // name. The limit of 200 is for all ids together.
  const rows = await selectFor<Pick<OutboxRow, 'entity_id' | 'payload'>>(
    `SELECT entity_id, payload FROM sync_queue WHERE entity_type = '${entityType}' AND entity_id IN ${SQL_LIST}
     ORDER BY rowid DESC LIMIT 200`,
    ids,
    db,
  );
  const names = new Map<Id, { name: string; phone: string | null }>();
  for (const row of rows) {
    const payload = asRecord(row.payload);
    const inner = asRecord(payload.transaction);
    const name = firstText(payload.name, payload.customer_name, inner.customer_name, inner.name);
    // Rows come newest first, so the first name found is kept. An upload without a name leaves the
    // place open for an older one.
    if (name && !names.has(row.entity_id))
      names.set(row.entity_id, { name, phone: firstText(payload.phone, inner.phone) });
  }
  return names;
}

/** The facts for each row, in the order of the rows. */
export async function lookUpQueuedFacts(rows: OutboxRow[], db?: LocalDb): Promise<QueuedFacts[]> {
  // This list, `storeIds` and `customerIds` keep one entry for each row at the same index, which
  // is how the facts are put together at the end.
  const named = rows.map(namedIds);
  const idsOf = (kind: keyof (typeof named)[number]) => named.map((ids) => ids[kind]);
  // These lookups don't depend on each other. Outlets and customers have to wait, because their
  // ids may come from the sales and visits found here.
  const [products, sales, orders, visits, labels, units, lines] = await Promise.all([
    rowsById('products', idsOf('product'), db),
    rowsById('transactions', idsOf('sale'), db),
    rowsById('orders', idsOf('order'), db),
    rowsById('agent_visits', idsOf('visit'), db),
    rowsById('product_categories', idsOf('label'), db),
    rowsById('global_units', idsOf('unit'), db),
    selectFor<{ saleId: string; name: string; quantity: number }>(
      `SELECT transaction_id AS saleId, product_name AS name, quantity FROM transaction_items
       WHERE transaction_id IN ${SQL_LIST} AND deleted_at IS NULL AND product_name <> '' ORDER BY created_at, rowid`,
      idsOf('sale'),
      db,
    ),
  ]);
  const storeIds = rows.map(
    (row, index) => sales.get(named[index]?.sale)?.store_id ?? payloadStoreId(asRecord(row.payload)),
  );
  const stores = await rowsById('stores', storeIds, db);
  // The customer of the stored sale or visit goes before the one that the upload names.
  const customerIds = named.map((ids) => (sales.get(ids.sale) ?? visits.get(ids.visit))?.customer_id ?? ids.customer);
  const customers = await rowsById('customers', customerIds, db);
  // `filter` passes the index of the unfiltered list, so this looks at the customer of the same
  // row. Only rows whose customer has no local name lead to a search in the outbox.
  const isNameless = (_: Id, index: number) => !firstText(customers.get(customerIds[index])?.name);
  const queuedCustomers = await namesInOutbox('customers', customerIds.filter(isNameless), db);
  const queuedVisits = await namesInOutbox('agent_visits', idsOf('visit').filter(isNameless), db);

  return named.map((ids, index) => {
    const customer = customers.get(customerIds[index]);
    // What the visit's own upload says goes before the uploads of the customer.
    const queued = queuedVisits.get(ids.visit) ?? queuedCustomers.get(customerIds[index]);
    const [product, sale, order] = [products.get(ids.product), sales.get(ids.sale), orders.get(ids.order)];
    // The name on the order wins over the customer record, and the outbox is the last resort.
    return {
      customerName: firstText(order?.customer_name, customer?.name, queued?.name),
      customerPhone: firstText(customer?.phone, queued?.phone),
      customerTown: customer?.town,
      productName: product?.name,
      productSku: product?.sku,
      priceCents: product?.price_cents,
      totalCents: (sale ?? order)?.total_cents,
      paymentMethod: sale?.payment_method,
      paymentStatus: sale?.payment_status,
      lines: lines.filter((line) => line.saleId === ids.sale),
      orderStatus: order?.status,
      fulfillmentStatus: order?.fulfillment_status,
      recordName: labels.get(ids.label)?.name ?? units.get(ids.unit)?.name,
      currency: stores.get(storeIds[index])?.currency_code,
    };
  });
}
