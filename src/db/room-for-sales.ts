import { connect } from './opening.ts';
import { acquireLease } from './queue.ts';

/**
 * Keeps room on the disk, so that sales go on when it is full to the last byte. False when there is none left to keep.
 * For a quiet moment: now and then it writes some megabytes.
 */
export async function keepRoomForSales(): Promise<boolean> {
  const lease = await acquireLease('room-for-sales');
  try {
    return await (await connect()).layByReserve();
  } finally {
    lease.release();
  }
}
