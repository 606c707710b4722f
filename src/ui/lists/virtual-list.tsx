import {
  type Key,
  type KeyboardEvent,
  memo,
  type ReactNode,
  useCallback,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { afterFrame } from '#lib/async.ts';
import { clamp } from '#lib/values.ts';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { ListPlaceholder } from './placeholder.tsx';
import { tileAt, tileWith, walkRows, walkTiles } from './row-events.ts';
import { useVirtualRows, type VirtualRowsOptions } from './use-virtual-rows.ts';
import styles from './virtual-list.module.css';

export interface RowsProps<Row> extends Omit<VirtualRowsOptions, 'keptIndex'> {
  /** Missing while they load. */
  rows: readonly Row[] | null | undefined;
  /** The row's `id` by default. */
  keyExtractor?: (row: Row, index: number) => Key;
  /** A title, or an `EmptyState`. */
  empty?: ReactNode;
  label?: string;
  className?: string;
}

export const idOrIndex = (row: unknown, index: number): Key => (row as { id?: Key } | null)?.id ?? index;

export const lastKeyOf = <Row,>({ rows, keyExtractor = idOrIndex }: RowsProps<Row>): Key | undefined =>
  rows?.length ? keyExtractor(rows.at(-1) as Row, rows.length - 1) : undefined;

interface ListProps<Row> extends RowsProps<Row> {
  renderRow: (row: Row, index: number) => ReactNode;
  gap?: number;
}

interface VirtualListProps<Row> extends ListProps<Row>, Pick<VirtualRowsOptions, 'keptIndex'> {
  surface?: boolean;
}

interface DrawnProps<Row> {
  render: (row: Row, index: number, isStop?: boolean) => ReactNode;
  row: Row;
  index: number;
  isStop?: boolean;
}

/** Scrolling draws only the rows that come into view, not those that stay. */
export const Drawn = memo(<Row,>({ render, row, index, isStop }: DrawnProps<Row>) => render(row, index, isStop)) as <
  Row,
>(
  props: DrawnProps<Row>,
) => ReactNode;

/** A list of any length; `surface` puts it on white. It scrolls with the page, pane or sheet that it stands in. */
export function VirtualList<Row>(props: VirtualListProps<Row>) {
  const { rows, renderRow, keyExtractor = idOrIndex, empty, label, gap, surface, className } = props;
  const { listRef, indexes, measure, spaceBefore, spaceBetween, spaceAfter } = useVirtualRows(
    rows?.length ?? 0,
    props,
    lastKeyOf(props),
  );
  if (!rows?.length) return <ListPlaceholder loading={!rows} empty={empty} />;
  return (
    <ul
      ref={listRef}
      aria-label={label}
      className={cx(styles.list, surface && styles.surface, className)}
      style={{ paddingTop: spaceBefore, paddingBottom: spaceAfter }}
      onKeyDown={walkRows}
    >
      {indexes.map((index, at) => {
        const row = rows[index] as Row;
        return (
          <li
            key={keyExtractor(row, index)}
            ref={measure}
            data-index={index}
            aria-posinset={index + 1}
            aria-setsize={rows.length}
            style={{ paddingTop: gap && index > 0 ? gap : undefined, marginTop: spaceBetween(at) || undefined }}
          >
            <Drawn render={renderRow} row={row} index={index} />
          </li>
        );
      })}
    </ul>
  );
}

/** Whole lines of them. */
const TILES_AT_ONCE = 4;

interface GridProps<Row> extends Omit<ListProps<Row>, 'renderRow'> {
  /** Tab stops at one tile only, the arrow keys go on from there: controls of a tile without `isStop` take `tabIndex={-1}`. */
  renderRow: (row: Row, index: number, isStop?: boolean) => ReactNode;
  minColumnWidth?: number;
  maxColumns?: number;
}

interface Place {
  key: number;
  line: number;
}

/** The line that has the focus or a finger on it. */
function heldLineOf(list: HTMLElement | null): number | undefined {
  const held = list && [...list.children].find((line) => line.matches(':focus-within, :active'));
  return held ? Number(held.getAttribute('data-index')) : undefined;
}

/**
 * Gives the places of lines that scrolled away to those that come into view: other goods in a built tile are drawn
 * sooner than a new tile. The held line keeps its place, or a press that began on one thing would end on another, and Tab
 * would go on from nowhere.
 */
function usePlaces(lines: number[], lineCount: number, isScrolling: boolean, heldLine: number | undefined): Place[] {
  const places = useRef<Place[]>([]);
  const lastKey = useRef(0);
  const shown = new Set(lines);
  const free = places.current.filter(({ line }) => !shown.has(line));
  for (const { line } of places.current) shown.delete(line);
  const isHeld = ({ line }: Place) => line < lineCount && line === heldLine;
  const coming = [...shown];
  const moved = new Map<Place, Place | undefined>();
  for (const place of free) {
    if (isHeld(place)) continue;
    const line = coming.shift();
    if (line !== undefined) moved.set(place, { key: place.key, line });
    // While the list scrolls, a free place waits for the next line, which comes a moment later.
    else if (!isScrolling) moved.set(place, undefined);
  }
  if (moved.size > 0 || coming.length > 0) {
    const next = places.current.map((place) => (moved.has(place) ? moved.get(place) : place));
    places.current = next
      .filter((place) => place !== undefined)
      .concat(coming.map((line) => ({ key: ++lastKey.current, line })));
  }
  return places.current;
}

interface LineProps<Row> {
  id: string;
  line: number;
  columns: number;
  gap: number;
  rows: readonly Row[];
  /** Counts tiles. */
  stop: number | undefined;
  render: DrawnProps<Row>['render'];
  measure: ((element: HTMLElement | null) => void) | undefined;
}

/** Like `Drawn`: each step of scrolling brings one line, and concerns no other. */
const Line = memo(<Row,>({ id, line, columns, gap, rows, stop, render, measure }: LineProps<Row>) => {
  // biome-ignore lint/correctness/useExhaustiveDependencies: measured again as another line
  const ref = useCallback((element: HTMLElement | null) => measure?.(element), [measure, line]);
  return (
    <div
      id={id}
      ref={ref}
      data-index={line}
      className={styles.line}
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`, gap, paddingBottom: gap }}
    >
      {rows.slice(line * columns, (line + 1) * columns).map((row, column) => {
        const index = line * columns + column;
        // biome-ignore lint/suspicious/noArrayIndexKey: a tile stays when its line is given to other rows
        return <Drawn key={column} render={render} row={row} index={index} isStop={index === stop} />;
      })}
    </div>
  );
}) as <Row>(props: LineProps<Row>) => ReactNode;

/**
 * Tiles of any number and of one height, in as many columns as fit. `renderRow` draws one tile, and `scrollToIndex`
 * counts tiles.
 */
export function VirtualGrid<Row>(props: GridProps<Row>) {
  const { rows, renderRow, keyExtractor = idOrIndex, empty, label, className, onEndReached, scrollToIndex } = props;
  const { minColumnWidth = 160, maxColumns = 12, gap = 12, rowHeight = 190 } = props;
  const [boxRef, { width }] = useBoxSize();
  const columns = clamp(Math.floor((width + gap) / (minColumnWidth + gap)), 1, maxColumns);
  const lines = width > 0 ? Math.ceil((rows?.length ?? 0) / columns) : 0;
  const scrollToLine = scrollToIndex === undefined ? undefined : Math.floor(scrollToIndex / columns);
  const options = { rowHeight, onEndReached, scrollToIndex: scrollToLine, drawAllUpTo: 8, places: true };
  const drawn = useVirtualRows(lines, options, lastKeyOf(props));
  const { listRef, placesRef, indexes, measure, firstInView, isScrolling } = drawn;
  // A search changes every tile. The best finds stand at the top, and don't wait for the others: those follow after the
  // frame, and until then they show and add what they did before.
  const [otherRows, setOtherRows] = useState(rows);
  const catchUp = useEffectEvent(() => setOtherRows(rows));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the rows calls for it
  useLayoutEffect(() => afterFrame(catchUp), [rows]);
  const list = useRef<HTMLElement>(null);
  const heldLine = heldLineOf(list.current);
  const rowsFor = (line: number): readonly Row[] => {
    const isAtTop = line >= firstInView && line < firstInView + TILES_AT_ONCE / columns;
    // Where one is held, all change at once, or Enter could press what has moved away.
    const waits = heldLine === undefined && !isAtTop && otherRows?.[line * columns];
    return (waits && otherRows) || rows || [];
  };
  const places = usePlaces(indexes, lines, isScrolling, heldLine);
  const id = useId();
  const takeList = useCallback(
    (element: HTMLElement | null) => {
      list.current = element;
      listRef(element);
      placesRef(element);
    },
    [listRef, placesRef],
  );

  const [stop, setStop] = useState(0);
  // The tile may have scrolled away, and Tab must still find one.
  const line = indexes.find((line) => line >= firstInView);
  const stopLine = Math.floor(stop / columns);
  if (line !== undefined && !places.some((place) => place.line === stopLine)) setStop(line * columns);
  // A tile that was clicked has the focus too, but then the arrow keys are the screen's.
  const isWalking = useRef(false);
  function onKeyDown(event: KeyboardEvent): void {
    const place = isWalking.current ? walkTiles(event, columns) : undefined;
    if (place !== undefined) setStop(place);
  }

  const focused = useRef<Key>(undefined);
  const keyAt = (index: number) => {
    const row = rows?.[index];
    return row && keyExtractor(row, index);
  };
  // What another device adds or removes moves the rest along, and Enter must not press the neighbour.
  const followFocus = useEffectEvent(() => {
    const at = tileWith(document.activeElement, columns);
    if (at === undefined || !list.current?.contains(document.activeElement) || keyAt(at) === focused.current) return;
    const index = rows?.findIndex((row, index) => keyExtractor(row, index) === focused.current) ?? -1;
    const tile = index < 0 ? null : tileAt(list.current, index, columns);
    if (tile) tile.focus({ preventScroll: true });
    else (document.activeElement as HTMLElement).blur();
    if (tile && isWalking.current) setStop(index);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: either gives the tiles to other rows
  useLayoutEffect(() => followFocus(), [rows, columns]);

  if (!rows?.length) return <ListPlaceholder loading={!rows} empty={empty} />;
  const lastStop = Math.min(stop, rows.length - 1);
  return (
    <section
      ref={boxRef}
      aria-label={label}
      className={className}
      onFocus={({ target }) => {
        isWalking.current = target.matches(':focus-visible');
        focused.current = keyAt(tileWith(target, columns) ?? -1);
      }}
      onKeyDown={onKeyDown}
    >
      <div
        ref={takeList}
        className={styles.places}
        aria-owns={places
          .toSorted((a, b) => a.line - b.line)
          .map(({ key }) => id + key)
          .join(' ')}
      >
        {places.map(({ key, line }) => (
          <Line
            key={key}
            id={id + key}
            rows={rowsFor(line)}
            stop={line === Math.floor(lastStop / columns) ? lastStop : undefined}
            render={renderRow}
            line={line}
            columns={columns}
            gap={gap}
            measure={measure}
          />
        ))}
      </div>
    </section>
  );
}
