// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import './second-press.ts';

/**
 * The `detail` of the two clicks. A mouse counts them up, but both taps of a finger say 1, so
 * there the time and the distance have to tell.
 */
const HALVES = { mouse: [1, 2], touch: [1, 1] } as const;

/** How many of two quick presses count. `between` them it says what the second hits, so many pixels on. */
function countPresses(between: (pressed: Element) => Element, pointerType: keyof typeof HALVES, apart = 0): number {
  // Two paragraphs make two boxes: the second button shares one with the first, "Receive" has its
  // own.
  document.body.innerHTML = '<p><button>Ship 2</button><button>−</button></p><p><button>Receive</button></p>';
  // A click on no control clears the first press that an earlier run left in the module.
  document.body.dispatchEvent(new MouseEvent('click', { detail: 1 }));
  let heard = 0;
  document.body.onclick = () => heard++;
  let target = document.querySelector('button') as Element;
  for (const [half, detail] of HALVES[pointerType].entries()) {
    target.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType }));
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, detail, clientX: half * apart }));
    target = between(target);
  }
  return heard;
}

/**
 * In the other paragraph, so outside the box of the first press.
 */
const other = () => document.querySelector('p + p button') as Element;
/**
 * Names are compared without their figures: "Ship 3" still means "Ship 2", "Receive" does not.
 */
const renamed = (name: string) => (pressed: Element) => {
  pressed.textContent = name;
  return pressed;
};

test.each([
  ['counts on the button that took the first', (pressed: Element) => pressed, 2],
  ['counts where that only counts along', renamed('Ship 3'), 2],
  ['counts beside it, in the same box', () => document.querySelector('button + button') as Element, 2],
  ['does not count on a button that has come there', other, 1],
  ['does not count on the same button once it does something else', renamed('Receive'), 1],
])('the second half of a double press %s', (_, between, times) => {
  expect([countPresses(between, 'mouse'), countPresses(between, 'touch')]).toEqual([times, times]);
});

// The second tap lands 60 px on, beyond the 20 px that count as near.
test('two quick taps at two places both count', () => expect(countPresses(other, 'touch', 60)).toBe(2));
