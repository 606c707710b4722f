import { type KeyboardEvent, useRef } from 'react';

/** An Enter that comes this soon was pressed before the notice could be read. */
const UNREAD_MS = 400;

/** The one button of a notice has the focus, so that Enter presses it. */
export function useOnlyAnswer() {
  const ref = useRef<HTMLButtonElement>(null);
  const focusedAt = useRef(0);
  return {
    ref,
    onFocus() {
      focusedAt.current = performance.now();
    },
    onKeyDown(event: KeyboardEvent) {
      const isUnread = event.repeat || performance.now() - focusedAt.current < UNREAD_MS;
      if (event.key === 'Enter' && isUnread) event.preventDefault();
    },
  };
}
