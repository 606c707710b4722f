/*
 * Types into the kit's fields in a real browser and checks both the text shown and the value
 * handed on. Each test opens the kit page with just the group it needs, fields or choices. Keys,
 * wheel and touch are sent as real input, because grouping, carets and focus depend on each single
 * step.
 */
import { expect, test } from 'vitest';
import { useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

test('money is grouped while typed, keeps its caret and its decimal comma, and arrives in cents', async () => {
  const page = await kit.open('only=fields');
  const field = page.getByLabel('Received');
  await field.click();
  // The third decimal is dropped rather than rounded, so 1234.567 stays at 1,234.56.
  await page.keyboard.type('1234.567');
  expect(await field.inputValue()).toBe('1,234.56');
  await page.keyboard.press('Home');
  // The 9 regroups the text to 91,234.56. The caret must stay behind it, or the 8 would land
  // somewhere else than in 981,234.56.
  await page.keyboard.type('98');
  expect(await field.inputValue()).toBe('981,234.56');
  await page.getByText('98123456 cents').waitFor();

  await field.blur();
  // A comma before one or two last digits is read as the decimal sign, so 9,50 becomes 9.50;
  // before three digits it groups thousands, so 1,500 becomes 1,500.00. The text stays as typed
  // until the field is left.
  for (const [typed, shown, left] of [
    ['9,50', '9,50', '9.50'],
    ['1500,5', '1500,5', '1,500.50'],
    ['1,500', '1,500', '1,500.00'],
  ] as const) {
    // Over the amount that stands there, whose own commas are none of what is typed.
    await field.focus();
    await page.keyboard.type(typed);
    expect(await field.inputValue()).toBe(shown);
    await field.blur();
    expect(await field.inputValue()).toBe(left);
  }
  // An emptied field hands on no amount, which is not the same as zero.
  await field.fill('');
  await page.getByText('No cents').waitFor();
});

test('a part of a whole number is refused with the reason', async () => {
  const page = await kit.open('only=fields');
  const [terms, rice] = [page.getByLabel('Payment terms'), page.getByLabel('Quantity of rice')];
  // Both refuse 1.25, each in its own way: the quantity falls back to 2, while the payment terms
  // keep the typed text beside the reason.
  for (const field of [terms, rice]) {
    await field.click();
    await page.keyboard.type('1.25');
    await field.blur();
  }
  await page.getByText('Enter a whole number. rice stays at 2.').waitFor();
  expect(await rice.inputValue()).toBe('2');
  // Exact, because the message about the rice begins with the same words.
  const refusal = page.getByText('Enter a whole number', { exact: true });
  await refusal.waitFor();
  expect(await terms.inputValue()).toBe('1.25');
  // Here the comma is grouping, so 1,250 is a whole number and is left as 1250.
  await terms.fill('1,250');
  await terms.blur();
  await refusal.waitFor({ state: 'detached' });
  expect(await terms.inputValue()).toBe('1250');
});

test('a stepper counts exactly, holds its bounds, and Escape takes back what was typed', async () => {
  const page = await kit.open('only=fields');
  await page.getByLabel('Increase sugar').click();
  // In binary fractions 0.1 + 0.2 gives 0.30000000000000004, which must not reach the field.
  expect(await page.getByLabel('Quantity of sugar').inputValue()).toBe('0.3');

  const rice = page.getByLabel('Quantity of rice');
  // The rows build on each other. Escape and an empty entry go back to 2, ArrowUp counts from the
  // typed 7 and not from the 2, and 99 is cut to the upper bound of 12. That last value is why the
  // increase button is disabled below.
  for (const [typed, key, expected] of [
    ['7', 'Escape', '2'],
    ['', 'Enter', '2'],
    ['7', 'ArrowUp', '8'],
    ['99', 'Enter', '12'],
  ] as const) {
    await rice.fill(typed);
    await rice.press(key);
    expect(await rice.inputValue()).toBe(expected);
  }
  expect(await page.getByLabel('Increase rice').isDisabled()).toBe(true);
});

// A leading 0 gives way to +233, a number with + keeps its own country, and 00 is read as +.
test.each([
  ['0244812711', '+233244812711'],
  ['+2348031234567', '+2348031234567'],
  ['002348031234567', '+2348031234567'],
])('the phone number %s, typed key by key, is stored as %s', async (typed, stored) => {
  const page = await kit.open('only=fields');
  await page.getByLabel('Mobile number').pressSequentially(typed);
  await page.getByText(`Stored as ${stored}`, { exact: true }).waitFor();
});

test('one of 20,000 products, and several outlets, are chosen by keyboard', async () => {
  const page = await kit.open('only=fields');
  const product = page.getByRole('combobox', { name: 'Product' });
  await product.press('Enter');
  // The search box takes the focus a moment after the list opens; keys sent sooner would miss it.
  await page.locator('[placeholder^="Name, SKU"]:focus').waitFor();
  await page.keyboard.type('sku-119997', { delay: 100 });
  await page.keyboard.press('Enter');
  await expect.poll(() => product.textContent()).toBe('Sardines in oil 19997');

  const outlets = page.getByRole('combobox', { name: 'Sold at' });
  await outlets.press('Enter');
  await page.locator('[placeholder="Search"]:focus').waitFor();
  await page.keyboard.type('kej', { delay: 100 });
  await page.keyboard.press('Enter');
  // Escape closes the list without taking back the outlet that Enter has just added to Adum.
  await page.keyboard.press('Escape');
  await expect.poll(() => outlets.textContent()).toBe('Adum, Kejetia');
});

test('a passcode takes the keyboard, but not what is typed into a field', async () => {
  const page = await kit.open('only=fields');
  // Six places take the first six digits, the seventh is ignored, and Backspace leaves five. The 8
  // goes into a field, so the count must stay at five.
  await page.keyboard.type('1234567', { delay: 100 });
  await page.keyboard.press('Backspace');
  await page.getByLabel('Customer').pressSequentially('8');
  await page.getByLabel('5 of 6 digits').waitFor();
});

test('tags are added once, and a file of the wrong kind is refused', async () => {
  const page = await kit.open('only=fields');
  // The comma and the line break each finish a tag. The pattern ignores case, so a second
  // Wholesale in another spelling would show up as a third button.
  await page.getByLabel('Tags').pressSequentially('wholesale, Cold store\n');
  expect(await page.getByRole('button', { name: /^Remove (wholesale|cold)/i }).allTextContents()).toEqual([
    'Wholesale',
    'Cold store',
  ]);

  // The file is set without the browser's chooser and its filter, so the field itself has to
  // refuse it.
  await page
    .getByLabel('Photo', { exact: true })
    .setInputFiles({ name: 'prices.pdf', mimeType: 'application/pdf', buffer: Buffer.from('') });
  await page.getByText('prices.pdf is not a supported kind of file').waitFor();
});

test('choices that do not fit side by side are reached with the wheel, and still pressed', async () => {
  const page = await kit.open('only=choices');
  const strip = page.getByRole('radiogroup').last();
  // The wheel turns wherever the pointer is, so it has to be over the strip. A turn of 20
  // downwards must move it 20 sideways.
  await strip.hover();
  await page.mouse.wheel(0, 20);
  await expect.poll(() => strip.evaluate((box) => box.scrollLeft)).toBe(20);
  await strip.getByRole('radio').last().click();
  expect(await strip.getByRole('radio').last().isChecked()).toBe(true);
});

test('a finger drags and taps a slider, but not while it scrolls the page', async () => {
  const page = await kit.open('only=fields', { width: 390 });
  // Playwright's mouse sends no touches, so they go through the browser's own protocol.
  const screen = await page.context().newCDPSession(page);
  await screen.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  const slider = page.getByRole('slider');
  // Touches the slider at 70% of its width and moves on in three steps of dx and dy; with 0 and 0
  // it is a tap. The slider is brought back to the middle each time, since a swipe may have
  // scrolled the page.
  async function swipe(dx: number, dy: number) {
    await slider.evaluate((input) => input.scrollIntoView({ block: 'center' }));
    const box = (await slider.boundingBox())!;
    const at = (step: number) => [{ x: box.x + box.width * 0.7 + dx * step, y: box.y + 22 + dy * step }];
    await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0) });
    for (const step of [1, 2, 3])
      await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(step) });
    await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    return slider.inputValue();
  }
  const before = await slider.inputValue();
  // 6 px across and 75 px down is a scroll, so the value must not change.
  expect(await swipe(2, 25)).toBe(before);
  // Every poll swipes anew. 60 px to the right from 70% ends above 85, and the tap below brings
  // the value back under 80.
  await expect.poll(async () => Number(await swipe(20, 0))).toBeGreaterThan(85);
  await expect.poll(async () => Number(await swipe(0, 0))).toBeLessThan(80);
});

