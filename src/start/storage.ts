import { localDataEvents } from '#db/events.ts';
import { storageFailed } from '#db/storage-trouble.ts';
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { announceStorageTrouble } from '#services/cloud/quick-fix.ts';

const ensureRoom = singleFlight(async () => {
  const hasRoom = await attempt('[Storage] Could not keep room for sales', async () =>
    (await import('#services/support/room.ts')).ensureRoomForSales(),
  );
  if (hasRoom === false) announceStorageTrouble('full');
});

/**
 * It has the database grow, for which whoever has just unlocked the till would wait. Until then sales have the log, which
 * a download leaves long enough for hundreds.
 */
const FIRST_SALES_MS = 30 * SECOND_MS;

/** Nobody has to know where a repair is to be found. */
export function wireStorage(): void {
  storageFailed.subscribe((trouble) => (trouble === 'full' ? ensureRoom() : announceStorageTrouble(trouble)));
  const ensureRoomSoon = () => setTimeout(ensureRoom, FIRST_SALES_MS);
  globalThis.window?.addEventListener('workspace-up', ensureRoomSoon, { once: true });
  localDataEvents.subscribe(({ source }) => source === 'bootstrap' && ensureRoomSoon());
}
