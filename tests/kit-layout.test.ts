/*
 * Drives the kit's demo page in a browser and checks how its layouts behave at several widths:
 * long tables, split panes, action strips, lists, amounts and pull to refresh. A test opens the
 * page through the shared `kit` with a query that picks what is shown, finds one layout by its
 * region name, then acts on it with the mouse, keys or touch. Results are mostly polled, because
 * scrolling and drawing finish some time after the action that caused them.
 */
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

/**
 * Several layouts stand on the same page and hold the same product names, so a search that does
 * not start from one region can match a neighbour's row.
 */
const frameOf = (page: Page, name: string) => page.getByRole('region', { name });

/**
 * Drags from the centre of the handle to a point `dx`, `dy` away from it, with the button held for
 * the whole way.
 */
async function dragBy(page: Page, handle: Locator, dx: number, dy: number) {
  await handle.hover();
  // Measured after the hover, because hovering may scroll the handle into view and a box taken
  // earlier would be out of date.
  const box = (await handle.boundingBox())!;
  await page.mouse.down();
  // Four moves instead of one jump let the page see a drag in progress: with `dx` at -40 the
  // pointer passes -10, -20 and -30 first.
  await page.mouse.move(box.x + box.width / 2 + dx, box.y + box.height / 2 + dy, { steps: 4 });
  await page.mouse.up();
}

const scrollToEnd = (frame: Locator) =>
  frame.evaluate((element) => {
    // Every div is pushed, so the caller need not know which one scrolls; one with nothing to
    // scroll simply stays at 0.
    for (const box of element.querySelectorAll('div')) box.scrollTop = box.scrollHeight;
  });

test.each([
  ['Look something up', 1366],
  ['Look something up', 390],
  ['Work through many things', 1366],
  ['Settle one thing', 1366],
  ['Settle one thing', 390],
])('"%s" at %i px reaches the last of 20,000 rows with few elements', async (name, width) => {
  const frame = frameOf(await kit.open('only=pages', { width }), name);
  await frame.getByText('Sardines in oil 1', { exact: true }).waitFor();
  // Each poll scrolls again before it counts, since the last row is in the page only once the list
  // has drawn its end.
  await expect.poll(() => scrollToEnd(frame).then(() => frame.getByText('Perfumed rice 20000').count())).toBe(1);
  // One element per row would already make 20,000, so this limit holds only while rows out of view
  // are left out of the page.
  expect(await frame.locator('*').count()).toBeLessThan(700);
});

test('a table sorts, hides a column, keeps its head in view and is walked with the keys', async () => {
  const page = await kit.open('only=pages');
  const frame = frameOf(page, 'Look something up');
  // Looked up anew at each use, so after a sort it reads whichever row now has index 0.
  const firstRow = frame.locator('tr[data-index="0"]');
  await frame.getByRole('button', { name: 'Selling price' }).click();
  await expect.poll(() => firstRow.textContent()).toContain('₵454.00');
  await frame.getByRole('button', { name: 'Name' }).click();
  await expect.poll(() => firstRow.textContent()).toContain('Bathing soap 6NP');

  await firstRow.getByRole('button').focus();
  // Two steps down from index 0 reach index 2, so Enter must act on that row and not on the one
  // that was focused first.
  for (let i = 0; i < 2; i++) await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('status').getByText('Bathing soap 18').first().waitFor();

  await frame.getByRole('button', { name: 'Columns' }).click();
  await page.getByRole('checkbox', { name: 'SKU' }).click();
  await page.keyboard.press('Escape');
  // Compares the whole list, so the order of the remaining columns is checked along with the
  // missing one.
  expect(await frame.locator('th').allTextContents()).toEqual(['Name', 'Status', 'Stock', 'Selling price']);

  await scrollToEnd(frame);
  const [head, box] = await Promise.all([frame.locator('th').first().boundingBox(), frame.boundingBox()]);
  // With 0 digits the two tops may differ by less than half a pixel.
  expect(head!.y).toBeCloseTo(box!.y, 0);

  // Typed while the table stands at its far end: the single match must be drawn although the old
  // scroll offset lies far beyond it.
  await frame.getByRole('searchbox').fill('rice 19994');
  await expect.poll(() => frame.locator('tbody tr').count()).toBe(1);
});

