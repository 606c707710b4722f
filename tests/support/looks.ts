import type { Page } from 'playwright-core';
import type { DemoPersonKey } from '../../cloud/demo/business.ts';
import { unlockAs } from './steps.ts';

/** As the settings keep them: some colours and layouts are worked out by the page's script. */
const stored = (mode: string, textSizePreset: string) => ({
  'theme-storage': { state: { mode }, version: 0 },
  'app-settings-storage': { state: { textSizePreset }, version: 10 },
});

export const LOOKS = {
  light: stored('light', 'comfortable'),
  dark: stored('dark', 'comfortable'),
  largest: stored('light', 'huge'),
};
export type Look = keyof typeof LOOKS;

/** Loads the page again, and opens its lock where somebody is signed in. */
export async function chooseLook(page: Page, look: Look, person?: DemoPersonKey): Promise<void> {
  await page.evaluate((entries) => {
    for (const [name, entry] of Object.entries(entries)) localStorage.setItem(name, JSON.stringify(entry));
  }, LOOKS[look]);
  await page.reload();
  if (person) await unlockAs(page, person);
}
