import { bulkWritingEnds } from './bulk-writing.ts';
import { connect } from './connect.ts';
import type { RoomForSales } from './driver/protocol.ts';
import { acquireLease } from './queue.ts';

/**
 * False when the disk has none left to keep. For a quiet moment: now and then it writes some megabytes. A download that
 * runs is waited for, as it takes that room and gives it back.
 */
export async function keepRoomForSales(room: RoomForSales = 'all'): Promise<boolean> {
  await bulkWritingEnds();
  const lease = await acquireLease('room-for-sales');
  try {
    return await (await connect()).growForSales(room);
  } finally {
    lease.release();
  }
}
