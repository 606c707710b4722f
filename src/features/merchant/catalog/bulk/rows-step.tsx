/*
 * Lists the rows of a bulk import for editing, as a spreadsheet on a wide page and as cards on a
 * narrow one. One table of fields drives both layouts, and both build their cells with `cellOf`,
 * so a field behaves alike in each. The rows belong to the parent: an edit, a picture or a removal
 * goes up through `onChange` or `onRemove` and comes back as new `rows`. The one state held here
 * is the row whose picture is being chosen.
 */
import { useState } from 'react';
import { ProductMediaPickerModal } from '#features/catalog/media/product-media-picker-modal.tsx';
import { readMoney } from '#lib/typed-number.ts';
import { withEach } from '#lib/values.ts';
import { BULK_TABLE_BREAK, type BulkRow, bulkRowHasWarning, isBulkRowBlank } from '#services/catalog/bulk/bulk-row.ts';
import { readBulkStock } from '#services/catalog/bulk/review.ts';
import { moneyReading } from '#services/catalog/money-cells.ts';
import { LISTED_TEXTS, type ListedText, productText } from '#services/catalog/products/product-columns.ts';
import {
  Grid,
  type GridCell,
  type GridColumn,
  IconButton,
  Pressable,
  ProductImage,
  Row,
  SpreadsheetCell,
  SpreadsheetGrid,
  Stack,
  Text,
  useMinPageWidth,
} from '#ui/index.ts';

type Look = Pick<GridColumn<BulkRow>, 'label' | 'align' | 'flex' | 'width'>;

type EditedField = 'name' | 'price' | 'cost' | 'stockQty' | 'lowStockThreshold' | 'uom' | ListedText;

/**
 * The `Record` type makes a new `EditedField` fail the type check until it has a look here.
 */
const LOOKS: Record<EditedField, Look> = withEach(
  {
    name: { label: 'Name', flex: 1.85 },
    price: { label: 'Price', align: 'right', flex: 1.15 },
    cost: { label: 'Cost', align: 'right', flex: 1.15 },
    sku: { label: 'SKU', flex: 1.1 },
    barcode: { label: 'Barcode', width: 174 },
    stockQty: { label: 'Stock', align: 'right', width: 88 },
    lowStockThreshold: { label: 'Low at', align: 'right', width: 80 },
    uom: { label: 'Unit', width: 92 },
  },
  LISTED_TEXTS,
  (column): Look => ({ label: productText(column).label, flex: 1.1 }),
);

/**
 * The order of the keys in `LOOKS` becomes the order of the table's columns and of the fields on a
 * card.
 */
const FIELDS = (Object.keys(LOOKS) as EditedField[]).map((key) => ({ key, ...LOOKS[key] }));

type Field = (typeof FIELDS)[number];

/**
 * `state` marks a cell as invalid and `reading` is a short text beside what was typed. Neither
 * changes the row.
 */
function lookOf(row: BulkRow, key: Field['key']): Pick<GridCell, 'state' | 'reading'> {
  const text = row[key].trim();
  // A blank row is left unmarked, so that one just added is not full of errors before anything is
  // typed.
  const flagged = (isWrong: boolean) => (isWrong && !isBulkRowBlank(row) ? 'invalid' : undefined);
  if (key === 'name') return { state: flagged(text === '') };
  // The falsy test refuses a price of 0 as well as one that cannot be read. For cost, below, 0 and
  // an empty cell both pass.
  if (key === 'price') return { state: flagged(!readMoney(text).value), reading: moneyReading(text) };
  if (key === 'cost') {
    // The reading of the typed cost comes first; the warning takes its place only when there is no
    // such reading.
    const reading = moneyReading(text) ?? (bulkRowHasWarning(row) ? 'Over price' : undefined);
    return { state: flagged(text !== '' && readMoney(text).value === null), reading };
  }
  const { value, refusal } = readBulkStock(row);
  // A reading is shown only when it tells more than the text. If the stock reads as 12, a typed
  // "12" shows nothing, while any other text that comes to 12 shows "= 12".
  if (key !== 'stockQty' || text === '' || text === String(value)) return {};
  return { state: flagged(refusal !== undefined), reading: refusal ?? `= ${value}` };
}

interface RowsStepProps {
  merchantId: string;
  rows: readonly BulkRow[];
  /** The row to bring into view. */
  addedAt?: number;
  onChange(row: BulkRow): void;
  onRemove(row: BulkRow): void;
}

export function RowsStep({ merchantId, rows, addedAt, onChange, onRemove }: RowsStepProps) {
  // Setting a row opens the picker, and undefined closes it.
  const [picturing, setPicturing] = useState<BulkRow>();
  const nameOf = (row: BulkRow) => row.name || 'row';

  const cellOf = (row: BulkRow, field: Field): GridCell => ({
    label: `${field.label} for ${nameOf(row)}`,
    inputMode: field.align ? 'decimal' : 'text',
    value: row[field.key],
    // The text goes up exactly as typed, inside a copy of the whole row. Turning it into a number
    // here would change what somebody is still typing.
    onChange: (text) => onChange({ ...row, [field.key]: text }),
    ...lookOf(row, field.key),
  });

  // The three media fields are cleared together, since `mediaAssetId` alone decides whether a
  // picture or the button to choose one is drawn.
  const tools = (row: BulkRow) => (
    <Row gap={0} justify="end">
      {row.mediaAssetId ? (
        <Pressable
          aria-label={`Remove picture ${row.mediaName} from ${nameOf(row)}`}
          title="Remove picture"
          onPress={() => onChange({ ...row, mediaAssetId: null, mediaThumbUrl: null, mediaName: null })}
        >
          <ProductImage thumbnailUrl={row.mediaThumbUrl} style={{ width: 44, height: 44 }} />
        </Pressable>
      ) : (
        <IconButton icon="image-outline" label={`Picture for ${nameOf(row)}`} onPress={() => setPicturing(row)} />
      )}
      <IconButton icon="trash-outline" label={`Remove ${nameOf(row)}`} onPress={() => onRemove(row)} />
    </Row>
  );

  const columns: GridColumn<BulkRow>[] = [
    ...FIELDS.map((field) => ({ ...field, cell: (row: BulkRow) => cellOf(row, field) })),
    { key: 'tools', label: 'Picture', width: 112, render: tools },
  ];

  const card = (row: BulkRow) => (
    <Grid min={96} gap="sm" padding="md" align="end">
      {FIELDS.map((field) => (
        <Stack
          key={field.key}
          gap={2}
          style={{ gridColumn: field.key === 'name' ? '1 / -1' : field.key === 'barcode' ? 'span 2' : undefined }}
        >
          <Text variant="xs" tone="muted">
            {field.label}
          </Text>
          <SpreadsheetCell {...cellOf(row, field)} />
        </Stack>
      ))}
      {tools(row)}
    </Grid>
  );

  const asCards = !useMinPageWidth(BULK_TABLE_BREAK);
  return (
    <>
      <SpreadsheetGrid
        label="Products"
        rows={rows}
        columns={columns}
        asCards={asCards}
        rowHeight={asCards ? 320 : 55}
        renderCard={card}
        scrollToIndex={addedAt}
      />
      {picturing && (
        <ProductMediaPickerModal
          merchantId={merchantId}
          onClose={() => setPicturing(undefined)}
          onSelect={({ id, name, thumbnail_url, image_url }) => {
            // The full image stands in for a missing thumbnail.
            onChange({ ...picturing, mediaAssetId: id, mediaName: name, mediaThumbUrl: thumbnail_url ?? image_url });
            setPicturing(undefined);
          }}
        />
      )}
    </>
  );
}
