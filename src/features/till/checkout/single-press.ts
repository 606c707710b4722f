import type { MouseEvent } from 'react';
import { useReadingTime } from '#ui/index.ts';

/**
 * Each sheet's main button is where the previous sheet's was, and takes no press that was meant for that one: neither
 * the second half of a double tap, nor one that a slow till gets to only when this sheet is there.
 */
export function useSinglePress(press: () => void) {
  const readingTime = useReadingTime();
  return ({ detail, timeStamp }: MouseEvent) => {
    if (detail !== 2 && readingTime(timeStamp) >= 0) press();
  };
}
