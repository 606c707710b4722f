import { create } from 'zustand';
import { attemptSync } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { isPosPwaReloadPasscodeLockEnabled } from '#platform/session-settings.ts';
import { keyValueStorage } from '#platform/storage.ts';

/** Set while a page goes away, so that the next one is locked from its first frame. */
export const PWA_RELOAD_LOCK_KEY = 'session:pwa_require_lock_v1';

export const readPwaReloadLockFlag = (): boolean =>
  attemptSync('[PwaReloadLock] Failed to read flag', () => keyValueStorage.getItem(PWA_RELOAD_LOCK_KEY)) === '1';

export function markPwaReloadLockRequired(): void {
  if (!isPosPwaReloadPasscodeLockEnabled()) return;
  attemptSync('[PwaReloadLock] Failed to set flag', () => keyValueStorage.setItem(PWA_RELOAD_LOCK_KEY, '1'));
}

export function clearPwaReloadLockRequired(): void {
  attemptSync('[PwaReloadLock] Failed to clear flag', () => keyValueStorage.removeItem(PWA_RELOAD_LOCK_KEY));
}

type SessionLockReason = 'reload' | 'system-lock' | 'manual';

interface SessionLockState {
  isLocked: boolean;
  reason: SessionLockReason | null;
  lockedAt: number | null;
  lock(reason?: SessionLockReason): void;
  unlock(): void;
}

const UNLOCKED = { isLocked: false, reason: null, lockedAt: null };

const lockedFor = (reason: SessionLockReason) => ({ isLocked: true, reason, lockedAt: nowMs() });

export const useSessionLockStore = create<SessionLockState>((set, get) => ({
  ...(isPosPwaReloadPasscodeLockEnabled() && readPwaReloadLockFlag() ? lockedFor('reload') : UNLOCKED),
  lock(reason = 'manual') {
    if (reason === 'reload') {
      if (!isPosPwaReloadPasscodeLockEnabled()) return;
      markPwaReloadLockRequired();
    }
    if (!get().isLocked) set(lockedFor(reason));
  },
  unlock() {
    clearPwaReloadLockRequired();
    set(UNLOCKED);
  },
}));

/** For reading that takes long: behind the lock nobody sees it, and the check of the passcode would wait for its end. */
export const whenUnlocked = (): Promise<void> =>
  new Promise((resolve) => {
    if (!useSessionLockStore.getState().isLocked) return resolve();
    const stop = useSessionLockStore.subscribe(({ isLocked }) => {
      if (isLocked) return;
      stop();
      resolve();
    });
  });
