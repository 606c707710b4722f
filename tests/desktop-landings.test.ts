/*
 * Checks which screen the desktop app lands on at first start, after sign-in, after a reload and
 * after sign-out, for three users with different homes. Both tests use the same cloud but start
 * their own desktop.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { leaveWelcome, openOutletFromHome, press, signIn } from '#tests/steps.ts';

const cloud = useTestCloud();

/**
 * Compares all that follows the origin, query included, and polls because the app moves on by
 * itself after a click or a sign-in.
 */
const expectAt = (page: Page, address: string) =>
  expect.poll(() => page.url().slice(DESKTOP_ORIGIN.length)).toBe(address);

test('a new machine welcomes; a cashier starts at the register and returns to the screen of a reload', async () => {
  const { page } = await startDesktop({ cloud });
  await expectAt(page, '/auth/welcome');
  await leaveWelcome(page);
  await signIn(page, 'akosua');
  await expectAt(page, '/store');

  await press(page, 'Orders');
  await expectAt(page, '/orders');
  await page.reload();
  await expectAt(page, '/auth/login');
  await signIn(page, 'akosua');
  await expectAt(page, '/orders');

  await press(page, 'Register');
  // An address the app does not know is not returned to after sign-in; the cashier lands on the
  // register.
  await page.goto(`${DESKTOP_ORIGIN}/nowhere`);
  await expectAt(page, '/auth/login');
  await signIn(page, 'akosua');
  await expectAt(page, '/store');
});

test('an owner starts at the business, where her link waits for an outlet; a sales rep at his home', async () => {
  const { page } = await startDesktop({ cloud });
  // The link is opened before anyone has signed in and must survive the welcome, the sign-in and
  // the choice of an outlet, with its query intact.
  await page.goto(`${DESKTOP_ORIGIN}/orders?stage=new`);
  await leaveWelcome(page);
  await signIn(page, 'abena');
  await expect.poll(() => new URL(page.url()).pathname).toBe('/merchant');
  await openOutletFromHome(page, 'adum');
  await expectAt(page, '/orders?stage=new');

  await page.getByRole('button', { name: /^Profile/ }).click();
  await press(page, 'Sign Out');
  await expectAt(page, '/auth/login');
  await signIn(page, 'yaw');
  await expectAt(page, '/home');
  await page.getByRole('button', { name: 'Van Inventory' }).waitFor();
});
