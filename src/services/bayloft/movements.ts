// The history of stock: documents taken apart into what came in and went out at each place.
import { addCalendarDay, startOfMondayWeekYmd } from '#lib/calendar/business-dates.ts';
import { localDateString } from '#lib/dates.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import {
  type BayloftBalances,
  type BayloftDocType,
  type BayloftDocument,
  type BayloftDocumentLine,
  type BayloftPlace,
  type BayloftProduct,
  byId,
  MOCK_PRODUCTS,
  qtyAt,
} from './model.ts';
import { describeMovementDocument } from './movement-words.ts';
import { orderedStockLocations } from './places.ts';

type Places = readonly BayloftPlace[];
type Documents = readonly BayloftDocument[];

export type MovementDatePreset = 'all' | 'today' | 'thisWeek' | 'thisMonth' | 'lastMonth' | 'custom';

/**
 * Calendar days as YYYY-MM-DD, which sort as plain text. A missing end is open.
 */
type Days = { from?: string; to?: string };

/**
 * Works out the days of all presets and picks one. The given `from` and `to` matter to `custom`
 * alone.
 */
function presetDays(preset: MovementDatePreset, now: Date, { from, to }: Days): Days {
  const today = localDateString(now);
  // Day 0 of a month is the last day of the one before, and Date carries months over the year's
  // edge. For a day in March 2026, offset -1 runs from 2026-02-01 to 2026-02-28; in January it
  // gives the December before.
  const month = (offset: number) => ({
    from: localDateString(new Date(now.getFullYear(), now.getMonth() + offset, 1)),
    to: localDateString(new Date(now.getFullYear(), now.getMonth() + offset + 1, 0)),
  });
  // Custom days chosen the wrong way round are swapped, since the range would otherwise match
  // nothing.
  return {
    all: {},
    today: { from: today, to: today },
    thisWeek: { from: startOfMondayWeekYmd(today), to: today },
    thisMonth: month(0),
    lastMonth: month(-1),
    custom: from && to && from > to ? { from: to, to: from } : { from, to },
  }[preset];
}

/**
 * The time part is needed: Date reads a bare YYYY-MM-DD as midnight in UTC, but one with a time
 * and no zone as local.
 */
const localMidnight = (day: string): number => new Date(`${day}T00:00:00`).getTime();

/** Both ends belong to the range; null is open. */
export function resolveMovementDateRange(preset: MovementDatePreset, now = new Date(nowMs()), custom: Days = {}) {
  const { from, to } = presetDays(preset, now, custom);
  // The end is the last millisecond before the next day's midnight. Adding 24 hours to the start
  // would miss on days when the clocks change.
  return { startMs: from ? localMidnight(from) : null, endMs: to ? localMidnight(addCalendarDay(to, 1)) - 1 : null };
}

type Range = ReturnType<typeof resolveMovementDateRange>;

export function isInRange(time: string, { startMs, endMs }: Range): boolean {
  // A time that yields no number counts as 1970, so it drops out of a range with a recent start
  // but stays in one without a start.
  const at = parseTimeMs(time) ?? 0;
  // An open end is replaced by the time itself, which makes its comparison true.
  return at >= (startMs ?? at) && at <= (endMs ?? at);
}

interface MovementFilter extends Range {
  type: BayloftDocType | 'all';
  productId?: string;
}

/** A document belongs to each day on which something of it moved. */
export const filterDocuments = (documents: Documents, { type, productId, ...range }: MovementFilter) =>
  documents.filter((document) => {
    // Lines without a time of their own add nothing here, as flatMap drops the empty list.
    const times = [document.at, ...document.lines.flatMap(({ at }) => at ?? [])];
    // Date and product are tested apart: a document passes if one line moved within the range and
    // another holds the product.
    if ((type !== 'all' && document.type !== type) || !times.some((at) => isInRange(at, range))) return false;
    return !productId || document.lines.some((line) => line.productId === productId);
  });

/**
 * Looks at the document's own places as well as its lines', so a place named just in the heading
 * counts too.
 */
export const documentsTouchingPlace = (documents: Documents, id: string) =>
  documents.filter((document) =>
    [document, ...document.lines].some((where) => [where.placeId, where.fromPlaceId, where.toPlaceId].includes(id)),
  );

/** A sale and its void share their id. */
export const movementDocumentKey = (type: BayloftDocType, id: string): string => `${type}:${id}`;

