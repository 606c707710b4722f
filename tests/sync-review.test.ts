/*
 * Drives a real till page against the demo cloud to check what people see, and what support
 * receives, when something goes wrong. The first test makes the cloud refuse a sale and dispute a
 * customer, then follows both through the sync screens until everything is saved. The second sends
 * a diagnostic report and raises an error, then searches what arrived for personal details. The
 * cloud's stored rows and recorded requests serve as evidence beside the screens.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ANOMALY_PROMPT_GRACE_MS } from '#services/sync/health/anomaly-rules.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { addToCart, goTo, payCash, press, sees, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', kwabena: 'adum' });

const syncNow = (page: Page) => page.getByRole('button', { name: 'Sync now' }).click();

test('a manager sees both sides of a conflict; a sale that the cloud keeps refusing cannot be thrown away, and arrives once', async () => {
  const page = await shop.openAs('kwabena', '/store');
  // Counted first because the demo cloud may already hold sales; the final check is relative to
  // this.
  const before = (await shop.cloud.rows('transactions')).length;
  const result = { success: false, error: 'The day is closed.' };
  // Both rules must outlast every sync until `clearRules`, or the sale would slip through before
  // the screens have been checked.
  await shop.cloud.addRule({ when: { entity_type: 'transactions' }, times: 0, do: { result } });
  const conflict = {
    success: false,
    needs_review: true,
    error: 'Needs review',
    server_row: { name: 'Efua Mensah', phone: '+233244812799' },
  };
  await shop.cloud.addRule({ when: { entity_type: 'customers' }, times: 0, do: { result: conflict } });
  await addToCart(page, 'Gari, loose');
  await payCash(page);

  await goTo(page, '/sync');
  await sees(page, 'Safe here');
  const parked = page.getByRole('heading', { name: '1 change needs your choice' });
  // Each round either finds the heading, which gives true, or clicks "Sync now", which gives
  // undefined and so makes the poll go round again. The sale is thus sent as often as it takes to
  // be parked.
  await expect.poll(async () => (await parked.isVisible()) || syncNow(page)).toBe(true);
  await sees(page, 'This sale did not save online. It is safe on this device.');
  await sees(page, 'Online said: The day is closed.');
  // A count does not wait, so it comes after the texts above have shown that the card is drawn.
  expect(await page.getByRole('button', { name: /Use the saved version|Leave it/ }).count()).toBe(0);
  await expect
    .poll(async () => (await shop.cloud.requests('/sync/health/heartbeat')).at(-1)?.body)
    .toMatchObject({ needs_review_count: 1, divergence_kinds: ['pending_errors'] });

  // After its grace, the till itself says so.
  await page.clock.setSystemTime(Date.now() + ANOMALY_PROMPT_GRACE_MS);
  await syncNow(page);
  await goTo(page, '/store');
  await sees(page, 'Some uploads on this till need attention. Sales still work.');
  await press(page, 'Review');
  await sees(page, 'This sale did not save online. It is safe on this device.');
  await press(page, 'Go back');
  await page.getByRole('button', { name: 'Choose a customer' }).click();
  await press(page, 'New customer');
  await page.getByRole('textbox', { name: 'Name' }).fill('Efua Mensah');
  await page.getByRole('textbox', { name: 'Phone' }).fill('0244812711');
  await press(page, 'Save customer');
  // The dialog leaves before the page does, so that navigating cannot interrupt the save.
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  await goTo(page, '/sync');
  await sees(page, 'This device changed the phone number.');
  // The number typed above ends in 711 and the cloud's in 799, so the pattern can only match the
  // cloud's side.
  await page.getByRole('button', { name: /244812799.*Use the saved version/ }).click();
  await press(page, 'Use saved version');
  await page.getByRole('group', { name: 'Efua Mensah' }).waitFor({ state: 'detached' });

  await press(page, 'Sync status');
  await sees(page, 'Sales not online yet');
  expect(await page.getByRole('button', { name: 'Discard this upload' }).count()).toBe(0);

  // The refusal has to be lifted before sending again, or the sale would be parked once more.
  await shop.cloud.clearRules();
  await press(page, 'Go back');
  await page.getByRole('button', { name: /^Try sending again/ }).click();
  await press(page, 'Send again');
  await sees(page, 'Everything is saved online');
  // Exactly one more, despite the repeated attempts: an equal count would mean a lost sale, two
  // more a duplicate.
  expect(await shop.cloud.rows('transactions')).toHaveLength(before + 1);
  await expect
    .poll(async () => (await shop.cloud.requests('/sync/health/heartbeat')).at(-1)?.body)
    .toMatchObject({ failed_count: 0, divergence_kinds: null });
});

test('a crash and a diagnostic report reach support without passcode or phone', async () => {
  const { passcode, phone } = DEMO_PEOPLE.abena;
  const page = await shop.openAs('abena', '/merchant/device-support');
  // With a string pattern `replace` changes the first match only, so `key@` lands right behind the
  // scheme.
  const dsn = `${shop.cloud.apiUrl.replace('//', '//key@')}/errors/1`;
  // The setter catches the page's own assignment of its config and swaps itself for a plain value
  // with the DSN added; `configurable` is what permits that second definition. Init scripts run on
  // the next load, hence the reload and the new unlock.
  await page.addInitScript(`Object.defineProperty(globalThis, '__RUNTIME_CONFIG__', {
    set(config) { Object.defineProperty(globalThis, '__RUNTIME_CONFIG__', { value: { ...config, SENTRY_DSN: '${dsn}' } }); },
    configurable: true,
  })`);
  await page.reload();
  await unlockAs(page, 'abena');

  await press(page, 'Send a report');
  await page.getByLabel('What went wrong?').fill('The totals look odd');
  await press(page, 'Send report');
  await sees(page, /^DR-[0-9A-F]{8}$/);
  const [report] = await shop.cloud.rows('diagnostic_reports');
  expect(report).toMatchObject({ client_note: 'The totals look odd', payload: { triage: { heuristic: true } } });

  // Puts the secrets in the address without loading a page, and keeps `tab=1` as a harmless
  // parameter that should survive. Calling `onerror` by hand reports the error as the browser
  // would.
  await page.evaluate(`history.replaceState(history.state, '', '?phone=${encodeURIComponent(phone)}&pin=${passcode}&tab=1');
    onerror('Broken', 'till.js', 1, 1, new Error('Broken'))`);
  await expect.poll(() => shop.cloud.rows('error_reports')).toHaveLength(1);
  const [{ event }] = await shop.cloud.rows('error_reports');
  expect(event).toMatchObject({ tags: { runtime: 'web' }, request: { url: expect.stringMatching(/\?tab=1$/) } });
  expect(event.breadcrumbs.filter(({ category }: { category: string }) => /^(ui|console)/.test(category))).toEqual([]);
  // The last nine digits are the same in both spellings of a number: 0244812799 and +233244812799
  // share 244812799. The word boundaries keep a longer number that merely contains the passcode
  // from failing the test.
  expect(JSON.stringify([event, report])).not.toMatch(new RegExp(`\\b${passcode}\\b|${phone.slice(-9)}`));
});
