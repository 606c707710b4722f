// The first pages of the feed after a download bring what that leaves out, such as a Sales Rep's route for the day.
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { getOplogCursor } from './oplog-cursor.ts';
import { pullOplogChanges } from './oplog-pull.ts';
import { repairSalesProjectionAfterPull } from './projection-repair.ts';

/** False when a whole sync has to do it. */
export async function pullAfterDownload(storeId: string): Promise<boolean> {
  // A cloud without the feed names no position in it.
  if ((await getOplogCursor(storeId)) === '0') return false;
  const pull = await pullOplogChanges({ storeId, deviceId: await getOrCreateDeviceId() });
  if (pull.ok && pull.processed > 0) await repairSalesProjectionAfterPull(storeId);
  return pull.ok && !pull.skipped && !pull.pageFailed;
}
