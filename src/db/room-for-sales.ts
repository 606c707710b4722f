import { connect } from './opening.ts';
import { acquireLease } from './queue.ts';

/** False when the disk has none left to keep. For a quiet moment: now and then it writes some megabytes. */
export async function keepRoomForSales(): Promise<boolean> {
  const lease = await acquireLease('room-for-sales');
  try {
    return await (await connect()).growForSales();
  } finally {
    lease.release();
  }
}
