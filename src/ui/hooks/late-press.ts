import { watchReadingTime } from './reading-time.ts';

/** So long after something has gone or come, a finger that is on its way there can't be held back. */
const HOLD_BACK_MS = 500;

/**
 * The `ref` of a button that may go by itself. A press that was meant for it does not count on what lies there then;
 * everywhere else each press does.
 */
export function keepLatePresses(button: HTMLElement | null) {
  return (): void => {
    if (!button) return;
    const { left, right, top, bottom } = button.getBoundingClientRect();
    const readingTime = watchReadingTime();
    const listening = new AbortController();
    function drop(event: MouseEvent): void {
      const { clientX: x, clientY: y, detail } = event;
      // A key presses what has the focus, wherever that is.
      const isThere = detail > 0 && x >= left && x <= right && y >= top && y <= bottom;
      if (readingTime(event.timeStamp) >= HOLD_BACK_MS) listening.abort();
      else if (isThere) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
    }
    window.addEventListener('click', drop, { capture: true, signal: listening.signal });
  };
}

/** The `ref` of buttons that fold out among others: a press that comes at once was meant for what lay there before. */
export function letPressPass(buttons: HTMLElement | null): void {
  buttons?.animate({ pointerEvents: ['none', 'none'] }, HOLD_BACK_MS);
}
