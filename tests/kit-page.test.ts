// What must hold for every part of the kit, checked on the page that shows them all.

import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

/**
 * Axe runs only the rules that carry one of these tags, so its best-practice rules are left out.
 */
const WCAG_AA: axe.RunOptions = {
  runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
  // Wants every visible word in a control's name, where ours say the whole amount for a short one, or omit a count.
  rules: { 'label-content-name-mismatch': { enabled: false } },
};

/**
 * Measuring too early would judge fallback fonts and a half-drawn page. The two nested frames make
 * sure that one has been drawn in full.
 */
async function openSettled(query: string, width: number): Promise<Page> {
  const page = await kit.open(query, { width });
  await page.evaluate(async () => {
    await document.fonts.ready;
    await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  });
  return page;
}

/** axe passes over words on a gradient or under a pseudo-element, and the kit's fills and touch areas are just those. */
function flattenFills(): void {
  // A single pixel is enough: the browser itself parses and blends the colours, and the result is
  // read back.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
  // Transitions are off so that a new background applies at once and axe does not read a shade
  // halfway.
  document.head.insertAdjacentHTML(
    'beforeend',
    '<style>*, ::before { transition: none !important } ::after { content: none !important }</style>',
  );
  for (const element of document.querySelectorAll<HTMLElement>('body *')) {
    const { backgroundImage, backgroundColor } = getComputedStyle(element);
    // Matches only a gradient that is really one flat colour: the second stop, if present, must
    // repeat the first, as in `linear-gradient(rgb(1, 2, 3), rgb(1, 2, 3))`. A true blend of two
    // colours is left as it is.
    const shade = /^linear-gradient\((rgba?\([^)]+\))[^,]*(, \1[^,]*)?\)(, none)?$/.exec(backgroundImage)?.[1];
    if (!shade) continue;
    // Without clearing, a translucent fill would mix with the colour of the element before it.
    canvas.clearRect(0, 0, 1, 1);
    // Painted in CSS order, the background colour first and the gradient over it. Half-transparent
    // black on white comes out as a solid mid grey.
    for (const color of [backgroundColor, shade]) {
      canvas.fillStyle = color;
      canvas.fillRect(0, 0, 1, 1);
    }
    const [red, green, blue, alpha] = canvas.getImageData(0, 0, 1, 1).data;
    // The canvas gives alpha from 0 to 255 and CSS wants 0 to 1. Setting the shorthand also
    // removes the gradient.
    element.style.background = `rgba(${red}, ${green}, ${blue}, ${alpha! / 255})`;
  }
}

async function violationsOf(page: Page): Promise<string[]> {
  // Done anew on each call, since a layer opened after the last one brings fills that are not flat
  // yet.
  await page.evaluate(flattenFills);
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate<axe.AxeResults>(`axe.run(${JSON.stringify(WCAG_AA)})`);
  // Gives one line for each failing element, so a failed comparison with the empty list shows what
  // to look at.
  return violations.flatMap(({ id, nodes }) =>
    nodes.map((node) => `${id}: ${node.html.slice(0, 140)} ${node.any[0]?.message}`),
  );
}

test.each([
  ['light', 1366],
  ['dark', 1366],
  ['dark', 820],
  ['light', 390],
])('the %s theme at %i px meets WCAG AA', async (theme, width) => {
  expect(await violationsOf(await openSettled(`theme=${theme}`, width))).toEqual([]);
});

test.each([
  ['light', 1366],
  ['dark', 390],
])('what floats meets WCAG AA in the %s theme at %i px', async (theme, width) => {
  const page = await openSettled(`only=layers&theme=${theme}`, width);
  await page.addStyleTag({ content: '* { animation: none !important }' });
  // Collected over all the layers and compared once at the end, so one run reports every fault.
  const found: string[] = [];
  async function inspect(name: string, shown: string) {
    await page.locator(shown).waitFor();
    found.push(...(await violationsOf(page)).map((violation) => `${name}: ${violation}`));
  }
  // The name must match exactly, or "Sheet" would also find "Action sheet" and "Side sheet".
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

  for (const toast of ['Success', 'Info', 'Warning', 'Error']) {
    await press(toast);
    await inspect(toast, '[role=status] > button');
  }
  const layer = ':is([role=dialog], [role=alertdialog], [role=menu], [role=tooltip]):visible';
  for (const opener of ['Confirm', 'Action sheet', 'Menu', 'Popover', 'Side sheet']) {
    await press(opener);
    await inspect(opener, layer);
    await page.keyboard.press('Escape');
    // The old layer has to be gone first, or the next inspection could find it instead of the new
    // one.
    await page.locator(layer).waitFor({ state: 'hidden' });
  }
  // Comes last because the select is opened on top of the sheet and neither is closed again.
  await press('Sheet');
  await inspect('Sheet', layer);
  await page.getByRole('combobox', { name: 'Town' }).click();
  await inspect('Select', '[role=listbox]');
  expect(found).toEqual([]);
});

