// A product list as rows to edit. A bad line is reported and left out; it never stops the others.
import { csvCell } from '#lib/csv.ts';
import { isShortenedNumber, isSumLabel } from '#lib/csv-reader.ts';
import { withEach } from '#lib/values.ts';
import { LISTED_TEXTS } from '../products/product-columns.ts';
import { type BulkRow, createEmptyBulkRow, normalizeBulkUom } from './bulk-row.ts';
import { amountInCell, cleanBarcode, cleanCell, cleanCode, quantityInCell } from './cells.ts';
import {
  BULK_CSV_HEADERS,
  BULK_IMPORT_FIELDS,
  type BulkField,
  type BulkMapping,
  detectBulkLayout,
  readBulkRecords,
} from './layout.ts';
import { splitBulkLines } from './read-file.ts';

/**
 * Counts the rows that are kept, not the lines of the file.
 */
const MAX_BULK_PRODUCTS = 20_000;
const SAMPLE_LINES = 3;
const MOST_SKU_MESSAGES = 5;

/**
 * Fields that no file can fill; they stay as the empty row has them. Any other field of a row must
 * be read below, or the types do not match.
 */
type NotInFiles = 'id' | 'shelfLabelId' | 'mediaAssetId' | 'mediaThumbUrl' | 'mediaName';

export interface BulkParseResult {
  rows: BulkRow[];
  errors: string[];
}

/**
 * Shared by the preview and the import, so both see the same layout and the same records. Callers
 * tell failure by the presence of `error`.
 */
function open(text: string) {
  const split = splitBulkLines(text);
  if ('error' in split) return split;
  const layout = detectBulkLayout(split.lines);
  if (!layout) return { error: 'No product columns found. Use the CSV template.' };
  // The records are filtered by line, not read from a shortened list, so that `line` stays the
  // number in the file, as the messages need it.
  const data = readBulkRecords(split.lines, layout.delimiter).filter(({ line }) => line > layout.dataStartIndex);
  return { layout, data };
}

/**
 * The preview for mapping columns by hand. Its row count takes in every record after the header,
 * also those the import will leave out, such as a total.
 */
export function sniffBulkProductsCsv(text: string) {
  const file = open(text);
  if ('error' in file) return file;
  const { delimiter, headerless, rawHeaders, mapping } = file.layout;
  const sampled = file.data.slice(0, SAMPLE_LINES);
  const columns = rawHeaders.map((header, index) => ({
    index,
    header,
    samples: [...new Set(sampled.map(({ cells }) => cleanCell(cells[index])))].filter(Boolean),
    field: mapping[index] ?? 'skip',
  }));
  return { delimiter, headerless, dataRowCount: file.data.length, columns };
}

export type BulkCsvSniff = Exclude<ReturnType<typeof sniffBulkProductsCsv>, { error: string }>;

/** A sum under the list, or its header once more at a page break. */
const isNoProduct = (name: string, sku: string) =>
  (sku === '' && isSumLabel(name)) || (/^(product )?name$/i.test(name) && /^sku$/i.test(sku));

/**
 * "1,200" becomes "1200.00". Null means unreadable or negative, as "(5)" is.
 */
function amountText(cell: string): string | null {
  const amount = amountInCell(cell);
  return amount !== null && amount >= 0 ? amount.toFixed(2) : null;
}

/**
 * Shortened numbers are left out, because different long codes can end up as the same "6.03E+12".
 */
const repeatedSkus = (rows: readonly BulkRow[]): string[] =>
  [...Map.groupBy(rows, ({ sku }) => sku)]
    .filter(([sku, holders]) => sku !== '' && !isShortenedNumber(sku) && holders.length > 1)
    .slice(0, MOST_SKU_MESSAGES)
    .map(([sku, holders]) => `SKU ${sku} appears on ${holders.length} rows.`);

/**
 * A chosen mapping replaces the detected one as a whole, while the delimiter and the first product
 * line are still detected.
 */
