// A device that somebody has signed in on, and copies of it that skip the sign-in and the download.
import { setTimeout } from 'node:timers/promises';
import type { BrowserContext, Page } from 'playwright-core';
import { DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { chooseOutlet, goTo, signIn } from './steps.ts';

export type SavedDevice = Awaited<ReturnType<BrowserContext['storageState']>>;

/** From the sign-in page into the outlet, downloaded. With null the owner stays in the business's workspace. */
export async function enterAs(page: Page, person: DemoPersonKey, outlet: DemoOutletKey | null): Promise<void> {
  await signIn(page, person, { outlet: outlet ?? undefined });
  if (!outlet || DEMO_PEOPLE[person].role !== 'owner') return;
  await goTo(page, '/store-selection');
  await chooseOutlet(page, outlet);
}

/** Closes the page first: its worker holds the database file. */
export async function saveDevice(page: Page): Promise<SavedDevice> {
  const context = page.context();
  await page.close();
  // The worker outlives its page for a moment, and until it is gone the file can't be read.
  for (let triesLeft = 20; ; triesLeft--) {
    try {
      return await context.storageState({ opfs: true, indexedDB: true });
    } catch (error) {
      if (triesLeft === 0 || !String(error).includes('Unable to serialize OPFS')) throw error;
      await setTimeout(500);
    }
  }
}

/** Storage belongs to an origin, and every test's shop has another port. */
export const deviceAt = (device: SavedDevice, origin: string): SavedDevice => ({
  ...device,
  origins: device.origins.map((stored) => ({ ...stored, origin })),
});
