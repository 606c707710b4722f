// What can befall a device's own storage.
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { letGoOfDatabase, PAST_THE_NAME } from './signed-in.ts';

/** Overwrites a page of the closed database with noise: the one at `place`, or that which holds this text. */
export async function damageDatabase(page: Page, place: number | string): Promise<void> {
  await letGoOfDatabase(page);
  await page.evaluate(
    async ([place, header]) => {
      const pool = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos');
      const pageSize = 16_384;
      for await (const entry of (await pool.getDirectoryHandle('.opaque')).values()) {
        const handle = entry as FileSystemFileHandle;
        const content = new TextDecoder('latin1').decode(await (await handle.getFile()).arrayBuffer());
        if (!content.startsWith('/vuno_pos.db\0')) continue;
        const found = typeof place === 'string' ? content.indexOf(place) : place;
        if (found < 0) throw new Error(`The database does not hold "${place}"`);
        const stream = await handle.createWritable({ keepExistingData: true });
        const position = typeof place === 'string' ? found - ((found - header) % pageSize) : place;
        await stream.write({ type: 'write', position, data: crypto.getRandomValues(new Uint8Array(pageSize)) });
        await stream.close();
      }
    },
    [place, PAST_THE_NAME] as const,
  );
}

/** Leaves not a byte for anything new, or `but` so many. Returns how to make room again. */
export async function fillDisk(page: Page, { but = 0 } = {}): Promise<() => Promise<unknown>> {
  const devtools = await page.context().newCDPSession(page);
  const { origin } = new URL(page.url());
  const usage = await page.evaluate(async () => (await navigator.storage.estimate()).usage ?? 0);
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: usage + but });
  return () => devtools.send('Storage.overrideQuotaForOrigin', { origin });
}

/** Half a minute after its first screen is up, a till's files grow ahead of the sales. */
export async function roomIsKept(page: Page): Promise<void> {
  const longestLog = () =>
    page.evaluate(async () => {
      const pool = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos');
      const handles = await Array.fromAsync((await pool.getDirectoryHandle('.opaque')).values());
      const files = await Promise.all(handles.map((handle) => (handle as FileSystemFileHandle).getFile()));
      const isLog = await Promise.all(files.map(async (file) => (await file.slice(0, 100).text()).includes('-wal')));
      return Math.max(...files.filter((_, index) => isLog[index]).map(({ size }) => size));
    });
  await expect.poll(longestLog).toBeGreaterThan(12_000_000);
}

/** No transaction is saved any more: the database answers with `report`, or its worker dies. Returns how to mend it. */
export async function failToSave(page: Page, report?: string): Promise<() => Promise<void>> {
  await page.evaluate((report) => {
    const send = Worker.prototype.postMessage;
    Worker.prototype.postMessage = function (this: Worker, message, ...rest: unknown[]) {
      const { id, command } = message;
      if (!['commit', 'transaction'].includes(command?.op)) return Reflect.apply(send, this, [message, ...rest]);
      if (report) setTimeout(() => this.onmessage?.(new MessageEvent('message', { data: { id, error: report } })));
      else setTimeout(() => this.onerror?.(new ErrorEvent('error', { message: 'RuntimeError: memory access' })));
    };
    Reflect.set(globalThis, 'mendDatabase', () => {
      Worker.prototype.postMessage = send;
    });
  }, report);
  return () => page.evaluate('mendDatabase()');
}