test('arrow keys move through tabs, segments and choices', async () => {
  const page = await kit.open('only=choices');
  // press() focuses the control first, so the arrow starts from there. It must choose the
  // neighbour and not merely focus it.
  await page.getByRole('tab', { name: 'Sales' }).press('ArrowRight');
  await page.getByRole('tab', { name: 'Payments', selected: true }).waitFor();
  await page.getByRole('radio', { name: 'Take now' }).press('ArrowLeft');
  await page.getByRole('radio', { name: 'Deliver later', checked: true }).waitFor();
});

test.each(['light', 'dark'])("a field's border stands out 3:1 from its ground when %s", async (theme) => {
  const page = await kit.open(`only=fields&theme=${theme}`);
  // The colours are read from the element around the input, which draws the border.
  const colours = await page.getByLabel('Payment terms').evaluate((field) => {
    const { borderTopColor, backgroundColor } = getComputedStyle(field.parentElement ?? field);
    return [borderTopColor, backgroundColor];
  });
  // Relative luminance as WCAG defines it, with the 0.05 already added, so that dividing two of
  // them gives the contrast. Grey 118, 118, 118 on white makes 1.05 / 0.231, about 4.5.
  const lights = colours.map((colour) => {
    const [r = 0, g = 0, b = 0] = (colour.match(/\d+/g) ?? []).map(
      (part) => ((Number(part) / 255 + 0.055) / 1.055) ** 2.4,
    );
    return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05;
  });
  // Larger over smaller, since the border is the darker colour in one theme and may be the lighter
  // in the other.
  expect(Math.max(...lights) / Math.min(...lights)).toBeGreaterThanOrEqual(3);
});
