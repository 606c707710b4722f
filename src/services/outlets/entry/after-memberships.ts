/*
 * Carries out the choice that resolvePostLoginDestination makes from a user's outlets and
 * merchants. A single outlet to enter is opened at once, from its saved copy or by a download, and
 * the launch does the navigation. Other destinations replace the current route, so that going back
 * does not return to it.
 */
import { UserError } from '#lib/user-error.ts';
import { router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { CONTROL_CENTRE_HOME_HREF, OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import {
  type MerchantMembership,
  resolvePostLoginDestination,
  type StoreMembershipSummary,
} from '#services/navigation/post-login.ts';
import { workspaceModeForMemberRole } from '#services/navigation/workspace-mode.ts';
import { getLocalStoreStatus, isSavedHere } from '#services/sync/download/store/local-status.ts';
import { enterOutletAndNavigate } from './launch.ts';

export const OFFLINE_OUTLET_DOWNLOAD_MESSAGE = 'Connect to the internet to download this shop.';

interface Memberships {
  stores: readonly StoreMembershipSummary[];
  merchants?: readonly MerchantMembership[];
  userId: string;
  onProgress?: (message: string) => void;
}

async function enterOnlyOutlet(store: StoreMembershipSummary, { userId, onProgress }: Memberships): Promise<void> {
  const saved = isSavedHere(await getLocalStoreStatus(store.id));
  // The network matters just when nothing is saved, so a saved outlet passes this check offline.
  // Failing here spares the user a launch that could not download.
  if (!saved && !(await isOnline())) throw new UserError(OFFLINE_OUTLET_DOWNLOAD_MESSAGE);
  onProgress?.(saved ? 'Opening outlet…' : 'Downloading…');
  await enterOutletAndNavigate({
    storeId: store.id,
    storeName: store.name,
    userId,
    memberRole: store.role,
    workspaceMode: workspaceModeForMemberRole(store.role),
    // The launch reports objects, while callers here take the text alone.
    onProgress: ({ message }) => onProgress?.(message),
  });
}

/** Routes a user who has just signed in. Throws when their only outlet can't be opened. */
export async function navigateAfterMemberships(memberships: Memberships): Promise<void> {
  const destination = resolvePostLoginDestination(memberships.stores, memberships.merchants);
  if (destination.type === 'auto-enter') return enterOnlyOutlet(destination.store, memberships);
  if (destination.type === 'outlet-picker') return router.replace(OUTLET_PICKER_HREF);
  // The waiting room and the control centre share this call; a destination without a merchantId
  // passes null.
  router.replace({
    pathname: destination.type === 'waiting-room' ? '/(auth)/waiting-room' : CONTROL_CENTRE_HOME_HREF,
    params: { merchantId: 'merchantId' in destination ? destination.merchantId : null },
  });
}
