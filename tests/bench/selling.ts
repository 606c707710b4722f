// What a cashier does all day.
import type { Page } from 'playwright-core';
import { finishSale, openPayment, payCash } from '#tests/steps.ts';
import { type Figure, ofTries } from './report.ts';
import type { Rig } from './rig.ts';
import { timeOfCommit, timeOfEvent, timeReaction, untilQuiet } from './stopwatch.ts';

/**
 * Plays a cashier's work on the page and turns the measured times into figures. Searching and
 * tapping wait for text on the page to change, cash sales wait for a database commit, and
 * scrolling measures the gaps between frames. Searching and tapping clear the search field when
 * done, so that what follows starts from the unfiltered goods.
 */
const GRID = '[aria-label=Products]';
const CART = 'aside[aria-label=Cart]';

/** Words as they are typed. Each text finds other goods than the one before it. */
const SEARCHES = [
  ['v', 'vo', 'volta s', 'volta so', 'volta soa'],
  ['r', 'ri'],
  ['odo', 'odo m', 'odo mal'],
  ['t', 'to', 'tom'],
  ['GR-0001'],
  ['sika r', 'sika ri'],
  ['l', 'lo'],
  ['60310000001'],
  ['m', 'mi', 'milk 4'],
];
/** One after the other they fill the cart with 50 lines, and the last puts more into it. */
const SHELVES = ['', 'asempa', 'gye', 'kente', 'odo', 'sika'];
const TAPS = 10;
const SALES = 9;
/**
 * 240 steps of 60 pixels cover 14,400 pixels, if the list is that long.
 */
const SCROLL = { frames: 240, pixels: 60 };
/** Longer than one frame of a 60 Hz screen, with room for the clock's jitter. */
const LATE_FRAME_MS = 25;
/** Nobody's fingers are faster. */
const BETWEEN_PRESSES_MS = 200;
/** A finger rests on the glass, and the page has answered its coming when it goes. */
const PRESS_MS = 80;

const product = (page: Page, place: number) => page.locator(`${GRID} article > button:first-child`).nth(place);

const searchField = (page: Page) => page.getByRole('searchbox', { name: 'Search products' });

export async function searching({ page }: Rig): Promise<Figure[]> {
  const field = searchField(page);
  const timeSearch = async (text: string) => {
    await page.waitForTimeout(BETWEEN_PRESSES_MS);
    return timeReaction(page, 'input', GRID, () => field.fill(text));
  };
  const [newWords, nextLetters]: [number[], number[]] = [[], []];
  // The first text of each row counts as a new word, the others as next letters: 'v' goes to the
  // one list, 'vo' to 'volta soa' to the other. A row with a single text adds no next letter.
  for (const [word = '', ...longer] of SEARCHES) {
    newWords.push(await timeSearch(word));
    for (const text of longer) nextLetters.push(await timeSearch(text));
  }
  await field.fill('');
  await field.blur();
  return [
    ofTries('Product search, next letter to goods', nextLetters, 16, 45),
    ofTries('Product search, new word to goods', newWords, 25, 100),
  ];
}

export async function lateFrames(page: Page, list: string, what: string): Promise<Figure> {
  const gaps = await page.locator(list).evaluate(async (list, { frames, pixels }) => {
    const scrolls = (box: Element) =>
      box.scrollHeight > box.clientHeight && /auto|scroll/.test(getComputedStyle(box).overflowY);
    let scroller: Element = list;
    // The list itself may not be what scrolls, so this climbs to the nearest ancestor that does,
    // or ends at the root element.
    while (scroller.parentElement && !scrolls(scroller)) scroller = scroller.parentElement;
    const gaps = [];
    // One frame is awaited before the loop to give the first gap a starting point, so 240 gaps
    // need 241 frames.
    for (let last = await new Promise(requestAnimationFrame); gaps.length < frames; ) {
      scroller.scrollTop += pixels;
      const now = await new Promise(requestAnimationFrame);
      gaps.push(now - last);
      last = now;
    }
    // A position still at 0 means that nothing moved, and the even frames of a standing page would
    // pass for a good result.
    if (scroller.scrollTop === 0) throw new Error('The goods did not scroll');
    scroller.scrollTop = 0;
    return gaps;
  }, SCROLL);
  // With 6 of 240 gaps above 25 ms, the figure is 2.5 %.
  const late = gaps.filter((gap) => gap > LATE_FRAME_MS).length;
  const note = `${late} of ${gaps.length}, longest ${Math.round(Math.max(...gaps))} ms; drawn without a graphics card`;
  return { what, value: (100 * late) / gaps.length, unit: '%', note };
}

export async function scrolling({ page }: Rig): Promise<Figure[]> {
  return [{ ...(await lateFrames(page, GRID, 'Late frames while scrolling')), target: 0, slowTarget: 3 }];
}

export async function tapping({ page }: Rig): Promise<Figure[]> {
  const field = searchField(page);
  const rounds: number[][] = [];
  for (const shelf of SHELVES) {
    await field.fill(shelf);
    await field.blur();
    const times = [];
    for (let place = 0; place < TAPS; place++) {
      await page.waitForTimeout(BETWEEN_PRESSES_MS);
      // The click event comes only when the finger lifts, after the 80 ms of the press.
      times.push(await timeReaction(page, 'click', CART, () => product(page, place).click({ delay: PRESS_MS })));
    }
    rounds.push(times);
  }
  await field.fill('');
  await field.blur();
  await payCash(page);
  // Only the first and last rounds are reported: the first starts the cart, the last finds it
  // filled by the five shelves of ten taps before it. The rounds between only add lines.
  return [
    ofTries('Tap to the changed cart', rounds.at(0) ?? [], 16, 50),
    ofTries('Tap to the changed cart, 50 lines in it', rounds.at(-1) ?? [], 16, 50),
  ];
}

export async function cashSales({ page }: Rig): Promise<Figure[]> {
  const times = [];
  for (let sale = 0; sale < SALES; sale++) {
    // Neighbouring sales share goods: sale 0 takes places 0 to 2, sale 8 takes places 8 to 10, so
    // eleven products must be on show.
    for (const place of [0, 1, 2]) await product(page, sale + place).click();
    await openPayment(page);
    // What opening the payment sets off must not run into the timed press.
    await untilQuiet(page);
    await page.getByRole('button', { name: 'Complete sale' }).click();
    const pressed = await timeOfEvent(page, 'click');
    // Both times are on the page's clock, and `pressed` goes along so that an earlier sale's
    // insert is not taken for this one.
    times.push((await timeOfCommit(page, 'INSERT INTO transactions', pressed)) - pressed);
    await finishSale(page);
  }
  return [ofTries('Cash sale, press to safely on disk', times, 16, 45)];
}
