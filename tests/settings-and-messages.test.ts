/*
 * Checks the messages that pass between office and till, and the settings page. An announcement is
 * written on the owner's page and acknowledged on the cashier's, whereas the suspension is pushed
 * to the till and the cash message is written straight into the cloud's database. From that
 * message the test follows the links to the day close and to the sale. The last test puts queries
 * to the support console and reloads the page to see that its switches keep their state.
 */
import { expect, test } from 'vitest';
import { formatCurrency } from '#lib/money.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { goTo, press, sees, unlockAs } from '#tests/steps.ts';
import { openPushLine, useShop } from '#tests/till.ts';
import type { Row } from '../cloud/core/tables.ts';
import { tellOf } from '../cloud/messages/send.ts';

const shop = useShop({ akosua: 'adum', abena: 'adum' });

test('an announcement is acknowledged at the till; a pushed suspension then signs the cashier out', async () => {
  const office = await shop.openAs('abena', '/messages');
  await press(office, 'New Message');
  await office.getByPlaceholder('Subject').fill('Stock count on Saturday');
  await office.getByPlaceholder('Write your message…').fill('We close at four.');
  await press(office, 'Urgent');
  await press(office, 'Send');
  await sees(office, 'Your message has been sent to all staff members');
  await press(office, 'OK');

  const till = await shop.openAs('akosua', '/settings/attention', { viewport: { width: 390, height: 800 } });
  await till.getByRole('button', { name: 'Unread messages' }).click();
  await till.getByRole('button', { name: 'Stock count on Saturday' }).click();
  await sees(till, 'This is an urgent message');
  await press(till, 'Acknowledge');
  await sees(till, 'You acknowledged this on');
  await office.getByRole('button', { name: 'Stock count on Saturday' }).click();
  // Exactly one acknowledgement is demanded, while the number of staff is left open.
  await sees(office, /^1 of \d+ acknowledged$/);

  const push = await openPushLine(till);
  // A push is handled by the service worker, so it has to be active and in control of the page
  // before one is sent. The controller is null until then, hence the optional chaining.
  await till.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');

  // Only the member list is refused, so nothing but the push can tell the till.
  await till.context().route('**/staff?*', (route) => route.fulfill({ status: 403, json: { reason: 'suspended' } }));
  // The text in suspensionReason is what the cashier reads after the colon; the reason "suspended"
  // in the push itself is a code.
  const about = { store_id: DEMO_OUTLETS.adum.id, user_id: DEMO_PEOPLE.akosua.id, suspensionReason: 'Short drawer' };
  await push({ silent: true, data: { type: 'sync', scope: 'members', reason: 'suspended', ...about } });
  await sees(till, 'Your access has been suspended: Short drawer.');
  await press(till, 'OK');
  await till.waitForURL('**/auth/login');
});

test('what the cloud asks people to look into leads to where they see it', async () => {
  const { cloud } = shop.cloud;
  // Ascending order with a limit of one gives the oldest sale. The exclamation marks below rest on
  // there being at least one.
  const [sale] = cloud.db.all<Row<'transactions'>>('SELECT * FROM transactions ORDER BY created_at LIMIT 1');
  // The number goes into the line of the message and is later pressed as a button, so the page has
  // to make a link out of that part of the text.
  const number = `#${orderNumber(sale!.id, sale!.payment_ref)}`;
  const deed = {
    type: 'earlier_cash',
    subject: 'More cash',
    body: 'Was it there?',
    line: `₵5.00 more of sale ${number}`,
  };
  cloud.write(() => tellOf(cloud, { ...deed, store_id: DEMO_OUTLETS.adum.id, by: DEMO_PEOPLE.akosua.id }));
  const office = await shop.openAs('abena', '/messages', { viewport: { width: 390, height: 800 } });
  await office.getByRole('button', { name: deed.subject }).click();
  await press(office, 'Day close');
  await sees(office, 'Cash to count');
  // The first ten characters of an ISO time are its date. The day close must open from the day
  // before the cloud's present one.
  expect(office.url()).toContain(`from=${toIso(cloud.now() - DAY_MS).slice(0, 10)}`);
  // The message is still open, and a sale of any day is found by its number.
  await office.goBack();
  await press(office, number);
  await sees(office, formatCurrency(sale!.total_cents, 'GHS'));
});

test('the console stays within its tables and its time, and the settings outlive a restart', async () => {
  const page = await shop.openAs('abena', '/settings');
  await page.getByRole('button', { name: 'Support console' }).click();
  // Each query is paired with the answer it must get. The first writes a comment in place of the
  // blank and quotes the table's name, yet the table is still recognised. The second joins seven
  // copies of one table, so 10 products would already give 10,000,000 combinations to count. The
  // third ends in an open comment, which would swallow a limit appended to the same line; still,
  // the answer stops at 100 rows.
  for (const [sql, answer] of [
    ['select * from/**/"user_passcodes"', 'Query blocked: table not allowed (user_passcodes).'],
    [
      'select count(*) from products a, products b, products c, products d, products e, products f, products g',
      'took too long',
    ],
    ['select a.name from products a, products b --', '"rowCount": 100'],
  ] as const) {
    await page.getByRole('textbox', { name: 'Support query' }).fill(`VUNO-SUPPORT: ${sql}`);
    await press(page, 'Run query');
    await sees(page, answer);
  }
  await page.getByRole('button', { name: 'Check for updates' }).click();
  await sees(page, 'Up to date');
  await press(page, 'OK');

  // These are locators, not elements, so they find the switches of the reloaded page too.
  const switches = ['Dark mode', 'Phone layout'].map((name) => page.getByRole('switch', { name }));
  for (const toggle of switches) await toggle.check();
  await page.reload();
  await unlockAs(page, 'abena');
  for (const toggle of switches) await expect.poll(() => toggle.isChecked()).toBe(true);
  // No room is kept for the panel that a wide page has at its side.
  await goTo(page, '/orders');
  // On a page 1280 wide the right edge of the button must lie beyond 1230. boundingBox gives null
  // for something not on show, and the test then fails here.
  const { x, width } = (await page.getByRole('button', { name: 'More actions' }).boundingBox())!;
  expect(x + width).toBeGreaterThan(page.viewportSize()!.width - 50);

  await goTo(page, '/settings/business');
  await page.waitForURL('**/merchant/profile');
});
