/*
 * Shows a dialog that explains a refused permission. Its texts and visibility come from a shared
 * store, so code elsewhere raises it by filling that store, and both ways of closing it call the
 * store's `hide`. The permission key and the hint appear only when they are given.
 */
import { useEffect } from 'react';
import { useAuthStore } from '#state/auth-store.ts';
import { usePermissionDeniedStore } from '#state/permission-denied-store.ts';
import { Button, Icon, IconDisc, Modal, Text } from '#ui/index.ts';
import styles from './permission-denied-modal.module.css';

export function PermissionDeniedModal() {
  const { visible, title, message, permission, hint, hide } = usePermissionDeniedStore();
  // Hides the dialog in the very render where it turns false; the effect's cleanup then calls
  // `hide`, so the next sign-in does not bring the dialog back.
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated);
  // Closed at sign-out, or the next user would see it.
  useEffect(() => (isAuthenticated ? hide : undefined), [isAuthenticated, hide]);

  return (
    <Modal
      framed
      visible={visible && isAuthenticated}
      onClose={hide}
      role="alertdialog"
      aria-label={`${title}. ${message}`}
      className={styles.card}
    >
      <IconDisc icon="lock-closed-outline" size={64} tone="primary" />
      <h2>{title}</h2>
      <p>{message}</p>
      {permission && (
        <span className={styles.key}>
          <Icon name="key-outline" size={14} />
          <Text variant="xs" mono>
            {permission}
          </Text>
        </span>
      )}
      {hint && (
        <Text as="p" variant="sm" tone="muted">
          {hint}
        </Text>
      )}
      <footer>
        <Button title="Got it" onPress={hide} />
      </footer>
    </Modal>
  );
}
