/*
 * Shows a report's rows as a table or as cards, in pages or grouped by status, but not in both at
 * once. ReportDataTable picks the form, turns column widths into shares, and then either cuts one
 * page out of the rows or puts all of them in status order. The page number is kept in state
 * together with a signature of the rows, so that other rows start again at page 1. For groups,
 * only the row order comes from groupItemsByStatus; the headers reach the table through its
 * `groups` prop.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { ShortNote } from '#features/shared/short-note.tsx';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import {
  type Column,
  cellContent,
  DataTable,
  EmptyState,
  type Groups,
  IconButton,
  ListRow,
  Row,
  Stack,
  Text,
  useMinPageWidth,
  useResponsive,
} from '#ui/index.ts';
import { paginateReportRows, REPORT_TABLE_PAGE_SIZE } from './layout-rules.ts';
import { groupItemsByStatus, statusTitle } from './status-groups.ts';

/**
 * The label decides a row's place and its heading, and the cents add up to the heading's sum. One
 * `currencyCode` covers every heading, so all rows must be in that currency.
 */
interface GroupBy<Item> {
  getStatusLabel(row: Item): string;
  getCents(row: Item): number;
  currencyCode: string;
  itemNoun?: string;
}

export interface ReportDataTableProps<Item> {
  title: string;
  hint?: string;
  /** At the right of the title. */
  action?: ReactNode;
  /** A `width` is the least that a column gets; free room is shared in the same proportion. */
  columns: readonly Column<Item>[];
  rows: readonly Item[];
  /**
   * The key also goes into the signature that resets the page and breaks ties in the status order,
   * so it must stay the same across refreshes.
   */
  keyExtractor(row: Item): string;
  emptyTitle?: string;
  emptyHint?: string;
  footerText?: string;
  onRowPress?(row: Item): void;
  /** It handles its own press. */
  renderMobileRow?(row: Item): ReactNode;
  layout?: 'auto' | 'table' | 'cards';
  fill?: boolean;
  paginate?: boolean;
  pageSize?: number;
  /** Turns paging off. */
  groupBy?: GroupBy<Item>;
}

/** Tablets and small computers lie below. */
const ROOMY_FROM_PX = 1280;

/** The least that the kit's table gives to one share of its width. */
const SHARE_PX = 96;

/**
 * A column without a width counts with its `flex`, or 1, times 96 px: a width of 200, a flex of 2
 * and a column with neither come to 200 + 192 + 96 = 488. ReportBody uses the sum to see whether a
 * chart fits beside the table.
 */
export const leastTableWidth = <Item,>(columns: readonly Column<Item>[]): number =>
  sumBy(columns, ({ width, flex = 1 }) => width ?? flex * SHARE_PX);

export function ReportDataTable<Item>(props: ReportDataTableProps<Item>) {
  const { title, hint, columns, rows, keyExtractor, onRowPress, footerText, groupBy, layout = 'auto' } = props;
  const { emptyTitle = 'No matching records', pageSize = REPORT_TABLE_PAGE_SIZE } = props;
  const { isMobile } = useResponsive();
  const isTight = !useMinPageWidth(ROOMY_FROM_PX);
  // Only `auto` asks the device. With `table` this stays false, yet a tight window or an empty
  // table still leaves the choice to DataTable further down.
  const asCards = layout === 'cards' || (layout === 'auto' && isMobile);

  // A refresh that brings the same rows keeps the page.
  const signature = [pageSize, rows.length, ...[...rows.slice(0, 1), ...rows.slice(-1)].map(keyExtractor)].join(':');
  // For 20 rows with the keys a to t and a page size of 8 the signature is 8:20:a:t, so a change
  // among the middle rows alone keeps the page too.
  const [turned, setTurned] = useState({ signature, page: 1 });
  // Setting state while rendering makes React start over before it paints, so the old page number
  // does not flash up over new rows. The next pass finds equal signatures, which ends the repeat.
  if (turned.signature !== signature) setTurned({ signature, page: 1 });
  // Size 0 gives all rows back as page 1 of 1, and with a single page the bar below stays away.
  const { pageRows, page, totalPages } = paginateReportRows(
    rows,
    turned.page,
    props.paginate && !groupBy ? pageSize : 0,
  );

  // Where there is no room to spare, the columns may get narrower than they ask.
  const sharePx = isTight ? SHARE_PX * 1.25 : SHARE_PX;
  // A width of 240 becomes a flex of 2.5 at 96 px a share, and of 2 at the 120 px used in a tight
  // window. The width itself is taken out, so the table sees shares only.
  const stretched = useMemo(
    () => columns.map(({ width, ...column }) => (width ? { ...column, flex: width / sharePx } : column)),
    [columns, sharePx],
  );

  // As cards, the hint under the title and the description of the empty state are left out; the
  // footer text stays.
  return (
    <Stack role="group" aria-label={title} gap="sm" grow={props.fill} style={{ minWidth: 0 }}>
      <Row justify="space-between">
        <div style={{ flex: 1 }}>
          <Text as="h2" variant="md" weight="bold">
            {title}
          </Text>
          {!asCards && hint?.trim() && <ShortNote title={title} text={hint} />}
        </div>
        {props.action}
      </Row>
      <DataTable
        variant="list"
        label={title}
        columns={stretched}
        rows={groupBy ? inStatusOrder(rows, groupBy, keyExtractor) : pageRows}
        groups={groupBy && statusGroups(groupBy)}
        keyExtractor={keyExtractor}
        onRowPress={onRowPress}
        // The last column is the answer. Where a small window has no room for it, the table makes cards by itself, as it
        // does where the heads of an empty one would be cut off.
        asCards={asCards || (isTight || rows.length === 0 ? undefined : false)}
        renderCard={
          props.renderMobileRow ?? ((row) => <DefaultCard row={row} columns={columns} onRowPress={onRowPress} />)
        }
        empty={<EmptyState title={emptyTitle} description={asCards ? undefined : props.emptyHint?.trim()} />}
      />
      {totalPages > 1 && (
        <PaginationBar
          currentPage={page}
          totalPages={totalPages}
          totalItems={rows.length}
          pageSize={pageSize}
          onPageChange={(next) => setTurned({ signature, page: next })}
        />
      )}
      {footerText && <ShortNote title={title} text={footerText} />}
    </Stack>
  );
}

