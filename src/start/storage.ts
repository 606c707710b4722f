import { storageFailed } from '#db/storage-trouble.ts';
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { announceStorageTrouble } from '#services/cloud/quick-fix.ts';

const ensureRoom = singleFlight(async () => {
  const hasRoom = await attempt('[Storage] Could not keep room for sales', async () =>
    (await import('#services/support/room.ts')).ensureRoomForSales(),
  );
  if (hasRoom === false) announceStorageTrouble('full');
});

/** Nobody has to know where a repair is to be found. */
export function wireStorage(): void {
  storageFailed.subscribe((trouble) => (trouble === 'full' ? ensureRoom() : announceStorageTrouble(trouble)));
  globalThis.window?.addEventListener('workspace-up', () => void ensureRoom(), { once: true });
}
