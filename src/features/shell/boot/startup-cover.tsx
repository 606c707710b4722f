/*
 * Covers the page with the logo and a spinner while the app loads, and shows what another tab
 * tells of its download.
 */
import { useEffect, useState } from 'react';
import { hearOtherTabs } from '#platform/tabs/download-news.ts';
import { cx, Spinner } from '#ui/index.ts';
import styles from './startup-cover.module.css';

/** Takes over from the document's splash, which it resembles, and fades once the app is ready. */
export function RoyalBlueCrossfadeScreen({ isLoading }: { isLoading: boolean }) {
  const [download, setDownload] = useState<string | null>(null);
  // Listens during loading alone: when `isLoading` turns false, React calls the clean-up that
  // `hearOtherTabs` returned. The cover itself stays mounted and only changes its class.
  useEffect(() => (isLoading ? hearOtherTabs(setDownload) : undefined), [isLoading]);
  return (
    <div role="status" aria-label="Loading Tavo POS" className={cx(styles.cover, !isLoading && styles.gone)}>
      <img src="/logo-dark.png" alt="Tavo" width={220} height={72} />
      {isLoading && <Spinner size={16} className={styles.spinner} />}
      {download && (
        <p>
          Another tab is downloading your outlet.
          <br />
          {download}
        </p>
      )}
    </div>
  );
}
