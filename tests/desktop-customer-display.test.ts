/*
 * Follows the customer display through the real settings screen and a cash sale: refused without a
 * second monitor, opened once there is one, showing the cart and then the idle text. Losing the
 * monitor turns the setting off.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { addToCart, goTo, payCash, sees, signIn } from '#tests/steps.ts';

const cloud = useTestCloud();

test('the customer display follows the cart, until its monitor goes', async () => {
  const { page, machine } = await startDesktop({ cloud });
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(page);
  await goTo(page, '/profile');
  await page.getByRole('tab', { name: 'Device' }).click();
  const dualMonitor = page.getByRole('switch', { name: 'Dual monitor' });
  await dualMonitor.click();
  await sees(page, 'No second monitor detected.');

  await machine.setOtherDisplays([{ x: 1920, y: 0, width: 1024, height: 768 }]);
  // The wait for the new window is set up before the click, or the window could open unnoticed.
  const [display] = await Promise.all([page.context().waitForEvent('page'), dualMonitor.click()]);
  await goTo(page, '/store');
  await addToCart(page, 'Perfumed rice 1 kg');
  // The `s` flag lets `.` run across the line breaks between name, item and total.
  await expect.poll(() => display.locator('#cart').innerText()).toMatch(/Nyamekye.*Perfumed rice 1 kg.*Total/s);
  await payCash(page);
  await display.getByText('Your order will appear here').waitFor();

  await machine.setOtherDisplays([]);
  await sees(page, 'Second monitor disconnected. Dual monitor turned off.');
});
