// A shelf count as it is being typed: its lines, how far each is off, and what stops the posting.
import { randomBase36 } from '#lib/ids.ts';
import { isWholeInPacks, roundQuantity } from '#lib/quantity.ts';
import { nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { type ClockThen, lastCloudTime, likelyClockAheadMs, momentNow, timeOf } from '#services/cloud/clock.ts';
import type { MovedSince } from '#services/inventory/since-count.ts';
import { WHOLE_UNIT_QUANTITY_MESSAGE } from '../till/typed-quantity.ts';
import type { CountDraft } from './live-types.ts';
import {
  type BayloftProduct,
  type BayloftUnit,
  baseUom,
  byId,
  formatGhs,
  MOCK_PRODUCTS,
  productUoms,
  uomById,
} from './model.ts';
import {
  countUoms,
  lostPackError,
  packCountError,
  type QtyByUom,
  qtyByUomFromBase,
  uomQtyToBase,
} from './pack-quantities.ts';
import { exactStock } from './unit-words.ts';

export interface CountLine extends Pick<ClockThen, 'clock_set_ms'> {
  key: string;
  productId: string;
  qtyByUom: QtyByUom;
  /** When it was last typed. Null while nobody has: then it shows the record, whatever that becomes. */
  countedAt?: string | null;
  /** Since when it shows the record. Missing in one of an earlier version. */
  shownAt?: string;
  /** How old that record may have been by then. */
  heardAt?: string;
  /** The packs with a field in the line, which stay while somebody types. */
  uomIds?: readonly string[];
}

type Lines = readonly CountLine[];

export const nextCountLineKey = (): string => `cnt-${nowMs().toString(36)}-${randomBase36(5)}`;

export const emptyCountLine = (key: string): CountLine => ({ key, productId: '', qtyByUom: {} });

export const countProductOf = (line: CountLine, products = MOCK_PRODUCTS) => byId(products, line.productId);

/** By this clock. What has moved since then on other devices, the record may not show yet. */
const heardUntil = (): string =>
  toIso(Math.min(nowMs(), (parseTimeMs(lastCloudTime()) ?? Infinity) + (likelyClockAheadMs() ?? 0)));

/** The line starts at the system's balance, so the counter corrects only what differs. */
export function applyCountProduct(line: CountLine, product: BayloftProduct | undefined, systemQty: number) {
  const qtyByUom = product ? qtyByUomFromBase(product, systemQty) : {};
  const uomIds = product && countUoms(product, qtyByUom).map(({ id }) => id);
  const productId = product?.id ?? '';
  const isShown = line.countedAt === null && line.productId === productId;
  const { at: shownAt, ...then } = isShown ? { ...line, at: line.shownAt } : { ...momentNow(), heardAt: heardUntil() };
  return { ...line, ...then, countedAt: null, shownAt, productId, qtyByUom, uomIds };
}

export function lineUoms(product: BayloftProduct, { uomIds, qtyByUom }: CountLine): BayloftUnit[] {
  const typed = uomIds?.flatMap((id) => uomById(product, id) ?? []) ?? [];
  return typed.length > 0 ? typed : countUoms(product, qtyByUom);
}

/**
 * With the first pack that is typed the smaller ones are counted too, from 0: loose tins on record may be in the
 * cartons. Larger ones stand as they are: whoever puts the loose tins right has seen the cartons above them.
 */
export function typeCount(line: CountLine, typed: QtyByUom, uomId?: string): CountLine {
  const { uomIds = [] } = line;
  const smaller = line.countedAt === null && uomId ? uomIds.slice(uomIds.indexOf(uomId) + 1) : [];
  const { at: countedAt, clock_set_ms } = momentNow();
  return {
    ...line,
    qtyByUom: { ...typed, ...Object.fromEntries(smaller.map((id) => [id, 0])) },
    uomIds: line.uomIds && uomId ? [...new Set([...line.uomIds, uomId])] : line.uomIds,
    countedAt,
    clock_set_ms,
  };
}

export const countLineBaseQty = (product: BayloftProduct | undefined, line: CountLine): number =>
  product ? uomQtyToBase(product, line.qtyByUom) : 0;

export const countBaseUnitsTotal = (lines: Lines, products = MOCK_PRODUCTS): number =>
  roundQuantity(sumBy(lines, (line) => countLineBaseQty(countProductOf(line, products), line)));

export const countHasProduct = (lines: Lines, productId: string, key: string): boolean =>
  productId !== '' && lines.some((line) => line.key !== key && line.productId === productId);

export const COUNT_DUPLICATE_MESSAGE = 'Each product can appear once.';

export function countQtyError(product: BayloftProduct, qtyByUom: QtyByUom): string | null {
  const splitsAPack = productUoms(product).some(
    (unit) => !unit.isFractional && !isWholeInPacks(qtyByUom[unit.id] ?? 0, unit.factor),
  );
  return (
    packCountError(qtyByUom) ?? lostPackError(product, qtyByUom) ?? (splitsAPack ? WHOLE_UNIT_QUANTITY_MESSAGE : null)
  );
}

export function firstCountError(lines: Lines, products = MOCK_PRODUCTS): string | null {
  const filled = lines.filter(({ productId }) => productId);
  if (filled.length === 0) return 'Add at least one product.';
  const errors = filled.map((line, index) => {
    if (countHasProduct(filled.slice(0, index), line.productId, line.key)) return COUNT_DUPLICATE_MESSAGE;
    const product = countProductOf(line, products);
    return product && countQtyError(product, line.qtyByUom);
  });
  return errors.find(Boolean) ?? null;
}

export const countedMapFromLines = (lines: Lines, products = MOCK_PRODUCTS): Record<string, number> =>
  Object.fromEntries(
    lines.flatMap((line) => {
      const product = countProductOf(line, products);
      return product ? [[product.id, countLineBaseQty(product, line)]] : [];
    }),
  );

interface CountTimes extends Required<Pick<CountDraft, 'countedAt' | 'heardAt'>> {
  shownAt: Record<string, string>;
}

/** When each was typed, or since when it has shown the record, and how old that was. */
export function countTimesFromLines(lines: Lines): CountTimes {
  const times: CountTimes = { countedAt: {}, shownAt: {}, heardAt: {} };
  for (const { productId, countedAt, shownAt, heardAt = shownAt, clock_set_ms } of lines) {
    if (countedAt !== undefined) times.countedAt[productId] = countedAt && timeOf({ at: countedAt, clock_set_ms });
    if (countedAt !== null || !shownAt || !heardAt) continue;
    times.shownAt[productId] = timeOf({ at: shownAt, clock_set_ms });
    times.heardAt[productId] = timeOf({ at: heardAt, clock_set_ms });
  }
  return times;
}

/** What was on record when the line was typed. One that nobody has typed follows the record. */
export const recordedThen = ({ countedAt }: CountLine, systemQty: number, since: MovedSince | undefined): number =>
  systemQty - (countedAt ? (since?.change ?? 0) : 0);

export function movedSinceText(product: BayloftProduct, line: CountLine, { change, isSold }: MovedSince): string {
  const shown = countLineBaseQty(product, line);
  const [size, left] = [Math.abs(change), line.countedAt ? shown + change : shown].map((quantity) =>
    exactStock(product, quantity, baseUom(product)),
  );
  const how = change > 0 ? 'came in' : isSold ? 'sold' : 'went out';
  if (line.countedAt) return `${size} ${how} since you counted: ${left}`;
  return `${size} ${how} since you added this line: ${left}${isSold ? '' : '. Please look again.'}`;
}

export interface CountVariance {
  ready: boolean;
  varianceQty: number;
  absHeadline: string;
  valueLabel: string;
}

/** A preview: posting reads the balance again. */
export function countLineVariance(product: BayloftProduct | undefined, line: CountLine, systemQty: number) {
  // What cannot be read is no loss of all that is on record.
  if (!product || packCountError(line.qtyByUom))
    return { ready: false, varianceQty: 0, absHeadline: '', valueLabel: '' };
  const varianceQty = roundQuantity(countLineBaseQty(product, line) - systemQty);
  const size = Math.abs(varianceQty);
  const absHeadline = exactStock(product, size);
  return { ready: true, varianceQty, absHeadline, valueLabel: formatGhs(varianceQty * product.unitCostGhs) };
}

export function countVarianceBadgeTone(varianceQty: number): 'success' | 'danger' | 'primary' {
  if (varianceQty === 0) return 'success';
  return varianceQty < 0 ? 'danger' : 'primary';
}

export function countVarianceFeedback({ ready, varianceQty, absHeadline, valueLabel }: CountVariance) {
  if (!ready) return { qtyLabel: '—', valueLabel: '', tone: 'neutral' as const };
  const tone = countVarianceBadgeTone(varianceQty);
  if (varianceQty === 0) return { qtyLabel: 'Variance: Perfect Match', valueLabel, tone };
  if (varianceQty < 0) return { qtyLabel: `Variance: ${absHeadline} short`, valueLabel: `${valueLabel} loss`, tone };
  return { qtyLabel: `Variance: +${absHeadline}`, valueLabel: `+${valueLabel} found`, tone };
}
