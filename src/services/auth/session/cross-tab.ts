// Tabs share one storage, so a sign-out or a change of user in one must reach the others.

import { reloadAtOnce } from '#platform/navigation.ts';
import { STORAGE_KEYS, toStoredKey } from '#platform/secure-storage.ts';
import { hidePermissionDenied } from '#state/permission-denied-store.ts';

export const CROSS_TAB_AUTH_USER_ID_KEY = toStoredKey(STORAGE_KEYS.USER_ID);
export const CROSS_TAB_AUTH_TOKEN_KEY = toStoredKey(STORAGE_KEYS.AUTH_TOKEN);

/** Folds the several writes of one sign-out into one reload. */
const SETTLE_MS = 50;

type StorageChange = Pick<StorageEvent, 'key' | 'oldValue' | 'newValue'>;

export function decideCrossTabAuthAction({ key, oldValue, newValue }: StorageChange): 'reload' | 'ignore' {
  const userChanged = key === CROSS_TAB_AUTH_USER_ID_KEY && (oldValue ?? '') !== (newValue ?? '');
  const tokenRemoved = key === CROSS_TAB_AUTH_TOKEN_KEY && oldValue && !newValue;
  return userChanged || tokenRemoved ? 'reload' : 'ignore';
}

function reloadPage(): void {
  hidePermissionDenied();
  reloadAtOnce();
}

export function subscribeCrossTabAuthReload({ reload = reloadPage } = {}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onStorage = (change: StorageChange) => {
    if (decideCrossTabAuthAction(change) === 'ignore') return;
    clearTimeout(timer);
    timer = setTimeout(reload, SETTLE_MS);
  };
  globalThis.window?.addEventListener('storage', onStorage);
  return () => {
    globalThis.window?.removeEventListener('storage', onStorage);
    clearTimeout(timer);
  };
}
