/*
 * Shows price update rows in two forms: a grid for typing, grouped by product, and a table of the
 * resulting changes. A row carries one draft for cost and one for sell, and the grid sends back an
 * edited copy of the whole row through onChange. The preview flattens the rows into changes, one
 * per edited side, and adds notes on big changes, losses and outlets that keep their own price.
 * Main prices use the business currency, outlet prices the currency of their outlet.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { formatCurrency, formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { draftCents, moneyReading } from '#services/catalog/money-cells.ts';
import {
  cellStatesOf,
  idleTiersOf,
  isHeldByOffer,
  type PriceUpdateRow,
  summarizePriceUpdate,
} from '#services/catalog/price-update.ts';
import { isBigChange } from '#services/catalog/units/unit-economics.ts';
import {
  type Column,
  DataTable,
  type GridColumn,
  type Groups,
  ListRow,
  SpreadsheetGrid,
  Stack,
  Text,
} from '#ui/index.ts';
import { useBusinessCurrency, useOutletCurrency } from '../use-outlet-picker.ts';
import { losesMoney } from './loses-money.ts';
import styles from './prices.module.css';

/**
 * Ties a side to its draft and saved fields, for the grid and the preview alike. The order here is
 * the order of the columns and of a row's changes; as const keeps the field names literal, so
 * row[draft] stays typed.
 */
const SIDES = [
  { side: 'cost', label: 'Cost', draft: 'costDraft', saved: 'buy_cost_cents' },
  { side: 'sell', label: 'Sell', draft: 'sellDraft', saved: 'sell_price_cents' },
] as const;

const unitOf = (row: PriceUpdateRow) => row.unit_label + (row.is_default_sell ? ' · default' : '');

const MOST_OUTLETS = 3;

type CurrencyAt = ReturnType<typeof useOutletCurrency>;

/** Which outlets go on charging their own price, whatever is typed here. */
function keptPrices({ outlet_prices: kept }: PriceUpdateRow, currencyAt: CurrencyAt): string | null {
  // With five outlets, three are named and the other two counted; with three or fewer the count is
  // left out. No outlets give empty text, which becomes null, so callers can test for it.
  const named = kept
    .slice(0, MOST_OUTLETS)
    .map((own) => `${own.store_name} keeps ${formatCurrency(own.sell_price_cents, currencyAt(own.store_id))}`);
  const others = kept.length - named.length;
  return dotted(...named, others > 0 && `${counted(others, 'other outlet')} too`) || null;
}

const UnitCell = ({ row, currencyAt }: { row: PriceUpdateRow; currencyAt: CurrencyAt }) => (
  <Stack gap={0}>
    <span>{unitOf(row)}</span>
    {row.outlet_prices.length > 0 && (
      <Text variant="xs" tone="muted">
        {keptPrices(row, currencyAt)}
      </Text>
    )}
  </Stack>
);

const BY_PRODUCT: Groups<PriceUpdateRow> = {
  keyOf: (row) => row.product_id,
  collapsible: true,
  // Any row could supply the name, SKU and barcode, since a group shares one product; the first is
  // taken, so a group must not be empty. The totals cover this group alone, and an invalid cell
  // outranks an edit in choosing the colour.
  header(rows) {
    const [{ product_name, sku, barcode }] = rows;
    const { dirty, invalidCells } = summarizePriceUpdate(rows);
    return (
      <>
        <Stack gap={0} grow style={{ minWidth: 0 }}>
          <Text lines={1}>{product_name}</Text>
          <Text variant="xs" tone="muted" weight="regular" lines={1}>
            {dotted(sku, barcode)}
          </Text>
        </Stack>
        <Text variant="sm" style={{ flex: 'none' }} tone={invalidCells ? 'danger' : dirty ? 'primary' : 'muted'}>
          {counted(rows.length, 'unit')}
          {dirty > 0 && ` · ${dirty} edited`}
        </Text>
      </>
    );
  },
};

