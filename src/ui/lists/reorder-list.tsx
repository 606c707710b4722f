/*
 * Lets the rows of a list be moved by a handle, with the pointer or the arrow keys. Pressing the
 * handle measures all rows once; while the pointer moves, only its travel changes, and the rows
 * are shifted by CSS without touching their order. On release the target place is computed and the
 * new array goes to the parent, which owns the order and must pass it back as `rows`. Arrow keys
 * take the same last step directly.
 */
import { type Key, type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { clamp } from '#lib/values.ts';
import { IconButton } from '../controls/icon-button.tsx';
import { cx } from '../cx.ts';
import styles from './reorder-list.module.css';

/**
 * Used for the CSS gap and for the shift of the passed rows; the two must agree, or rows would
 * land beside their final place.
 */
const GAP_PX = 8;
const KEY_STEPS: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

interface Drag {
  from: number;
  startY: number;
  travel: number;
  /** Where the rows stood when it began. */
  boxes: DOMRect[];
}

interface ReorderListProps<Row> {
  rows: readonly Row[];
  keyExtractor: (row: Row) => Key;
  /** What a screen reader calls the row. */
  nameOf: (row: Row) => string;
  renderRow: (row: Row, index: number) => ReactNode;
  onReorder: (rows: Row[]) => void;
}

/** A row has taken another's place once its leading edge is past that one's middle. */
function targetOf({ from, travel, boxes }: Drag): number {
  const { top, bottom } = boxes[from] as DOMRect;
  const edge = travel + (travel > 0 ? bottom : top);
  // The count of other rows whose middle lies above the edge is the new index. With rows 40 high
  // at 0, 48 and 96, dragging the first by 30 puts its bottom at 70, past the middle at 68 but not
  // 116: index 1.
  return boxes.filter((box, index) => index !== from && box.top + box.height / 2 < edge).length;
}

/** Rows that are put in order by their handles: by dragging, or with the arrow keys. */
export function ReorderList<Row>(props: ReorderListProps<Row>) {
  const { rows, keyExtractor, nameOf, renderRow, onReorder } = props;
  const [drag, setDrag] = useState<Drag | null>(null);
  const [announcement, setAnnouncement] = useState('');
  const allowed = (index: number) => clamp(index, 0, rows.length - 1);

  function move(from: number, to: number) {
    if (from === to) return;
    const row = rows[from] as Row;
    // The row is taken out first, so `to` counts in the shortened list. `toSpliced` copies, which
    // leaves the parent's array untouched.
    onReorder(rows.toSpliced(from, 1).toSpliced(to, 0, row));
    setAnnouncement(`${nameOf(row)} is now ${to + 1} of ${rows.length}`);
  }

  function shiftOf(index: number): number {
    if (!drag) return 0;
    const { from, travel, boxes } = drag;
    if (index === from) return travel;
    const to = allowed(targetOf(drag));
    const passed = index >= Math.min(from, to) && index <= Math.max(from, to);
    // Passed rows make room against the direction of the drag: from 0 to 2 with a row 40 high,
    // rows 1 and 2 move by -48.
    return passed ? Math.sign(from - to) * ((boxes[from]?.height ?? 0) + GAP_PX) : 0;
  }

  const handleOf = (from: number) => ({
    onPointerDown({ currentTarget, pointerId, clientY, button }: PointerEvent) {
      if (button !== 0) return;
      // With the pointer captured, moves and the release still reach this handle when the pointer
      // has left it.
      currentTarget.setPointerCapture(pointerId);
      // Measured before the drag is set, while no row is shifted yet.
      const boxes = [...(currentTarget.closest('ol')?.children ?? [])].map((item) => item.getBoundingClientRect());
      setDrag({ from, startY: clientY, travel: 0, boxes });
    },
    // Without a drag the state stays null, so mere hovering does nothing.
    onPointerMove: ({ clientY }: PointerEvent) => setDrag((last) => last && { ...last, travel: clientY - last.startY }),
    onPointerUp({ clientY }: PointerEvent) {
      if (drag) move(from, allowed(targetOf({ ...drag, travel: clientY - drag.startY })));
      setDrag(null);
    },
    onPointerCancel: () => setDrag(null),
    // Or dragging down at the top of a page would pull to refresh.
    onTouchStart: (event: { stopPropagation(): void }) => event.stopPropagation(),
    onKeyDown(event: KeyboardEvent) {
      const step = KEY_STEPS[event.key];
      if (!step) return;
      // Keeps the arrow key from scrolling the page, also at either end, where the clamped place
      // equals the old one and `move` returns at once.
      event.preventDefault();
      move(from, allowed(from + step));
    },
  });

  return (
    <div className={styles.frame}>
      <ol className={cx(styles.list, drag && styles.moving)} style={{ gap: GAP_PX }}>
        {rows.map((row, index) => (
          <li
            key={keyExtractor(row)}
            className={cx(styles.item, drag?.from === index && styles.held)}
            style={drag ? { translate: `0 ${shiftOf(index)}px` } : undefined}
          >
            <IconButton
              icon="reorder-three-outline"
              label={`Reorder ${nameOf(row)}`}
              title="Drag to reorder"
              className={styles.handle}
              {...handleOf(index)}
            />
            <div className={styles.content}>{renderRow(row, index)}</div>
          </li>
        ))}
      </ol>
      <span className="sr" aria-live="polite">
        {announcement}
      </span>
    </div>
  );
}
