// Arriving at the business's home, and leaving it for an outlet.
import { isDatabaseFaultError, isDbBusyError } from '#db/errors.ts';
import { unbrickLocalSqlite } from '#db/unbrick.ts';
import { sleep } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { type ActionSheetButton, showAlert } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getOdStaffSession } from '#services/auth/console-session.ts';
import { listMyMerchants } from '#services/cloud/business/profile.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';
import { OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import { resolvePostLoginDestination, type StoreMembershipSummary } from '#services/navigation/post-login.ts';
import { workspaceModeForMemberRole } from '#services/navigation/workspace-mode.ts';
import { enterOutletAndNavigate } from '#services/outlets/entry/launch.ts';
import { outletOpenFailure } from '#services/outlets/entry/open-failure.ts';
import { readLocalStatus } from '#services/outlets/entry/saved-copy.ts';
import { createAsMember } from '#services/outlets/selection/start-store-creation.ts';
import { mayDropOpenSale } from '#services/outlets/selection/switch-check.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { dismissOutletLaunch } from '#state/outlet-launch-store.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import {
  chooseActiveMerchantId,
  loadRememberedMerchant,
  persistActiveMerchantId,
  settleOnMerchant,
  useRememberedMerchant,
} from './active-merchant.ts';
import { hydrateHubOutlets, loadMembershipStores, type MerchantHomeData } from './home.ts';

const ATTEMPTS = 3;
/**
 * Multiplied by the square of the round: 350 ms after the first failure and 1400 ms after the
 * second. The third failure ends the loop without a wait.
 */
const BACKOFF_MS = 350;
/**
 * Matched against the error's report in `openOutletFromHome`, whatever the case of its letters. A
 * match suggests that the saved data needs refreshing, but it counts only once a busy or faulty
 * database has been ruled out.
 */
const DAMAGED_DATA = /finalizing statement|no such column|FOREIGN KEY|SQLITE|database|bootstrap/i;
const NOT_SAVED_HERE = 'This outlet is not on this device yet. Connect to the internet to open it.';
const OK: ActionSheetButton = { text: 'OK', style: 'cancel' };

type Say = (message: string) => void;

export interface MerchantHome extends MerchantHomeData {
  lastOpenedId: string | null;
}

interface Visit {
  /** The business that the address asks for. */
  merchantId?: string;
  say: Say;
  /** Aborted once the home has been left: a late answer must not take the user elsewhere. */
  signal: AbortSignal;
}

/**
 * The one way into an outlet, both for the automatic entry and for a tap on the home. `say` gets
 * the first message at once and then the progress messages of the launch.
 */
function enter({ id, name, role }: StoreMembershipSummary, say: Say): Promise<void> {
  const workspaceMode = workspaceModeForMemberRole(role);
  say(workspaceMode === 'field' ? 'Opening field workspace…' : 'Opening outlet…');
  return enterOutletAndNavigate({
    storeId: id,
    storeName: name,
    userId: useAuthStore.getState().user?.id ?? '',
    memberRole: role,
    workspaceMode,
    onProgress: ({ message }) => say(message),
  });
}

/**
 * Undefined when the list could not be fetched, which is different from an empty list of
 * businesses. The caller passes that difference on.
 */
async function listMemberships() {
  const mine = await attempt('[MerchantHome] Failed to list the businesses', () => listMyMerchants());
  return mine?.map(({ id, is_owner, member_role_key }) => ({ id, isOwner: is_owner, memberRoleKey: member_role_key }));
}

/**
 * One attempt at loading. It gives undefined both after sending the user elsewhere and when the
 * home was left meanwhile; errors go up to `loadMerchantHome`, which decides about retrying.
 */
async function loadOnce({ merchantId: asked, say, signal }: Visit): Promise<MerchantHome | undefined> {
  const { authMode, user, selectedStore } = useAuthStore.getState();
  // The console works for one business, whatever else its owner has.
  const framed = getOdStaffSession()?.merchantId;
  // In a console session the outlets of other businesses are dropped first, so they influence
  // neither the destination nor the choice of business below.
  const stores = (await loadMembershipStores(authMode)).filter(({ merchantId }) => !framed || merchantId === framed);
  // The businesses are requested only if there is no outlet at all, which spares the request on an
  // ordinary visit.
  const destination = resolvePostLoginDestination(stores, stores.length === 0 ? await listMemberships() : []);
  // Has to finish before `useRememberedMerchant` is read further down, or the choice would be made
  // without the remembered business.
  await loadRememberedMerchant();
  // Placed after the slow reads and before the first navigation. Without it, an answer arriving
  // late would pull the user away from the page they have moved on to.
  if (signal.aborted) return;

  if (destination.type === 'waiting-room') {
    return void router.replace({ pathname: '/(auth)/waiting-room', params: { merchantId: destination.merchantId } });
  }
  if (destination.type === 'outlet-picker') return void router.replace(OUTLET_PICKER_HREF);
  if (destination.type === 'auto-enter') {
    const { id, role } = destination.store;
    // Someone who runs the outlet and has it selected came here from it deliberately. Entering
    // automatically would throw them straight back in, and they could never reach the home.
    const cameOnPurpose = selectedStore?.id === id && RUNS_OUTLET.includes(role);
    if (!cameOnPurpose) return void (await enter(destination.store, say));
  }

  const { id: remembered = null, hold } = useRememberedMerchant.getState();
  // A business in the address outranks the remembered one and is treated as a deliberate choice.
  // The outlets are passed along with their roles, a missing business becoming null.
  const merchantId = chooseActiveMerchantId({
    remembered: asked ?? remembered,
    hold: asked ? 'chosen' : hold,
    ofSelectedStore: selectedStore?.merchant_id,
    outlets: stores.map(({ merchantId = null, role }) => ({ merchantId, role })),
  });
  // Only a business that was asked for, and that the choice confirmed, is persisted. If the
  // address asks for B but A is chosen, A goes to `settleOnMerchant` instead.
  if (merchantId && merchantId === asked) await persistActiveMerchantId(merchantId);
  else if (merchantId) settleOnMerchant(merchantId);
  const data = await hydrateHubOutlets(stores, { merchantId });
  // Only a convenience, so a failed read leaves `lastOpenedId` null and the home still appears.
  const last = await attempt('[MerchantHome] Failed to read the last outlet', () =>
    secureStorage.getCurrentStoreIdForUser(user?.id),
  );
  return { ...data, lastOpenedId: last ?? null };
}

