import { useCallback, useState, useSyncExternalStore } from 'react';
import { getSingleInstanceManager } from '#platform/tabs/single-instance.ts';
import { Banner, IconButton, Text } from '#ui/index.ts';
import styles from './multi-instance-warning.module.css';

function Notice() {
  const [dismissed, setDismissed] = useState(false);
  /** The page gives up the notice's height to it. */
  const makeRoom = useCallback((notice: HTMLElement | null) => {
    const page = notice?.parentElement;
    page?.toggleAttribute('data-noticed', true);
    return () => void page?.toggleAttribute('data-noticed', false);
  }, []);
  if (dismissed) return null;
  const close = (
    <IconButton
      icon="close"
      iconSize={16}
      label="Dismiss multiple tabs notice"
      className={styles.close}
      onPress={() => setDismissed(true)}
    />
  );
  return (
    <div ref={makeRoom} role="alert" className={styles.notice}>
      <Banner action={close}>
        <Text variant="xs" lines={2}>
          Tavo POS is open in another tab. You can keep selling here — that tab is handling sync.
        </Text>
      </Banner>
    </div>
  );
}

/** Shown in a tab that does not sync. A dismissal lasts until the tab has been primary in between. */
export function MultiInstanceWarning() {
  const { subscribe, getStatus } = getSingleInstanceManager();
  return useSyncExternalStore(subscribe, getStatus) === 'secondary' ? <Notice /> : null;
}
