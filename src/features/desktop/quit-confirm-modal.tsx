/*
 * Asks the user whether to quit the desktop app while work is still open. The store decides when
 * the dialog is up, which reasons it lists and whether they are still being gathered. Each opening
 * is announced to the host, and the user's answer goes back through `resolve`: true quits, false
 * stays.
 */
import { useEffect } from 'react';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { useDesktopHostQuitConfirmStore } from '#services/desktop/quit-confirm-store.ts';
import type { QuitConfirmReason } from '#services/desktop/quit-reasons.ts';
import {
  Button,
  Icon,
  IconDisc,
  type IconName,
  Modal,
  ModalDescription,
  ModalTitle,
  Spinner,
  Text,
} from '#ui/index.ts';
import styles from './quit-confirm-modal.module.css';

/**
 * Keyed by every reason id, so a new id does not compile until it has an icon.
 */
const REASON_ICONS: Record<QuitConfirmReason['id'], IconName> = {
  sale: 'cart-outline',
  'sync-pending': 'cloud-upload-outline',
  'sync-failed': 'alert-circle-outline',
  'work-in-progress': 'information-circle-outline',
};

function Reason({ id, label, detail }: QuitConfirmReason) {
  return (
    <div className={styles.reason}>
      <Icon name={REASON_ICONS[id]} />
      <div>
        <Text as="p" weight="semiBold">
          {label}
        </Text>
        {detail && <p className={styles.small}>{detail}</p>}
      </div>
    </div>
  );
}

/** From then on the host waits for the user, instead of closing the window after 15 seconds. */
function tellHostThatUserIsAsked(): void {
  // Without a host API the whole chain is skipped, `catch` included. A failed announcement is only
  // logged, as the dialog can still be answered.
  getDesktopHostApi()
    ?.notifyCloseGuardReady()
    .catch((error) => console.warn('[DesktopHostLifecycle] Could not announce the quit dialog:', error));
}

export function DesktopHostQuitConfirmModal() {
  const { visible, reasons, loading, resolve } = useDesktopHostQuitConfirmStore();
  // Closing the dialog by other means than its buttons counts as staying, so a quit needs the
  // explicit button.
  const stay = () => resolve(false);

  useEffect(() => {
    // Depends on `visible` alone: reasons that arrive while the dialog is up do not announce it
    // again.
    if (visible) tellHostThatUserIsAsked();
  }, [visible]);

  // A tap beside the card is ignored, so a stray touch does not answer the question. The buttons
  // work while the reasons are still loading, so a slow sync check cannot hold the user here.
  return (
    <Modal framed visible={visible} onClose={stay} closeOnBackdrop={false} role="alertdialog" className={styles.card}>
      <IconDisc icon="exit-outline" size={64} tone="warning" />
      <ModalTitle>Quit Tavo POS?</ModalTitle>
      <ModalDescription>
        You still have work in progress on this till. Quitting now is safe, but this device may need a moment to catch
        up when you return.
      </ModalDescription>
      <div className={styles.reasons} aria-live="polite">
        {loading ? (
          <p className={styles.checking}>
            <Spinner /> Checking sync status…
          </p>
        ) : (
          reasons.map((reason) => <Reason key={reason.id} {...reason} />)
        )}
      </div>
      <p className={styles.small}>
        Saved sales stay on this device and will sync automatically after you sign back in.
      </p>
      <footer>
        <Button variant="outline" onPress={() => resolve(true)}>
          <Text tone="danger">Quit anyway</Text>
        </Button>
        <Button title="Stay on till" onPress={stay} />
      </footer>
    </Modal>
  );
}
