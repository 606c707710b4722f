import type { ComponentProps, KeyboardEvent } from 'react';
import styles from './cell-input.module.css';

interface CellInputProps extends Omit<ComponentProps<'input'>, 'onChange' | 'className'> {
  /** For screen readers: the row and the column, as "Cola crate cost". */
  label: string;
  /** The text as typed; the screen parses it. */
  value: string;
  onChange(text: string): void;
  state?: 'unchanged' | 'changed' | 'cleared' | 'invalid';
}

const cellsIn = (element: Element | null): HTMLInputElement[] => [
  ...(element?.querySelectorAll<HTMLInputElement>('[data-cell]:enabled') ?? []),
];

function neighbourOf(cell: HTMLInputElement, key: string): HTMLInputElement | undefined {
  const row = cell.closest('[data-index]');
  const inRow = cellsIn(row);
  const place = inRow.indexOf(cell);
  // Sideways only from the edge of the text, so that the caret can still be moved.
  if (key === 'ArrowLeft') return cell.selectionStart === 0 ? inRow[place - 1] : undefined;
  if (key === 'ArrowRight') return cell.selectionEnd === cell.value.length ? inRow[place + 1] : undefined;
  if (!['ArrowUp', 'ArrowDown', 'Enter'].includes(key)) return undefined;
  const step = key === 'ArrowUp' ? 'previousElementSibling' : 'nextElementSibling';
  for (let other = row?.[step]; other; other = other[step]) {
    const cells = cellsIn(other);
    if (cells.length > 0) return cells[place] ?? cells.at(-1);
  }
  return undefined;
}

function walkCells(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.shiftKey || event.ctrlKey || event.altKey || event.metaKey) return;
  const next = neighbourOf(event.currentTarget, event.key);
  // Enter in the last cell must not submit a form around the table.
  if (next || event.key === 'Enter') event.preventDefault();
  next?.focus({ preventScroll: true });
  next?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** A cell of a `DataTable` to type into. The arrow keys and Enter move between such cells, as in a spreadsheet. */
export function CellInput({ label, state, onChange, ...input }: CellInputProps) {
  return (
    <input
      inputMode="decimal"
      autoComplete="off"
      enterKeyHint="next"
      {...input}
      data-cell={state ?? 'unchanged'}
      aria-label={label}
      aria-invalid={state === 'invalid' || undefined}
      className={styles.cell}
      onChange={(event) => onChange(event.target.value)}
      onFocus={(event) => {
        event.target.select();
        input.onFocus?.(event);
      }}
      onKeyDown={(event) => {
        input.onKeyDown?.(event);
        if (!event.defaultPrevented) walkCells(event);
      }}
    />
  );
}
