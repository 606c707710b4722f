/*
 * Checks what floats above a page: sheets, questions, menus, popovers, tooltips and toasts. Most
 * tests open a layer by pressing its button, leave it by Escape, Back or a press outside, and then
 * count the visible layers and ask which element has the focus. The demo has a first and a second
 * page, and the label that names the current one reveals a Back that went further than the layer.
 * Fixed waits stand where Back needs them or where nothing is expected to change.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { useKitPage } from '#tests/kit-page.ts';
import { press } from '#tests/steps.ts';

const kit = useKitPage();

const layers = (page: Page) => page.locator(':is([role=dialog], [role=alertdialog], [role=menu]):visible').count();
const shownPage = (page: Page) => page.getByLabel('Page', { exact: true }).textContent();
/**
 * Names the focused element by its label, then its text, then its aria-label. A field has no text
 * of its own, so the label must come first; `||` also passes over the empty text of a button that
 * shows only an icon.
 */
const focused = (page: Page) =>
  page.evaluate(() => {
    const element = document.activeElement as HTMLInputElement;
    return element.labels?.[0]?.textContent ?? (element.textContent || element.ariaLabel);
  });

/** Waits first: a Back right after something opened is ignored. */
async function back(page: Page) {
  await page.waitForTimeout(200);
  // Only asks for the step and returns, without waiting for a navigation that a layer may use up.
  await page.evaluate(() => history.back());
}

/** In the page: until what has just opened can be seen. A press before that was meant for something else. */
const isSeen = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

/**
 * The keys appear in the test titles, and "backdrop" is also compared by name below, so renaming
 * one changes which cases run.
 */
const WAYS_OUT = {
  Escape: (page: Page) => page.keyboard.press('Escape'),
  Back: back,
  backdrop: (page: Page) => page.evaluate(isSeen).then(() => page.mouse.click(5, 5)),
};

/**
 * Starts one page deep, so a Back that slips past a layer shows up as "first".
 */
async function openOnSecondPage() {
  const page = await kit.open('only=layers');
  await press(page, 'Another page');
  return page;
}

test.each(Object.entries(WAYS_OUT))('%s closes what floats and gives the focus back', async (way, leave) => {
  const page = await openOnSecondPage();
  // Confirm is not tried with a press on the backdrop, and below the focus is not checked after a
  // popover is left that way.
  for (const opener of ['Sheet', 'Action sheet', 'Menu', 'Popover', ...(way === 'backdrop' ? [] : ['Confirm'])]) {
    await press(page, opener);
    await expect.poll(() => layers(page), { message: opener }).toBe(1);
    await leave(page);
    await expect.poll(() => layers(page), { message: opener }).toBe(0);
    if (way !== 'backdrop' || opener !== 'Popover') await expect.poll(() => focused(page)).toBe(opener);
  }
  // After all those rounds the page is unchanged, so no way out has used up a step of the page's
  // own history.
  expect(await shownPage(page)).toBe('second');
});

test.each(Object.entries(WAYS_OUT))('%s closes only the top layer, and never a busy one', async (_, leave) => {
  const page = await openOnSecondPage();
  await press(page, 'Sheet');
  // Each opener lies inside the sheet and adds a second layer. Going from 2 to 1 shows that the
  // sheet below stayed open.
  for (const opener of [page.getByRole('combobox', { name: 'Town' }), page.getByRole('button', { name: 'Discard' })]) {
    await opener.click();
    await expect.poll(() => layers(page)).toBe(2);
    await leave(page);
    await expect.poll(() => layers(page)).toBe(1);
  }

  // The switch makes the sheet busy. Two attempts follow, and then a fixed wait, since a count of
  // 1 would be true at once and polling for it would prove nothing.
  await page.getByRole('switch').check();
  await leave(page);
  await leave(page);
  await page.waitForTimeout(200);
  expect([await layers(page), await shownPage(page)]).toEqual([1, 'second']);

  await page.getByRole('switch').uncheck();
  await leave(page);
  await expect.poll(() => layers(page)).toBe(0);
});

test('a press that was made before a sheet could be seen does not close it, however late it is heard', async () => {
  const page = await kit.open('only=layers');
  // Taken before the sheet opens, in seconds as the protocol wants it. The press is sent only
  // after the sheet can be seen but carries this older time, so the sheet must judge by when it
  // was made and not by when it arrived.
  const timestamp = Date.now() / 1000;
  await press(page, 'Sheet');
  await page.evaluate(isSeen);
  const device = await page.context().newCDPSession(page);
  const late = { x: 5, y: 5, button: 'left', clickCount: 1, timestamp } as const;
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await device.send('Input.dispatchMouseEvent', { ...late, type });
  expect(await layers(page)).toBe(1);
  await page.mouse.click(5, 5);
  await expect.poll(() => layers(page)).toBe(0);
});

test('closed dialogs cost no presses of Back', async () => {
  const page = await openOnSecondPage();
  // Were each closed sheet to leave a step in the history, four presses of Back would be needed
  // here; one must do.
  for (let round = 0; round < 3; round++) {
    await press(page, 'Sheet');
    await press(page, 'Close dialog');
  }
  await back(page);
  await expect.poll(() => shownPage(page)).toBe('first');
});