/** A row without a location is the floor's. */
function placeLabel(places: Places, id: string | undefined, name = 'Other location'): string {
  // An id outside the list takes the name that the line brought along, or else "Other location".
  if (id) return byId(places, id)?.name ?? name;
  return places.find(({ locationType }) => locationType === 'floor')?.name ?? 'Floor';
}

/**
 * Turns one line into signed changes by place: two for a transfer with both ends, one for anything
 * else. A line's own places go before the document's.
 */
export function documentLineEffects(document: BayloftDocument, line: BayloftDocumentLine, places: Places) {
  const effect = (qty: number, placeId: string | undefined) => ({
    qty,
    placeLabel: placeLabel(places, placeId, line.placeName),
  });
  // A transfer line that names a single place is one half of the move. Its quantity already has
  // its sign, so it must not be split into an out and an in.
  const isOneEnd = line.placeId && !line.fromPlaceId && !line.toPlaceId;
  if (document.type !== 'transfer' || isOneEnd) return [effect(line.qty, line.placeId ?? document.placeId)];
  // The sign of the recorded quantity does not matter here: both 5 and -5 become -5 at the source
  // and +5 at the destination.
  return [
    effect(-Math.abs(line.qty), line.fromPlaceId ?? document.fromPlaceId),
    effect(Math.abs(line.qty), line.toPlaceId ?? document.toPlaceId),
  ];
}

/** What a document did, with each line's own figures. */
export const documentEffects = (document: BayloftDocument, places: Places) =>
  document.lines.flatMap((line, lineIndex) =>
    documentLineEffects(document, line, places).map((effect, index) => ({
      ...line,
      ...effect,
      key: `${document.id}-${lineIndex}-${index}`,
    })),
  );

/**
 * Compares by character code, so times sort rightly as long as they share one format and zone.
 */
const compareTexts = (a: string, b: string): number => Number(a > b) - Number(a < b);

/** Newest first. Lines of other products than those given are left out. */
export function flattenMovementRows(documents: Documents, places: Places, products = MOCK_PRODUCTS) {
  const productsById = new Map(products.map((product) => [product.id, product]));
  const rows = documents.flatMap((document) => {
    const { id: documentId, type, title, at, actor } = document;
    // Worked out once for the document, as its rows share it.
    const displayRef = describeMovementDocument(document).humanRef;
    return documentEffects(document, places).flatMap((effect) => {
      const product = productsById.get(effect.productId);
      // The spread comes after `at` and `actor`, so a line's own time and person replace the
      // document's. What follows the spread belongs to the document and cannot be overridden by a
      // line.
      return product ? { at, actor, ...effect, product, documentId, displayRef, type, title } : [];
    });
  });
  // Rows of the same time fall back on their key, which keeps the order independent of how the
  // documents came in.
  return rows.sort((a, b) => compareTexts(b.at, a.at) || compareTexts(a.key, b.key));
}

/** Where each product stands now, and what led there, oldest first. */
export function buildProductTimelines(
  products: readonly BayloftProduct[],
  documents: Documents,
  places: Places,
  balances: BayloftBalances,
) {
  // A transfer stays one event here, with both its effects inside, where flattenMovementRows makes
  // two rows of it.
  const allEvents = documents.flatMap((document) =>
    document.lines.map((line) => {
      const { id: documentId, type, at, actor } = document;
      const effects = documentLineEffects(document, line, places);
      const placeLabel = effects.map((effect) => effect.placeLabel).join(' → ');
      return { at, actor, ...line, documentId, type, effects, placeLabel };
    }),
  );
  // Sorted before the grouping, which keeps the order within its groups, so one sort serves all
  // products.
  allEvents.sort(
    (a, b) =>
      compareTexts(a.at, b.at) || compareTexts(a.documentId, b.documentId) || compareTexts(a.placeLabel, b.placeLabel),
  );
  const byProduct = Map.groupBy(allEvents, ({ productId }) => productId);
  // Products without any event stay in the result, with an empty list and no `lastAt`.
  return products.map((product) => {
    const events = byProduct.get(product.id) ?? [];
    const onHand = orderedStockLocations(places).map(({ id, name }) => ({
      placeId: id,
      name,
      qty: qtyAt(balances, product.id, id),
    }));
    // The events run from oldest to newest, so the last one gives the latest time.
    return { product, onHand, events, lastAt: events.at(-1)?.at };
  });
}