test('a table too wide for its page keeps its head in view and over its columns', async () => {
  const frame = frameOf(await kit.open('only=pages', { width: 820 }), 'Compare many figures');
  await expect.poll(() => scrollToEnd(frame).then(() => frame.getByText('Perfumed rice 20000').count())).toBe(1);
  const head = frame.getByRole('columnheader', { name: 'Dec' });
  const cell = frame.getByRole('cell').last();
  expect((await head.boundingBox())!.y).toBeCloseTo((await frame.boundingBox())!.y, 0);

  const lefts = () => Promise.all([head, cell].map(async (box) => (await box.boundingBox())!.x));
  // Only the head's left edge is kept. Holding the cell to the same number later proves that it
  // still stands under its head.
  const [start] = (await lefts()) as [number];
  // Scrolling either part must carry the other along. The offsets count from the left end and do
  // not add up: from a start of 900, both edges go to 600 and then to 780.
  for (const [part, offset] of [
    ['tbody', 300],
    ['thead', 120],
  ] as const) {
    await frame.locator(part).evaluate((box, left) => box.scrollTo({ left }), offset);
    await expect.poll(lefts).toEqual([start - offset, start - offset]);
  }
});

test('the last field of a form and the last row of a page can be scrolled clear of the floating bar', async () => {
  const page = await kit.open('only=pages', { width: 390 });
  // The layouts learn the bar's height from this property, so setting it is enough to make them
  // leave room.
  await page.addStyleTag({ content: ':root { --floating-bar: 88px }' });
  for (const [name, last] of [
    ['Look something up', 'Perfumed rice 20000'],
    ['Change a setting', 'Receipt footer'],
  ] as const) {
    const frame = frameOf(page, name);
    // Gives the distance from the bottom of the last item to the bottom of its frame. A frame
    // ending at 800 with an item ending at 700 gives 100, which clears the 88 px bar.
    const roomBelow = async () => {
      await scrollToEnd(frame);
      const [box, end] = await Promise.all([
        frame.boundingBox(),
        frame.getByText(last).or(frame.getByLabel(last)).last().boundingBox({ timeout: 500 }),
      ]);
      return box!.y + box!.height - end!.y - end!.height;
    };
    await expect.poll(roomBelow, { message: name }).toBeGreaterThan(88);
  }
});

test('the first record opens by itself where it has room; a turn of the phone loses nothing typed in it', async () => {
  const page = await kit.open('only=pages');
  const field = frameOf(page, 'Leaf through records').getByLabel('What was agreed');
  const turnTo = (width: number) => page.setViewportSize({ width, height: 800 });
  // Nothing has been pressed yet, so the field can show only if a record opened by itself.
  await field.waitFor();
  await turnTo(390);
  await field.waitFor({ state: 'hidden' });
  await turnTo(844);
  await field.fill('Friday');
  // The value can be read from a hidden field too, so at both widths this asks that the field is
  // still in the page with its text.
  for (const width of [390, 844]) {
    await turnTo(width);
    await expect.poll(() => field.inputValue()).toBe('Friday');
  }
  // Its neighbours hold 20,000 rows each, and what scrolls them changes with the width.
  expect(await page.locator('*').count()).toBeLessThan(5000);
});

test('the divider keeps both panes usable, is remembered, and resets on a double click', async () => {
  const page = await kit.open('only=pages');
  const divider = page.getByRole('separator', { name: 'Resize list and detail' });
  const share = () => divider.getAttribute('aria-valuenow');
  await dragBy(page, divider, -600, 0);
  await expect.poll(share).toBe('19');
  // A reload clears everything the page held in memory, so the share must have been stored
  // elsewhere.
  await page.reload();
  await expect.poll(share).toBe('19');
  await divider.dblclick();
  await expect.poll(share).toBe('50');
  // One key press moves the divider by two: 50 becomes 52. The attribute is text, hence the quoted
  // numbers.
  await divider.press('ArrowRight');
  await expect.poll(share).toBe('52');
});

