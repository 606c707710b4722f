// What can befall a device's own storage.
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { setVisible } from './tabs.ts';

/** Leaves the page without the app and its file closed, as a till that has been put aside. */
async function letGoOfDatabase(page: Page): Promise<void> {
  await setVisible(page, false);
  const holders = () =>
    page.evaluate(
      async () => (await navigator.locks.query()).held?.filter(({ name }) => name === 'vuno_pos.db').length,
    );
  await expect.poll(holders).toBe(0);
  await page.goto(new URL('/favicon.ico', page.url()).href);
}

/** Fills a page of the closed database with noise: the first, or the one that holds `text`. Ends outside of the app. */
export async function damageDatabase(page: Page, text?: string): Promise<void> {
  await letGoOfDatabase(page);
  await page.evaluate(async (text) => {
    const [header, pageSize] = [4096, 16_384];
    const root = await navigator.storage.getDirectory();
    const pool = await (await root.getDirectoryHandle('vuno-pos')).getDirectoryHandle('.opaque');
    const handles = (await Array.fromAsync(pool.values())) as FileSystemFileHandle[];
    const files = await Promise.all(handles.map((handle) => handle.getFile()));
    const largest = files.indexOf(files.toSorted((a, b) => b.size - a.size)[0]!);
    const found = text ? new TextDecoder('latin1').decode(await files[largest]!.arrayBuffer()).indexOf(text) : header;
    if (found < 0) throw new Error(`The database does not hold "${text}"`);
    const stream = await handles[largest]!.createWritable({ keepExistingData: true });
    await stream.write({
      type: 'write',
      position: found - ((found - header) % pageSize),
      data: crypto.getRandomValues(new Uint8Array(pageSize)),
    });
    await stream.close();
  }, text);
}

/** Leaves not a byte for anything new. Returns how to make room again. */
export async function fillDisk(page: Page): Promise<() => Promise<unknown>> {
  const devtools = await page.context().newCDPSession(page);
  const { origin } = new URL(page.url());
  const quotaSize = await page.evaluate(async () => (await navigator.storage.estimate()).usage);
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize });
  return () => devtools.send('Storage.overrideQuotaForOrigin', { origin });
}

/** A till lays some room by for its sales soon after its first screen is up. */
export async function roomIsKept(page: Page): Promise<void> {
  const size = () =>
    page.evaluate(async () => {
      const root = await navigator.storage.getDirectory();
      const file = await root.getFileHandle('room-for-sales').catch(() => null);
      return (await file?.getFile())?.size ?? 0;
    });
  await expect.poll(size).toBeGreaterThan(8_000_000);
}
