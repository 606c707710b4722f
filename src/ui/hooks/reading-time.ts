import { useLayoutEffect, useRef } from 'react';

let lastKeyAt = 0;
// A busy page hears of a key late, but with the key's own time.
globalThis.window?.addEventListener('keydown', ({ timeStamp }) => (lastKeyAt = timeStamp), true);

/**
 * For how many milliseconds something could be seen when the last key, or the event of the given time, was pressed.
 * Less than none if the press was meant for what stood there before, however late a slow device gets to it.
 */
type ReadingTime = (pressedAt?: number) => number;

/** Of what has just been rendered. */
export function watchReadingTime(): ReadingTime {
  let seenFrom = Infinity;
  // The first frame is on the screen when the next one begins.
  requestAnimationFrame(() => requestAnimationFrame(() => (seenFrom = performance.now())));
  return (pressedAt = lastKeyAt) => pressedAt - seenFrom;
}

/** Of the component that calls it. */
export function useReadingTime(): ReadingTime {
  const watched = useRef<ReadingTime>(() => -Infinity);
  useLayoutEffect(() => {
    watched.current = watchReadingTime();
  }, []);
  return (pressedAt) => watched.current(pressedAt);
}
