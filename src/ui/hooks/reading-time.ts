import { afterFrame } from '#lib/async.ts';

let pressedAt = 0;
// A busy page hears of a key late, but with the key's own time.
globalThis.window?.addEventListener('keydown', ({ timeStamp }) => (pressedAt = timeStamp), true);

/**
 * For what has just been rendered. The answer tells for how many milliseconds it could be seen when the last key was
 * pressed: less than none if that key was meant for what stood there before, however late a slow device gets to it.
 */
export function watchReadingTime(): () => number {
  let drawnAt = Infinity;
  afterFrame(() => (drawnAt = Math.min(drawnAt, performance.now())));
  return () => pressedAt - drawnAt;
}
