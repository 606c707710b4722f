import type { Page, Request } from 'playwright-core';
import { PATIENCE_MS } from './patience.ts';

const LOADING = '[aria-busy=true], [class*=skeleton], [class*=spinner]';
const QUIET_MS = 120;

/** In the page: waits until nothing has changed for a moment and nothing shows that it loads. */
async function comesToRest({ loading, quietMs, end }: { loading: string; quietMs: number; end: number }) {
  let changedAt = performance.now();
  const observer = new MutationObserver(() => (changedAt = performance.now()));
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  const isLoading = () => [...document.querySelectorAll(loading)].some((element) => element.checkVisibility());
  const isQuiet = () => performance.now() - changedAt >= quietMs && !isLoading();
  while (!isQuiet() && Date.now() < end) await new Promise((resolve) => setTimeout(resolve, quietMs / 4));
  observer.disconnect();
  return isQuiet();
}

/** Returns a wait for the page to have no request open and to stop changing. It tells whether that came in time. */
export function watchActivity(page: Page, patienceMs = PATIENCE_MS): () => Promise<boolean> {
  const open = new Set<Request>();
  page.on('request', (request) => !request.url().includes('socket.io') && open.add(request));
  page.on('requestfinished', (request) => open.delete(request));
  page.on('requestfailed', (request) => open.delete(request));
  return async () => {
    for (const end = Date.now() + patienceMs; Date.now() < end; ) {
      const isStill = await page.evaluate(comesToRest, { loading: LOADING, quietMs: QUIET_MS, end });
      if (isStill && open.size === 0) return true;
    }
    return false;
  };
}
