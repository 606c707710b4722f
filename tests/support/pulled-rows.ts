// Rows as the cloud sends them, and unsent work as the device holds it, for tests of what comes down.
import { sharedDb } from '#db/connection.ts';
import { insertRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';

export const STORE = 'store-1';

export const ledgerRow = (id: string, amount_cents: number, more = {}) => ({
  id,
  store_id: STORE,
  customer_id: 'ama',
  type: 'debit',
  amount_cents,
  ...more,
});

export const customerRow = (more = {}) => ({ id: 'ama', store_id: STORE, name: 'Ama', version: 1, ...more });

export const productRow = (id: string, more = {}) => ({ id, store_id: STORE, name: id, price_cents: 100, ...more });

/**
 * The one line agrees with the total: 0.5 × 1000 = 500. A field in `more` replaces the default
 * whole, so a test that changes `total_cents` must pass matching `items` too.
 */
export const saleRow = (id: string, more = {}) => ({
  id,
  store_id: STORE,
  total_cents: 500,
  version: 2,
  items: [{ id: `${id}-line`, product_id: 'rice', quantity: 0.5, unit_price_cents: 1000, subtotal_cents: 500 }],
  ...more,
});

/**
 * Each call takes a new queue id, so the same entity can wait several times over. The payload is
 * stored as JSON text.
 */
export const queueUnsent = (entity_type: string, entity_id: string, payload = {}) =>
  insertRow('sync_queue', {
    id: newSyncUuid(),
    entity_type,
    entity_id,
    operation: 'update',
    payload: JSON.stringify(payload),
  });

/**
 * `more` goes into the payload, not the queue row. For 'rice' and -2 the entity is `store-1:rice`
 * and the payload holds both values.
 */
export const queueMovement = (product_id: string, quantity_change: number, more = {}) =>
  queueUnsent('inventory', `${STORE}:${product_id}`, { product_id, quantity_change, ...more });

/**
 * Without a WHERE it marks the whole queue, also what the tested code itself has queued.
 */
export const markAllSent = () => sharedDb.run(`UPDATE sync_queue SET sync_status = 'synced'`);

/** The first column of each row. */
export const column = async (sql: string) => (await sharedDb.all<object>(sql)).map((row) => Object.values(row)[0]);