export function parseBulkProductsWithMapping(text: string, chosen?: BulkMapping): BulkParseResult {
  const file = open(text);
  if ('error' in file) return { rows: [], errors: [file.error] };
  const { layout } = file;
  const mapping = chosen ?? layout.mapping;
  const timesSeen = new Map<string, number>();
  const rows: BulkRow[] = [];
  const errors: string[] = [];
  if (!mapping.includes('price')) {
    errors.push('No price column found. Selling prices were left blank — fill them before you publish.');
  }

  for (const { line, cells } of file.data) {
    // A field without a column has index -1, which gives undefined, as a cell missing from a short
    // line does.
    const cell = (field: BulkField) => cells[mapping.indexOf(field)];
    const [name, typedPrice, cost] = [cleanCell(cell('name')), cleanCell(cell('price')), cleanCell(cell('cost'))];
    const [sku, barcode] = [cleanCode(cell('sku')), cleanBarcode(cell('barcode'))];
    // A line with nothing but a cost, a stock or the like is passed over without a message.
    if (!(name || typedPrice || sku || barcode) || isNoProduct(name, sku)) continue;
    // An empty price stays empty and is allowed; null means that something was typed which is no
    // price.
    const price = typedPrice && amountText(typedPrice);
    if (!name || price === null) {
      errors.push(name ? `Line ${line}: invalid price "${typedPrice}".` : `Line ${line}: missing name.`);
      continue;
    }
    // Checked after the bad lines are gone, so they do not use up the limit. The rows read so far
    // are kept.
    if (rows.length === MAX_BULK_PRODUCTS) {
      errors.push(`Stopped at ${MAX_BULK_PRODUCTS} products. Split the rest into another file.`);
      break;
    }
    const uom = normalizeBulkUom(cleanCell(cell('uom')));
    // Built from cleaned values, so "2" and "2,00" are the same price and the order of columns
    // does not matter. Cost and stock are not part of it.
    const identity = JSON.stringify([name, sku, barcode, price, uom]).toLowerCase();
    // Numbers equal lines: two lines "Comb,2" get origins ending in 1 and 2. They stay separate
    // products, and the same file gives the same origins again.
    timesSeen.set(identity, (timesSeen.get(identity) ?? 0) + 1);
    const empty = createEmptyBulkRow({ lowStockThreshold: quantityInCell(cell('low')) || undefined });
    // A cost that cannot be read is kept as typed, unlike a price, which costs the line its place.
    // Without a stock the row gets "0".
    const read: Omit<BulkRow, NotInFiles> = {
      ...withEach({ name, sku, barcode }, LISTED_TEXTS, (column) => cleanCell(cell(column))),
      price,
      uom,
      origin: `${identity}:${timesSeen.get(identity)}`,
      cost: amountText(cost) ?? cost,
      stockQty: quantityInCell(cell('qty'), uom) || '0',
      lowStockThreshold: empty.lowStockThreshold,
      shelfLabelName: cleanCell(cell('shelf')),
    };
    // What was read must come second, to win over the defaults of the empty row.
    rows.push({ ...empty, ...read });
  }
  return { rows, errors: [...errors, ...repeatedSkus(rows)] };
}

/**
 * Three fields are called otherwise in a row than in a file; the rest go by their own name.
 */
const cellsOf = (row: BulkRow): Record<BulkField, string> => ({
  ...row,
  qty: row.stockQty,
  low: row.lowStockThreshold,
  shelf: row.shelfLabelName,
});

/**
 * Header and cells both follow the order of the import fields, so they line up. Each line ends in
 * a line break, the last one too.
 */
export function serializeBulkProductsCsv(rows: readonly BulkRow[]): string {
  const lines = rows.map(cellsOf).map((cells) => BULK_IMPORT_FIELDS.map(({ field }) => cells[field]));
  return [BULK_CSV_HEADERS, ...lines].map((cells) => `${cells.map(csvCell).join(',')}\n`).join('');
}

export const getBulkImportTemplate = (): string =>
  serializeBulkProductsCsv([
    {
      ...createEmptyBulkRow(),
      name: 'Rice 5 kg',
      price: '95.00',
      cost: '80.00',
      sku: 'RICE-5',
      stockQty: '20',
      uom: 'bag',
      shelfLabelName: 'Rice and grains',
    },
    { ...createEmptyBulkRow(), name: 'Bar soap', price: '6.50', cost: '5.00', sku: 'SOAP-1', stockQty: '48' },
  ]);
