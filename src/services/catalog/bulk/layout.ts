// Which line of a file is its header, and which column holds what.
import { amountInCell, cleanCell, MONEY_WORDS, splitCells } from './cells.ts';

/** In the order of a file without a header, which is also the template's. Aliases are written as headers are compared. */
export const BULK_IMPORT_FIELDS = [
  {
    field: 'name',
    label: 'Product name',
    required: true,
    aliases:
      'name productname product products item itemname items title description itemdescription productdescription goods nameofproduct nameofitem productdetails particulars',
  },
  {
    field: 'price',
    label: 'Selling price',
    required: false,
    aliases:
      'price sellingprice sellprice saleprice salesprice unitprice retailprice retail selling sp priceperunit unitsellingprice sellingunitprice unitsaleprice listprice rrp',
  },
  {
    field: 'cost',
    label: 'Cost price',
    required: false,
    aliases:
      'cost costprice unitcost buyprice buyingprice purchaseprice purchasecost cp costperunit unitcostprice purchaseunitprice averagecost supplierprice',
  },
  {
    field: 'sku',
    label: 'SKU',
    required: false,
    aliases:
      'sku code itemcode productcode stockcode ref reference skucode skuno itemno itemnumber productno productnumber productid itemid partno partnumber',
  },
  {
    field: 'barcode',
    label: 'Barcode',
    required: false,
    aliases: 'barcode ean ean13 upc gtin eancode upccode barcodeno barcodenumber productbarcode itembarcode',
  },
  {
    field: 'qty',
    label: 'Stock quantity',
    required: false,
    aliases:
      'stockquantity qty quantity stock stockqty openingstock onhand qtyonhand instock qtyinstock quantityinstock quantityonhand stockonhand stockinhand qtyinhand currentstock currentqty currentquantity availablestock stockavailable qtyavailable quantityavailable availableqty availablequantity stocklevel stockbalance stockcount closingstock openingqty openingquantity soh',
  },
  {
    field: 'low',
    label: 'Low stock threshold',
    required: false,
    aliases:
      'lowstockthreshold lowstock lowstockalert threshold reorderlevel reorderpoint minstock minimumstock minstocklevel minimumstocklevel lowstocklevel lowstockqty minqty minimumqty minquantity minimumquantity reorderqty reorderquantity',
  },
  {
    field: 'uom',
    label: 'Unit',
    required: false,
    aliases: 'unit uom unitofmeasure baseunit measure unittype unitname stockunit sellingunit',
  },
  {
    field: 'shelf',
    label: 'Shelf label',
    required: false,
    aliases: 'shelflabel shelf category productcategory department section',
  },
] as const;

export type BulkField = (typeof BULK_IMPORT_FIELDS)[number]['field'];

/** One entry for each column of the file. */
export type BulkMapping = readonly (BulkField | 'skip')[];

export const BULK_CSV_HEADERS = BULK_IMPORT_FIELDS.map(({ label }) => label);

export interface BulkCsvLayout {
  delimiter: string;
  dataStartIndex: number;
  rawHeaders: string[];
  mapping: BulkMapping;
  headerless: boolean;
}

const DELIMITERS = [',', '\t', ';', '|'];
const HEADER_SEARCH_LINES = 12;
const NAME_SCORE = 10;
const COMMA_BONUS = 0.2;

const directiveOf = (line: string) => /^\s*"?sep=(.)"?[\s,;]*$/i.exec(line)?.[1];

export const isContentLine = (line: string): boolean => line.trim() !== '' && !directiveOf(line);

const BESIDE_HEADING = new RegExp(`\\(.*?\\)|\\b(?:${MONEY_WORDS})\\b|[^a-z0-9]`, 'gi');

const normalHeader = (cell: string) => cleanCell(cell).replace(BESIDE_HEADING, '').toLowerCase();

function mappingOf(cells: readonly string[]): BulkMapping {
  const fields = cells
    .map(normalHeader)
    .map((header) => BULK_IMPORT_FIELDS.find(({ aliases }) => aliases.split(' ').includes(header))?.field);
  return fields.map((field, at) => (field && fields.indexOf(field) === at ? field : 'skip'));
}

const looksLikeData = ([name, price]: readonly string[]) =>
  /\p{L}/u.test(name ?? '') && amountInCell(name) === null && amountInCell(price) !== null;

const columnName = (index: number) => `Column ${index + 1}`;

interface Candidate {
  index: number;
  delimiter: string;
  cells: string[];
}

const withHeader = ({ index, delimiter, cells }: Candidate): BulkCsvLayout => ({
  delimiter,
  dataStartIndex: index + 1,
  rawHeaders: cells.map((cell, at) => cell.trim() || columnName(at)),
  mapping: mappingOf(cells),
  headerless: false,
});

function withoutHeader(lines: readonly string[]): BulkCsvLayout | null {
  const named = lines.map(directiveOf).find(Boolean);
  for (const [dataStartIndex, line] of lines.entries()) {
    const delimiter = (named ? [named] : DELIMITERS).find((each) => looksLikeData(splitCells(line, each)));
    if (!delimiter || !isContentLine(line)) continue;
    const length = Math.max(splitCells(line, delimiter).length, BULK_IMPORT_FIELDS.length);
    const rawHeaders = Array.from({ length }, (_, at) => columnName(at));
    const mapping = rawHeaders.map((_, at) => BULK_IMPORT_FIELDS[at]?.field ?? 'skip');
    return { delimiter, dataStartIndex, rawHeaders, mapping, headerless: true };
  }
  return null;
}

/** The earliest of those with the highest score, if it reaches `least`. */
const best = (candidates: readonly Candidate[], least: number, scoreOf: (candidate: Candidate) => number) =>
  candidates.filter((each) => scoreOf(each) >= least).sort((a, b) => scoreOf(b) - scoreOf(a))[0];

export function detectBulkLayout(lines: readonly string[]): BulkCsvLayout | null {
  const candidates = lines
    .slice(0, HEADER_SEARCH_LINES)
    .flatMap((line, index) =>
      isContentLine(line)
        ? DELIMITERS.map((delimiter) => ({ index, delimiter, cells: splitCells(line, delimiter) }))
        : [],
    );
  const header = best(candidates, NAME_SCORE, ({ cells, delimiter }) => {
    const known = mappingOf(cells).filter((field) => field !== 'skip');
    return known.includes('name') ? NAME_SCORE + known.length + (delimiter === ',' ? COMMA_BONUS : 0) : 0;
  });
  if (header) return withHeader(header);

  const widest = best(candidates, 2, ({ cells }) => cells.filter((cell) => cell.trim()).length);
  if (!widest) return withoutHeader(lines);
  return (looksLikeData(widest.cells) && withoutHeader(lines)) || withHeader(widest);
}

export function bulkMappingIssues(mapping: BulkMapping): string[] {
  return BULK_IMPORT_FIELDS.flatMap(({ field, label, required }) => {
    const columns = mapping.filter((each) => each === field).length;
    if (columns > 1) return `${label} is chosen for ${columns} columns. Keep it on one.`;
    return required && columns === 0 ? `Choose the column that holds the ${label.toLowerCase()}.` : [];
  });
}
