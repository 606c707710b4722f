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

/** The place of the tile that an element stands in, in a grid whose lines have `data-index`. */
export function tileWith(element: Element | null, columns: number): number | undefined {
  const line = element?.closest('[data-index]');
  if (!line) return undefined;
  return (
    Number(line.getAttribute('data-index')) * columns + [...line.children].findIndex((tile) => tile.contains(element))
  );
}

/** What the focus goes to in a tile, if it is drawn. */
export const tileAt = (grid: Element, place: number, columns: number) =>
  grid
    .querySelector(`[data-index="${Math.floor(place / columns)}"]`)
    ?.children[place % columns]?.querySelector<HTMLElement>('[data-row]');

/** The same for tiles, in both directions. Returns the place of the tile that got the focus. */
export function walkTiles(event: KeyboardEvent, columns: number): number | undefined {
  const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: columns, ArrowUp: -columns }[event.key];
  const from = event.target instanceof Element ? tileWith(event.target, columns) : undefined;
  if (!step || from === undefined) return;
  event.preventDefault();
  const next = tileAt(event.currentTarget, from + step, columns);
  // Its neighbours are not drawn where it scrolled away: the first key brings it back.
  if (!next) (event.target as Element).scrollIntoView({ block: 'nearest' });
  next?.focus();
  return next ? from + step : undefined;
}
