/*
 * Draws rows as a table, or as cards where the table does not fit. `DataTable` measures its place,
 * sorts and groups the rows, slips the expansion in, and hands the same lines and keys to `Table`
 * or `Cards`. The sort and the folded groups live in `DataTable`, so they last when the layout
 * switches between the two. The string keys from `keyOf` tie together selection, expansion and
 * drawing.
 */
import {
  type CSSProperties,
  type ReactNode,
  type UIEvent,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { sumBy } from '#lib/values.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { useResponsive } from '../hooks/use-responsive.ts';
import { reveal } from '../hooks/use-reveal.ts';
import { useTypeScale } from '../theme/text-size.ts';
import styles from './data-table.module.css';
import { KeyValueList } from './key-value.tsx';
import { ListPlaceholder } from './placeholder.tsx';
import { isRowPress, walkRows } from './row-events.ts';
import { type Column, cellContent, columnWidths, nextSort, type Sort, sortRows } from './table-columns.ts';
import { GroupHead, type Groups, groupedLines, type Line, RowExpansion } from './table-groups.ts';
import { GroupTitle, type Selection, Tick, withKeys } from './table-parts.tsx';
import { useVirtualRows } from './use-virtual-rows.ts';
import { Drawn, idOrIndex, lastKeyOf, type RowsProps, VirtualList } from './virtual-list.tsx';

const STANDARD_TEXT_PX = 16;
/** From this text size on, a table that is too wide for its place reads better as cards, whatever it holds. */
const LARGE_TEXT_SCALE = 1.5;
const TICK_COLUMN_PX = 48;
const FRAME_PX = 2;

interface DataTableProps<Row> extends RowsProps<Row> {
  columns: readonly Column<Row>[];
  /** The keys of the columns to show; all by default. See `ColumnPicker`. */
  visibleColumns?: readonly string[];
  /** `list` is a table that is the page: no frame, and its head on the ground. */
  variant?: 'framed' | 'list';
  /** The cell that names the row becomes its button, so it holds no control. */
  onRowPress?: (row: Row) => void;
  /**
   * Compared with the key as a string, so a row whose extracted key is the number 7 is selected by
   * "7".
   */
  selectedKey?: string | null;
  /** Opens under the row of `selectedKey`. */
  expansion?: ReactNode;
  emptyTitle?: string;
  /** With these two the rows come sorted, as from a query; without them the table sorts. */
  sort?: Sort;
  /**
   * Its presence decides who sorts: a `sort` given without it is ignored.
   */
  onSortChange?: (sort: Sort) => void;
  /** Below 768 px and wherever the table is too wide for its place: a `ListRow` or a card for each row. */
  renderCard?: (row: Row) => ReactNode;
  /** Says when the cards show, in place of the window's width. */
  asCards?: boolean;
  /** A checkbox on each row, and one for all. */
  selection?: Selection<Row>;
  groups?: Groups<Row>;
}

/** The rows in the order shown, with the heads of their groups between them. */
interface LinesProps<Row> extends DataTableProps<Row> {
  /**
   * Null or undefined when there are no rows yet, which shows as loading; an empty array shows the
   * empty text.
   */
  lines: readonly Line<Row>[] | null | undefined;
  keyOf(line: Line<Row>, index: number): string;
  onFold?: (head: GroupHead) => void;
  /** The checkbox for all rows, folded ones too. */
  tickAll: ReactNode;
}

/** The columns that there is room for, and how wide each of them is. */
function useTracks<Row>({ columns, visibleColumns, selection, variant }: DataTableProps<Row>) {
  const [boxRef, { width: outerWidth }] = useBoxSize();
  // The frame takes its pixels from the measured box, so a framed box of 802 px leaves 800 for the
  // columns.
  const width = Math.max(0, outerWidth - (variant === 'list' ? 0 : FRAME_PX));
  // Never below 1, so small text does not shrink the minimum widths. At 24 px it is 1.5, which
  // already counts as large text.
  const textScale = Math.max(1, useTypeScale().md / STANDARD_TEXT_PX);
  // A width of 0 lets every `hideBelow` pass, so a box without a measured width hides nothing for
  // lack of room. The limits grow with the text: a `hideBelow` of 600 asks for 900 px at a scale
  // of 1.5.
  const shown = useMemo(
    () =>
      columns.filter(
        ({ key, hideBelow = 0 }) =>
          (visibleColumns?.includes(key) ?? true) && (width || Infinity) >= hideBelow * textScale,
      ),
    [columns, visibleColumns, width, textScale],
  );
  const tickWidth = selection ? TICK_COLUMN_PX * textScale : 0;
  const widths = columnWidths(shown, width - tickWidth, textScale);
  // The tick column counts too: in 800 px, columns of 760 and a tick column of 48 make 808, which
  // is too wide. A width of 0 never is.
  const tooWide = width > 0 && sumBy(widths, (px) => px) + tickWidth > width;
  return { boxRef, shown, tickWidth, widths, tooWide, isLargeText: textScale >= LARGE_TEXT_SCALE };
}

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { rows, groups, selection, renderCard, onRowPress, onSortChange, emptyTitle = 'No rows' } = props;
  const { keyExtractor = idOrIndex } = props;
  const { isMobile } = useResponsive();
  const tracks = useTracks(props);
  const [ownSort, setOwnSort] = useState<Sort>();
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const sort = onSortChange ? props.sort : ownSort;
  // Looked up in all columns, not just those shown, so a sort holds when its column gets hidden.
  // It is false when the owner sorts, and the rows then keep the order they came in.
  const sortable = !onSortChange && props.columns.find(({ key }) => key === sort?.key)?.sortable;
  // Missing rows pass through as they are, so that loading can still be told from empty. With
  // groups, the sorting is handed on to `groupedLines` as a function.
  const ordered = useMemo(() => {
    const sorted = (some: readonly Row[]) => (sort && sortable ? sortRows(some, sort, sortable) : some);
    return rows && (groups ? groupedLines(rows, groups, folded, sorted) : sorted(rows));
  }, [rows, sort, sortable, groups, folded]);

  // The prefix keeps a group's key apart from that of a row with the same text.
  const keyOf = (line: Line<Row>, index: number) =>
    line instanceof GroupHead ? `group:${line.key}` : String(keyExtractor(line, index));
  // It is -1 without an expansion, and also when the selected row is not among the lines.
  const opened = props.expansion ? (ordered?.findIndex((line, at) => keyOf(line, at) === props.selectedKey) ?? -1) : -1;
  // Not each time that it is drawn: a long table draws it anew when it is scrolled back to.
  const revealed = useRef<string | null>(null);
  // Once the expansion is gone its key is forgotten, so opening the same row again reveals it
  // again.
  useEffect(() => {
    if (opened < 0) revealed.current = null;
  }, [opened]);
  // A new function on each render, so React calls it again with the same element. The key in
  // `revealed` stops the page from being scrolled each time, and moving to another row lets it
  // through.
  function revealOnce(element: HTMLElement | null): void {
    if (!element || revealed.current === props.selectedKey) return;
    revealed.current = props.selectedKey ?? null;
    reveal(element);
  }
  const expansion = new RowExpansion(`under:${props.selectedKey}`, <div ref={revealOnce}>{props.expansion}</div>, true);
  // A copy, since `ordered` is memoised and must not change: a row at 3 gets its expansion at 4.
  // The cast holds because a found index means that `ordered` is an array.
  const lines = opened < 0 ? ordered : (ordered as Line<Row>[]).toSpliced(opened + 1, 0, expansion);
  const onFold = groups?.collapsible
    ? (head: GroupHead) => setFolded(withKeys(folded, [head.key], head.open))
    : undefined;
  const tickAll = selection && (
    <Tick
      selection={selection}
      keys={rows?.flatMap((row, at) => tickKeys(selection, row, keyOf(row, at))) ?? []}
      label="Select all"
    />
  );
  const shared = { ...props, lines, keyOf, onFold, tickAll, emptyTitle };

  // A given `asCards` wins over the window's width, but without `renderCard` even a phone goes on
  // to the table.
  if ((props.asCards ?? isMobile) && renderCard) return <Cards {...shared} renderCard={renderCard} />;
  // Large text turns a table that is too wide into cards even without `renderCard`, or with
  // `asCards` set to false. At normal text size it takes a `renderCard` and no say from `asCards`.
  // The measured box stays around these cards, so the table can come back when there is room.
  if (tracks.tooWide && (tracks.isLargeText || (renderCard && props.asCards === undefined))) {
    return (
      <div ref={tracks.boxRef} className={styles.list}>
        <Cards
          {...shared}
          renderCard={renderCard ?? ((row) => <PlainCard row={row} onRowPress={onRowPress} columns={tracks.shown} />)}
        />
      </div>
    );
  }
  // These come after the spread, so that the table's own sort stands in when the owner does not
  // sort.
  return <Table {...shared} tracks={tracks} sort={sort} onSortChange={onSortChange ?? setOwnSort} />;
}