export function PriceSheet({ rows, onChange }: { rows: PriceUpdateRow[]; onChange(row: PriceUpdateRow): void }) {
  const currencyAt = useOutletCurrency();
  const seesCost = useSeesCost();
  // Those who may not see costs get no cost column at all, so they have no cell to type one into.
  const typed = SIDES.filter(({ side }) => seesCost || side !== 'cost').map(
    ({ side, label, draft }): GridColumn<PriceUpdateRow> => ({
      key: side,
      label,
      align: 'right',
      cell(row) {
        // Only 'dirty' goes by another name in the grid; the other states pass through as they
        // are.
        const state = cellStatesOf(row)[side];
        return {
          label: `${row.product_name} ${row.unit_label} ${side}`,
          placeholder: 'leave',
          value: row[draft],
          state: state === 'dirty' ? 'changed' : state,
          reading: moneyReading(row[draft]),
          // Copies the row and replaces one side's draft, so what is typed on the other side is
          // kept.
          onChange: (text) => onChange({ ...row, [draft]: text }),
        };
      },
    }),
  );
  return (
    <SpreadsheetGrid
      label="Prices"
      rows={rows}
      keyExtractor={(row) => row.key}
      groups={BY_PRODUCT}
      columns={[
        { key: 'unit', label: 'Unit', render: (row) => <UnitCell row={row} currencyAt={currencyAt} /> },
        ...typed,
      ]}
    />
  );
}

/**
 * Gives false when no offer holds the row, which dotted leaves out of the note.
 */
const offerNote = (row: PriceUpdateRow, currency: string) =>
  isHeldByOffer(row) && `On offer at ${formatCurrency(row.offer_price_cents, currency)}`;

/**
 * Yields nothing for an untouched row and two entries when both sides are edited; the side in the
 * id keeps those two apart. The loss check takes the whole row, so both entries carry the same
 * mark. Notes on outlets, offers and tiers concern selling, so a cost change has none.
 */
const changesOf = (row: PriceUpdateRow, currency: string, currencyAt: CurrencyAt) =>
  SIDES.filter(({ side }) => cellStatesOf(row)[side] !== 'unchanged').map(({ side, label, draft, saved }) => ({
    id: `${row.key}:${side}`,
    name: row.product_name,
    what: `${row.unit_label} · ${label}`,
    before: row[saved],
    after: draftCents(row[draft]),
    currency,
    belowCost: losesMoney(row),
    kept:
      side === 'sell' ? dotted(keptPrices(row, currencyAt), offerNote(row, currency), idleTiersOf(row)) || null : null,
  }));

type Change = ReturnType<typeof changesOf>[number];

/**
 * Empty when nothing is doubtful; both remarks are joined when both apply.
 */
const doubtOf = (change: Change) =>
  dotted(isBigChange(change.before, change.after) && 'Big change', change.belowCost && 'Below cost');

const priceNow = ({ before, currency }: Change) => formatPrice(before, currency);

const CHANGE_COLUMNS: Column<Change>[] = [
  {
    key: 'name',
    label: 'Product',
    flex: 1.4,
    render: ({ name, what, kept }) => (
      <Stack gap={0}>
        <Text lines={2}>{name}</Text>
        <Text variant="sm" tone="muted">
          {what}
        </Text>
        {kept && (
          <Text variant="sm" tone="warning">
            {kept}
          </Text>
        )}
      </Stack>
    ),
  },
  { key: 'before', label: 'Now', align: 'right', render: priceNow },
  {
    key: 'after',
    label: 'New',
    align: 'right',
    // Compares with undefined instead of testing for truth, so a new price of zero is shown as a
    // price. Text that does not read as an amount gets no doubts, as there is nothing to compare.
    render: (change) =>
      change.after === undefined ? (
        <Text tone="danger">Not a price</Text>
      ) : (
        <Stack gap={0}>
          <Text weight="bold">{formatCurrency(change.after, change.currency)}</Text>
          <Text variant="xs" tone="warning">
            {doubtOf(change)}
          </Text>
        </Stack>
      ),
  },
];

/**
 * The card form of the columns above; what is added to one should be added to the other, or the
 * two layouts will tell different things.
 */
const changeRow = (change: Change) => (
  <ListRow
    title={change.name}
    subtitle={dotted(change.what, `now ${priceNow(change)}`)}
    detail={change.kept}
    className={styles.change}
    value={change.after === undefined ? undefined : formatCurrency(change.after, change.currency)}
    note={change.after === undefined ? 'Not a price' : doubtOf(change)}
    noteTone={change.after === undefined ? 'danger' : 'warning'}
  />
);

/**
 * flatMap drops the untouched rows, because they give an empty list, and places a row's cost and
 * sell changes one after the other.
 */
export function PricePreview({ rows }: { rows: PriceUpdateRow[] }) {
  const currency = useBusinessCurrency();
  const currencyAt = useOutletCurrency();
  const changes = rows.flatMap((row) => changesOf(row, currency, currencyAt));
  return <DataTable label="Changes" columns={CHANGE_COLUMNS} rows={changes} renderCard={changeRow} />;
}
