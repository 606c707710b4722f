/*
 * Keeps the sync notice still while the cart holds items. The current notice is worked out on each
 * render, and an effect copies it to the one on screen once the cart is empty. Being offline
 * counts as having no notice.
 */
import { useEffect, useState } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { syncNotice } from '#services/sync/health/trouble.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { Banner } from '#ui/index.ts';
import styles from './status.module.css';

/** What keeps this till and its cloud apart, in one sentence. It comes and goes between two sales only. */
export function SyncTroubleBanner() {
  const { isOnline } = useNetworkStatus();
  const attention = useSyncAttentionStore();
  const isSelling = useCartStore((cart) => cart.items.length > 0);
  const notice = isOnline ? syncNotice(attention) : null;
  const [shown, setShown] = useState(notice);
  // Holds the dismissed text and not a flag, so a different notice still shows.
  const [dismissed, setDismissed] = useState<string | null>(null);

  useEffect(() => {
    if (!isSelling) setShown(notice);
  }, [isSelling, notice]);

  if (!shown || shown === dismissed) return null;
  return (
    <Banner tone="warning" className={styles.notice} onDismiss={() => setDismissed(shown)}>
      {shown}
    </Banner>
  );
}
