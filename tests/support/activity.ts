import type { Page, Request } from 'playwright-core';

const LOADING = '[aria-busy=true], [class*=skeleton], [class*=spinner]';
const QUIET_MS = 300;

/** Returns a wait for the page to have no request open and to stop changing. It tells whether that came in time. */
export function watchActivity(page: Page, patienceMs: number): () => Promise<boolean> {
  const open = new Set<Request>();
  page.on('request', (request) => !request.url().includes('socket.io') && open.add(request));
  page.on('requestfinished', (request) => open.delete(request));
  page.on('requestfailed', (request) => open.delete(request));
  return async () => {
    for (let before = '', end = Date.now() + patienceMs; Date.now() < end; await page.waitForTimeout(QUIET_MS)) {
      const now = await page.evaluate(() => document.body.innerHTML);
      const loading = await page.locator(LOADING).filter({ visible: true }).count();
      if (now === before && open.size === 0 && !loading) return true;
      before = now;
    }
    return false;
  };
}
