/*
 * Carries one sale through the desktop app: sign in, put rice in the cart, reload, call off a
 * quit, confirm the next one, start again. The cart must survive the reload and the restart,
 * though each asks for a new sign-in. Page errors and policy violations gather in `complaints` all
 * the while and are judged only once the app has exited.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { addToCart, signIn } from '#tests/steps.ts';

const cloud = useTestCloud();

const RICE = 'Perfumed rice 1 kg';
const riceInCart = (page: Page) => page.getByRole('complementary', { name: 'Cart' }).getByText(RICE).first().waitFor();

test('an open cart outlasts a reload, is asked about on closing, and is there after the next start', async () => {
  const desktop = await startDesktop({ cloud });
  const { page, machine } = desktop;
  const complaints: string[] = [];
  page.on('pageerror', (error) => complaints.push(error.message));
  page.on('console', (line) => line.text().includes('Content Security Policy') && complaints.push(line.text()));

  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await page.reload();
  await page.getByRole('textbox', { name: 'Mobile number' }).waitFor();
  await signIn(page);
  await addToCart(page, RICE);
  await riceInCart(page);
  // No service worker may be registered in the desktop app; the check runs after a full sign-in
  // and sale, so a late registration shows too.
  expect(await page.evaluate(() => navigator.serviceWorker.getRegistrations())).toEqual([]);

  // On the desktop a reload ends the session, never the sale.
  await page.reload();
  await page.waitForURL('**/auth/login');
  await signIn(page);
  await riceInCart(page);

  await machine.closeWindow();
  await page.getByText('Active sale in progress').waitFor();
  await page.getByRole('button', { name: 'Stay on till' }).click();
  await page.getByText('Quit Tavo POS?').waitFor({ state: 'hidden' });
  await machine.closeWindow();
  await page.getByRole('button', { name: 'Quit anyway' }).click();
  // The log is read only after the exit, so that what is written while shutting down counts as
  // well.
  await expect.poll(desktop.hasExited).toBe(true);
  expect(desktop.readLog()).not.toMatch(/\[(warn|error)\]/);
  expect(complaints).toEqual([]);

  const next = await desktop.startAgain();
  // A start passes through /index.html; signing in there would be cut off by the move to the real
  // page.
  await next.page.waitForURL((url) => url.pathname !== '/index.html');
  await signIn(next.page);
  await riceInCart(next.page);
});
