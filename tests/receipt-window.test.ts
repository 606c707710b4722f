/*
 * Prints a sample receipt through the app's own function on a kit page and inspects the popup that
 * it opens: its text, its QR image, its answer to Enter and its print layout. A second test has
 * the browser refuse the window and expects a failure and a hint.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { loadIntoKit, useKitPage } from '#tests/kit-page.ts';
import { cashReceipt } from '#tests/sample-receipts.ts';

const kit = useKitPage();

/**
 * Markup as a name has to show up as plain text. Were it parsed, the search for the name below
 * would find nothing.
 */
const receipt = { ...cashReceipt(), customer: { name: '<img src=x onerror="document.title=1"> & Sons' } };
const options = { evatEnabled: true, fiscalMode: 'simulator' };

async function open(): Promise<Page> {
  const page = await kit.open('only=buttons');
  await loadIntoKit(page, 'receipt-window');
  return page;
}

const print = (page: Page) => page.evaluate(`app.printToPDF(...${JSON.stringify([receipt, options])})`);

test('shows the receipt in a window that prints on Enter, with no full line wrapped on any roll', async () => {
  const page = await open();
  const [popup, result] = await Promise.all([page.waitForEvent('popup'), print(page)]);
  expect(result).toMatchObject({ success: true });
  expect(await popup.title()).toBe('Sales Receipt');
  await popup.getByText(receipt.customer.name).waitFor();
  expect(await popup.getByAltText('EVAT QR').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(180);

  await popup.evaluate(() => {
    // Stands in for the print dialog and leaves a mark on the page that the test can wait for.
    window.print = () => document.body.setAttribute('data-printed', '');
  });
  await popup.keyboard.press('Enter');
  await popup.locator('[data-printed]').waitFor();

  await popup.emulateMedia({ media: 'print' });
  expect(await popup.getByRole('button').count()).toBe(0);
  for (const width of [272, 302, 794]) {
    await popup.setViewportSize({ width, height: 600 });
    const heights = await popup
      .locator('p.left', { hasNotText: 'INTERNAL DATA' })
      .evaluateAll((lines) => lines.map((line) => Math.round(line.getBoundingClientRect().height)));
    // A wrapped line is taller than the rest and adds a second height. No lines at all would give
    // 0, which fails too.
    expect(new Set(heights).size).toBe(1);
  }
});

test('says so when the browser blocks the window, and does not call it printed', async () => {
  const page = await open();
  await page.evaluate(() => {
    window.open = () => null;
  });
  expect(await print(page)).toMatchObject({ success: false });
  await page.getByText('Please allow popups to print receipts').waitFor();
});
