// A safety check: a sale that was rung up here, is unsent and has no outbox row is queued again.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { singleFlight } from '#lib/async.ts';
import { requeueTransaction } from './upload.ts';

const TAG = '[outboxSweep]';
const SALES_PER_PASS = 25;

const ORPHANS = `FROM transactions sale WHERE sale.synced = 0 AND sale.deleted_at IS NULL AND NOT EXISTS (
  SELECT 1 FROM sync_queue WHERE entity_type = 'transactions' AND entity_id IN (sale.id, sale.store_id || ':' || sale.id))`;

const nothingSwept = () => ({ scanned: 0, requeued: 0, failed: 0, unconfirmed: 0, deferred: 0 });

type SweepResult = ReturnType<typeof nothingSwept>;

/** Sales that look unsent but were not rung up here. They are never uploaded: they point at a fault in sync. */
export async function countUnconfirmedLocalOrphans(db?: LocalDb): Promise<number> {
  const sql = `SELECT COUNT(*) AS count ${ORPHANS} AND sale.upload_intent = 0`;
  return (await withLocalDb((db) => db.first<{ count: number }>(sql), db))?.count ?? 0;
}

async function requeueOrphans(result: SweepResult): Promise<void> {
  const sql = `SELECT sale.id ${ORPHANS} AND sale.upload_intent = 1 ORDER BY sale.created_at LIMIT ${SALES_PER_PASS + 1}`;
  const orphans = await withLocalDb((db) => db.all<{ id: string }>(sql));
  result.deferred = orphans.splice(SALES_PER_PASS).length;
  result.scanned = orphans.length;
  for (const { id } of orphans) {
    const queued = await requeueTransaction(id).catch((error) => {
      console.warn(`${TAG} Failed to queue sale ${id} again`, error);
      return false;
    });
    result[queued ? 'requeued' : 'failed'] += 1;
  }
  result.unconfirmed = await countUnconfirmedLocalOrphans();
}

let swept = false;

const sweep = singleFlight(async () => {
  const result = nothingSwept();
  await requeueOrphans(result).catch((error) => console.warn(`${TAG} Failed to look for unsent sales`, error));
  if (result.scanned + result.unconfirmed > 0) console.warn(`${TAG} Found sales without an outbox row`, result);
  swept = true;
  return result;
});

/** Runs once per page load, unless forced. Never throws. */
export const sweepOrphanedLocalWrites = async ({ force = false } = {}): Promise<SweepResult> =>
  swept && !force ? nothingSwept() : sweep();

export const hasSweptOrphanedLocalWrites = (): boolean => swept;
