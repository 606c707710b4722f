import type { KeyboardEvent, MouseEvent } from 'react';

const CONTROLS = 'button, a, input, label, select, textarea, [role="checkbox"], [role="switch"]';

/**
 * A row is pressed anywhere, except on a control of its own or in a dialog that one of them opened.
 * For the keyboard and screen readers its name is a button, marked `data-row`.
 */
export function isRowPress({ target, currentTarget }: MouseEvent): boolean {
  if (!(target instanceof Element) || !currentTarget.contains(target)) return false;
  const control = target.closest(CONTROLS);
  return !control || control.hasAttribute('data-row') || !currentTarget.contains(control);
}

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** The arrow keys walk from row to row. */
export function walkRows(event: KeyboardEvent): void {
  const step = STEPS[event.key];
  if (!step) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-row]')];
  const index = rows.indexOf(event.target as HTMLElement);
  if (index < 0) return;
  event.preventDefault();
  rows[index + step]?.focus();
}

/** The same for tiles, in both directions. Returns the place of the tile that got the focus. */
export function walkTiles(event: KeyboardEvent, columns: number): number | undefined {
  const { target } = event;
  const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: columns, ArrowUp: -columns }[event.key];
  const line = target instanceof Element && target.closest('[data-index]');
  if (!step || !line) return;
  event.preventDefault();
  const column = [...line.children].findIndex((tile) => tile.contains(target));
  const place = Number(line.getAttribute('data-index')) * columns + column + step;
  const nextLine = event.currentTarget.querySelector(`[data-index="${Math.floor(place / columns)}"]`);
  const next = nextLine?.children[place % columns]?.querySelector<HTMLElement>('[data-row]');
  next?.focus();
  return next ? place : undefined;
}