/** Its place. */
const namingColumn = <Row,>(columns: readonly Column<Row>[]): number =>
  Math.max(
    0,
    columns.findIndex(({ namesRow }) => namesRow),
  );

interface PlainCardProps<Row> extends Pick<DataTableProps<Row>, 'columns' | 'onRowPress'> {
  row: Row;
}

/** A row's cells under one another, each with its column's name. */
function PlainCard<Row>({ row, columns, onRowPress }: PlainCardProps<Row>) {
  // The first column names the row when none is marked with `namesRow`. With no columns at all
  // this is undefined, hence the check before the title.
  const naming = columns[namingColumn(columns)];
  const others = columns.filter((column) => column !== naming);
  const title = naming && cellContent(naming, row);
  return (
    <div className={styles.plain}>
      {onRowPress ? (
        <Pressable className={styles.name} onPress={() => onRowPress(row)}>
          {title}
        </Pressable>
      ) : (
        <div>{title}</div>
      )}
      <KeyValueList items={others.map((column) => ({ label: column.label, value: cellContent(column, row) }))} />
    </div>
  );
}

/**
 * Only a plain false refuses the tick. The empty list then drops the row from the keys of "Select
 * all".
 */
const tickKeys = <Row,>({ canTick }: Selection<Row>, row: Row, key: string): string[] =>
  canTick?.(row) === false ? [] : [key];

