/*
 * Shows what was sold in three lists: line by line, added up by product, and what is still to be
 * picked. The orders that `useOrderReport` returns are flattened into lines and narrowed by the
 * search; product totals, picks, cards and CSV files are then derived from those lines. When the
 * report brings `sums`, a second local read fetches the product totals for the whole period and
 * takes the place of the ones made from the listed lines. The chosen list also picks the rules
 * given to the report, so switching to the picking list changes what the report is asked for.
 */
import { useMemo, useState } from 'react';
import { formatLineQuantityWithUnit, formatQuantityNumber } from '#features/orders/line-quantity.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { holdsSearch } from '#lib/search.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { countTickets } from '#services/reports/commercial-sales.ts';
import { buildLineItemsCsv, buildPickCsv, buildProductsCsv } from '#services/reports/orders/order-csv.ts';
import {
  aggregateLineItemsByProduct,
  loadSoldProducts,
  type ProductSalesRow,
  soldOfLines,
} from '#services/reports/orders/product-sales.ts';
import { ORDER_REPORT_STATUS_OPTIONS } from '#services/reports/orders/statuses.ts';
import { customerLabelOf, referenceOf } from '#services/reports/orders/ticket-words.ts';
import {
  isStandingSale,
  isToPick,
  type PickRow,
  pickRows,
  type SoldLine,
  soldLines,
} from '#services/reports/orders/view-rows.ts';
import { type Column, DataTable, ListRow, Money, moneyFigure, PageStats, Segmented } from '#ui/index.ts';
import { OrderReportPage } from './order-report-page.tsx';
import { lineItemCards, untilLoaded, warehouseCards } from './stat-cards.ts';
import { ticketColumns } from './ticket-columns.tsx';
import { useColumnChoice } from './use-column-choice.tsx';
import { type Place, useOrderReport, type ViewProps } from './use-order-report.ts';

/**
 * The filter offers the shared status options less 'cancelled'.
 */
const RULES = {
  defaultPreset: 'today',
  lists: isStandingSale,
  statusKeys: ORDER_REPORT_STATUS_OPTIONS.map(({ key }) => key).filter((key) => key !== 'cancelled'),
} as const;

/** What is still to be picked must not be pushed off the list by sales at the till. */
const PICK_RULES = { ...RULES, allToDeliver: true } as const;

/**
 * The ids double as the values a link may pass in `list` and as the keys of `files` in the view,
 * so a new list needs an entry there too.
 */
const LISTS = [
  { id: 'lines', label: 'Lines' },
  { id: 'products', label: 'By product' },
  { id: 'warehouse', label: 'To pick' },
] as const;

/**
 * Keys of `lineColumns`. 'orderId', 'date' and 'customer' are not spelled out there and have to
 * come from `ticketColumns`, so a rename of those must be matched here.
 */
const DEFAULT_COLUMNS = ['product', 'orderId', 'date', 'customer', 'quantity', 'uom', 'unitPrice', 'lineTotal'];

/**
 * One function, `centsOf`, gives both the sort value and the printed figure, so the order of the
 * rows cannot drift from what they show.
 */
const amountColumn = <Row,>(
  key: string,
  label: string,
  currency: string,
  centsOf: (row: Row) => number | null,
): Column<Row> => ({
  key,
  label,
  width: 128,
  sortable: centsOf,
  align: 'right',
  // Null stands for a row without one single amount. The check is against null and not for a falsy
  // value, so 0 cents is still printed as money.
  render: (row) => (centsOf(row) === null ? 'Mixed' : <Money cents={centsOf(row)} currency={currency} />),
});

/**
 * The sale's own columns stand between those of the product and those of the quantity and money.
 */
