// Where a member goes once an outlet is open.
import { withTimeoutOr } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { type Path, router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { type LandingOptions, resolveWorkspaceLanding } from '#services/navigation/workspace-landing.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { hydrateOwnerSetupFromServer } from '../setup/hydrate.ts';
import { syncOwnerWizardCompletion } from '../setup/migration-status.ts';

const OWNER_WIZARD_HREF = '/(auth)/owner-setup-wizard';
const MIGRATION_WAITING_HREF = '/(auth)/store-migration-waiting';

/** After this wait the cached records decide, and the refresh finishes in the background. */
const HYDRATE_WAIT_MS = 4 * SECOND_MS;

export const deviceWallHref = (storeId: string, storeName?: string | null): Path =>
  `/(auth)/device-auth?storeId=${encodeURIComponent(storeId)}&storeName=${encodeURIComponent(storeName ?? '')}`;

const postponed = new Set<string>();

/** The member and outlet that were asked for last, so that the workspace doesn't ask again. */
let refreshed = '';

/** The owner sells first: until the page is loaded again, the outlet opens without its set-up. */
export const postponeSetup = (storeId: string): void => void postponed.add(storeId);

/** The wizard or the waiting room while the outlet lacks set-up. Never offline, where set-up can't be completed. */
export async function resolveSetupRoute(storeId: string, options: { hydrate?: boolean } = {}): Promise<Path | null> {
  const { user, authMode } = useAuthStore.getState();
  if (postponed.has(storeId)) return null;
  if (!user || authMode === 'offline' || authMode === 'reauth_required' || !(await isOnline())) return null;
  const seat = `${user.id}@${storeId}`;
  const refresh = () => withTimeoutOr(hydrateOwnerSetupFromServer(storeId), HYDRATE_WAIT_MS, null);
  const isFresh = options.hydrate ?? seat !== refreshed;
  if (isFresh) {
    refreshed = seat;
    await refresh();
  }
  let status = await syncOwnerWizardCompletion(storeId);
  if (status.needsMigration && !isFresh) {
    // Set up since, or by somebody else; or the member had no job yet, and was told little of the outlet.
    await refresh();
    status = await syncOwnerWizardCompletion(storeId);
  }
  if (!status.needsMigration) return null;
  return status.isOwner ? OWNER_WIZARD_HREF : MIGRATION_WAITING_HREF;
}

interface PostEntryOptions extends LandingOptions {
  /** Ask the cloud for the member and the outlet first. By default, unless they were the last that it was asked for. */
  hydrate?: boolean;
}

export const resolvePostStoreEntryRoute = async (storeId: string, options: PostEntryOptions = {}): Promise<Path> =>
  (await resolveSetupRoute(storeId, options)) ?? resolveWorkspaceLanding(storeId, options);

export async function navigateAfterStoreEntry(storeId: string, options: PostEntryOptions = {}): Promise<void> {
  router.replace(await resolvePostStoreEntryRoute(storeId, options));
}