test('on a phone the actions fold, a dragged strip presses nothing, and Back closes the panel', async () => {
  const page = await kit.open('only=pages', { width: 390 });
  await page.getByRole('button', { name: 'More actions' }).click();
  await expect
    .poll(() => page.getByRole('menuitem').allTextContents())
    .toEqual(['Filters (2)', 'Add product', 'CSV', 'PDF']);
  await page.getByRole('menuitem', { name: 'CSV' }).click();

  const frame = frameOf(page, 'Work through many things');
  const strip = frame.getByRole('group', { name: 'Shelves' });
  const offset = () => strip.evaluate((element) => Math.round(element.scrollLeft));
  // The drag starts and ends with the button down on a strip full of buttons. It must scroll by
  // exactly 40 and leave "All" pressed, so the release may not count as a click.
  await dragBy(page, strip.getByRole('button', { name: 'Rice and grains' }), -40, 0);
  expect([await offset(), await strip.getByRole('button', { pressed: true }).textContent()]).toEqual([40, 'All']);
  // The pointer still rests on the strip, and a vertical turn of the wheel must move it sideways:
  // 40 + 30 = 70.
  await page.mouse.wheel(0, 30);
  await expect.poll(offset).toBe(70);
  // A plain click right after the drag must work again.
  await strip.getByRole('button', { name: 'Tins' }).click();
  expect(await strip.getByRole('button', { pressed: true }).textContent()).toBe('Tins');

  const next = frame.getByRole('button', { name: 'Send out' });
  await frame.getByRole('button', { name: 'Curry powder 3' }).click();
  await next.waitFor();
  // A Back in a layer's first moment is taken as meant for the one before.
  await page.waitForTimeout(200);
  await page.goBack();
  await next.waitFor({ state: 'hidden' });
});

test('a row tells a press from a long press and from a press on its own button', async () => {
  const page = await kit.open('only=lists');
  const said = (text: string) => page.getByText(text, { exact: true }).first();
  await page.getByRole('button', { name: 'Print the order' }).click();
  await said('Printed').waitFor();
  // Held for 900 ms to count as a long press. The zero checked below covers both this release and
  // the earlier press on the row's own button.
  await page.getByRole('button', { name: 'Hold this row' }).click({ delay: 900 });
  await said('Held').waitFor();
  expect(await said('Pressed').count()).toBe(0);
  await page.getByText('Packed').click();
  await said('Pressed').waitFor();
});

test('rows are reordered by dragging and by keys, and stop at either end', async () => {
  const page = await kit.open('only=lists');
  const order = () => page.locator('ol', { hasText: 'Pallet' }).locator('b').allTextContents();
  const pallet = page.getByRole('button', { name: 'Reorder Pallet' });
  await dragBy(page, pallet, 0, -250);
  await expect.poll(order).toEqual(['Pallet', 'Bottle', 'Pack', 'Crate']);
  await pallet.focus();
  // From the top, ArrowUp must do nothing. Three of the four ArrowDown presses then bring the row
  // to the end and the fourth must do nothing. The keys go to the page, so the handle has to keep
  // the focus while its row moves.
  for (const key of ['ArrowUp', ...Array(4).fill('ArrowDown')]) await page.keyboard.press(key);
  await expect.poll(order).toEqual(['Bottle', 'Pack', 'Crate', 'Pallet']);
});

test('a picture whose copy on the device is broken is fetched again', async () => {
  const picture = (await kit.open('only=lists')).getByRole('img', { name: 'Fetched again' });
  await picture.evaluate((image) => image.scrollIntoView());
  await expect.poll(() => picture.getAttribute('src')).toContain('svg');
});

test('an amount is short only while it does not fit, and a press shows it whole without opening the row', async () => {
  const page = await kit.open('only=lists', { width: 340 });
  // The button bears the whole amount as its name even while its text is short. It exists only as
  // long as the amount is shortened, which is why it must be gone at 700 px.
  const amount = page.getByRole('button', { name: '₵1,291,921,000.00', exact: true });
  await amount.click();
  await expect.poll(() => page.getByRole('tooltip').textContent()).toBe('₵1,291,921,000.00');
  expect(await page.getByText('Opened').count()).toBe(0);
  await page.getByRole('tooltip').waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 700, height: 900 });
  await amount.waitFor({ state: 'detached' });
});

test('a long pull refreshes, a short one does not', async () => {
  const page = await kit.open('only=pages', { width: 390 });
  // Playwright's own touchscreen can only tap, so the pull is sent through the browser's debugging
  // protocol.
  const screen = await page.context().newCDPSession(page);
  const spinner = page.getByRole('status', { name: 'Refreshing' });
  async function pull(distance: number) {
    await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: 200, y: 500 }] });
    // The finger goes down in steps of 20 px: a pull of 60 sends moves to 520, 540 and 560.
    for (let down = 20; down <= distance; down += 20) {
      await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x: 200, y: 500 + down }] });
    }
    await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  }
  await pull(60);
  expect(await spinner.count()).toBe(0);
  // The wait begins together with the pull, because the spinner may have come and gone by the time
  // the finger is lifted.
  await Promise.all([spinner.waitFor(), pull(200)]);
  await spinner.waitFor({ state: 'detached' });
});
