/*
 * Makes the browser refuse windows and clipboard writes outside a click or key press, then goes
 * through pages that print or copy. An init script puts the rule into later documents, and one
 * evaluate call puts it into the page already open. seesSlip presses a button, needs a popup from
 * it and looks for a text inside. Code that waits for data before opening its window gets null and
 * no popup, so the test fails there.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_BUSINESS } from '#tests/cloud.ts';
import { addToCart, finishSale, goTo, openPayment, press } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

const IPHONE =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 17_3 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.3 Mobile/15E148 Safari/604.1';

/** As Safari does: windows open and texts are copied only in the press, not after something was read or loaded. */
function heedPressesOnly(): void {
  let isPress = false;
  // Listening on window in the capture phase sets the flag before the page's own handlers run.
  for (const type of ['click', 'keydown'])
    addEventListener(
      type,
      () => {
        isPress = true;
        // A timeout with no delay runs after the press's handlers and their settled promises, so
        // the permission lasts through the press itself but not through a fetch or a page load.
        setTimeout(() => {
          isPress = false;
        });
      },
      true,
    );
  const { open } = window;
  // null is what a browser answers for a blocked popup, so callers meet the same case here.
  window.open = (...args) => (isPress ? open.apply(window, args) : null);
  const refuseLate = (method: 'write' | 'writeText') => {
    const own = Clipboard.prototype[method] as (content: unknown) => Promise<void>;
    // Being async, it turns the refusal into a rejected promise, as the real method does, and not
    // into an error thrown at the call.
    Clipboard.prototype[method] = async function (this: Clipboard, content: unknown) {
      if (!isPress) throw new DOMException('Not in a press', 'NotAllowedError');
      await own.call(this, content);
    };
  };
  refuseLate('write');
  refuseLate('writeText');
}

async function seesSlip(page: Page, button: string, text: string | RegExp): Promise<void> {
  const [slip] = await Promise.all([page.waitForEvent('popup'), press(page, button)]);
  await slip.getByText(text).first().waitFor();
  await slip.close();
}

test('a browser that heeds only the press itself opens every receipt and slip, and copies', async () => {
  await shop.cloud.configure({ fiscal_delay_ms: 0, fiscal_outcome: 'reprint_needed' });
  const page = await shop.openAs('abena', '/store', {
    userAgent: IPHONE,
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  await page.context().addInitScript(heedPressesOnly);
  // An init script runs in documents loaded from now on, so the open page needs a call of its own.
  await page.evaluate(heedPressesOnly);

  await addToCart(page, 'Perfumed rice 1 kg');
  await openPayment(page);
  await press(page, 'Complete sale');
  await seesSlip(page, 'AirPrint', /Perfumed rice/);
  await seesSlip(page, 'Share PDF', /Perfumed rice/);
  await finishSale(page);

  await goTo(page, '/sales');
  await page.getByRole('button', { name: /^#/ }).first().click();
  await press(page, 'View receipt');
  await seesSlip(page, 'Print', 'COPY');
  await press(page, 'Close');
  const reprints = () => shop.cloud.rows('fiscal_events', { reprint_needed: true });
  await expect.poll(reprints, { message: 'the sale is stamped, beside one of yesterday' }).toHaveLength(2);
  await goTo(page, '/tax-report');
  await seesSlip(page, 'Reprint stamped slips', /Perfumed rice/);
  await press(page, 'Yes, all of them');

  await goTo(page, '/orders');
  await page.getByRole('button', { name: /^Boadi Guest House/ }).click();
  await seesSlip(page, 'Print receipt', 'Boadi Guest House');
  await press(page, 'More actions');
  await page.getByRole('menuitem', { name: /^Team/ }).click();
  await press(page, 'More actions');
  await page.getByRole('menuitem', { name: 'Delivery schedule' }).click();
  await page
    .getByRole('button', { name: /Needs confirm/ })
    .first()
    .click();
  await seesSlip(page, 'Print receipt', /delivery receipt/i);

  await goTo(page, `/bayloft/receive?placeId=${DEMO_BUSINESS.warehouseId}`);
  await page.getByLabel('Supplier').selectOption({ label: 'Tema Dry Goods' });
  await page.getByLabel('Supplier').press('/');
  // No field is named here: the keys go to whatever has the focus after the slash, with Enter sent
  // between 14 and 12.
  await page.keyboard.type('milk powder 14\n12', { delay: 150 });
  await press(page, 'Accept Delivery & Stock In');
  await seesSlip(page, 'Print receipt', 'GOODS RECEIVED');

  await goTo(page, '/printer-settings');
  await press(page, 'Copy printer details for support');
  await page.getByText('Copied').first().waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toContain('Printer details for support');
});
