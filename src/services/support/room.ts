// Room for sales on the device's disk, and what gives way to it.
import { compactDatabase } from '#db/compact.ts';
import { sharedDb } from '#db/connection.ts';
import { deleteFilesSetAside } from '#db/driver/pool-files.ts';
import { keepRoomForSales } from '#db/room-for-sales.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { dropSpareFiles } from '#platform/saved-app.ts';
import { pauseLiveTill } from '#services/till/session/pause.ts';
import { resumeParkedTill } from '#services/till/session/resume.ts';
import { freeUpDeviceSpace } from './free-space.ts';
import { failed, type OnProgress, type QuickFixResult, reporterFor, succeeded } from './repair/steps.ts';
import { STILL_FULL } from './repair/texts.ts';

/** A file that was set aside goes last: it is the only thing here that nobody else has. */
async function makeRoomForSales(): Promise<boolean> {
  if ((await dropSpareFiles()) && (await isRoomKept())) return true;
  return (await deleteFilesSetAside()) && isRoomKept();
}

const isRoomKept = async (): Promise<boolean> =>
  (await attempt('[FreeSpace] The files cannot grow', keepRoomForSales)) === true;

/** False when the user has to help. */
export const ensureRoomForSales = async (): Promise<boolean> => (await isRoomKept()) || makeRoomForSales();

/** An open sale is paused for as long as it takes. */
export async function freeSpaceAndWait(onProgress?: OnProgress): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  report('clearing', 'Freeing up space…');
  const paused = attemptSync('[FreeSpace] The open sale stays where it is', pauseLiveTill);
  try {
    const hasRoom = await ensureRoomForSales();
    // It refuses while uploads wait, and those may need the room first.
    await attempt('[FreeSpace] Old sales stay', freeUpDeviceSpace);
    await attempt('[FreeSpace] The file keeps its size', () => compactDatabase(sharedDb));
    return hasRoom || (await isRoomKept()) ? succeeded(report) : failed(report, STILL_FULL);
  } catch (error) {
    return failed(report, error);
  } finally {
    if (paused?.ok) await attempt('[FreeSpace] The sale stays paused', () => resumeParkedTill(paused.session.id));
  }
}