test('a sheet keeps the focus, is sent by Enter, and Back retraces where it led', async () => {
  const page = await openOnSecondPage();
  await press(page, 'Sheet');
  await expect.poll(() => focused(page)).toBe('Name');
  await page.keyboard.type('Efua');
  // Six Tabs lead from Name through the sheet and round to Name again, so the focus never gets
  // out. `toEqual` is needed because one entry is a matcher and not plain text.
  for (const next of ['Town', expect.stringContaining('Busy'), 'Discard', 'Save', 'Close dialog', 'Name']) {
    await page.keyboard.press('Tab');
    await expect.poll(() => focused(page)).toEqual(next);
  }
  // The round ended in the Name field, so this Enter is pressed in a field and must send the form.
  await page.keyboard.press('Enter');
  await page.getByRole('status').getByText('Saved Efua').waitFor();

  // Back must go from the saved page straight to the second one, without the sheet in between.
  for (const expected of ['saved', 'second', 'first']) {
    await expect.poll(() => shownPage(page)).toBe(expected);
    if (expected !== 'first') await back(page);
  }
});

test('a stray Enter answers no question; a pressed answer does', async () => {
  const page = await kit.open('only=layers');
  await press(page, 'Sheet');
  await press(page, 'Discard');
  // The focus has to be on the question itself and not on one of its buttons, or Enter would press
  // that button.
  await page.locator('[role=alertdialog]:focus').waitFor();
  await page.keyboard.press('Enter');
  expect(await layers(page)).toBe(2);
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  // The answer closes the question and the sheet under it, so the count falls from 2 to 0.
  await expect.poll(() => layers(page)).toBe(0);
});

test.each([
  [390, 'at the bottom'],
  [768, 'in the middle'],
])('at %i px a question stands %s', async (width, place) => {
  const page = await kit.open('only=layers');
  await page.setViewportSize({ width, height: 800 });
  await press(page, 'Sheet');
  await press(page, 'Discard');
  async function placeOfAlert() {
    // While there is no box both values are 0, which gives "elsewhere" and keeps the poll going.
    // In the 800 px window, a box 200 high is in the middle at y 300 and at the bottom at y 600.
    const { y = 0, height = 0 } = (await page.getByRole('alertdialog').boundingBox()) ?? {};
    if (Math.abs(y + height / 2 - 400) < 1) return 'in the middle';
    return Math.abs(y + height - 800) < 1 ? 'at the bottom' : 'elsewhere';
  }
  await expect.poll(placeOfAlert).toBe(place);
});

test('a phone keyboard covers neither the field nor the button of a sheet', async () => {
  const page = await kit.open('only=layers', { width: 390, height: 800 });
  await page.evaluate(() => {
    // No real keyboard rises here, so the viewport is replaced by an object whose height the test
    // can set. This must happen before the sheet opens, so that the sheet listens to the
    // replacement.
    const view = Object.assign(new EventTarget(), { scale: 1, offsetTop: 0, height: innerHeight });
    Object.defineProperty(window, 'visualViewport', { value: view });
  });
  await press(page, 'Sheet');
  await page.evaluate(() => {
    // Leaves 420 of the 800 px visible, and the event tells the listeners, as a plain object
    // announces nothing by itself.
    Object.assign(window.visualViewport!, { height: 420 }).dispatchEvent(new Event('resize'));
  });
  for (const name of ['Name', 'Save']) {
    const control = page.getByRole('dialog').getByLabel(name).or(page.getByRole('button', { name }));
    // The sheet is still rising at first.
    await expect
      .poll(async () => {
        const { y = 0, height = 0 } = (await control.boundingBox()) ?? {};
        return [y > 0, y + height < 420];
      })
      .toEqual([true, true]);
  }
});

test('a menu works by keyboard, and a pressed tooltip leaves by itself', async () => {
  const page = await kit.open('only=layers');
  await page.getByRole('button', { name: 'Menu' }).press('Enter');
  await expect.poll(() => focused(page)).toBe('Print receipt');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByText('Finish this payment first.').waitFor();

  // A bare click event moves no pointer, so the tooltip comes from the press alone and cannot be
  // held open by hovering.
  await page.getByRole('button', { name: 'Pause sale' }).dispatchEvent('click');
  await page.getByRole('tooltip').waitFor();
  await page.getByRole('tooltip').waitFor({ state: 'hidden' });
});

test("a toast leaves a footer's button free", async () => {
  const page = await kit.open('only=layers');
  await page.evaluate(() => {
    // Assigning text to `style` sets the whole inline style. The attribute added next marks this
    // 90 px bar as a footer.
    const foot = Object.assign(document.createElement('div'), { style: 'position:fixed;inset:auto 0 0;height:90px' });
    foot.dataset.foot = 'line';
    document.body.append(foot);
  });
  await press(page, 'Error');
  const bottomOf = (toast: Element) => toast.getBoundingClientRect().bottom;
  const toast = page.getByRole('status').getByRole('button', { name: 'The receipt was not printed.' });
  // The toast must end at 810 or higher. The sum counts on a window 900 px high.
  await expect.poll(() => toast.evaluate(bottomOf)).toBeLessThanOrEqual(900 - 90);
});
