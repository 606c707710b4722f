// Which business the workspace works for. The choice outlives sign-out and outlet switches.
import { create } from 'zustand';
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { pickDefaultMerchantId } from '#services/navigation/post-login.ts';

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

interface Candidates {
  remembered: string | null;
  ofSelectedStore?: string | null;
  outlets: readonly { merchantId: string | null }[];
}

/** The remembered business goes before the open outlet's, or an owner of two would edit the one they did not choose. */
export function chooseActiveMerchantId({ remembered, ofSelectedStore, outlets }: Candidates): string | null {
  const picked = pickDefaultMerchantId(outlets, remembered);
  return remembered && picked === remembered ? remembered : ofSelectedStore || picked;
}