function lineColumns(place: Place): Column<SoldLine>[] {
  // Ticket columns expect a whole order, so `render` is wrapped to hand them `line.order`. Sorting
  // is switched off because a sort function written for an order would be given a line. The
  // ticket's 'total' is dropped and the order's value comes back below as 'orderTotal'.
  const ofOrder = ticketColumns(place)
    .filter(({ key }) => !['source', 'items', 'total'].includes(key))
    .map((column) => ({
      ...column,
      sortable: false,
      render: ({ order }: SoldLine) => (column.key === 'status' ? order.displayStatusLabel : column.render?.(order)),
    }));
  // The order total repeats on each line of the same order: two lines of an order worth 5000 cents
  // both show 5000, so adding up that column would count the order twice.
  return [
    {
      key: 'product',
      label: 'Product',
      flex: 2,
      render: (line) => line.productName,
      sortable: (line) => line.productName,
    },
    { key: 'sku', label: 'Item code', render: (line) => line.productSku },
    { key: 'productId', label: 'Product ID', flex: 2 },
    ...ofOrder,
    {
      key: 'quantity',
      label: 'Qty',
      width: 76,
      align: 'right',
      sortable: true,
      render: (line) => formatQuantityNumber(line.quantity),
    },
    {
      key: 'uom',
      label: 'UOM',
      width: 84,
      render: (line) => soldUnit(line),
    },
    // Beside an open menu it would push the line's total out of sight.
    {
      ...amountColumn<SoldLine>('unitPrice', 'Unit Price', place.currency, (line) => line.unitPriceCents),
      hideBelow: 1100,
    },
    amountColumn('lineTotal', 'Line Total', place.currency, (line) => line.subtotalCents),
    amountColumn('orderTotal', 'Order Total', place.currency, (line) => line.order.valueCents),
  ];
}

/**
 * The quantity shows a ready-made label but sorts by the number behind it; as text, '10' would
 * come before '9'.
 */
const PRODUCT_COLUMNS: Column<ProductSalesRow>[] = [
  { key: 'productName', label: 'Product', flex: 2.5, sortable: true },
  { key: 'productSku', label: 'Item code', hideBelow: 1100 },
  { key: 'qtyLabel', label: 'Qty', flex: 1.6, align: 'right', sortable: (row) => row.quantity },
  { key: 'uomLabel', label: 'UOM', width: 84 },
];

const PICK_COLUMNS: Column<PickRow>[] = [
  ...PRODUCT_COLUMNS,
  { key: 'references', label: 'Orders', flex: 2, render: (row) => row.references.join(', ') },
  { key: 'institutions', label: 'Institutions', flex: 2, render: (row) => row.institutions.join(', ') },
];

/**
 * With mixed units no single unit fits, so the label stands alone. Otherwise '3' and 'box' give '3
 * box', and the trim removes the space left by an empty unit.
 */
const quantityOf = (row: ProductSalesRow): string =>
  row.mixedUom ? row.qtyLabel : `${row.qtyLabel} ${row.uomLabel}`.trim();

/**
 * The money columns need the store's currency, so they are added here and not in the shared
 * constant.
 */
function ProductTable({ rows, currency }: { rows: ProductSalesRow[]; currency: string }) {
  const columns: Column<ProductSalesRow>[] = [
    ...PRODUCT_COLUMNS,
    {
      ...amountColumn<ProductSalesRow>('unitPrice', 'Unit Price', currency, (row) => row.unitPriceCents),
      hideBelow: 1100,
    },
    amountColumn('sales', 'Sales value', currency, (row) => row.salesCents),
    { key: 'orderCount', label: 'Orders', width: 92, align: 'right', sortable: true },
    { key: 'lineCount', label: 'Lines', width: 80, align: 'right', hideBelow: 900 },
  ];
  return (
    <DataTable
      label="Products sold"
      variant="list"
      rows={rows}
      columns={columns}
      keyExtractor={(row) => row.key}
      renderCard={(row) => (
        <ListRow title={row.productName} subtitle={quantityOf(row)} {...moneyFigure(row.salesCents, currency)} />
      )}
    />
  );
}

