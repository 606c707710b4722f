// An order's steps on the desk, from the press to its new stage on the screen.
import type { Locator } from 'playwright-core';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId } from '#tests/cloud.ts';
import { goTo, press } from '#tests/steps.ts';
import { type Figure, ofTries } from './report.ts';
import { BACKLOG_SCRIPT, type Rig } from './rig.ts';
import { timeReaction, untilQuiet } from './stopwatch.ts';

const ORDERS = 5;
/**
 * Both timed presses change this one element: the step of the open order that is marked as
 * current.
 */
const STAGE = 'ol[aria-label=Stage] [aria-current=step]';

/**
 * `sellMany` spreads these last, over its plain cash sale. The stock is not deducted at booking,
 * so that sending out still has it to move.
 */
const BOOKED = {
  customerId: demoCustomerId('boadi'),
  skipInventoryDeduction: true,
  fulfillmentStatus: 'placed',
  lifecycleStatus: 'open',
  metadata: { fulfillmentMode: 'deliver_later', fulfillmentStatus: 'placed' },
};

export async function deskSteps({ page }: Rig): Promise<Figure[]> {
  await page.evaluate(async ({ url, sales }) => (await import(url)).sellMany(...sales), {
    url: BACKLOG_SCRIPT,
    sales: [ORDERS, DEMO_OUTLETS.adum.id, DEMO_PEOPLE.akosua.id, BOOKED],
  });
  await goTo(page, '/orders');
  // The orders were written by a script beside the app, so the page is told that it has the focus
  // again, as when somebody comes back to it.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  const waiting = page.getByRole('list', { name: 'Orders' }).getByRole('button', { name: /Cash.*New/ });
  const timeStep = async (button: Locator) => {
    await untilQuiet(page);
    return timeReaction(page, 'click', STAGE, () => button.click());
  };

  const [sent, delivered]: [number[], number[]] = [[], []];
  // `first()` is looked up afresh in each pass. An order that was sent out no longer reads New, so
  // the next pass takes another one.
  for (let order = 0; order < ORDERS; order++) {
    await waiting.first().click();
    await press(page, 'More for this order');
    await page.getByRole('menuitem', { name: 'Send out' }).click();
    sent.push(await timeStep(page.getByRole('dialog').getByRole('button', { name: 'Send out', exact: true })));
    delivered.push(await timeStep(page.getByRole('button', { name: /^Mark delivered/ })));
  }
  return [ofTries('Order sent out, with its stock', sent, 100), ofTries('Order marked delivered', delivered, 100)];
}