/**
 * Fills the card by column order: the first is the title, the second the bold figure, the third
 * and fourth the subtitle with their labels. A fifth column does not appear, so reordering columns
 * changes what a card says.
 */
function DefaultCard<Item>({
  row,
  columns,
  onRowPress,
}: { row: Item } & Pick<ReportDataTableProps<Item>, 'columns' | 'onRowPress'>) {
  const [name, figure] = columns.slice(0, 2).map((column) => cellContent(column, row));
  const badges = columns.slice(2, 4).map((column, index) => (
    <span key={column.key}>
      {index > 0 && ' · '}
      {column.label} {cellContent(column, row)}
    </span>
  ));
  // Without `onRowPress` the row gets no handler at all, rather than one that does nothing.
  return (
    <ListRow
      title={name}
      subtitle={badges.length > 0 && badges}
      trailing={
        <Text weight="bold" numeric>
          {figure}
        </Text>
      }
      onPress={onRowPress && (() => onRowPress(row))}
    />
  );
}

/**
 * The header entries are dropped because the table draws its own from `statusGroups`; what is kept
 * is the order.
 */
const inStatusOrder = <Item,>(rows: readonly Item[], by: GroupBy<Item>, keyOf: (row: Item) => string): Item[] =>
  groupItemsByStatus(rows, by.getStatusLabel, keyOf, by.getCents).flatMap((entry) =>
    entry.type === 'row' ? [entry.item] : [],
  );

/**
 * The key goes through `statusTitle`, as in groupItemsByStatus, or a label with stray spaces would
 * be sorted under one title and grouped under another.
 */
const statusGroups = <Item,>({ getStatusLabel, getCents, ...header }: GroupBy<Item>): Groups<Item> => ({
  keyOf: (row) => statusTitle(getStatusLabel(row)),
  header: (rows, title) => (
    <PayoutListGroupHeader {...header} title={title} count={rows.length} sumCents={sumBy(rows, getCents)} />
  ),
});

interface GroupHeaderProps extends Pick<GroupBy<unknown>, 'currencyCode' | 'itemNoun'> {
  title: string;
  count: number;
  sumCents: number;
}

/**
 * Screen readers get the sum and the count with its noun as one phrase, while the eye gets a bare
 * count in brackets.
 */
export function PayoutListGroupHeader({ title, count, sumCents, currencyCode, itemNoun = 'item' }: GroupHeaderProps) {
  const sum = formatCurrency(sumCents, currencyCode);
  return (
    <Row
      role="heading"
      aria-level={3}
      aria-label={`${title}, ${sum} from ${counted(count, itemNoun)}`}
      justify="space-between"
      grow
    >
      <span>{title}</span>
      <span className="num">
        {sum} ({count})
      </span>
    </Row>
  );
}

interface PaginationBarProps {
  currentPage: number;
  totalPages: number;
  totalItems: number;
  pageSize: number;
  onPageChange(page: number): void;
}

/**
 * Pages count from 1: page 3 of 20 rows at 8 a page reads 17–20, its end cut at the total. The bar
 * only reports the page asked for, and the caller has to pass it back.
 */
export function PaginationBar({
  currentPage: page,
  totalPages,
  totalItems,
  pageSize,
  onPageChange,
}: PaginationBarProps) {
  // No rows would otherwise read "1–0 of 0".
  if (totalItems === 0) return null;
  return (
    <Row justify="space-between" wrap>
      <Text variant="sm" tone="muted" numeric aria-live="polite">
        {(page - 1) * pageSize + 1}–{Math.min(page * pageSize, totalItems)} of {totalItems}
      </Text>
      <Row>
        <IconButton
          icon="chevron-back"
          label="Previous page"
          disabled={page <= 1}
          onPress={() => onPageChange(page - 1)}
        />
        <Text variant="sm" numeric>
          Page {page} / {totalPages}
        </Text>
        <IconButton
          icon="chevron-forward"
          label="Next page"
          disabled={page >= totalPages}
          onPress={() => onPageChange(page + 1)}
        />
      </Row>
    </Row>
  );
}
