/*
 * Draws a pivot view as a scrolling table with sortable headers, collapsible groups and cells that
 * can be chosen by mouse or keyboard. Scrolling sets which slice of rows is drawn, and blank rows
 * stand in for the rest. Sort, selection and collapsed groups belong to the parent and come in as
 * props; the table itself holds only the scroll position and its measured size. Rows are memoized,
 * so the props passed to them must stay the same unless the row really changes.
 */
import { type CSSProperties, type KeyboardEvent, memo, useState } from 'react';
import { joinPivotLabels, type PivotLeafColumn } from '#services/reports/library/pivot-columns.ts';
import {
  findPivotCell,
  PIVOT_CELL_WIDTH,
  PIVOT_ROW_HEADER_WIDTH,
  PIVOT_SECOND_ROW_HEADER_WIDTH,
  type PivotCellSelection,
  type PivotCubeView,
  type PivotSort,
  type PivotViewRow,
} from '#services/reports/library/pivot-cube.ts';
import { pivotMeasureLabel } from '#services/reports/library/pivot-layout.ts';
import { getDomainColor, withAlpha } from '#ui/charts/index.ts';
import { cx, EmptyState, Icon, StatusBadge, useBoxSize } from '#ui/index.ts';
import styles from './pivot.module.css';

/**
 * In pixels. The scroll position is divided by it and the blank rows are multiplied by it, so
 * every drawn row must have exactly this height. The style sheet gets it as --row.
 */
const PIVOT_ROW_HEIGHT = 44;
/** Only so many rows are drawn: those in sight, and a few around them. */
const WINDOW_ROWS = 30;
/**
 * The window moves in steps of this many rows, which is also how many it keeps above the first row
 * in sight.
 */
const WINDOW_STEP = 4;

const BANDS = { low: ['Low', 'warning'], ok: ['OK', 'success'], heavy: ['Heavy', 'primary'] } as const;

/**
 * Each key's change in row and column.
 */
const ARROWS: Record<string, [down: number, right: number]> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

interface TableProps {
  cube: PivotCubeView;
  /**
   * Null when no cell is chosen. It names the cell by row, column and measure, so it can outlast a
   * cube that is rebuilt.
   */
  selected: PivotCellSelection | null;
  onSelect(selection: PivotCellSelection): void;
  sort: PivotSort | null;
  onSort(measure: string): void;
  /**
   * Must be the same function between renders, or every memoized row draws again.
   */
  onToggleGroup(key: string): void;
  onToggleColumn(key: string): void;
  emptyTitle: string;
  emptyHint?: string;
  /**
   * Shown in the status line only when there is neither a chosen cell nor a stock hint.
   */
  footerText?: string;
  dark: boolean;
}

/** The cells are one stop for Tab; the arrows move among them. */
function moveByArrow(event: KeyboardEvent<HTMLElement>) {
  const [step, from] = [ARROWS[event.key], event.target as HTMLElement];
  // Key presses on the sort and group buttons bubble up here too; they carry no cell position and
  // keep their normal effect.
  if (!step || !from.dataset.cell) return;
  // Keeps the arrow from scrolling the table as well.
  event.preventDefault();
  // The position is "row:column", counted over all rows and not only the drawn ones. From "12:3",
  // the down arrow looks for "13:3".
  const [row = 0, column = 0] = from.dataset.cell.split(':').map(Number);
  // Past an edge, or on a row that is not drawn, nothing is found and the focus stays.
  const next = event.currentTarget.querySelector<HTMLElement>(`[data-cell="${row + step[0]}:${column + step[1]}"]`);
  next?.focus();
  // The click selects the cell, so the status line follows the focus.
  next?.click();
}

/** How far from the right edge the frozen column at `index` of `count` stands. */
const frozenRight = (index: number, count: number) => ({ right: (count - 1 - index) * PIVOT_CELL_WIDTH });

