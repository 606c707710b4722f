// The server is asked first; where it cannot answer, the passcodes kept on this device do.
import { attempt } from '#lib/attempt.ts';
import { asRecord, asRecords, errorMessage, firstText } from '#lib/values.ts';
import { acknowledge, confirm } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { OfflinePasscodeError } from '#services/auth/passcodes/offline-passcode-error.ts';
import { canSignInOffline } from '#services/auth/passcodes/verify.ts';
import { rememberOutlet } from '#services/auth/session/outlet-state.ts';
import { login, loginWithOfflinePasscode } from '#services/auth/sign-in/login.ts';
import { clearPendingStoreLogin, rememberPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { getLoginFailureDetails } from '#services/cloud/login-failure.ts';
import { isMerchantHomeRole } from '#services/navigation/paths.ts';
import { setSelectedStore, setUser, useAuthStore } from '#state/auth-store.ts';

export interface Credentials {
  phone: string;
  passcode: string;
}

export interface Refusal {
  title: string;
  message: string;
  /**
   * Set for a wrong passcode, for a lock, and for a refusal that the failure details call a
   * credential issue.
   */
  destructive: boolean;
}

/** Shows the screen's own dialog, and ends when it is closed. */
type Refuse = (refusal: Refusal) => Promise<void>;

/** With "choose-outlet" nobody is signed in yet: the outlet picker finishes it. */
type SignInOutcome = 'signed-in' | 'signed-in-to-business' | 'choose-outlet' | 'refused';

/**
 * Online and offline choices are both brought to this shape, so the outlet picker receives one
 * format.
 */
interface StoreChoice {
  storeId: string;
  name: string;
  role: string;
  memberId: string;
  logoUrl: string | null;
}

/**
 * Counted from the start of the online attempt.
 */
const OFFER_OFFLINE_AFTER_MS = 3500;

/**
 * Shown when the device reported no connection, NOT_READY when it did; both give way to a message
 * carried by the error itself.
 */
const NEVER_SYNCED =
  'You appear to be offline and have not synced your login credentials yet. Please connect to the internet to sign in for the first time.';
const NOT_READY =
  'Offline sign-in is not ready on this device yet. Connect to the internet and sign in once to enable offline sign-in.';
const WRONG_PASSCODE = 'The passcode you entered is incorrect. Please try again.';

/**
 * Missing texts become empty strings, except the logo, which stays null. No choice is dropped.
 */
const toStoreChoices = (choices: unknown): StoreChoice[] =>
  asRecords(choices).map(({ store, role, memberId }) => ({
    storeId: firstText(asRecord(store).id) ?? '',
    name: firstText(asRecord(store).name) ?? '',
    role: firstText(role) ?? '',
    memberId: firstText(memberId) ?? '',
    logoUrl: firstText(asRecord(store).logo_url),
  }));

/**
 * `offline` records where the choices came from: false after a 409 from the server, true from the
 * passcodes on this device.
 */
function handOver(credentials: Credentials, choices: StoreChoice[], offline: boolean): SignInOutcome {
  rememberPendingStoreLogin({ ...credentials, offline, choices: JSON.stringify(choices) });
  return 'choose-outlet';
}

async function signInToBusiness(
  { phone, passcode }: Credentials,
  storeId: string,
  signal?: AbortSignal,
): Promise<SignInOutcome> {
  // The second login of this path: the first, without a store, was answered with a 409 and the
  // choices.
  await login(phone, passcode, storeId, { signal });
  const { user } = useAuthStore.getState();
  // The remembered outlet and the selected store are both cleared, so a business session does not
  // carry on with an outlet from before.
  if (user) await rememberOutlet(user.id, null);
  setSelectedStore(null);
  return 'signed-in-to-business';
}

async function tryOnline(credentials: Credentials, signal?: AbortSignal): Promise<SignInOutcome> {
  try {
    await login(credentials.phone, credentials.passcode, null, { signal });
    return 'signed-in';
  } catch (error) {
    // Only a 409 is read for choices. Any other failure, or a 409 without choices, is thrown on to
    // the caller.
    const choices = hasApiStatus(error, 409) ? toStoreChoices(asRecord(asRecord(error).payload).choices) : [];
    if (choices.length === 0) throw error;
    // The first merchant home role wins: with a staff role at A and such a role at B, the user
    // enters B and the picker is not shown.
    const own = choices.find((choice) => isMerchantHomeRole(choice.role));
    return own ? signInToBusiness(credentials, own.storeId, signal) : handOver(credentials, choices, false);
  }
}

/** The user has already been told: in a dialog for "wrong-passcode", in an alert for "refused". */
async function tryOffline(
  credentials: Credentials,
  refuse: Refuse,
  unavailable: string,
): Promise<SignInOutcome | 'wrong-passcode'> {
  try {
    await loginWithOfflinePasscode(credentials);
    return 'signed-in';
  } catch (error) {
    // An error of another kind yields no code and no choices, so it ends at the acknowledgement
    // below.
    const { code, choices = [] } = error instanceof OfflinePasscodeError ? error : {};
    const [first] = choices;
    if (first) {
      // The user is set before an outlet is picked, with the phone number as typed. An empty role
      // falls back to team_member.
      setUser({ ...first.user, phone: credentials.phone, role: first.role || 'team_member' });
      return handOver(credentials, toStoreChoices(choices), true);
    }
    if (code === 'locked')
      await refuse({ title: 'Too Many Attempts', message: errorMessage(error), destructive: true });
    if (code === 'invalid') await refuse({ title: 'Incorrect Passcode', message: WRONG_PASSCODE, destructive: true });
    // Both cases have had their dialog by now, so they share one outcome.
    if (code === 'locked' || code === 'invalid') return 'wrong-passcode';
    await acknowledge('Offline Login Not Available', firstText(errorMessage(error, '')) ?? unavailable);
    return 'refused';
  }
}

const isKnownHere = (phone: string) =>
  attempt('[SignIn] Could not look who is known here', () => canSignInOffline(phone));

async function afterOnlineFailure(error: unknown, credentials: Credentials, refuse: Refuse) {
  const { title, message, isCredentialIssue, supportCode } = await getLoginFailureDetails(error);
  // With the server out of reach, the device's own passcodes are tried without asking.
  if (supportCode === 'CANT_REACH_VUNO') {
    const outcome = await tryOffline(credentials, refuse, NOT_READY);
    // A wrong passcode goes on to the offer below; any other outcome is final.
    if (outcome !== 'wrong-passcode') return outcome;
  }
  const offer = `${message} You can also try offline sign-in if this device has signed in before.`;
  // Offline, a passcode that the server refuses is refused too, and so is whoever has never signed in here.
  const prefersCancel = isCredentialIssue || !(await isKnownHere(credentials.phone));
  if (await confirm(title, offer, { cancelText: 'Try Again', confirmText: 'Try Offline', prefersCancel })) {
    return tryOffline(credentials, refuse, NOT_READY);
  }
  // Reached when the offline offer is declined.
  await refuse({ title, message, destructive: isCredentialIssue });
  return 'refused';
}

/** Gets the way out of a wait that may take long; nothing once the wait is over. */
export type OfferOffline = (goOffline?: () => void) => void;

/** A line that is up but carries nothing is found out late: who is known here need not wait for that. */
async function tryOnlineOrLeave(credentials: Credentials, offerOffline: OfferOffline): Promise<SignInOutcome | 'left'> {
  const wait = new AbortController();
  // `clearTimeout` cannot stop a callback that has already begun. If the lookup starts at 3500 ms
  // and ends at 3700, but the login ended at 3600, this flag keeps the offer from appearing.
  let isOver = false;
  const timer = setTimeout(async () => {
    if ((await isKnownHere(credentials.phone)) && !isOver) offerOffline(() => wait.abort());
  }, OFFER_OFFLINE_AFTER_MS);
  try {
    return await tryOnline(credentials, wait.signal);
  } catch (error) {
    // Tells the user's own way out from a real failure: "left" is returned, not thrown, and so
    // skips afterOnlineFailure.
    if (wait.signal.aborted) return 'left';
    throw error;
  } finally {
    isOver = true;
    clearTimeout(timer);
    offerOffline();
  }
}

/** Explains every refusal itself. */
export async function attemptSignIn(
  credentials: Credentials,
  refuse: Refuse,
  offerOffline: OfferOffline = () => {},
): Promise<SignInOutcome> {
  // Comes before any attempt, so choices and credentials left from an earlier one cannot be picked
  // up after this one fails.
  clearPendingStoreLogin();
  // Starting as "left" sends a device without a connection straight to the offline attempt, the
  // same way as a user who gives up waiting.
  let outcome: Awaited<ReturnType<typeof tryOffline | typeof tryOnlineOrLeave>> = 'left';
  const isConnected = await isOnline();
  if (isConnected) {
    // afterOnlineFailure does its own offline attempt and does not return "left", so the line
    // below does not start another.
    outcome = await tryOnlineOrLeave(credentials, offerOffline).catch((error) =>
      afterOnlineFailure(error, credentials, refuse),
    );
  }
  if (outcome === 'left') outcome = await tryOffline(credentials, refuse, isConnected ? NOT_READY : NEVER_SYNCED);
  // Callers see a wrong passcode as a plain refusal.
  return outcome === 'wrong-passcode' ? 'refused' : outcome;
}
