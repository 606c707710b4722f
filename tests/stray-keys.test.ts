// A till lives among fast keys, and a phone has a Back that a thumb meets.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { watchActivity } from '#tests/activity.ts';
import { HANG_MS } from '#tests/patience.ts';
import { ROUTES, withId } from '#tests/routes.ts';
import { goTo, press, scan, sees, unlock } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

/**
 * The tests of this file share this shop, which names two people and puts both at the same outlet.
 */
const shop = useShop({ abena: 'adum', akosua: 'adum' });

const COLA = '6030017001466';

/** What scanners send behind a code. */
const ENDS = [['Enter'], ['Enter', 'Enter'], ['Tab'], []] as const;

/** A scanner that sends nothing has ended its code once the keys pause. */
const scanWith = async (page: Page, ends: (typeof ENDS)[number]) => {
  await scan(page, COLA, ends);
  if (ends.length === 0) await page.waitForTimeout(250);
};

/** Lists and reports have no more to spoil than these, and most routes are such. */
const VISITED = ROUTES.filter(({ path }) => !/report|sourcing|archive|_product|opus|unitkit/.test(path));

/** What the focus may rest on, by its selector. */
const PLACES = {
  nothing: 'body',
  'a field': 'input:is([type=text], [type=tel], [type=email], :not([type])):enabled, textarea',
  'a picker': 'button[role=combobox], select',
  'a button': 'button',
};

/** In the page: gives the focus to the first such control of the screen, and answers false where there is none. */
function focusOn(selector: string): boolean {
  // The last visible part with such a class counts as the current screen. Where there is none,
  // only 'body' can still be answered with true.
  const screen = [...document.querySelectorAll('[class*=_screen_]')].filter((part) => part.checkVisibility()).at(-1);
  // The old focus goes first: 'body' means that no control holds it, and one left from the place
  // before must not receive the next scan.
  (document.activeElement as HTMLElement | null)?.blur();
  if (selector === 'body') return true;
  const control = [...(screen?.querySelectorAll<HTMLElement>(selector) ?? [])].find(
    (element) => element.checkVisibility() && !element.matches('[data-wants-codes], [readonly]'),
  );
  control?.focus();
  // `focus()` has no effect on a disabled button, for one, so the answer is read from the
  // document.
  return control !== undefined && document.activeElement === control;
}

/** In the page: all that a stray key could have changed. */
function whatStands(): string {
  const seen = (selector: string) =>
    [...document.querySelectorAll<HTMLInputElement>(selector)].filter((element) => element.checkVisibility());
  // One string, so that the test can compare two states with `!==` and print both. Pickers that
  // are buttons show their choice as text, not as a value.
  return JSON.stringify([
    location.pathname,
    seen('[role=dialog], [role=alertdialog]').length,
    seen('input, textarea, select').map(({ value, checked }) => `${value}${checked}`),
    seen('button[role=combobox]').map(({ textContent }) => textContent),
  ]);
}

/** The screens that take goods by their barcode. */
const TAKES_GOODS =
  /^\/(store|cart|checkout|product\/create|bayloft\/(receive|transfer|count)|warehouse\/.*\/(new|create))$/;
/** What is typed there is still there on the way back, or is a filter. */
const KEEPS_TEXT =
  /^(\/merchant)?\/(bayloft\/(count|returns)|(quick-)?serve|orders-simple|partners\/sales|product\/units-demo)$/;

