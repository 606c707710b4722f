import { withTimeoutOr } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { countOutboxRows } from '../outbox/queries.ts';
import { sqlSendable } from '../outbox/rules.ts';
import { triggerThrottledSync } from '../outbox/triggers.ts';

const WAITING = `entity_type IN ('products', 'product_uom_stacks', 'store_products') AND ${sqlSendable()}`;

/** Changes go up first in a cycle; nobody is kept waiting for what then comes down. */
const PATIENCE_MS = 8 * SECOND_MS;

/** For editors that write to the cloud directly: an older change that still waits here would undo theirs. */
export async function sendWaitingCatalogChanges(): Promise<void> {
  if ((await countOutboxRows(WAITING)) > 0) await withTimeoutOr(triggerThrottledSync(0), PATIENCE_MS, null);
}