/**
 * A total of 0 counts as one; only undefined means none.
 */
const hasTotal = ({ total }: { total?: ReactNode }): boolean => total !== undefined;

function Cards<Row>(props: LinesProps<Row> & { renderCard(row: Row): ReactNode }) {
  const { lines, keyOf, selection, renderCard, visibleColumns } = props;
  // Follows the choice of columns but not `hideBelow`, so a column dropped for lack of room still
  // gives its total here.
  const totals = props.columns.filter((column) => hasTotal(column) && (visibleColumns?.includes(column.key) ?? true));
  const filled = Boolean(lines?.length);

  function renderLine(line: Line<Row>, index: number): ReactNode {
    if (line instanceof GroupHead) return <GroupTitle head={line} onFold={props.onFold} />;
    if (!selection) return renderCard(line);
    return (
      <div className={styles.card}>
        <Tick
          selection={selection}
          keys={tickKeys(selection, line, keyOf(line, index))}
          label={`Select ${selection.nameOf(line)}`}
        />
        <div>{renderCard(line)}</div>
      </div>
    );
  }

  // `rows` and `keyExtractor` follow the spread, so the list gets the lines, group heads included,
  // and not the bare rows.
  return (
    <>
      {selection && filled && (
        <div className={styles.card}>
          {props.tickAll}
          <span className="muted">{selection.keys.size} selected</span>
        </div>
      )}
      <VirtualList
        {...props}
        surface
        rows={lines}
        keyExtractor={keyOf}
        renderRow={renderLine}
        empty={props.empty ?? props.emptyTitle}
      />
      {totals.length > 0 && filled && (
        <section aria-label="Total" className={styles.totals}>
          Total
          <KeyValueList items={totals.map(({ label, total }) => ({ label, value: total }))} />
        </section>
      )}
    </>
  );
}

