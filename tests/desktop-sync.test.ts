/*
 * Makes a sale while pushes to the cloud are dropped, then locks, suspends and wakes the computer.
 * The sale must reach the cloud after the wake without anyone unlocking the till.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { addToCart, payCash, signIn, syncForEventsOnly } from '#tests/steps.ts';

const cloud = useTestCloud();

test('a sale that could not be sent goes up when the computer wakes, while the till stays locked', async () => {
  const { page, machine } = await startDesktop({ cloud });
  await syncForEventsOnly(page);
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await page.reload();
  await signIn(page);
  const countSales = async () => (await cloud.rows('sales')).length;
  const before = await countSales();

  // Pushes fail from before the sale is made until the rules are cleared, so the sale has to wait
  // on the till.
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { drop: 'before' } });
  await addToCart(page, 'Perfumed rice 1 kg');
  await payCash(page);
  await machine.power('lock-screen');
  const passcodePad = page.getByRole('img', { name: '0 of 6 digits' });
  await passcodePad.waitFor();
  await machine.power('suspend');
  // A sleep outlasts the throttle on events.
  await page.waitForTimeout(6000);
  await cloud.clearRules();
  // The way is open again but nothing has gone up, so the resume below is what sends the sale.
  expect(await countSales()).toBe(before);

  await machine.power('resume');
  await expect.poll(countSales).toBe(before + 1);
  expect(await passcodePad.isVisible()).toBe(true);
});
