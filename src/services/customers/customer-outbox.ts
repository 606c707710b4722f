import { enteredColumns, type Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN, SQL_WAITING } from '#services/outbox/rules.ts';
import { CUSTOMER_DERIVED_STAT_FIELDS } from './upload-payloads.ts';

export const omitCustomerDerivedStats = (row: object): JsonRecord =>
  Object.fromEntries(Object.entries(row).filter(([field]) => !CUSTOMER_DERIVED_STAT_FIELDS.includes(field)));

/** What an upload says of a business beside its customer row. */
const PROFILE_FIELDS: string[] = [...enteredColumns('customer_profiles'), 'owner_profile_id', 'owner_name'];

/**
 * Queues the whole row. It replaces the customer's unsent uploads, so it takes over their profile fields, which would
 * otherwise never reach the cloud.
 */
export async function queueCustomerUpdate(customer: Row<'customers'>, db: LocalDb): Promise<void> {
  const unsent = await selectOutboxRows(
    `entity_type = 'customers' AND entity_id = ?
       AND (operation = 'update' AND ${SQL_WAITING} OR operation = 'create' AND ${SQL_OPEN})`,
    [customer.id],
    db,
  );
  const inherited = unsent
    .flatMap((row) => Object.entries(asRecord(row.payload)))
    .filter(([field]) => PROFILE_FIELDS.includes(field));
  const payload = { ...Object.fromEntries(inherited), ...omitCustomerDerivedStats(customer) };
  await enqueue({ entityType: 'customers', entityId: customer.id, operation: 'update', payload }, db);
}