interface TableProps<Row> extends LinesProps<Row> {
  /**
   * Worked out in `DataTable`, so the choice between table and cards rests on the same widths that
   * are drawn here.
   */
  tracks: ReturnType<typeof useTracks<Row>>;
}

function Table<Row>(props: TableProps<Row>) {
  const { lines, keyOf, selection, onRowPress, selectedKey } = props;
  const { boxRef, shown, tickWidth, widths, tooWide } = props.tracks;
  const tracks = selection ? [tickWidth, ...widths] : widths;
  const sideways = useSidewaysScroll(tooWide);
  // Counts lines, so group heads and the expansion are in it. It is 0 both while loading and when
  // empty; the placeholder tells them apart by `lines`.
  const count = lines?.length ?? 0;
  // Only the columns on show count, and an empty table has no totals row. The first column says
  // "Total" when it has no total of its own.
  const totalled = count > 0 && shown.some(hasTotal);
  const lastKey = lastKeyOf({ rows: lines, keyExtractor: keyOf });
  const options = { rowHeight: 54, ...props };
  const { listRef, indexes, measure, spaceBefore, spaceAfter } = useVirtualRows(count, options, lastKey);

  const pressable = onRowPress !== undefined;
  // -1 matches no column, so without `onRowPress` no cell becomes a button.
  const buttonAt = pressable ? namingColumn(shown) : -1;
  // Stays the same function while `shown` and `buttonAt` do, so `Drawn` is not handed a new
  // `render` each time. The button has no handler of its own: its click bubbles up to the row's
  // `onClick`.
  const renderCells = useCallback(
    (row: Row) =>
      shown.map((column, index) => (
        <td key={column.key} data-align={column.align} data-wraps={column.wraps || undefined}>
          {index === buttonAt ? (
            <Pressable data-row className={styles.name}>
              {cellContent(column, row)}
            </Pressable>
          ) : (
            cellContent(column, row)
          )}
        </td>
      )),
    [shown, buttonAt],
  );

  // Only some lines are in the document at a time, so the ARIA numbers give the true places,
  // counted from 1 with the head first. Ten lines with totals make 12 rows: the lines are 2 to 11
  // and the totals 12.
  return (
    <div ref={boxRef} className={cx(props.variant === 'list' ? styles.list : styles.framed, props.className)}>
      <div className={styles.box}>
        <table
          className={cx(styles.table, tooWide && styles.sideways)}
          style={{ '--columns': tracks.map((px) => `${px}px`).join(' ') } as CSSProperties}
          aria-label={props.label}
          aria-rowcount={count + (totalled ? 2 : 1)}
          onKeyDown={walkRows}
        >
          <thead {...sideways}>
            <tr aria-rowindex={1}>
              {selection && (
                <th scope="col" className={styles.tickCell} style={{ width: tickWidth }}>
                  {props.tickAll}
                </th>
              )}
              {shown.map((column, index) => (
                <HeadCell
                  key={column.key}
                  column={column}
                  width={widths[index]}
                  sort={props.sort}
                  onSortChange={props.onSortChange}
                />
              ))}
            </tr>
          </thead>
          <tbody ref={listRef} {...sideways}>
            <Space height={spaceBefore} />
            {indexes.map((index) => {
              const row = lines?.[index] as Line<Row>;
              // Must be unique: two rows with the same key would both show as selected, while the
              // expansion opens only under the first.
              const key = keyOf(row, index);
              if (row instanceof GroupHead) {
                // The cell spans `tracks`, which includes the tick column when there is one.
                return (
                  <tr key={key} ref={measure} data-index={index} aria-rowindex={index + 2}>
                    <td colSpan={tracks.length} className={styles.groupCell}>
                      <GroupTitle head={row} onFold={props.onFold} />
                    </td>
                  </tr>
                );
              }
              return (
                <tr
                  key={key}
                  ref={measure}
                  data-index={index}
                  data-selected={key === selectedKey || undefined}
                  data-ticked={selection?.keys.has(key) || undefined}
                  aria-current={key === selectedKey || undefined}
                  aria-rowindex={index + 2}
                  className={cx(pressable && styles.pressable)}
                  onClick={onRowPress && ((event) => isRowPress(event) && onRowPress(row))}
                >
                  {selection && (
                    <td className={styles.tickCell}>
                      <Tick
                        selection={selection}
                        keys={tickKeys(selection, row, key)}
                        label={`Select ${selection.nameOf(row)}`}
                      />
                    </td>
                  )}
                  <Drawn render={renderCells} row={row} index={index} />
                </tr>
              );
            })}
            <Space height={spaceAfter} />
          </tbody>
          {totalled && (
            <tfoot {...sideways}>
              <tr aria-rowindex={count + 2}>
                {selection && <td />}
                {shown.map(({ key, align, total }, index) => (
                  <td key={key} data-align={align}>
                    {total ?? (index === 0 && 'Total')}
                  </td>
                ))}
              </tr>
            </tfoot>
          )}
        </table>
      </div>
      {count === 0 && (
        <ListPlaceholder
          shape="table"
          loading={!lines}
          empty={props.empty ?? <p className={styles.empty}>{props.emptyTitle}</p>}
        />
      )}
    </div>
  );
}

