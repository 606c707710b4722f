import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_WAITING } from '#services/outbox/rules.ts';
import { CUSTOMER_DERIVED_STAT_FIELDS } from './upload-payloads.ts';

export const omitCustomerDerivedStats = (row: object): JsonRecord =>
  Object.fromEntries(Object.entries(row).filter(([field]) => !CUSTOMER_DERIVED_STAT_FIELDS.includes(field)));

/**
 * Queues the whole row. It replaces the customer's unsent updates, so it takes over their credit terms: those are on
 * no customer row, and would never reach the cloud.
 */
export async function queueCustomerUpdate(customer: Row<'customers'>, db: LocalDb): Promise<void> {
  const unsent = await selectOutboxRows(
    `entity_type = 'customers' AND entity_id = ? AND operation = 'update' AND ${SQL_WAITING}`,
    [customer.id],
    db,
  );
  const { credit_limit_cents, payment_terms_days } = asRecord(unsent.at(-1)?.payload);
  const payload = { credit_limit_cents, payment_terms_days, ...omitCustomerDerivedStats(customer) };
  await enqueue({ entityType: 'customers', entityId: customer.id, operation: 'update', payload }, db);
}
