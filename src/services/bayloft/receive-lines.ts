// A delivery note as it is being typed: its lines, what they cost, and what stops the save.
import { localDateString } from '#lib/dates.ts';
import { randomBase36 } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import {
  type BayloftProduct,
  type BayloftUnit,
  byId,
  FLOOR_ID,
  formatGhs,
  MOCK_PLACES,
  MOCK_PRODUCTS,
  roundMoney,
  uomById,
} from './model.ts';
import {
  emptyQtyByUom,
  flattenProductQtyByUom,
  inWholePacks,
  pricedUom,
  primaryReceiveUom,
  type QtyByUom,
  uomQtyToBase,
  wholePacksError,
} from './pack-quantities.ts';

/**
 * An empty productId or supplierId means that none is picked yet.
 */
export interface ReceiveLine {
  key: string;
  productId: string;
  placeId: string;
  supplierId: string;
  qtyByUom: QtyByUom;
  /** For one primary pack, where the supplier asks something else than the product's cost. */
  paidGhs?: number;
}

/**
 * One pack size of one line: 2 cartons and 3 pieces typed in a line make two entries. A null cost
 * is unknown, not free.
 */
export interface ReceiveEntry {
  productId: string;
  placeId: string;
  supplierId: string;
  uomId: string;
  qty: number;
  unitCostGhs: number | null;
  lineTotalGhs: number | null;
}

type Lines = readonly ReceiveLine[];

/**
 * The random part keeps apart lines that are added within the same millisecond.
 */
export const nextReceiveLineKey = (): string => `rcv-${nowMs().toString(36)}-${randomBase36(5)}`;

/**
 * Empty defaults count as missing, so a blank place falls back to the floor.
 */
export const emptyReceiveLine = (key: string, defaults?: { placeId?: string; supplierId?: string }): ReceiveLine => ({
  key,
  productId: '',
  placeId: defaults?.placeId || FLOOR_ID,
  supplierId: defaults?.supplierId || '',
  qtyByUom: {},
});

/**
 * Place and supplier carry over from the line before; product, quantities and price start afresh.
 */
export const receiveLineFromPrevious = (previous: ReceiveLine | undefined, key: string) =>
  emptyReceiveLine(key, previous);

/**
 * The price goes as well, since it was meant for the former product's primary pack.
 */
export const applyReceiveProduct = (line: ReceiveLine, product?: BayloftProduct): ReceiveLine => ({
  ...line,
  productId: product?.id ?? '',
  qtyByUom: product ? emptyQtyByUom(product) : {},
  paidGhs: undefined,
});

/** Without a header supplier the lines keep their own; an empty one clears them. */
export const inheritReceiveSupplier = (lines: Lines, supplierId?: string): Lines =>
  lines.map((line) => (supplierId === undefined || line.supplierId === supplierId ? line : { ...line, supplierId }));

/**
 * An empty place leaves each line where it was, unlike an empty supplier above, which clears.
 */
export const inheritReceivePlace = (lines: Lines, placeId: string): Lines =>
  placeId ? lines.map((line) => ({ ...line, placeId })) : lines;

export const receiveProductOf = (line: ReceiveLine, products = MOCK_PRODUCTS) => byId(products, line.productId);

/** Counts under units that the product has lost go to its primary pack, unless something else was entered. */
export function reconcileReceiveQtyByUom(product: BayloftProduct, qtyByUom: QtyByUom): QtyByUom {
  // Zero, negative and unreadable counts drop out, so they do not keep a lost pack's count from
  // moving.
  const counts = Object.entries(qtyByUom).filter(([, count]) => (firstNumber(count) ?? 0) > 0);
  const known = counts.filter(([id]) => uomById(product, id));
  // A 3 under a lost unit becomes 3 primary packs. With 2 under a unit that still exists, those 2
  // stay and the 3 are dropped.
  const kept = known.length > 0 ? known : [[primaryReceiveUom(product).id, sumBy(counts, ([, count]) => count)]];
  return { ...emptyQtyByUom(product), ...Object.fromEntries(kept) };
}

export const receiveLineBaseQty = (product: BayloftProduct | undefined, line: ReceiveLine): number =>
  product ? uomQtyToBase(product, reconcileReceiveQtyByUom(product, line.qtyByUom)) : 0;

export const receiveLinesWithQty = (lines: Lines, products = MOCK_PRODUCTS) =>
  lines.filter((line) => receiveLineBaseQty(receiveProductOf(line, products), line) > 0);

export function catalogBuyCostGhs(unit?: BayloftUnit): number | null {
  const cost = firstNumber(unit?.buyCostGhs) ?? 0;
  return cost > 0 ? roundMoney(cost) : null;
}

/** What one pack of `unit` costs in this delivery. */
function packCostGhs(product: BayloftProduct, unit?: BayloftUnit, line?: ReceiveLine): number | null {
  // Without an agreed price each unit has its own catalog cost.
  if (!unit || line?.paidGhs === undefined) return catalogBuyCostGhs(unit);
  // The agreed price is for one primary pack and is shared out by factor: 120 for a carton of 12
  // makes 10 for a piece.
  return roundMoney((line.paidGhs * unit.factor) / primaryReceiveUom(product).factor);
}

export const receiveLineUnitCostGhs = (product?: BayloftProduct, line?: ReceiveLine): number | null =>
  product ? packCostGhs(product, pricedUom(product, line?.qtyByUom), line) : null;

