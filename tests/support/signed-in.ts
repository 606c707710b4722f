// A device that somebody has signed in on, and copies of it that skip the sign-in and the download.
import { writeFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { chooseOutlet, goTo, signIn } from './steps.ts';
import { setVisible } from './tabs.ts';

/** What Playwright saves of a device. */
interface SavedDevice {
  origins: [
    {
      localStorage: { name: string; value: string }[];
      opfs: ({ path: string; type: 'directory' } | { path: string; type: 'file'; base64: string })[];
    },
  ];
}

/** An address of the shop at which the app does not start, also where its service worker answers. */
export const EMPTY_PAGE = '/api/healthz';

/** From the sign-in page into the outlet, downloaded. With null the owner stays in the business's workspace. */
export async function enterAs(page: Page, person: DemoPersonKey, outlet: DemoOutletKey | null): Promise<void> {
  await signIn(page, person, { outlet: outlet ?? undefined });
  if (!outlet || DEMO_PEOPLE[person].role !== 'owner') return;
  await goTo(page, '/store-selection');
  await chooseOutlet(page, outlet);
}

/** The browser's pool begins each of its files with a page for the name. */
export const PAST_THE_NAME = 4096;

/** Leaves the page without the app and its file closed, as a till that has been put aside. */
export async function letGoOfDatabase(page: Page): Promise<void> {
  await setVisible(page, false);
  // A page that waits for a promise counts it as true at once, so this side asks.
  const isHeld = () =>
    page.evaluate(async () => (await navigator.locks.query()).held?.some(({ name }) => name === 'vuno_pos.db'));
  while (await isHeld()) await setTimeout(50);
  await page.goto(new URL(EMPTY_PAGE, page.url()).href);
  while (await hasHeldFile(page)) await setTimeout(50);
}

/** The worker outlives its page for a moment, and until it is gone its files can be neither changed nor saved. */
const hasHeldFile = (page: Page) =>
  page.evaluate(async () => {
    const pool = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos');
    for await (const entry of (await pool.getDirectoryHandle('.opaque')).values()) {
      try {
        await (await (entry as FileSystemFileHandle).createWritable()).abort();
      } catch (error) {
        if ((error as Error).name === 'NoModificationAllowedError') return true;
        throw error;
      }
    }
    return false;
  });

/** Gives back the room that the log keeps, which would be copied for every test. */
const shortenLog = (page: Page) =>
  page.evaluate(async (header) => {
    const pool = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos');
    for await (const entry of (await pool.getDirectoryHandle('.opaque')).values()) {
      const handle = entry as FileSystemFileHandle;
      const start = await (await handle.getFile()).slice(0, header).text();
      if (!start.startsWith('/vuno_pos.db-wal\0')) continue;
      const stream = await handle.createWritable({ keepExistingData: true });
      await stream.truncate(header);
      await stream.close();
    }
  }, PAST_THE_NAME);

/** Closes the page first: its worker holds the database file. */
export async function saveDevice(page: Page, file: string): Promise<void> {
  const context = page.context();
  await letGoOfDatabase(page);
  await shortenLog(page);
  await page.close();
  writeFileSync(file, JSON.stringify(await context.storageState({ opfs: true })));
}

/** In the page: it reads the file by itself, since megabytes take seconds through the debug line. */
async function takeOver(input: Node): Promise<void> {
  const [file] = (input as HTMLInputElement).files!;
  const [{ localStorage: entries, opfs }] = (JSON.parse(await file!.text()) as SavedDevice).origins;
  for (const { name, value } of entries) localStorage.setItem(name, value);
  for (const entry of opfs) {
    const names = entry.path.split('/');
    const fileName = entry.type === 'file' && names.pop();
    let folder = await navigator.storage.getDirectory();
    for (const name of names) folder = await folder.getDirectoryHandle(name, { create: true });
    if (!fileName) continue;
    const stored = await (await folder.getFileHandle(fileName, { create: true })).createWritable();
    await stored.write(Uint8Array.fromBase64(entry.base64));
    await stored.close();
  }
}

/** Makes the new device of an empty page a copy of the saved one, and opens the app on it. */
export async function openCopy(page: Page, file: string, path: string): Promise<void> {
  await page.setContent('<input type="file">');
  const input = page.locator('input');
  await input.setInputFiles(file);
  await input.evaluate(takeOver);
  // In the place of the empty page, to which no way should lead back.
  await Promise.all([page.waitForEvent('load'), page.evaluate((path) => location.replace(path), path)]);
}
