import { countOutboxRows } from '../outbox/queries.ts';
import { sqlSendable } from '../outbox/rules.ts';
import { triggerThrottledSync } from '../outbox/triggers.ts';

const WAITING = `entity_type IN ('products', 'product_uom_stacks', 'store_products') AND ${sqlSendable()}`;

/** For editors that write to the cloud directly: an older change that still waits here would undo theirs. */
export async function sendWaitingCatalogChanges(): Promise<void> {
  if ((await countOutboxRows(WAITING)) > 0) await triggerThrottledSync(0);
}
