import { useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { ErrorPage } from '#features/shell/error-page.tsx';
import { signOutFromLock } from '#features/shell/sign-out.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { later } from '#ui/later.tsx';
import styles from './session-gate.module.css';
import { useLockKeys } from './use-lock-keys.ts';

const SessionLockOverlay = later(async () => (await import('./session-lock-overlay.tsx')).SessionLockOverlay, {
  needed: 'sale',
  // A locked till must not show for one frame.
  Coming: ({ variant }) => variant === 'lock' && <div className={styles.cover} />,
  // Beside the app, in which nothing can be pressed meanwhile.
  Missing: ({ variant }) =>
    variant === 'lock' &&
    createPortal(
      <div className={styles.cover}>
        <ErrorPage isMissing />
      </div>,
      document.body,
    ),
});

/** Keeps the focus here, or a screen loading underneath would get the passcode typed into its search field. */
function InertApp(): null {
  useLayoutEffect(() => {
    const app = document.getElementById('root');
    app?.toggleAttribute('inert', true);
    return () => void app?.toggleAttribute('inert', false);
  }, []);
  return null;
}

/** Asks for the passcode while the till is locked, or when it is back online without a server session. */
export function SessionGate() {
  const user = useAuthStore((state) => (state.isAuthenticated ? state.user : null));
  const storeName = useAuthStore((state) => state.selectedStore?.name);
  const isLocked = useSessionLockStore((state) => state.isLocked);
  const { isOpen, dismiss } = useOnlineReconnectStore();
  useLockKeys(user !== null && !isLocked);
  if (!user || !(isLocked || isOpen)) return null;

  const variant = isLocked ? 'lock' : 'reconnect';
  return (
    <>
      <InertApp />
      <SessionLockOverlay
        key={variant}
        variant={variant}
        userId={user.id}
        userName={personName(user) ?? ''}
        storeName={storeName}
        onLogout={signOutFromLock}
        onDismiss={dismiss}
      />
    </>
  );
}
