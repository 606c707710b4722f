// Which business one works in: at a till or in the field the open outlet's, in the Control Centre the one chosen there.
// Each window keeps its own. A new one begins with the last that was chosen on the device, which outlives sign-out and
// outlet switches.
import { create } from 'zustand';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { tabStorage } from '#platform/storage.ts';
import { peekDeepLinkIntent } from '#services/navigation/deep-link.ts';
import { CONTROL_CENTRE_HOME_HREF, isAtOutlet, isInControlCentre, pathsMatch } from '#services/navigation/paths.ts';
import { pickDefaultMerchantId, whereAtHome } from '#services/navigation/post-login.ts';
import { useAuthStore } from '#state/auth-store.ts';

const STORAGE_KEY = 'active_merchant_id';

/** Chosen by somebody, or found from where they work. The last choice on the device is neither. */
type Hold = 'chosen' | 'found' | null;

interface WindowMerchant {
  /** Undefined until it has been read. */
  id?: string | null;
  hold: Hold;
}

export const useRememberedMerchant = create<WindowMerchant>(() => ({ hold: null }));

function keepInWindow(merchant: { id: string | null; hold: Hold }): void {
  useRememberedMerchant.setState(merchant);
  attemptSync('[ActiveMerchant] Failed to keep for this window', () => tabStorage.setJson(STORAGE_KEY, merchant));
}

function readWindow(): { id: string | null; hold: Hold } {
  const { id, hold } = asRecord(tabStorage.getJson(STORAGE_KEY));
  return { id: firstText(id), hold: hold === 'chosen' || hold === 'found' ? hold : null };
}

export const readPersistedActiveMerchantId = async (): Promise<string | null> =>
  readWindow().id ??
  firstText(await attempt('[ActiveMerchant] Failed to read', () => secureStorage.getItem(STORAGE_KEY)));

export async function persistActiveMerchantId(merchantId: string | null): Promise<void> {
  const id = firstText(merchantId);
  keepInWindow({ id, hold: id ? 'chosen' : null });
  if (id) await secureStorage.setItem(STORAGE_KEY, id);
  else await attempt('[ActiveMerchant] Failed to forget', () => secureStorage.removeItem(STORAGE_KEY));
}

export async function loadRememberedMerchant(): Promise<void> {
  const id = await readPersistedActiveMerchantId();
  if (useRememberedMerchant.getState().id === undefined) useRememberedMerchant.setState({ ...readWindow(), id });
}

/** The Control Centre shows it: a reload must not go by what other windows have chosen or opened since. */
export function settleOnMerchant(id: string): void {
  const now = useRememberedMerchant.getState();
  if (now.id !== id || !now.hold) keepInWindow({ id, hold: 'found' });
}

/**
 * Somebody who opens price books or the suppliers at a till means those of that outlet's business, so the Control Centre
 * turns to it. Its home, the way back in the browser, and a start that takes up the page again keep what was chosen there.
 */
const followOutletInto = (): (() => void) =>
  useAddress.subscribe(({ pathname, search, isReturn }, before) => {
    const isKept = isReturn || pathname + search === peekDeepLinkIntent();
    if (isKept || !isInControlCentre(pathname) || pathsMatch(pathname, CONTROL_CENTRE_HOME_HREF)) return;
    const id = useAuthStore.getState().selectedStore?.merchant_id;
    if (id && isAtOutlet(before))
      void attempt('[ActiveMerchant] Failed to remember', () => persistActiveMerchantId(id));
  });

/** What was only found goes with the outlet that is opened here, and no hold outlives its session. */
const followSession = (): (() => void) =>
  useAuthStore.subscribe(({ user, selectedStore }, before) => {
    const { id = null, hold } = useRememberedMerchant.getState();
    if (before.user && before.user.id !== user?.id) {
      if (hold) keepInWindow({ id, hold: null });
    } else if (
      hold === 'found' &&
      before.selectedStore &&
      selectedStore &&
      before.selectedStore.id !== selectedStore.id
    ) {
      keepInWindow({ id: selectedStore.merchant_id ?? null, hold: null });
    }
  });

/** A window that is opened from this one begins where this one is. */
function followFocus(): () => void {
  function tellDevice(): void {
    const { id, hold } = useRememberedMerchant.getState();
    if (id && hold === 'chosen')
      void attempt('[ActiveMerchant] Failed to remember', () => secureStorage.setItem(STORAGE_KEY, id));
  }
  globalThis.window?.addEventListener('focus', tellDevice);
  return () => globalThis.window?.removeEventListener('focus', tellDevice);
}

export function followOutletIntoControlCentre(): () => void {
  void loadRememberedMerchant();
  const stops = [followOutletInto(), followSession(), followFocus()];
  return () => {
    for (const stop of stops) stop();
  };
}

interface Candidates {
  remembered: string | null;
  hold?: Hold;
  ofSelectedStore?: string | null;
  outlets: readonly { merchantId: string | null; role?: string }[];
}

/**
 * In the Control Centre: the business that was chosen, while the user still belongs to it; else one that they run, the
 * open outlet's before their first. Whoever also works for somebody else does not begin at their employer's.
 */
export function chooseActiveMerchantId({ remembered, hold, ofSelectedStore, outlets }: Candidates): string | null {
  const isAmong = (list: Candidates['outlets'], id: string | null | undefined) =>
    list.some(({ merchantId }) => merchantId && merchantId === id);
  if (hold === 'chosen' && isAmong(outlets, remembered)) return remembered;
  const own = whereAtHome(outlets);
  const known = [remembered, ofSelectedStore].find((id) => isAmong(own, id));
  return known ?? (own === outlets && ofSelectedStore ? ofSelectedStore : pickDefaultMerchantId(own));
}