/**
 * The amount is for the largest pack typed so far, which pricedUom names, and is stored for one
 * primary pack. 30 for a pack of 6 is kept as 60 when the primary pack holds 12. It stays
 * unrounded, so that packCostGhs gives back the 30 that was entered.
 */
export function priceReceiveLine(product: BayloftProduct, line: ReceiveLine, ghs: number): ReceiveLine {
  return { ...line, paidGhs: (ghs * primaryReceiveUom(product).factor) / pricedUom(product, line.qtyByUom).factor };
}

/** "—" for a cost that is not known. */
export const formatReceiveCost = (ghs: number | null): string => (ghs === null ? '—' : formatGhs(ghs));

function entriesOf(product: BayloftProduct | undefined, line: ReceiveLine): ReceiveEntry[] {
  if (!product) return [];
  // Split before flattening, which drops decimals: 2.5 cartons of 12 go on as 2 cartons and 6
  // pieces instead of 2 cartons.
  const typed = inWholePacks(product, reconcileReceiveQtyByUom(product, line.qtyByUom));
  return flattenProductQtyByUom(product, typed).map((packs) => {
    const unitCostGhs = packCostGhs(product, uomById(product, packs.uomId), line);
    const lineTotalGhs = unitCostGhs === null ? null : roundMoney(unitCostGhs * packs.qty);
    return { ...packs, placeId: line.placeId, supplierId: line.supplierId, unitCostGhs, lineTotalGhs };
  });
}

/**
 * One entry without a cost makes the whole line null, so that a part of the cost does not pass for
 * all of it. An empty line is null too.
 */
export function receiveLineTotalGhs(product: BayloftProduct | undefined, line: ReceiveLine): number | null {
  const totals = entriesOf(product, line).map(({ lineTotalGhs }) => lineTotalGhs);
  return totals.length === 0 || totals.includes(null) ? null : roundMoney(sumBy(totals, Number));
}

/** The sum of the lines that have a cost; null when goods were entered and none has one. */
export function receiveGrandTotalGhs(lines: Lines, products = MOCK_PRODUCTS): number | null {
  // With nothing entered the result is the sum of no lines rather than null.
  const filled = receiveLinesWithQty(lines, products);
  const known = filled.flatMap((line) => receiveLineTotalGhs(receiveProductOf(line, products), line) ?? []);
  return filled.length > 0 && known.length === 0 ? null : roundMoney(sumBy(known, Number));
}

/**
 * An undefined header supplier leaves the lines' own, while an empty one clears them, as in
 * inheritReceiveSupplier.
 */
export const flattenReceiveLines = (lines: Lines, products = MOCK_PRODUCTS, headerSupplierId?: string) =>
  inheritReceiveSupplier(lines, headerSupplierId).flatMap((line) => entriesOf(receiveProductOf(line, products), line));

export const WHOLE_PACKS_REASON = 'Receive whole packs only.';

export const receiveQtyError = (product: BayloftProduct | undefined, qtyByUom: QtyByUom) =>
  wholePacksError(product, qtyByUom, 'Receive');

export function receiveLineError(line: ReceiveLine, products = MOCK_PRODUCTS, places = MOCK_PLACES): string | null {
  const product = receiveProductOf(line, products);
  // A line without a product is only an error once something was counted in it.
  if (!product) return Object.values(line.qtyByUom).some((count) => count > 0) ? 'Pick a product.' : null;
  // First, as half a pack counts as none.
  const refusal = receiveQtyError(product, line.qtyByUom);
  // A line with no quantity passes without a supplier or a place, so blank lines do not stop the
  // save.
  if (refusal || receiveLineBaseQty(product, line) <= 0) return refusal;
  if (!line.supplierId) return 'Supplier is required.';
  return byId(places, line.placeId) ? null : 'Pick Floor or a warehouse.';
}

export function firstReceiveError(lines: Lines, products = MOCK_PRODUCTS, places = MOCK_PLACES, supplierId?: string) {
  // Suppliers play no part in this check, so the header's is not handed on.
  if (flattenReceiveLines(lines, products).length === 0) return 'Add at least one qty.';
  // Empty means that the header has a supplier field with nothing chosen; undefined leaves the
  // question to the lines.
  if (supplierId === '') return 'Supplier is required.';
  const errors = inheritReceiveSupplier(lines, supplierId).map((line) => receiveLineError(line, products, places));
  // The first error in the order of the lines.
  return errors.find(Boolean) ?? null;
}

export const todayDateValue = localDateString;

export const defaultInvoiceRef = (date?: Date): string => `INV-${todayDateValue(date).replaceAll('-', '')}`;

/**
 * A reference of spaces alone counts as none.
 */
export const receiveDocBadge = (reference = ''): string => (reference.trim() ? `PO #${reference.trim()}` : 'NEW-PO');

/** The chosen day, at the time of saving. */
export function receivedAtFromDate(text: string, now = new Date(nowMs())): string {
  // A copy, since setFullYear would otherwise change the caller's date.
  const at = new Date(now);
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text.trim()) ?? [];
  // Year, month and day are set in one call: set one by one, the 31st could spill over into the
  // next month on the way. A text in another form leaves the day of `now`.
  if (year) at.setFullYear(Number(year), Number(month) - 1, Number(day));
  return at.toISOString();
}
