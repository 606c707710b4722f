// Which business one works in: at a till or in the field the open outlet's, in the Control Centre the one chosen there.
// That choice outlives sign-out and outlet switches, and only what somebody chose is remembered.
import { create } from 'zustand';
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { CONTROL_CENTRE_HOME_HREF, isAtOutlet, isInControlCentre, pathsMatch } from '#services/navigation/paths.ts';
import { pickDefaultMerchantId } from '#services/navigation/post-login.ts';
import { useAuthStore } from '#stores/auth-store.ts';

const STORAGE_KEY = 'active_merchant_id';

/** Mirrors the stored id, so that every screen follows a switch at once. Undefined until it has been read. */
export const useRememberedMerchant = create<{ id?: string | null }>(() => ({}));

export const readPersistedActiveMerchantId = async (): Promise<string | null> =>
  firstText(await attempt('[ActiveMerchant] Failed to read', () => secureStorage.getItem(STORAGE_KEY)));

export async function persistActiveMerchantId(merchantId: string | null): Promise<void> {
  const id = firstText(merchantId);
  useRememberedMerchant.setState({ id });
  if (id) await secureStorage.setItem(STORAGE_KEY, id);
  else await attempt('[ActiveMerchant] Failed to forget', () => secureStorage.removeItem(STORAGE_KEY));
}

export async function loadRememberedMerchant(): Promise<void> {
  const id = await readPersistedActiveMerchantId();
  if (useRememberedMerchant.getState().id === undefined) useRememberedMerchant.setState({ id });
}

/**
 * Somebody who opens price books or the suppliers at a till means those of that outlet's business, so the Control Centre
 * turns to it. Its home, and the way back in the browser, keep what was chosen there.
 */
export const followOutletIntoControlCentre = (): (() => void) =>
  useAddress.subscribe(({ pathname, isReturn }, before) => {
    if (isReturn || !isInControlCentre(pathname) || pathsMatch(pathname, CONTROL_CENTRE_HOME_HREF)) return;
    const id = useAuthStore.getState().selectedStore?.merchant_id;
    if (id && isAtOutlet(before))
      void attempt('[ActiveMerchant] Failed to remember', () => persistActiveMerchantId(id));
  });

interface Candidates {
  remembered: string | null;
  ofSelectedStore?: string | null;
  outlets: readonly { merchantId: string | null }[];
}

/** In the Control Centre, the chosen business goes before the open outlet's while the user still belongs to it. */
export function chooseActiveMerchantId({ remembered, ofSelectedStore, outlets }: Candidates): string | null {
  const picked = pickDefaultMerchantId(outlets, remembered);
  return remembered && picked === remembered ? remembered : ofSelectedStore || picked;
}
