/*
 * Draws the full-screen passcode prompt, for a locked till or for one that is back online without
 * a server session. The variant picks the service that checks the passcode, and that goes into a
 * form store made once per mount. Keystrokes and buttons call the store's actions, and its state
 * comes back as the disabled flags, the labels and the one status line. Nothing here closes the
 * prompt after a success: the parent decides from its own stores whether to render it.
 */
import { useLayoutEffect, useState } from 'react';
import { useStore } from 'zustand';
import { unlockSession } from '#services/auth/session/unlock.ts';
import { reconnectOnlineWithPasscode } from '#services/auth/sign-in/reconnect.ts';
import { Button, InitialsDisc, Modal, ModalTitle, PasscodeField, Text } from '#ui/index.ts';
import { StatusLine } from '../frame/status-line.tsx';
import styles from './session-lock-overlay.module.css';
import {
  createUnlockForm,
  isEntryDisabled,
  type UnlockVariant,
  unlockButtonLabel,
  unlockStatusLine,
} from './unlock-form.ts';

interface SessionLockOverlayProps {
  variant: UnlockVariant;
  userId: string;
  userName?: string | null;
  storeName?: string | null;
  onLogout(): Promise<void>;
  onDismiss(): void;
}

/** Starts empty each time it is mounted. */
export function SessionLockOverlay(props: SessionLockOverlayProps) {
  const { variant, userId, userName, storeName, onLogout, onDismiss } = props;
  const onUnlock = variant === 'lock' ? unlockSession : reconnectOnlineWithPasscode;
  // The handlers are fixed at the first render. A change of variant therefore needs a fresh mount,
  // which SessionGate forces by using the variant as the key.
  const [store] = useState(() => createUnlockForm({ onUnlock, onLogout }));
  const form = useStore(store);
  // The effect does nothing on mount but returns `reset` as its cleanup, so unmounting wipes the
  // digits and stops a running countdown.
  useLayoutEffect(() => store.getState().reset, [store]);

  const locked = variant === 'lock';
  const disabled = isEntryDisabled(form);
  // During a lockout this is the countdown text, shown as a hint and not as an error although
  // `form.error` is still set.
  const line = unlockStatusLine(form, variant);
  return (
    <Modal
      visible
      placement="full"
      busy={locked}
      aria-busy={form.submitting}
      onClose={onDismiss}
      className={styles.stage}
    >
      <div className={styles.card}>
        <div className={styles.who}>
          <span className={styles.portrait}>
            <InitialsDisc name={userName ?? ''} seed={userId} size={56} />
          </span>
          <span className="eyebrow">{locked ? 'Signed in as' : 'Back online'}</span>
          <ModalTitle className={styles.name}>{userName || 'Current cashier'}</ModalTitle>
          {storeName && (
            <Text variant="sm" tone="neutral" lines={1}>
              {storeName}
            </Text>
          )}
        </div>
        <PasscodeField
          value={form.digits}
          error={form.error !== null}
          disabled={disabled}
          status={<StatusLine hint={line} error={form.error && !form.lockoutMs ? line : null} />}
          onChange={form.setDigits}
          onEnter={form.submit}
        />
        <div className={styles.answers}>
          <Button
            variant="secondary"
            size="lg"
            title={locked ? 'Log out' : 'Keep selling'}
            loading={form.loggingOut}
            onPress={locked ? form.logOut : onDismiss}
          />
          <Button
            size="lg"
            title={unlockButtonLabel(form, variant)}
            loading={form.submitting}
            disabled={disabled && !form.submitting}
            onPress={form.submit}
          />
        </div>
      </div>
    </Modal>
  );
}
