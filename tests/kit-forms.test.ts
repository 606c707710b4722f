// Forms, the wizard and the working table, by keyboard in a real browser.

import { expect, test } from 'vitest';
import { useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

/**
 * Runs in the page and names the focused field by its aria-label or else by its label's text.
 */
const FOCUSED = 'document.activeElement.ariaLabel ?? document.activeElement.labels?.[0].textContent';

test('a form leads to what is wrong, reads a date day first, and asks before it is left', async () => {
  const page = await kit.open('only=forms');
  const form = page.getByRole('region', { name: 'A form' });
  // Saving an empty form must put the focus on the first field that is wrong. Each Enter after
  // that saves again and leads on to the next one.
  await form.getByRole('button', { name: 'Save invoice' }).click();
  await expect.poll(() => page.evaluate(FOCUSED)).toBe('Invoice number');
  await page.keyboard.type('7\n');
  await expect.poll(() => page.evaluate(FOCUSED)).toBe('Invoice amount');
  await page.keyboard.type('25\n');
  await expect.poll(() => page.evaluate(FOCUSED)).toBe('Due on');
  // 31 February 2026 has the right shape but is no day, so it is refused.
  await page.keyboard.type('310226\n', { delay: 100 });
  await form.getByText('Enter a date as DD/MM/YYYY').waitFor();

  // The unsaved answers are guarded on both ways out, the form's own button and the browser's
  // Back.
  await form.getByRole('button', { name: 'Go back' }).click();
  await page.getByRole('button', { name: 'Stay' }).click();
  await page.evaluate(() => history.back());
  await page.getByRole('button', { name: 'Stay' }).click();
  await form.getByLabel('Due on').fill('');
  // 030426 is 3 April, handed on as 2026-04-03; read month first it would be 4 March.
  await form.getByLabel('Due on').pressSequentially('030426\n', { delay: 100 });
  await page.getByText('25.00 due on 2026-04-03').waitFor();
  expect(await form.getByLabel('Due on').inputValue()).toBe('03/04/2026');
  await form.locator('[type=date]').fill('2026-12-01');
  expect(await form.getByLabel('Due on').inputValue()).toBe('01/12/2026');
});

test('a wizard goes forward only through Next, and back with its answers kept', async () => {
  const page = await kit.open('only=forms');
  const wizard = page.getByRole('region', { name: 'A wizard' });
  // A step ahead can't be opened from the list, while About, already answered, can be gone back to
  // below.
  expect(await wizard.getByRole('button', { name: 'Stock' }).isDisabled()).toBe(true);
  await wizard.getByLabel('Product name').pressSequentially('Shito\n', { delay: 100 });
  await expect.poll(() => page.evaluate(FOCUSED)).toBe('Selling price');
  await page.keyboard.type('12\n');
  await wizard.getByRole('heading', { name: 'Stock' }).waitFor();
  await wizard.getByRole('button', { name: 'About' }).click();
  expect(await wizard.getByLabel('Product name').inputValue()).toBe('Shito');
});

test.each([1366, 390])('at %i px, "Select all" also ticks the rows of a folded group', async (width) => {
  const page = await kit.open('only=tables', { width });
  const group = page.getByRole('button', { name: 'Perfumed rice 3', exact: true });
  const rice = page.getByRole('checkbox', { name: 'Select Perfumed rice' });
  // Folding takes the three rows out of the page, so Select all has to mark them by the data and
  // not by the boxes that are drawn. Unfolding then shows all three ticked.
  await group.click();
  expect(await rice.count()).toBe(0);
  await page.getByRole('checkbox', { name: 'Select all' }).check();
  await group.click();
  expect(await rice.and(page.locator(':checked')).count()).toBe(3);
});

test('the keys walk the cells of a long table, past the rows that were drawn at first', async () => {
  const page = await kit.open('only=tables');
  await page.getByLabel('Sardines in oil 1 Cost', { exact: true }).click();
  await page.keyboard.press('ArrowRight');
  // Starts in row 1. Even rows are reached with ArrowDown and odd ones with Enter, and each must
  // be in the page before the key is pressed, as rows further down are drawn only on the way.
  for (let row = 2; row <= 50; row++) {
    await page.getByLabel(new RegExp(` ${row} Sell`)).waitFor({ state: 'attached' });
    await page.keyboard.press(row % 2 ? 'Enter' : 'ArrowDown');
  }
  await page.keyboard.type('9.50');
  // Once something is typed, ArrowLeft moves the caret within the text. The focus therefore stays
  // in row 50, and 9.50 stays as typed.
  await page.keyboard.press('ArrowLeft');
  expect(await page.evaluate(FOCUSED)).toBe('Perfumed rice 50 Sell');
  expect(await page.locator(':focus').inputValue()).toBe('9.50');
});
