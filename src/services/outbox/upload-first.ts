import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { countOutboxRows } from './queries.ts';
import { sqlOutboxStillSending } from './rules.ts';
import { triggerForegroundSync } from './triggers.ts';

const PATIENCE_MS = 15 * SECOND_MS;
const WAITING = `entity_type IN ${SQL_LIST} AND entity_id IN ${SQL_LIST} AND ${sqlOutboxStillSending()}`;

/** For a cloud call about records of this device: the cloud would not know one that still waits in the outbox. */
export async function uploadFirst(entityTypes: readonly string[], entityIds: readonly string[]): Promise<void> {
  const isWaiting = async () => (await countOutboxRows(WAITING, [listOf(entityTypes), listOf(entityIds)])) > 0;
  // Twice, since a cycle that is already running may have read the outbox before the record was in it.
  for (let cycle = 0; cycle < 2 && (await isWaiting()); cycle++) {
    const sync = attempt('[Outbox] Could not upload before a call', () => triggerForegroundSync());
    await withTimeoutOr(sync, PATIENCE_MS, undefined);
  }
}