/** By what a finger would hit, since many controls are drawn smaller than they are touched. */
function smallTargets(): string[] {
  const controls = document.querySelectorAll<HTMLElement>(
    'button, a, input, select, textarea, [role="tab"], [role="radio"]',
  );
  return [...controls].flatMap((control) => {
    const usable =
      control.checkVisibility({ visibilityProperty: true }) &&
      !control.matches(':disabled, [aria-hidden="true"], [inert] *');
    // A press on a label works its control, so a small box inside a large label is measured by the
    // label.
    const target = control.closest('label') ?? control;
    const { width, height } = target.getBoundingClientRect();
    // Large boxes pass without probing, with half a pixel allowed for rounding. Inputs at most 1
    // px wide are skipped.
    if (!usable || width <= 1 || Math.min(width, height) >= 43.5) return [];
    // `elementFromPoint` finds nothing outside the window, so the target is brought to the middle
    // and its position measured again.
    target.scrollIntoView({ block: 'center', inline: 'center' });
    const box = target.getBoundingClientRect();
    // Walks from the centre one pixel at a time until something else is hit, 44 at most. A 24 px
    // icon with a 44 px touch area gives about 22 each way and passes; without that area it gives
    // about 12 and is reported.
    const reach = (dx: number, dy: number) => {
      let px = 0;
      const hits = () =>
        target.contains(document.elementFromPoint(box.x + width / 2 + dx * px, box.y + height / 2 + dy * px));
      while (px < 44 && hits()) px++;
      return px;
    };
    const across = reach(1, 0) + reach(-1, 0);
    const down = reach(0, 1) + reach(0, -1);
    return Math.min(across, down) >= 44
      ? []
      : [`${across} x ${down}: ${control.ariaLabel ?? control.textContent} .${control.className}`];
  });
}

test.each([
  ['comfortable', 390],
  ['compact', 390],
  ['comfortable', 820],
])('every control can be touched on 44 px with %s text at %i px', async (text, width) => {
  const page = await openSettled(`text=${text}`, width);
  expect(await page.evaluate(smallTargets)).toEqual([]);
});

/** Words that reach past the window's edge, unless they stand in a strip or table that is made to scroll or end in an ellipsis. */
function wordsOutOfSight(): string[] {
  const found: string[] = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const range = document.createRange();
    // Measures the words themselves, which can reach further than the box of their parent.
    range.selectNode(walker.currentNode);
    const { left, right } = range.getBoundingClientRect();
    let parent = walker.currentNode.parentElement;
    if ((left >= -1 && right <= innerWidth + 1) || !parent?.checkVisibility({ visibilityProperty: true })) continue;
    const intended = (element: Element) => {
      const style = getComputedStyle(element);
      // The scroller of a whole page sets `overscroll-behavior-y` to contain and must not excuse
      // the words in it, so only one left at auto counts as a strip.
      const strip = style.overflowX === 'auto' && style.overscrollBehaviorY === 'auto';
      return strip || style.textOverflow === 'ellipsis' || element.matches('.sr');
    };
    // Climbs until some ancestor explains the overflow; running out of ancestors means that none
    // does.
    while (parent && !intended(parent)) parent = parent.parentElement;
    if (!parent) found.push(walker.currentNode.textContent!);
  }
  return found;
}

test.each([390, 820])('the largest text fits a window of %i px', async (width) => {
  const page = await openSettled('text=huge', width);
  expect(await page.evaluate(wordsOutOfSight)).toEqual([]);
  // Looks at the boxes that the check above does not excuse, the document and the page scrollers,
  // for sideways scrolling of more than 1 px.
  const scrollingSideways = await page.evaluate(() =>
    [...document.querySelectorAll('*')]
      .filter((box) => box === document.documentElement || getComputedStyle(box).overscrollBehaviorY === 'contain')
      .filter((box) => box.scrollWidth > box.clientWidth + 1)
      .map((box) => `${box.scrollWidth} px: ${box.textContent.slice(0, 40)}`),
  );
  expect(scrollingSideways).toEqual([]);
});
