// Which line of a file is its header, and which column holds what.
import { CSV_DELIMITERS, type CsvRecord, declaredDelimiter, headingKey, readCsvRecords } from '#lib/csv-reader.ts';
import { withEach } from '#lib/values.ts';
import { type ImportedAs, LISTED_TEXTS, productText } from '../products/product-columns.ts';
import { amountInCell, cleanCell, MONEY_WORDS } from './cells.ts';

/** `qty` is the opening stock. */
export type BulkField = ImportedAs | 'qty';

/**
 * A column as files know it. The label heads the template, appears in messages and is itself
 * recognised as a heading.
 */
interface FileColumn {
  label: string;
  /**
   * One string, split at spaces, so no alias may hold a space itself.
   */
  aliases?: string;
}

/** In the order of a file without a header, which is also the template's. Aliases are written as headers are compared. */
const FIELDS: Record<BulkField, FileColumn> = withEach(
  {
    name: {
      label: 'Product name',
      aliases:
        'name productname product products item itemname items title description itemdescription productdescription goods nameofproduct nameofitem productdetails particulars',
    },
    price: {
      label: 'Selling price',
      aliases:
        'price sellingprice sellprice saleprice salesprice unitprice retailprice retail selling sp priceperunit unitsellingprice sellingunitprice unitsaleprice listprice rrp',
    },
    cost: {
      label: 'Cost price',
      aliases:
        'cost costprice unitcost buyprice buyingprice purchaseprice purchasecost cp costperunit unitcostprice purchaseunitprice averagecost supplierprice',
    },
    sku: productText('sku'),
    barcode: productText('barcode'),
    qty: {
      label: 'Stock quantity',
      aliases:
        'stockquantity qty quantity stock stockqty openingstock onhand qtyonhand instock qtyinstock quantityinstock quantityonhand stockonhand stockinhand qtyinhand currentstock currentqty currentquantity availablestock stockavailable qtyavailable quantityavailable availableqty availablequantity stocklevel stockbalance stockcount closingstock openingqty openingquantity soh',
    },
    low: {
      label: 'Low stock threshold',
      aliases:
        'lowstockthreshold lowstock lowstockalert threshold reorderlevel reorderpoint minstock minimumstock minstocklevel minimumstocklevel lowstocklevel lowstockqty minqty minimumqty minquantity minimumquantity reorderqty reorderquantity',
    },
    uom: {
      label: 'Unit',
      aliases: 'unit uom unitofmeasure baseunit measure unittype unitname stockunit sellingunit',
    },
    shelf: {
      label: 'Shelf label',
      aliases: 'shelflabel shelf category productcategory department section',
    },
  },
  LISTED_TEXTS,
  productText,
);

/**
 * The position of an entry counts twice: it is the column in the CSV that is written, and the
 * column assumed in a file without a header. Moving a field changes how such files are read.
 */
export const BULK_IMPORT_FIELDS = (Object.keys(FIELDS) as BulkField[]).map((field) => ({
  field,
  ...FIELDS[field],
  required: field === 'name',
}));

/** One entry for each column of the file. */
export type BulkMapping = readonly (BulkField | 'skip')[];

export const BULK_CSV_HEADERS = BULK_IMPORT_FIELDS.map(({ label }) => label);

/**
 * What is needed to read the file again: its delimiter, where the products start and the field of
 * each column.
 */
export interface BulkCsvLayout {
  delimiter: string;
  /** How many of the file's lines come before its products. */
  dataStartIndex: number;
  /**
   * A blank heading is shown as its position, such as Column 3.
   */
  rawHeaders: string[];
  mapping: BulkMapping;
  headerless: boolean;
}

/**
 * A header is looked for in these first lines only. The search for a first product in a file
 * without one goes through all lines.
 */
const HEADER_SEARCH_LINES = 12;
/**
 * Both the base score of a line with a name column and the least that counts as a header. A line
 * without such a column scores 0 and can never pass.
 */
const NAME_SCORE = 10;
/**
 * Less than the worth of one column, so it only settles ties: two known columns score 12.2 with
 * commas and 12 with semicolons, but three with semicolons score 13 and win.
 */
const COMMA_BONUS = 0.2;

