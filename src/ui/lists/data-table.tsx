import { type CSSProperties, type ReactNode, type UIEvent, useCallback, useMemo, useRef, useState } from 'react';
import { sumBy } from '#lib/values.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { useResponsive } from '../hooks/use-responsive.ts';
import { useTypeScale } from '../theme/text-size.ts';
import styles from './data-table.module.css';
import { ListPlaceholder } from './list-placeholder.tsx';
import { isRowPress, walkRows } from './row-events.ts';
import { type Column, cellContent, columnWidths, nextSort, type Sort, sortRows } from './table-columns.ts';
import { useVirtualRows } from './use-virtual-rows.ts';
import { Drawn, idOrIndex, lastKeyOf, type RowsProps, VirtualList } from './virtual-list.tsx';

const STANDARD_TEXT_PX = 16;

interface DataTableProps<Row> extends RowsProps<Row> {
  columns: readonly Column<Row>[];
  /** The keys of the columns to show; all by default. See `ColumnPicker`. */
  visibleColumns?: readonly string[];
  /** `list` is a table that is the page: no frame, and its head on the ground. */
  variant?: 'framed' | 'list';
  /** The first cell becomes the row's button, so it holds no control. */
  onRowPress?: (row: Row) => void;
  selectedKey?: string | null;
  emptyTitle?: string;
  defaultSort?: Sort;
  /** With these two the rows come sorted, as from a query; without them the table sorts. */
  sort?: Sort;
  onSortChange?: (sort: Sort) => void;
  /** Below 768 px, a `ListRow` or a card in place of each row. */
  renderCard?: (row: Row) => ReactNode;
}

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { columns, rows, renderCard, onSortChange, emptyTitle = 'No rows' } = props;
  const { isMobile } = useResponsive();
  const [ownSort, setOwnSort] = useState(props.defaultSort);
  const sort = onSortChange ? props.sort : ownSort;
  const sortable = !onSortChange && columns.find(({ key }) => key === sort?.key)?.sortable;
  const sorted = useMemo(
    () => (rows && sort && sortable ? sortRows(rows, sort, sortable) : rows),
    [rows, sort, sortable],
  );

  if (isMobile && renderCard) {
    return <VirtualList {...props} rows={sorted} renderRow={renderCard} empty={props.empty ?? emptyTitle} surface />;
  }
  return (
    <Table {...props} rows={sorted} emptyTitle={emptyTitle} sort={sort} onSortChange={onSortChange ?? setOwnSort} />
  );
}

function Table<Row>(props: DataTableProps<Row>) {
  const { columns, visibleColumns, rows, keyExtractor = idOrIndex, onRowPress, selectedKey } = props;
  const [boxRef, { width }] = useBoxSize();
  const textScale = Math.max(1, useTypeScale().md / STANDARD_TEXT_PX);
  const shown = useMemo(
    () =>
      columns.filter(
        ({ key, hideBelow = 0 }) =>
          (visibleColumns?.includes(key) ?? true) && (width || Infinity) >= hideBelow * textScale,
      ),
    [columns, visibleColumns, width, textScale],
  );
  const widths = columnWidths(shown, width, textScale);
  const needed = sumBy(widths, (columnWidth) => columnWidth);
  const tooWide = width > 0 && needed > width;
  const sideways = useSidewaysScroll(tooWide);
  const count = rows?.length ?? 0;
  const options = { rowHeight: 54, ...props };
  const { listRef, indexes, measure, spaceBefore, spaceAfter } = useVirtualRows(count, options, lastKeyOf(props));

  const pressable = onRowPress !== undefined;
  const renderCells = useCallback(
    (row: Row) =>
      shown.map((column, index) => (
        <td key={column.key} data-align={column.align}>
          {pressable && index === 0 ? (
            <Pressable data-row className={styles.name}>
              {cellContent(column, row)}
            </Pressable>
          ) : (
            cellContent(column, row)
          )}
        </td>
      )),
    [shown, pressable],
  );

  return (
    <div className={cx(props.variant === 'list' ? styles.list : styles.framed, props.className)}>
      <div ref={boxRef} className={styles.box}>
        <table
          className={cx(styles.table, tooWide && styles.sideways)}
          style={{ '--columns': widths.map((px) => `${px}px`).join(' ') } as CSSProperties}
          aria-label={props.label}
          aria-rowcount={count + 1}
          onKeyDown={walkRows}
        >
          <thead {...sideways}>
            <tr aria-rowindex={1}>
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
              const row = rows?.[index] as Row;
              const key = keyExtractor(row, index);
              return (
                <tr
                  key={key}
                  ref={measure}
                  data-index={index}
                  data-selected={key === selectedKey || undefined}
                  aria-current={key === selectedKey || undefined}
                  aria-rowindex={index + 2}
                  className={cx(pressable && styles.pressable)}
                  onClick={onRowPress && ((event) => isRowPress(event) && onRowPress(row))}
                >
                  <Drawn render={renderCells} row={row} index={index} />
                </tr>
              );
            })}
            <Space height={spaceAfter} />
          </tbody>
        </table>
      </div>
      {count === 0 && (
        <ListPlaceholder loading={!rows} empty={props.empty ?? <p className={styles.empty}>{props.emptyTitle}</p>} />
      )}
    </div>
  );
}

/** A head sticks only outside the box that scrolls sideways, so head and body are two such boxes, kept in step. */
function useSidewaysScroll(enabled: boolean) {
  const offset = useRef(0);
  function onScroll({ currentTarget: moved }: UIEvent) {
    const other = moved.nextElementSibling ?? moved.previousElementSibling;
    // The one that followed reports too; handing that back would stop a flick.
    if (!other || Math.abs(moved.scrollLeft - offset.current) < 1) return;
    offset.current = moved.scrollLeft;
    other.scrollLeft = moved.scrollLeft;
  }
  return enabled ? { tabIndex: 0, onScroll } : undefined;
}

/** Stands for the rows that are out of view. */
const Space = ({ height }: { height: number }) => height > 0 && <tr inert style={{ height }} />;

interface HeadCellProps<Row> extends Pick<DataTableProps<Row>, 'sort' | 'onSortChange'> {
  column: Column<Row>;
  width?: number;
}

function HeadCell<Row>({ column, width, sort, onSortChange }: HeadCellProps<Row>) {
  const direction = sort?.key === column.key ? sort.direction : undefined;
  return (
    <th scope="col" data-align={column.align} aria-sort={direction} style={{ width }}>
      {column.sortable ? (
        <Pressable className={styles.sort} onPress={() => onSortChange?.(nextSort(sort, column))}>
          <span className="clip">{column.label}</span>
          {direction && <Icon name={direction === 'ascending' ? 'arrow-up' : 'arrow-down'} size={14} />}
        </Pressable>
      ) : (
        column.label
      )}
    </th>
  );
}
