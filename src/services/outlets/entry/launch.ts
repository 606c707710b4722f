// Opens an outlet under the launch overlay and takes the member into it.
import { throwIfAborted } from '#lib/abort.ts';
import { attempt } from '#lib/attempt.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { type Path, router } from '#platform/navigation.ts';
import { chooseWorkspace, type LandingOptions } from '#services/navigation/workspace-landing.ts';
import { catchUpStore } from '#services/sync/download/store/download-store.ts';
import {
  beginOutletLaunch,
  failOutletLaunch,
  outletLaunchSignal,
  setOutletLaunchMessage,
  succeedOutletLaunch,
} from '#state/outlet-launch-store.ts';
import { enterOutlet, type OutletEntryOptions } from './enter-outlet.ts';
import { outletOpenFailure } from './open-failure.ts';
import { deviceWallHref, resolvePostStoreEntryRoute } from './post-entry.ts';

interface OutletLaunch extends Omit<OutletEntryOptions, 'signal'>, LandingOptions {
  storeName?: string | null;
}

const READY = { stage: 'completed', message: 'Store is ready. Launching…' } as const;

/** In the background, once the first screen has come up. */
export const catchUpAtWork = (storeId: string, signal?: AbortSignal): Promise<void> =>
  attempt('[outlet-entry] Background catch-up failed', async () => {
    await firstScreenStands;
    await catchUpStore(storeId, signal);
  });

/** A failure stays on the overlay, and is thrown as well. */
export async function enterOutletAndNavigate(launch: OutletLaunch): Promise<void> {
  const { storeId, storeName, onProgress } = launch;
  beginOutletLaunch(storeId, 'Checking this device…');
  const signal = outletLaunchSignal();
  function land(href: Path): void {
    throwIfAborted(signal);
    router.replace(href);
    succeedOutletLaunch();
  }

  try {
    const { deviceRequiresAuth, download } = await enterOutlet({ ...launch, signal });
    const workspace = await chooseWorkspace(storeId, launch);
    if (deviceRequiresAuth) return land(deviceWallHref(storeId, storeName));

    throwIfAborted(signal);
    setOutletLaunchMessage(READY.message);
    onProgress?.(READY);
    land(await resolvePostStoreEntryRoute(storeId, { ...workspace, hydrate: download !== undefined }));
    void catchUpAtWork(storeId, signal);
  } catch (error) {
    // Leave the overlay to whatever aborted this launch: the time limit, the user, or a newer launch.
    if (!signal?.aborted) failOutletLaunch(outletOpenFailure(error).message);
    throw error;
  }
}
