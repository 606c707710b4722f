// Where somebody goes who has just signed in.
import { withLocalDb } from '#db/connection.ts';
import { isDbBusyError } from '#db/errors.ts';
import { databaseArrives } from '#db/opening.ts';
import { unbrickLocalSqlite } from '#db/unbrick.ts';
import { isAbortError } from '#lib/abort.ts';
import { attempt } from '#lib/attempt.ts';
import { showAlert } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { SQL_MAY_WORK } from '#services/auth/passcodes/local-users.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { listMyMerchants } from '#services/cloud/business/profile.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';
import {
  type MerchantMembership,
  resolvePostLoginDestination,
  type StoreMembershipSummary,
  toStoreMembershipSummaries,
} from '#services/navigation/post-login.ts';
import { workspaceModeForMemberRole } from '#services/navigation/workspace-mode.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { dismissOutletLaunch } from '#state/outlet-launch-store.ts';
import { navigateAfterMemberships } from './after-memberships.ts';
import { enterOutletAndNavigate } from './launch.ts';
import { openFailureText, STORE_OPEN_BUSY_HINT } from './open-failure.ts';
import { readLocalStatus } from './saved-copy.ts';

type OnProgress = (message: string) => void;

export { databaseArrives };

/**
 * The inner joins list an outlet only if its own row, the membership and the user are all on this
 * device. Grouping by outlet keeps it to one row each.
 */
const LOCAL_MEMBERSHIPS = `
  SELECT s.id, s.name, m.role, s.merchant_id, s.store_code
  FROM store_members m JOIN stores s ON s.id = m.store_id JOIN users u ON u.id = m.user_id
  WHERE u.id = ? AND ${SQL_MAY_WORK} GROUP BY s.id ORDER BY s.name`;

async function listMemberships(userId: string, online: boolean): Promise<StoreMembershipSummary[]> {
  // Stays undefined when offline or when the request fails, and only then are the local rows read.
  // An empty list from the cloud is an answer, and is kept.
  const listed = online ? await attempt('[LoginScreen] Failed to load the store list', getUserStores) : undefined;
  return toStoreMembershipSummaries(
    listed ?? (await withLocalDb((db) => db.all<{ id: string }>(LOCAL_MEMBERSHIPS, [userId]))),
  );
}

async function listMerchants(): Promise<MerchantMembership[]> {
  // A failed request counts as having no businesses, so that the sign-in can still go on.
  const merchants = (await attempt('[LoginScreen] Failed to list the businesses', listMyMerchants)) ?? [];
  return merchants.map((row) => ({ id: row.id, isOwner: row.is_owner, memberRoleKey: row.member_role_key }));
}

async function explainFailure(error: unknown): Promise<void> {
  // Whoever ended the launch has the overlay, and has said why.
  if (isAbortError(error)) return;
  // Taken down before any alert, because a failed launch leaves its own message on the overlay.
  dismissOutletLaunch();
  // True means that the user has been offered a remedy, so a second alert would be one too many.
  if (offerStorageFix(error)) return;
  if (!isDbBusyError(error)) return showAlert('Error', openFailureText(error));
  // Comes before the alert, whose text says that the connection was reset. Should the reset fail,
  // attempt keeps the error from swallowing the alert.
  await attempt('[LoginScreen] Local recovery failed', () => unbrickLocalSqlite('login-enter-store'));
  showAlert('Device still saving', STORE_OPEN_BUSY_HINT);
}

/** False when the outlet did not open, which the user has been told. A blocked device is led to the wall. */
export async function handleEnterStore(store: StoreMembershipSummary, onProgress: OnProgress): Promise<boolean> {
  onProgress('Checking local snapshot…');
  // The network matters only when nothing is saved: a saved outlet goes on to the launch even
  // offline, where enterOutlet decides whether the copy may open.
  if (!isSavedHere(await readLocalStatus(store.id)) && !(await isOnline())) {
    showAlert('Offline', 'Connect to the internet to access this store.');
    return false;
  }
  try {
    await enterOutletAndNavigate({
      storeId: store.id,
      storeName: store.name,
      userId: useAuthStore.getState().user?.id,
      memberRole: store.role,
      workspaceMode: workspaceModeForMemberRole(store.role),
      onProgress: ({ message }) => onProgress(message),
    });
    return true;
  } catch (error) {
    // The error ends here, so callers learn of it only through the false and mustn't report it
    // again.
    await explainFailure(error);
    return false;
  }
}

interface Routing {
  onProgress: OnProgress;
  /** The user's only outlet did not open, and they are still on this screen. */
  onStuck(stores: StoreMembershipSummary[]): void;
}

export async function routeAfterSignIn({ onProgress, onStuck }: Routing): Promise<void> {
  const { user, authMode } = useAuthStore.getState();
  if (!user) return;
  const online = authMode === 'online';
  const stores = await listMemberships(user.id, online);
  // Businesses matter only to somebody without an outlet, and can't be listed offline; otherwise
  // the request is spared.
  const merchants = online && stores.length === 0 ? await listMerchants() : [];
  const destination = resolvePostLoginDestination(stores, merchants);
  if (destination.type !== 'auto-enter') return navigateAfterMemberships({ stores, merchants, userId: user.id });

  // By now the failure has been explained, so the screen only has to offer the outlet for another
  // try.
  if (!(await handleEnterStore(destination.store, onProgress))) onStuck([destination.store]);
}
