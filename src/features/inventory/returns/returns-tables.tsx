/*
 * Draws the two tables of the returns screen, one row for a return or one for a product, each with
 * columns and a card form. The rows arrive filtered and the selection is held by the caller; a
 * press hands the whole row back. Units, outcome, tones and reasons come from the model's
 * functions, so columns, cards and the return sheet agree on them.
 */
import type { ReactNode } from 'react';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import type { ProductReturnSummary, ReturnLogEntry } from '#services/sales/returns/return-log.ts';
import {
  Avatar,
  type Column,
  DataTable,
  ListRow,
  Money,
  moneyFigure,
  ProductListThumb,
  Row,
  Stack,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import {
  formatReasonTallies,
  inventoryReturnsLogSubtitle,
  inventoryReturnsLogUnitsLabel,
  isolationUnits,
  outcomeOf,
  saleNumberOf,
  unitsOf,
} from './returns-model.ts';

type Returned = ReturnLogEntry | ProductReturnSummary;

/**
 * Whatever the caller gives here is spread on to `DataTable`. `selectedKey` must be an entry's
 * `id` for the log and a `productKey` for the products, as the cards compare it with those.
 */
interface TableProps<Item> {
  rows: Item[];
  empty: ReactNode;
  selectedKey?: string | null;
  onRowPress(row: Item): void;
}

/**
 * Label and tone are looked up from the same row, so they always belong to the same kind. The
 * return sheet uses it too.
 */
export const Outcome = ({ of }: { of: Returned }) => (
  <StatusBadge label={outcomeOf(of).label} tone={outcomeOf(of).badgeTone} />
);

/**
 * Typed for either kind of row, so both column lists can spread it in. `restockedUnits` has no
 * `render`, and its key is the name of the field; the other two work out their figure from the
 * row.
 */
const UNIT_COLUMNS: Column<Returned>[] = [
  { key: 'units', label: 'Units', width: 72, align: 'right', render: unitsOf },
  { key: 'restockedUnits', label: 'Restocked', width: 108, align: 'right' },
  { key: 'isolated', label: 'Isolated', width: 92, align: 'right', render: isolationUnits },
];

/**
 * `currency` is taken out of the props because the refund cell and the card need it, and what is
 * left in `table` goes to `DataTable`. The refund column is also why these columns are built here
 * and not as a constant, unlike those of the products.
 */
export function ReturnLogTable({ currency, ...table }: TableProps<ReturnLogEntry> & { currency: string }) {
  const columns: Column<ReturnLogEntry>[] = [
    {
      key: 'customer',
      label: 'Customer',
      flex: 1.3,
      render: (entry) => (
        <Text weight="medium" lines={2}>
          {entry.customerName ?? WALK_IN_CUSTOMER_NAME}
        </Text>
      ),
    },
    {
      key: 'date',
      label: 'Date',
      width: 132,
      render: (entry) => <Text variant="sm">{formatStoreDateTime(entry.createdAt)}</Text>,
    },
    {
      key: 'products',
      label: 'Products',
      flex: 1.6,
      // `||` and not `??`, so that an empty label becomes a dash as well.
      render: (entry) => <Text lines={2}>{entry.productsLabel || '—'}</Text>,
    },
    {
      key: 'refund',
      label: 'Refund',
      width: 110,
      align: 'right',
      render: (entry) => <Money tone="danger" cents={entry.refundAmountCents} currency={currency} />,
    },
    ...UNIT_COLUMNS,
    {
      key: 'reason',
      label: 'Reason',
      flex: 1.3,
      // The sync badge stands under the reason because there is no column for it; on a card the
      // same fact is added to the subtitle.
      render: (entry) => (
        <Stack gap="xs" align="flex-start">
          <Text lines={2}>{entry.reason}</Text>
          {entry.hasPendingSync && <StatusBadge label="Pending sync" tone="warning" />}
        </Stack>
      ),
    },
    {
      key: 'sale',
      label: 'Sale',
      width: 124,
      render: (entry) => (
        <Stack gap="xs" align="flex-start">
          <Text variant="sm" mono>
            {saleNumberOf(entry)}
          </Text>
          <Outcome of={entry} />
        </Stack>
      ),
    },
  ];

  // The card has one line for each group of facts, so it joins what the columns keep apart.
  // `walkInSign` gets the customer's own name and not `title`, because `title` has already been
  // filled in for a customer without one. The avatar is seeded with the entry's id, which differs
  // between two returns that share a title.
  function renderCard(entry: ReturnLogEntry) {
    const title = entry.customerName ?? 'Walk-in customer return';
    const subtitle = inventoryReturnsLogSubtitle(entry) + (entry.hasPendingSync ? ' · Pending sync' : '');
    // Spread into the row for its figure, while `fullValue` is also read out in the accessibility
    // label.
    const refund = moneyFigure(entry.refundAmountCents, currency);
    return (
      <ListRow
        variant="inset"
        title={title}
        subtitle={subtitle}
        {...refund}
        leading={<Avatar name={title} seed={entry.id} sign={walkInSign(entry.customerName)} />}
        detail={inventoryReturnsLogUnitsLabel(entry)}
        valueTone={outcomeOf(entry).trailingTone}
        note={outcomeOf(entry).label}
        noteTone={outcomeOf(entry).badgeTone}
        accessibilityLabel={[title, subtitle, refund.fullValue, outcomeOf(entry).label].join(', ')}
        selected={entry.id === table.selectedKey}
        showChevron
        onPress={() => table.onRowPress(entry)}
      />
    );
  }
  return <DataTable {...table} label="Return log" variant="list" columns={columns} renderCard={renderCard} />;
}

/**
 * Needs nothing from the props, so one constant serves every render.
 */
const PRODUCT_COLUMNS: Column<ProductReturnSummary>[] = [
  { key: 'productName', label: 'Product', flex: 2 },
  {
    key: 'sku',
    label: 'SKU',
    width: 120,
    // A missing or empty SKU is shown as a dash.
    render: ({ sku }) => (
      <Text variant="sm" mono lines={1}>
        {sku || '—'}
      </Text>
    ),
  },
  { key: 'returnCount', label: 'Returns', width: 92, align: 'right' },
  ...UNIT_COLUMNS,
  {
    key: 'reasons',
    label: 'Reasons',
    flex: 2.4,
    // The outcome shares the cell with the reasons, as it has no column of its own.
    render: (summary) => (
      <Row justify="space-between">
        <Text lines={2}>{formatReasonTallies(summary.reasons)}</Text>
        <Outcome of={summary} />
      </Row>
    ),
  },
];

/**
 * Rows are keyed by `productKey`, the same key that marks the selected card and that the screen
 * uses to narrow the log. The card shows the number of returns where the log's card shows the
 * refund.
 */
export const ProductReturnsTable = (table: TableProps<ProductReturnSummary>) => (
  <DataTable
    {...table}
    label="Returns by product"
    variant="list"
    columns={PRODUCT_COLUMNS}
    keyExtractor={(summary) => summary.productKey}
    renderCard={(summary) => (
      <ListRow
        variant="inset"
        title={summary.productName}
        subtitle={formatReasonTallies(summary.reasons)}
        leading={<ProductListThumb />}
        detail={inventoryReturnsLogUnitsLabel(summary)}
        value={counted(summary.returnCount, 'return')}
        valueTone={outcomeOf(summary).trailingTone}
        note={outcomeOf(summary).label}
        noteTone={outcomeOf(summary).badgeTone}
        selected={summary.productKey === table.selectedKey}
        showChevron
        onPress={() => table.onRowPress(summary)}
      />
    )}
  />
);
