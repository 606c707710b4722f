/*
 * Runs two money flows of a merchant through the browser and checks them against the cloud's rows.
 * The payout half exports the sendable holds, sends them while a rule swallows the answer, then
 * reloads and sends again. The discount half opts products into a campaign and checks that a
 * percentage out of range is not stored. The amount 818 ties the export, the button and the payout
 * messages together.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { sumBy } from '#lib/values.ts';
import { goTo, press, sees, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('a payout whose answer is lost survives a reload and pays once; a bulk discount keeps its bounds', async () => {
  const page = await shop.openAs('abena', '/escrow-attention-report');
  const available = page.getByRole('button', { name: /^Money you can send/ });
  await sees(page, 'Nothing to review');
  await available.click();
  await sees(page, 'Money you can send, now');
  await goTo(page, '/escrow-attention-report');
  await sees(page, 'Nothing to review');
  await available.click();
  // The wait is set up before the press, because a download that starts earlier would be missed.
  const download = page.waitForEvent('download');
  await press(page, 'Export');
  await page.getByRole('menuitem', { name: 'Download CSV' }).click();
  // Wrapping a line in brackets makes its cells a JSON array, so quoted text and bare numbers both
  // parse. The byte order mark has to go first, as JSON.parse rejects it.
  const [headers, ...lines] = (await readFile(await (await download).path(), 'utf8'))
    .split('\n')
    .map((line): string[] => JSON.parse(`[${line.replace(/^\uFEFF/, '')}]`));
  // As a spreadsheet adds it up.
  expect(sumBy(lines, (cells) => Number(cells[headers!.indexOf('Amount')]))).toBe(818);
  await press(page, 'Select all eligible payout holds in this date range');
  await press(page, 'Pay out selected holds to your MoMo account');
  await sees(page, '******2701');
  await shop.cloud.addRule({ when: { method: 'POST', path: '*/payout-batches' }, times: 0, do: { drop: 'after' } });
  await press(page, 'Send ₵818.00');
  await sees(page, 'No answer to the payout of ₵818.00');
  await shop.cloud.clearRules();
  await page.reload();
  await unlockAs(page, 'abena');
  await press(page, 'Send again');
  await sees(page, 'Payout of ₵818.00 submitted');
  await page.getByRole('button', { name: /^Money you can send.*₵0\.00/ }).waitFor();
  // The whole list is compared, so a third payout from the second sending would fail just as an
  // unpaid one would.
  await expect
    .poll(async () => (await shop.cloud.rows('payouts')).map((payout) => payout.status))
    .toEqual(['paid', 'paid']);

  await goTo(page, '/promotions');
  await sees(page, 'Choose a campaign');
  await page.getByRole('button', { name: /^Back to school/ }).click();
  // The checkbox at index 0 is left alone; indexes 1 and 2 give the two products counted below.
  for (const at of [1, 2]) await page.getByRole('checkbox').nth(at).check();
  await press(page, 'Opt-in');
  await sees(page, 'Enter a discount from 10% to 30%.');
  // 45 lies above the upper bound of 30, and the rows read back below hold 30.
  await page.getByLabel('Discount on the selected products').pressSequentially('45');
  await press(page, 'Opt-in');
  await sees(page, '2 products opted in');
  expect(await shop.cloud.rows('campaign_opt_ins', { discount_percentage: 30 })).toHaveLength(2);
  await page
    .getByRole('button', { name: /^Remove/ })
    .first()
    .click();
  await sees(page, '1 opted-in');
  // On prepaid data, all products of the outlet are fetched once: for the campaign that was opened.
  expect(await shop.cloud.requests('*/campaigns/*/products')).toHaveLength(1);
});
