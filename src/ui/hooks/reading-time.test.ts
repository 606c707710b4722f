// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { watchReadingTime } from './reading-time.ts';

test('a key that was pressed before something could be seen is known by its own time, however late it is heard', async () => {
  const tooSoon = performance.now();
  const readingTime = watchReadingTime();
  // Gives the key a time of its own; `readingTime` without an argument then goes by the last key
  // heard.
  const readWhenPressedAt = (timeStamp: number) => {
    window.dispatchEvent(Object.defineProperty(new Event('keydown'), 'timeStamp', { value: timeStamp }));
    return readingTime();
  };
  expect(readWhenPressedAt(performance.now())).toBe(-Infinity);
  await expect.poll(() => readWhenPressedAt(performance.now())).toBeGreaterThan(0);
  // Heard last, yet pressed before the first frame was seen, so the result is below zero.
  expect(readWhenPressedAt(tooSoon)).toBeLessThan(0);
});