/** What was sold, line by line or by product, and what of it is still to be picked. */
export function LineItemsView(props: ViewProps) {
  // A link's `list` counts if it is one of the known ids; a missing or unknown one falls back to
  // 'lines'. It is read as starting state, so a later change of the prop does not move the list by
  // itself.
  const [list, setList] = useState(LISTS.find(({ id }) => id === props.list)?.id ?? 'lines');
  const report = useOrderReport(props, list === 'warehouse' ? PICK_RULES : RULES);
  const { currency, timeZone } = report.place;
  // The memo hangs on the two values and not on the `place` object, so a new object with the same
  // content does not rebuild the columns.
  const columns = useMemo(() => lineColumns({ currency, timeZone }), [currency, timeZone]);
  const { visible, picker } = useColumnChoice('line-items', props.scope.storeId, columns, DEFAULT_COLUMNS);
  const { search } = report;

  const lines = useMemo(() => {
    // For picking, orders are sifted before they are split into lines, because `isToPick` judges
    // an order and not a line.
    const all = soldLines(list === 'warehouse' ? report.rows.filter(isToPick) : report.rows);
    // Who searches for a product wants its lines, not all that was bought with it.
    const named = all.filter((line) => holdsSearch(search, line.productName));
    // If no product name matches, as when the search was for a customer, the lines of the found
    // orders all stay. With an order of rice and beans, 'rice' lists one line and the buyer's name
    // lists both.
    return named.length > 0 ? named : all;
  }, [report.rows, list, search]);
  const ofLines = useMemo(() => (list === 'warehouse' ? [] : aggregateLineItemsByProduct(lines)), [lines, list]);
  // The list may stop, and no figure does.
  const { sums, query } = report;
  const isCapped = Boolean(sums);
  // Takes the range the report itself has read, so both cover the same days, and gives null while
  // nothing is capped or the report has no data yet. The ends of the range are compared as times,
  // since two Date objects of the same moment are not equal.
  const whole = useLocalQuery(
    async (db) => (isCapped && query.data ? loadSoldProducts(props.scope, query.data.range, db) : null),
    [isCapped, query.data?.range.startDate?.getTime(), query.data?.range.endDate?.getTime()],
  );
  // Until the read of the whole period has arrived, the totals of the listed lines stand in.
  const products = (isCapped && whole.data?.products) || ofLines;
  const picks = useMemo(() => (list === 'warehouse' ? pickRows(lines) : []), [lines, list]);

  // `build` runs when the export is pressed, so no CSV text is made while rendering.
  const files = {
    lines: { name: 'line_items', build: () => buildLineItemsCsv(lines, timeZone, visible) },
    products: { name: 'product_sales', build: () => buildProductsCsv(products) },
    warehouse: { name: 'to_pick', build: () => buildPickCsv(picks) },
  };
  // Orders are counted from `sums` where there are any, as the listed lines may cover part of the
  // period. Otherwise distinct order ids are counted, so an order with three lines is one order.
  const cards =
    list === 'warehouse'
      ? warehouseCards(picks, lines)
      : lineItemCards(
          products,
          {
            orders: sums
              ? countTickets(sums.tickets.filter(isStandingSale))
              : new Set(lines.map((line) => line.orderId)).size,
            units: (isCapped && whole.data?.units) || soldOfLines(lines),
            isGrouped: list === 'products',
          },
          currency,
        );
  const controls = (
    <>
      <Segmented label="List" options={LISTS} value={list} onChange={(id) => setList(id)} />
      {list === 'lines' && picker}
    </>
  );
  // On a capped report the cards also wait for the read of the whole period, so partial figures
  // are not shown first. The cap warning stays for the line list, but not for picking or for
  // product totals that are read whole.
  return (
    <OrderReportPage
      report={report}
      title={props.list === 'products' ? 'Sales by Products' : undefined}
      onBack={useSafeBackHandler('/(tabs)/reports')}
      controls={controls}
      ignoresCap={list === 'warehouse' || (isCapped && list === 'products')}
      stats={<PageStats items={untilLoaded(query.data && !(isCapped && whole.loading), cards)} />}
      file={files[list]}
      empty={
        lines.length === 0 && {
          icon: 'list-outline',
          title: list === 'warehouse' ? 'Nothing to pick' : 'Nothing sold',
          description: 'Try another date or filter.',
        }
      }
    >
      {list === 'lines' && (
        <DataTable
          label="Lines sold"
          variant="list"
          rows={lines}
          columns={columns}
          visibleColumns={visible}
          renderCard={(line) => (
            <ListRow
              title={line.productName}
              subtitle={[formatLineQuantityWithUnit(line), referenceOf(line.order), customerLabelOf(line.order)].join(
                ' · ',
              )}
              {...moneyFigure(line.subtotalCents, currency)}
            />
          )}
        />
      )}
      {list === 'products' && <ProductTable rows={products} currency={currency} />}
      {list === 'warehouse' && (
        <DataTable
          label="Products to pick"
          variant="list"
          rows={picks}
          columns={PICK_COLUMNS}
          keyExtractor={(row) => row.key}
          renderCard={(row) => (
            <ListRow
              title={row.productName}
              subtitle={[...row.references, ...row.institutions].join(' · ')}
              value={quantityOf(row)}
            />
          )}
        />
      )}
    </OrderReportPage>
  );
}
