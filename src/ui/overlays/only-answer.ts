import { type KeyboardEvent, useRef } from 'react';
import { watchReadingTime } from '../hooks/reading-time.ts';

/** An Enter that comes this soon was pressed before the notice could be read. */
const UNREAD_MS = 400;

/** The one button of a notice has the focus, so that Enter presses it. */
export function useOnlyAnswer() {
  const ref = useRef<HTMLButtonElement>(null);
  const readingTime = useRef<() => number>(() => 0);
  return {
    ref,
    onFocus() {
      readingTime.current = watchReadingTime();
    },
    onKeyDown(event: KeyboardEvent) {
      const isUnread = event.repeat || readingTime.current() < UNREAD_MS;
      if (event.key === 'Enter' && isUnread) event.preventDefault();
    },
  };
}
