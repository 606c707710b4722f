/*
 * Draws a price book's draft rows in two forms: an editable grid, and a list of the changed rows
 * with their former prices. Neither form keeps the drafts: typed text leaves through onType and
 * comes back in rows, and cell states, warnings and amounts are worked out from the row again on
 * render. Both share the warning badges and the row key, so a row looks and counts the same while
 * it is edited and while it is reviewed.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { formatCurrency, formatPrice } from '#lib/money.ts';
import { draftCents, formatCents, moneyReading } from '#services/catalog/money-cells.ts';
import {
  cellStateOf,
  draftWarnings,
  isChanged,
  type PriceBookDraftRow,
  warningDisplaysFor,
} from '#services/catalog/price-book-draft.ts';
import {
  type GridColumn,
  ListRow,
  Row,
  SpreadsheetGrid,
  Stack,
  StatusBadge,
  Text,
  useMinWidth,
  VirtualList,
} from '#ui/index.ts';
import { useBusinessCurrency } from '../use-outlet-picker.ts';

/**
 * Turns the draft's cell states into the names that the grid styles by; a new state in cellStateOf
 * needs an entry here.
 */
const LOOKS = { unchanged: 'unchanged', set: 'changed', clear: 'cleared', invalid: 'invalid' } as const;

const keyOf = (row: PriceBookDraftRow) => row.key;
const unitOf = (row: PriceBookDraftRow) => row.unit_label + (row.is_default_sell ? ' · default' : '');

const warningsOf = (row: PriceBookDraftRow) => (
  <Row gap="xs" wrap>
    {warningDisplaysFor(draftWarnings(row)).map(({ code, label, hint, tone }) => (
      <span key={code} title={hint}>
        <StatusBadge label={label} tone={tone === 'red' ? 'danger' : 'warning'} />
      </span>
    ))}
  </Row>
);

export function BookSheet({ rows, onType }: { rows: PriceBookDraftRow[]; onType(key: string, draft: string): void }) {
  const seesCost = useSeesCost();
  const costOf = (row: PriceBookDraftRow) => formatCents(row.cost_cents) || '—';
  // Holds the rows where a new product begins, so that name and SKU show once per product. Units
  // of products A, A, B give the first and third rows; the first row counts because there is
  // nothing before it. This needs a product's units to lie next to one another, and it goes by row
  // object, not by key.
  const firsts = new Set(rows.filter((row, at) => row.product_id !== rows[at - 1]?.product_id));
  const nameOf = (row: PriceBookDraftRow) => firsts.has(row) && <Text weight="semiBold">{row.name}</Text>;

  const price: GridColumn<PriceBookDraftRow> = {
    key: 'price',
    label: 'Book price',
    width: 132,
    align: 'right',
    // The placeholder is the public price, so an empty cell shows what the unit sells at without a
    // book price.
    cell(row) {
      const publicPrice = formatCents(row.public_price_cents) || '—';
      return {
        label: `Book price for ${row.name} ${row.unit_label}. Public ${publicPrice}.`,
        placeholder: publicPrice,
        value: row.draft,
        state: LOOKS[cellStateOf(row)],
        reading: moneyReading(row.draft),
        // Hands up the raw text, unparsed, so that half-typed or wrong input stays in the cell for
        // the user to correct.
        onChange: (text) => onType(row.key, text),
      };
    },
  };

  const wide: GridColumn<PriceBookDraftRow>[] = [
    { key: 'name', label: 'Product', flex: 2, render: nameOf },
    { key: 'sku', label: 'SKU', width: 104, hideBelow: 760, render: (row) => firsts.has(row) && (row.sku || '—') },
    { key: 'unit', label: 'Unit', render: unitOf },
    {
      key: 'public',
      label: 'Public price',
      width: 112,
      align: 'right',
      render: (row) => formatCents(row.public_price_cents) || '—',
    },
    ...(seesCost ? [{ key: 'cost', label: 'Cost', width: 96, align: 'right', render: costOf } as const] : []),
    price,
    { key: 'warnings', label: 'Warnings', width: 136, render: warningsOf },
  ];

  // For narrow screens: one cell takes in what the wide layout spreads over columns, under the
  // same cost permission.
  const folded = (row: PriceBookDraftRow) => (
    <Stack gap={2} style={{ paddingBlock: 6, whiteSpace: 'normal' }}>
      {nameOf(row)}
      <Text variant="sm" tone="muted">
        {unitOf(row)} · public {formatCents(row.public_price_cents) || '—'}
        {seesCost && ` · cost ${costOf(row)}`}
      </Text>
      {warningsOf(row)}
    </Stack>
  );

  // Both layouts use the same price column object, so editing works alike at any width.
  const columns = useMinWidth(768) ? wide : [{ key: 'name', label: 'Product', render: folded }, price];
  return <SpreadsheetGrid label="Book prices" rows={rows} keyExtractor={keyOf} columns={columns} />;
}

/** Each price as it was read, beside the one that it replaces. */
export function BookChanges({ rows }: { rows: PriceBookDraftRow[] }) {
  const currency = useBusinessCurrency();
  // No amount means that the book sets no price of its own. A first price of 12.50 therefore reads
  // "was public price", and a cleared one shows "Public price" as its new value.
  const textOf = (cents: number | null | undefined) =>
    cents == null ? 'Public price' : formatCurrency(cents, currency);
  return (
    <VirtualList
      surface
      label="Changes"
      rows={rows.filter(isChanged)}
      keyExtractor={keyOf}
      renderRow={(row) => (
        <ListRow
          title={row.name}
          subtitle={`${row.unit_label} · public ${formatPrice(row.public_price_cents, currency)}`}
          detail={draftWarnings(row).length > 0 && warningsOf(row)}
          value={textOf(draftCents(row.draft))}
          note={`was ${textOf(row.saved_book_cents).toLowerCase()}`}
        />
      )}
    />
  );
}
