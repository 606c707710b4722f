import { reserveSpent, storageFailed } from '#db/storage-trouble.ts';
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { announceStorageTrouble } from '#services/cloud/quick-fix.ts';

const loadRoom = () => import('#services/support/room.ts');

async function askForHelpUnless(hasRoom: () => Promise<boolean>): Promise<void> {
  if ((await attempt('[Storage] Could not keep room for sales', hasRoom)) === false) announceStorageTrouble('full');
}

const makeRoom = singleFlight(() => askForHelpUnless(async () => (await loadRoom()).makeRoomForSales()));

/** Nobody has to know where a repair is to be found. */
export function wireStorage(): void {
  storageFailed.subscribe((trouble) => (trouble === 'full' ? makeRoom() : announceStorageTrouble(trouble)));
  const unsubscribe = reserveSpent.subscribe(() => {
    // Once for a page: the next sale would spend a new reserve as well, and laying it by takes longer than the sale.
    unsubscribe();
    return makeRoom();
  });
  globalThis.window?.addEventListener(
    'workspace-up',
    () => void askForHelpUnless(async () => (await loadRoom()).ensureRoomForSales()),
    { once: true },
  );
}