/** A head sticks only outside the box that scrolls sideways, so head, body and totals are a box each, kept in step. */
function useSidewaysScroll(enabled: boolean) {
  // The position last passed on, shared by head, body and totals.
  const offset = useRef(0);
  function onScroll({ currentTarget: moved }: UIEvent) {
    // The one that followed reports too; handing that back would stop a flick.
    if (Math.abs(moved.scrollLeft - offset.current) < 1) return;
    // Set before the others are moved. A scroll of the head from 0 to 40 stores 40, so when the
    // body reports its own 40 the difference is 0 and it stops there.
    offset.current = moved.scrollLeft;
    for (const other of moved.parentElement?.children ?? []) {
      if (other !== moved) other.scrollLeft = moved.scrollLeft;
    }
  }
  // Focusable, so that the keyboard can scroll it too. Spreading undefined adds nothing to a table
  // that fits.
  return enabled ? { tabIndex: 0, onScroll } : undefined;
}

/** Stands for the rows that are out of view. */
const Space = ({ height }: { height: number }) => height > 0 && <tr inert style={{ height }} />;

interface HeadCellProps<Row> extends Pick<DataTableProps<Row>, 'sort' | 'onSortChange'> {
  column: Column<Row>;
  width?: number;
}

function HeadCell<Row>({ column, width, sort, onSortChange }: HeadCellProps<Row>) {
  // Undefined for all but the sorted column, which leaves out both the arrow and `aria-sort`.
  const direction = sort?.key === column.key ? sort.direction : undefined;
  return (
    <th scope="col" data-align={column.align} aria-sort={direction} style={{ width }}>
      {column.sortable ? (
        <Pressable className={styles.sort} onPress={() => onSortChange?.(nextSort(sort, column))}>
          <span>{column.label}</span>
          {direction && <Icon name={direction === 'ascending' ? 'arrow-up' : 'arrow-down'} size={14} />}
        </Pressable>
      ) : (
        column.label
      )}
    </th>
  );
}
