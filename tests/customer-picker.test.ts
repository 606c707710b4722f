/*
 * Tests the customer picker by itself on a kit page, without the rest of the app. Each test opens
 * a fresh page through one helper, which answers the phone check, loads the picker and opens it
 * from the customer button. What the picker chose is read back from the text of that same button.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { loadIntoKit, useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

async function openPicker(page: Page): Promise<void> {
  await page.locator('#customer').press('Enter');
  await page.getByRole('list', { name: 'Customers' }).waitFor();
}

async function open(query = '', size = {}): Promise<Page> {
  const page = await kit.open(`only=none${query}`, size);
  // The answer has to be in place before the picker loads. An empty object reports no duplicate,
  // so a new customer can be saved without a cloud.
  await page.route('**/sync/customers/check-phone', (route) => route.fulfill({ json: {} }));
  await loadIntoKit(page, 'customer-picker');
  await openPicker(page);
  return page;
}

/**
 * Returns the poll without its matcher, so that each caller adds the expected name and awaits it.
 */
const chosen = (page: Page) => expect.poll(() => page.locator('#customer').textContent());

test('a cashier finds a customer, and adds one, by keyboard alone', async () => {
  const page = await open();
  await page.keyboard.type('024 481 2717\n', { delay: 100 });
  await chosen(page).toBe('Kofi Asante');

  await openPicker(page);
  // Down, down and up end one step down from the start, so the choice shows that the arrow keys
  // move both ways.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter']) await page.keyboard.press(key);
  await chosen(page).toBe('Walk-in Customer');

  await openPicker(page);
  // The highlight is moved off the search first; typing must still reach the search, and Enter
  // must offer a new customer, not take the highlighted row.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('Abena Owusu\n', { delay: 100 });
  await page.getByRole('button', { name: 'Save customer' }).waitFor();
  await page.keyboard.type('02055\n', { delay: 100 });
  await page.getByText('Phone number is required (min 7 digits)').waitFor();
  // The refused 02055 stays in the field with the focus on it, so these digits complete it to
  // 0205550199, which is long enough.
  await page.keyboard.type('50199\n', { delay: 100 });
  await chosen(page).toBe('Abena Owusu');
});

test('what was typed outlives a slip of Escape, gives way to the next search, and goes with a choice', async () => {
  const page = await open();
  const search = page.getByRole('dialog').getByRole('searchbox');
  const phone = page.getByRole('textbox', { name: 'Phone' });
  await page.keyboard.type('Abena\n', { delay: 100 });
  await phone.fill('20555');
  await page.keyboard.press('Escape');
  await page.locator('#customer').press('Enter');
  // Escape closed both the form and the list, yet the name typed in one and the phone number typed
  // in the other must come back.
  expect(await search.inputValue()).toBe('Abena');
  await page.getByRole('button', { name: 'New customer' }).click();
  expect((await phone.inputValue()).replaceAll(' ', '')).toBe('20555');

  await page.keyboard.press('Escape');
  await page.locator('#customer').press('Enter');
  await search.waitFor();
  // The old search text is still there, and typing must replace it; added to its end it would read
  // Abenakofi and find nobody.
  await page.keyboard.type('kofi\n', { delay: 100 });
  await chosen(page).toBe('Kofi Asante');
  await openPicker(page);
  expect(await search.inputValue()).toBe('');
});

test('balances follow the ledger, and a long book is drawn only where it is seen', async () => {
  const page = await open();
  await page.getByText('Credit ₵22.00').waitFor();
  // Kofi starts with 2,200 cents of credit, so a debit of 252,275 leaves him owing 250,075, shown
  // as 2,500.75.
  await page.evaluate("app.recordCreditTransaction('kofi', 's', 252275, 'debit')");
  await page.getByText('Owes ₵2,500.75').waitFor();

  await page.getByText('Kofi Asante').hover();
  // Each poll turns the wheel again, since rows far down are not in the document until the list
  // has been scrolled near them.
  await expect
    .poll(() => page.mouse.wheel(0, 400).then(() => page.getByText(/Trader 11\d\d/).count()))
    .toBeGreaterThan(0);
  // Counts rows in the document, not rows in sight: the book holds over 1,100 traders, and drawing
  // them all would fail here.
  expect(await page.getByRole('dialog').getByRole('listitem').count()).toBeLessThan(40);
});