/** Undefined when the user belongs elsewhere and has been sent there. */
export async function loadMerchantHome(visit: Visit): Promise<MerchantHome | undefined> {
  // Has no end condition because each round returns, throws or goes on to the next, and the third
  // cannot go on.
  for (let round = 1; ; round++) {
    visit.say(round === 1 ? 'Loading your stores…' : `Still loading your stores… (retry ${round}/${ATTEMPTS})`);
    try {
      return await loadOnce(visit);
    } catch (cause) {
      console.warn('[MerchantHome] bootstrap failed', round, cause);
      // Waiting helps only against a busy database. Other errors are passed on in the first round,
      // with the original kept as the cause.
      if (!isDbBusyError(cause)) throw new UserError(errorMessage(cause, 'Could not load account'), { cause });
      // Checked before the repair and the pause, which would be wasted when no further round
      // follows.
      if (round === ATTEMPTS) {
        throw new UserError('This device is still finishing a save. Tap Retry — your outlets are on the server.', {
          cause,
        });
      }
      // Wrapped so that a failed repair doesn't end the loop; the next round is tried regardless.
      await attempt('[MerchantHome] unbrick failed', () => unbrickLocalSqlite(`hub-bootstrap-${round}`));
      await sleep(BACKOFF_MS * round ** 2);
    }
  }
}

/** Resolves with what went wrong, which the user has been told; with null once the outlet is open, or left closed. */
export async function openOutletFromHome(outlet: StoreMembershipSummary, say: Say): Promise<string | null> {
  // Comes first, so that a refusal to drop the open sale leaves everything as it is, before the
  // network is asked or the launch begins.
  if (!(await mayDropOpenSale(outlet.id))) return null;
  // The saved copy is looked up only without a network. Online, an outlet that isn't on the device
  // may still be opened.
  if (!(await isOnline()) && !isSavedHere(await readLocalStatus(outlet.id))) {
    showAlert('Could not open outlet', NOT_SAVED_HERE, [OK]);
    return null;
  }
  try {
    await enter(outlet, say);
    return null;
  } catch (error) {
    // The user cancelled on the launch overlay, or that has already said that time ran out.
    if (error instanceof Error && error.name === 'AbortError') return null;
    console.warn('[MerchantHome] enter outlet failed', error);
    const { message, isBusy } = outletOpenFailure(error);
    // What follows says it once more.
    dismissOutletLaunch();
    // When this has made its own offer, the alerts below are skipped and only the message is
    // returned.
    if (offerStorageFix(error)) return message;
    if (isBusy)
      await attempt('[MerchantHome] enter-outlet unbrick failed', () => unbrickLocalSqlite('hub-enter-outlet'));
    // The order matters: the report of a busy or faulty database may well contain “database” or
    // “SQLITE” and match the pattern too. Those get the plain message. An error such as “no such
    // column” that neither check claims goes on to the offer of a refresh.
    if (isBusy || isDatabaseFaultError(error) || !DAMAGED_DATA.test(reportOf(error))) {
      showAlert('Could not open outlet', message, [OK]);
    } else {
      showAlert(
        'Could not open outlet',
        'This device needs a quick refresh of its saved data. Tap Fix my device, wait, then open the outlet again.',
        [{ text: 'Fix my device', onPress: () => openQuickFixAssistant('download_failed') }, OK],
      );
      // Runs right after the alert is raised, without waiting for its button. The button remains
      // as a second way to the same assistant.
      openQuickFixAssistant('download_failed', { auto: true });
    }
    return message;
  }
}

/** For the business that the home shows. */
export async function startOutletCreation(merchantId: string | null): Promise<void> {
  // Both checks stop before anything is started, each with its own explanation, because
  // `createAsMember` needs a signed-in user.
  if (!(await isOnline())) return showAlert('Internet Required', 'Connect to the internet to create a new outlet.');
  const { user } = useAuthStore.getState();
  if (!user) return showAlert('Sign in required', 'Please sign in again to create an outlet.');
  // A failure is logged and told to the user here, so it doesn't reach the caller as a rejection.
  await createAsMember(user, { profileKnown: true, merchantId, canReturn: true }).catch((error) => {
    console.error('[MerchantHome] Failed to start create outlet', error);
    showAlert('Error', 'Could not start outlet setup. Please try again.');
  });
}
