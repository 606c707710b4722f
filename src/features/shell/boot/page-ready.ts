import { useEffect } from 'react';
import { whenDatabaseRests } from '#db/rest.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { noteFirstScreen } from '#platform/first-screen.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { loadLaterParts, loadSaleParts } from '#ui/later.tsx';

const LOCAL_HOST = /^(localhost$|127\.0\.0\.1$|192\.168\.)/;
const LOCAL_CAP_MS = 500;
const CAP_MS = 3000;
const SPLASH_FADE_MS = 300;
const SETTLE_MS = 2000;

const documentLoaded = () =>
  document.readyState === 'complete' ||
  new Promise((resolve) => window.addEventListener('load', resolve, { once: true }));

/** Waits for the document and its service worker, but never for long. */
export async function waitForPage(): Promise<void> {
  const hasNoWorker = LOCAL_HOST.test(location.hostname) || isDesktopHost();
  const worker = hasNoWorker || attempt('[RootLayout] Service worker not ready', () => navigator.serviceWorker?.ready);
  await withTimeoutOr(Promise.all([documentLoaded(), worker]), hasNoWorker ? LOCAL_CAP_MS : CAP_MS, null);
}

/**
 * Leaves the first screen a moment to draw its goods. What a sale may need comes before the rest that it still lacks, and
 * then `splash.js` hears that the line is free for the other screens.
 */
export function useAnnounceWorkspace(): void {
  useEffect(() => whenDatabaseRests(() => void loadSaleParts()), []);
  useEffect(() => {
    const timer = setTimeout(async () => {
      noteFirstScreen();
      await loadLaterParts();
      window.dispatchEvent(new Event('workspace-up'));
    }, SETTLE_MS);
    return () => clearTimeout(timer);
  }, []);
}

export function hideSplash(): void {
  const style = document.getElementById('splash')?.style;
  if (!style) return;
  Object.assign(style, { opacity: '0', pointerEvents: 'none' });
  setTimeout(() => style.setProperty('display', 'none'), SPLASH_FADE_MS);
}
