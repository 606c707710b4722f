// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { keepLatePresses } from './late-press.ts';

test('a press that was meant for a button that has gone by itself does not count on what lies there', async () => {
  let isHeard = false;
  document.body.addEventListener('click', () => (isHeard = true));
  // Tells whether a click gets as far as the body. `detail` is 1 because 0 would pass for a key
  // press, which is let through wherever it lands.
  const counts = (clientX: number, laterMs = 0) => {
    isHeard = false;
    const click = new MouseEvent('click', { bubbles: true, clientX, clientY: 20, detail: 1 });
    document.body.dispatchEvent(Object.defineProperty(click, 'timeStamp', { value: performance.now() + laterMs }));
    return isHeard;
  };
  const button = document.createElement('button');
  // The button covers 100 to 150 across and 0 to 40 down, so 120 hits it and 20 misses.
  button.getBoundingClientRect = () => new DOMRect(100, 0, 50, 40);
  keepLatePresses(button)();
  expect([counts(120), counts(20)]).toEqual([false, true]);

  // The reading time starts at the second frame. The click 600 ms on ends the listening, so it
  // comes last.
  const nextFrame = () => new Promise(requestAnimationFrame);
  for (let frame = 0; frame < 3; frame++) await nextFrame();
  // While a finger is on its way, and once the button is seen to have gone.
  expect([counts(120, 200), counts(20, 200), counts(120, 600)]).toEqual([false, true, true]);
});
