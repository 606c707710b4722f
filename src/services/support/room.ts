// Room for sales on the device's disk, and what gives way to it.
import { deleteFilesSetAside } from '#db/driver/pool-files.ts';
import { keepRoomForSales } from '#db/room-for-sales.ts';
import { attempt } from '#lib/attempt.ts';
import { dropSpareFiles } from '#platform/saved-app.ts';
import { pauseLiveTill } from '#services/till/session/pause.ts';
import { resumeParkedTill } from '#services/till/session/resume.ts';
import { freeUpDeviceSpace } from './free-space.ts';
import { failed, type OnProgress, type QuickFixResult, reporterFor, succeeded } from './repair/steps.ts';

const STILL_FULL =
  'There is nothing left that this app could do without. Delete photos, videos or other files from this device, then tap again.';

/** A file that was set aside goes last: it is the only thing here that nobody else has. */
async function makeRoomForSales(): Promise<boolean> {
  if ((await dropSpareFiles()) && (await keepRoomForSales())) return true;
  return (await deleteFilesSetAside()) && keepRoomForSales();
}

/** False when the user has to help. */
export const ensureRoomForSales = async (): Promise<boolean> => (await keepRoomForSales()) || makeRoomForSales();

/** An open sale is paused for as long as it takes. */
export async function freeSpaceAndWait(onProgress?: OnProgress): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  report('clearing', 'Freeing up space…');
  const paused = pauseLiveTill();
  try {
    const hasRoom = await ensureRoomForSales();
    // It refuses while uploads wait, and those may need the room first.
    await attempt('[FreeSpace] Old sales stay', freeUpDeviceSpace);
    return hasRoom || (await keepRoomForSales()) ? succeeded(report) : failed(report, STILL_FULL);
  } catch (error) {
    return failed(report, error);
  } finally {
    if (paused.ok) await resumeParkedTill(paused.session.id);
  }
}