export function PivotCubeTable(props: TableProps) {
  const { cube, selected, sort, onSelect, onToggleGroup } = props;
  const { rows, leaves, totalLeaves, rowHeaderTitles, crosstab } = cube;
  const [scrolledRows, setScrolledRows] = useState(0);
  // Scrolled by 1000 px, the position rounds down to row 20. Of 100 rows, those from 16 to 45 are
  // then drawn. Near the end the window stops 30 rows short of it, and with fewer than 30 rows it
  // starts at 0. This also holds when a collapsed group shortens the list under an old scroll
  // position.
  const first = Math.max(0, Math.min(scrolledRows - WINDOW_STEP, rows.length - WINDOW_ROWS));
  const drawn = rows.slice(first, first + WINDOW_ROWS);
  const cell = findPivotCell(cube, selected);
  // Exactly one drawn cell takes Tab. If the chosen one has scrolled out of the window, the first
  // drawn cell stands in; otherwise the keyboard could not get into the cells.
  const tabStop = cell && drawn.some(({ key }) => key === selected?.rowKey) ? cell : drawn[0]?.cells[0];
  const accent = getDomainColor('sales', props.dark ? 'dark' : 'light');
  // A crosstab has a row of groups above its row of measures, and the corner and the total headers
  // span both.
  const rowSpan = crosstab ? 2 : 1;
  const [scroller, { width }] = useBoxSize();
  // Between what is fixed on both sides, two columns must be left to scroll.
  const isRoomy = width - cube.rowHeaderWidth >= (totalLeaves.length + 2) * PIVOT_CELL_WIDTH;

  // Under a group the button shows only the measure, and the full label stays as its name for
  // screen readers. Sorting goes by measure, so the arrow appears on each column of that measure.
  const sortButton = ({ measure, measureLabel, kind }: PivotLeafColumn) => (
    <button type="button" aria-label={`Sort by ${measureLabel}`} onClick={() => props.onSort(measure)}>
      {kind === 'crosstab' ? pivotMeasureLabel(measure) : measureLabel}
      {sort?.measure === measure && (sort.direction === 'asc' ? ' ↑' : ' ↓')}
    </button>
  );
  const corner = rowHeaderTitles.map((title, index) => (
    <th
      key={title}
      scope="col"
      rowSpan={rowSpan}
      className={cx(styles.corner, index === 0 ? styles.first : styles.second)}
    >
      {title}
    </th>
  ));
  // Holds the height of the rows left out, so the scrollbar stays true. With 100 rows and the
  // window at 16, 704 px stand above and 54 rows, or 2376 px, below.
  const spacer = (count: number) => count > 0 && <tr style={{ height: count * PIVOT_ROW_HEIGHT }} />;
  const sizes = {
    '--row': `${PIVOT_ROW_HEIGHT}px`,
    // A group's name runs across both columns, so the first is only an indent.
    '--first': rowHeaderTitles.length > 1 ? 'min(110px, 24cqw)' : `min(${PIVOT_ROW_HEADER_WIDTH}px, 38cqw)`,
    '--second': `min(${PIVOT_SECOND_ROW_HEADER_WIDTH}px, 38cqw)`,
    '--cell': `${PIVOT_CELL_WIDTH}px`,
    minWidth: `calc(var(--first) + ${rowHeaderTitles.length - 1} * var(--second) + ${cube.tableWidth - cube.rowHeaderWidth}px)`,
  } as CSSProperties;

  return (
    <div className={styles.card}>
      {rows.length === 0 ? (
        <EmptyState icon="apps-outline" title={props.emptyTitle} description={props.emptyHint} />
      ) : (
        <div
          ref={scroller}
          className={styles.scroller}
          onScroll={({ currentTarget }) =>
            setScrolledRows(Math.floor(currentTarget.scrollTop / PIVOT_ROW_HEIGHT / WINDOW_STEP) * WINDOW_STEP)
          }
        >
          <table
            aria-label="Pivot"
            className={cx(styles.table, isRoomy && styles.frozenTotals)}
            style={sizes}
            onKeyDown={moveByArrow}
          >
            <thead>
              {crosstab && (
                <tr>
                  {corner}
                  {cube.groups.map(({ key, labels, span, collapsible }) => {
                    const text = joinPivotLabels(labels);
                    return (
                      <th key={key} scope="col" colSpan={span} title={text} className={styles.group}>
                        {collapsible ? (
                          <button type="button" aria-label={text || 'Values'} onClick={() => props.onToggleColumn(key)}>
                            <span>{text || 'All'}</span>
                          </button>
                        ) : (
                          <span className="sr">{text}</span>
                        )}
                      </th>
                    );
                  })}
                  {totalLeaves.map((leaf, index) => (
                    <th
                      key={leaf.key}
                      scope="col"
                      rowSpan={rowSpan}
                      className={styles.rowTotal}
                      style={frozenRight(index, totalLeaves.length)}
                    >
                      {sortButton(leaf)}
                    </th>
                  ))}
                </tr>
              )}
              <tr>
                {!crosstab && corner}
                {leaves.map((leaf) => (
                  <th key={leaf.key} scope="col">
                    {sortButton(leaf)}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {spacer(first)}
              {drawn.map((row, index) => {
                // Gives a key only to the row that holds the cell. The others get undefined as
                // before, so moving the selection redraws just the row it leaves and the row it
                // enters. The comparison is by object, so the cell must come from this same cube.
                const own = (wanted: typeof tabStop | null) =>
                  wanted && [...row.cells, ...row.totals].includes(wanted) ? wanted.key : undefined;
                return (
                  <CubeRow
                    key={row.key}
                    row={row}
                    accent={accent}
                    onSelect={onSelect}
                    onToggleGroup={onToggleGroup}
                    place={first + index}
                    headerCount={rowHeaderTitles.length}
                    selectedKey={own(cell)}
                    tabKey={own(tabStop)}
                  />
                );
              })}
              {spacer(rows.length - first - drawn.length)}
            </tbody>
          </table>
        </div>
      )}
      <p role="status" className={styles.status}>
        {cell?.echo ?? cube.stockHint ?? props.footerText ?? 'Click a header to sort. Expand a group to cut further.'}
      </p>
    </div>
  );
}

interface RowProps extends Pick<TableProps, 'onSelect' | 'onToggleGroup'> {
  row: PivotViewRow;
  /**
   * Index among all rows, not among the drawn ones.
   */
  place: number;
  /**
   * Number of header columns in the table. A row may have fewer headers, and they then span the
   * rest.
   */
  headerCount: number;
  accent: string;
  selectedKey?: string;
  tabKey?: string;
}

/**
 * The stripes follow the place in the whole list, so they do not flip when the window moves. A
 * repeated group name is hidden from sight but kept for screen readers. A cell's tint grows with
 * its heat: 0.5 gives an opacity of 0.19 and 1 gives 0.30, while 0 leaves it plain.
 */
const CubeRow = memo(({ row, place, headerCount, accent, selectedKey, tabKey, onSelect, onToggleGroup }: RowProps) => (
  <tr data-kind={row.kind} data-odd={place % 2 === 1 || undefined}>
    {row.headers.map(({ text, repeated }, index) => {
      // The stock badge stands only in the last header of the row.
      const band = index === row.headers.length - 1 && row.stockBand && BANDS[row.stockBand];
      return (
        <th
          key={index === 0 ? 'first' : 'second'}
          scope="row"
          colSpan={headerCount / row.headers.length}
          title={text}
          className={index === 0 ? styles.first : styles.second}
        >
          <div>
            {index === 0 && row.expandable && (
              <button
                type="button"
                className={styles.toggle}
                aria-label={`${row.expanded ? 'Collapse' : 'Expand'} ${text}`}
                onClick={() => onToggleGroup(row.groupKey ?? '')}
              >
                <Icon name={row.expanded ? 'remove' : 'add'} size={16} />
              </button>
            )}
            <span className={repeated ? 'sr' : styles.name}>{text}</span>
            {band && <StatusBadge className="wide-only" label={band[0]} tone={band[1]} />}
          </div>
        </th>
      );
    })}
    {[...row.cells, ...row.totals].map(({ key, colKey, measure, text, echo, empty, heat }, index) => {
      // Totals follow the cells in one numbering, so the right arrow walks from the last cell into
      // the totals. With five cells, index 5 becomes 0, the first total, and a negative number
      // means an ordinary cell.
      const totalIndex = index - row.cells.length;
      return (
        <td
          key={key}
          {...(totalIndex >= 0 && { className: styles.rowTotal, style: frozenRight(totalIndex, row.totals.length) })}
        >
          <button
            type="button"
            data-cell={`${place}:${index}`}
            data-empty={empty || undefined}
            aria-label={echo}
            aria-current={key === selectedKey || undefined}
            tabIndex={key === tabKey ? 0 : -1}
            style={heat > 0 ? { background: withAlpha(accent, 0.08 + 0.22 * heat) } : undefined}
            onClick={() => onSelect({ rowKey: row.key, colKey, measure })}
          >
            {text}
          </button>
        </td>
      );
    })}
  </tr>
));