test(
  'on every screen a scan changes nothing unless a code is wanted, and Back asks about what was typed',
  async () => {
    const page = await shop.openAs('abena', '/home');
    const comesToRest = watchActivity(page);
    const question = page.getByRole('alertdialog').getByText('Leave without saving?');
    const faults: string[] = [];
    // Runs on across places and screens, so the endings take turns: scan 0 sends Enter, 1 two
    // Enters, 2 Tab, 3 nothing, 4 Enter again. Places without a control are skipped before it
    // counts.
    let scans = 0;
    for (const { path } of VISITED) {
      await goTo(page, await withId(path, shop.cloud));
      await comesToRest();
      const { pathname } = new URL(page.url());
      // A screen that takes goods gets no scans here, as they would rightly change it, but it
      // still goes on to the check of Back.
      for (const [place, selector] of Object.entries(TAKES_GOODS.test(pathname) ? {} : PLACES)) {
        // Playwright sends the function's source to the page, so `focusOn` and `whatStands` can
        // use nothing from this module.
        if (!(await page.evaluate(focusOn, selector))) continue;
        const before = await page.evaluate(whatStands);
        const ends = ENDS[scans++ % ENDS.length] ?? [];
        await scanWith(page, ends);
        const after = await page.evaluate(whatStands);
        if (after !== before)
          faults.push(`${path}, a scan (${ends}) with the focus on ${place}: ${before} -> ${after}`);
      }
      if (KEEPS_TEXT.test(pathname) || !(await page.evaluate(focusOn, PLACES['a field']))) continue;
      await page.keyboard.type('12', { delay: 100 });
      // `history.back()` returns at once, where `page.goBack()` would wait for a navigation that
      // the question holds up.
      await page.evaluate(() => history.back());
      const hasLeft = page.waitForURL((url) => url.pathname !== pathname);
      // A screen that leaves without asking must end the wait too, or `question.waitFor()` would
      // time out before the fault is noted.
      await Promise.race([hasLeft, question.waitFor()]);
      if (await question.isVisible()) await press(page, 'Leave');
      else faults.push(`${path}: Back does not ask`);
      // Either way the page must have left before the next `goTo`, or a late Back could interfere
      // with it.
      await hasLeft;
    }
    expect(faults).toEqual([]);
  },
  1.5 * HANG_MS,
);

const cart = (page: Page) => page.getByRole('list', { name: 'Cart lines' });

test('each scan adds one, whatever the scanner sends behind the code, and none pays', async () => {
  const page = await shop.openRegister('akosua');
  // An open dialog can hide the rest of the page from lookups by role, and the quantity is read
  // behind the sheet below.
  const quantity = page.getByRole('button', { name: 'Qty Cola 350 ml', includeHidden: true });
  for (const [index, ends] of ENDS.entries()) {
    await scanWith(page, ends);
    await expect.poll(() => quantity.innerText()).toBe(String(index + 1));
    // The count may be right before the last key has done its work, so a stray Enter gets time to
    // open something.
    await page.waitForTimeout(250);
    expect([new URL(page.url()).pathname, await page.getByRole('dialog').count()]).toEqual(['/store', 0]);
  }
  await page.keyboard.press('Enter');
  const sheet = page.getByRole('dialog');
  await sheet.waitFor();
  for (const ends of ENDS) await scanWith(page, ends);
  expect([await sheet.count(), await quantity.innerText()]).toEqual([1, '4']);
});

test('a scan opens no form, answers no notice and is no passcode', async () => {
  const customers = (await shop.cloud.rows('customers')).length;
  const page = await shop.openRegister('akosua');
  const scansOver = async (times: number) => {
    for (let scans = 0; scans < times; scans++) await scan(page, COLA);
  };
  await scansOver(1);
  await cart(page).getByText('Cola 350 ml').waitFor();
  await page.getByRole('button', { name: 'Choose a customer' }).click();
  const search = page.getByRole('dialog').getByRole('searchbox');
  await search.waitFor();
  await scansOver(2);
  await sees(page, 'That looks like a barcode. Close this to add more items.');
  expect([await search.inputValue(), await page.getByRole('dialog').count()]).toEqual(['', 1]);
  await page.keyboard.type('Nobody\n', { delay: 100 });
  const phone = page.getByRole('textbox', { name: /phone/i });
  await phone.focus();
  await scansOver(2);
  expect(await phone.inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await search.waitFor();
  await page.keyboard.press('Escape');
  await search.waitFor({ state: 'detached' });

  await page.keyboard.press('Control+Backquote');
  await scansOver(3);
  await unlock(page);
  // Of the eight scans in this test (1, 2, 2 and 3) only the first has reached the cart.
  expect(await page.getByRole('button', { name: 'Qty Cola 350 ml' }).innerText()).toBe('1');
  expect((await shop.cloud.rows('customers')).length).toBe(customers);
});