/** The rows of a file, each with where it stands. A spreadsheet writes an empty one as its delimiters alone. */
export const readBulkRecords = (lines: readonly string[], delimiter: string): CsvRecord[] =>
  readCsvRecords(lines.join('\n'), delimiter).records.filter(
    ({ cells }) => cells.some((cell) => /[^\s,;|"]/.test(cell)) && !declaredDelimiter(cells.join(delimiter)),
  );

/**
 * Matches whole words only, so "Cost NGN" is compared as "cost" while letters inside a longer word
 * stay.
 */
const MONEY_WORD = new RegExp(`\\b(?:${MONEY_WORDS})\\b`, 'gi');

/**
 * Labels and the cells of a file both pass through here, so that they can be compared as equal
 * strings.
 */
const normalHeader = (cell: string) => headingKey(cleanCell(cell).replace(MONEY_WORD, ''));

/** A field's own label is never taken for another's alias. */
const FIELD_OF = new Map([
  ...BULK_IMPORT_FIELDS.flatMap(
    ({ field, aliases }) => aliases?.split(' ').map((alias) => [alias, field] as const) ?? [],
  ),
  ...BULK_IMPORT_FIELDS.map(({ field, label }) => [normalHeader(label), field] as const),
]);

/**
 * Gives each field to one column at most. "Name, Category, Shelf label" becomes name, skip, shelf:
 * both of the last two mean the shelf, and the label wins although it stands later.
 */
function mappingOf(cells: readonly string[]): BulkMapping {
  const headers = cells.map(normalHeader);
  const fields = headers.map((header) => FIELD_OF.get(header));
  /** A column under the field's own label comes before one under another word for it. */
  function columnOf(field: BulkField): number {
    const own = headers.indexOf(normalHeader(FIELDS[field].label));
    return own < 0 ? fields.indexOf(field) : own;
  }
  // A column keeps its field only if it is the one chosen for it. Unknown headings and the losers
  // of a tie are skipped.
  return fields.map((field, at) => (field && columnOf(field) === at ? field : 'skip'));
}

/**
 * A product line starts with text that has a letter and is no amount, followed by an amount. "12
 * cedis" has letters but reads as 12, so it is no name.
 */
const looksLikeData = ([name, price]: readonly string[]) =>
  /\p{L}/u.test(name ?? '') && amountInCell(name) === null && amountInCell(price) !== null;

const columnName = (index: number) => `Column ${index + 1}`;

/**
 * One line as read with one delimiter. The same line appears once for each delimiter under which
 * it holds something.
 */
interface Candidate extends CsvRecord {
  delimiter: string;
}

/** In the order of the file. */
const candidatesIn = (lines: readonly string[], delimiters: readonly string[] = CSV_DELIMITERS): Candidate[] =>
  delimiters
    .flatMap((delimiter) => readBulkRecords(lines, delimiter).map((record) => ({ ...record, delimiter })))
    .sort((a, b) => a.line - b.line);

const withHeader = ({ line, delimiter, cells }: Candidate): BulkCsvLayout => ({
  delimiter,
  dataStartIndex: line,
  rawHeaders: cells.map((cell, at) => cell.trim() || columnName(at)),
  mapping: mappingOf(cells),
  headerless: false,
});

/**
 * Starts at the first line that looks like a product and takes the columns in the template's
 * order. Null if no line does.
 */
function withoutHeader(lines: readonly string[]): BulkCsvLayout | null {
  // A line such as "sep=|" settles the delimiter. Without one, undefined lets the default list of
  // all delimiters apply.
  const named = lines.map(declaredDelimiter).find(Boolean);
  const first = candidatesIn(lines, named ? [named] : undefined).find(({ cells }) => looksLikeData(cells));
  if (!first) return null;
  const { delimiter, line, cells } = first;
  // At least one column for each known field, even if the line is shorter. Cells beyond the known
  // fields are skipped.
  const length = Math.max(cells.length, BULK_IMPORT_FIELDS.length);
  const rawHeaders = Array.from({ length }, (_, at) => columnName(at));
  const mapping = rawHeaders.map((_, at) => BULK_IMPORT_FIELDS[at]?.field ?? 'skip');
  // One less than the line, because this line is itself a product and must be kept.
  return { delimiter, dataStartIndex: line - 1, rawHeaders, mapping, headerless: true };
}

/** The earliest of those with the highest score, if it reaches `least`. */
const best = (candidates: readonly Candidate[], least: number, scoreOf: (candidate: Candidate) => number) =>
  candidates.filter((each) => scoreOf(each) >= least).sort((a, b) => scoreOf(b) - scoreOf(a))[0];

export function detectBulkLayout(lines: readonly string[]): BulkCsvLayout | null {
  const candidates = candidatesIn(lines.slice(0, HEADER_SEARCH_LINES));
  // "Item;Unit price (GHS)" scores 12 when split at semicolons: 10 for the name and 1 for each of
  // its two columns. A title above it scores 0.
  const header = best(candidates, NAME_SCORE, ({ cells, delimiter }) => {
    const known = mappingOf(cells).filter((field) => field !== 'skip');
    return known.includes('name') ? NAME_SCORE + known.length + (delimiter === ',' ? COMMA_BONUS : 0) : 0;
  });
  if (header) return withHeader(header);

  // No heading is known, so the line with the most filled cells is taken, if it has two or more.
  const widest = best(candidates, 2, ({ cells }) => cells.filter((cell) => cell.trim()).length);
  if (!widest) return withoutHeader(lines);
  // If that line looks like a product, the file has no header. Otherwise its words are kept as
  // headings, to be mapped by hand.
  return (looksLikeData(widest.cells) && withoutHeader(lines)) || withHeader(widest);
}

/**
 * One message for each field that is chosen twice or is required and absent. An empty list means
 * the mapping can be used.
 */
export function bulkMappingIssues(mapping: BulkMapping): string[] {
  return BULK_IMPORT_FIELDS.flatMap(({ field, label, required }) => {
    const columns = mapping.filter((each) => each === field).length;
    if (columns > 1) return `${label} is chosen for ${columns} columns. Keep it on one.`;
    return required && columns === 0 ? `Choose the column that holds the ${label.toLowerCase()}.` : [];
  });
}
