// Opening stock is for a place that holds none of a product and has no record of it. Pass the snapshot's
// `stockRecords` as `documents`.
import { oncePer } from '#lib/once-per.ts';
import { holdsSearch } from '#lib/search.ts';
import {
  type BayloftBalances,
  type BayloftPlace,
  type BayloftProduct,
  emptyPlaceQty,
  FLOOR_ID,
  MOCK_PLACES,
  type PlaceQty,
  productUoms,
  qtyAt,
  type StockRecord,
  type Whereabouts,
} from './model.ts';
import { emptyQtyByUom, type QtyByUom, toBaseQty, uomQtyToBase } from './pack-quantities.ts';

type Places = readonly BayloftPlace[];
type Documents = readonly StockRecord[];
type Lines = readonly OpeningLine[];

/**
 * A quantity for one place, typed unit by unit. Several lines may name the same place;
 * mergeOpeningLinesToPlaceQty adds them up.
 */
export interface OpeningLine {
  key: string;
  placeId: string;
  qtyByUom: QtyByUom;
}

export const OPENING_OFFLINE_REASON = 'Connect to record opening stock.';
export const OPENING_OFFLINE_HINT = `${OPENING_OFFLINE_REASON} Opening while offline can double-count if another till already opened this product.`;

/**
 * Asks whether any single place holds more than zero. The quantities are not summed, so -5 at one
 * place does not cancel 3 at another.
 */
export function productHasOnHand(balances: BayloftBalances, productId: string, places: Places = []): boolean {
  // An empty list of places means wherever the product has a balance, not nowhere.
  const ids = places.length > 0 ? places.map(({ id }) => id) : Object.keys(balances[productId] ?? {});
  return ids.some((id) => qtyAt(balances, productId, id) > 0);
}

const placesNamedBy = (where: Whereabouts) => [where.placeId, where.fromPlaceId, where.toPlaceId].filter(Boolean);

/**
 * A line that names any place speaks for itself, and the document's places count just for lines
 * that name none. In a transfer from a warehouse to the floor, a line naming the floor alone does
 * not touch the warehouse.
 */
export function documentLineTouchesPlace(document: Whereabouts, line: Whereabouts, placeId: string): boolean {
  const own = placesNamedBy(line);
  return (own.length > 0 ? own : placesNamedBy(document)).includes(placeId);
}

/** The rules are asked for thousands of products at a time, so each list is walked only once. */
const indexLines = oncePer((documents: Documents) =>
  Map.groupBy(
    documents.flatMap((document) => document.lines.map((line) => ({ document, line }))),
    ({ line }) => line.productId,
  ),
);

const linesOf = (documents: Documents, productId: string) => indexLines(documents).get(productId) ?? [];

/**
 * A record at any place will do, even one outside the list that a caller is looking at.
 */
export const productHasStockDocument = (documents: Documents, productId: string): boolean =>
  linesOf(documents, productId).length > 0;

/**
 * Stricter than the rule for one place: a single record anywhere, or stock at one of the places,
 * is enough to make this false.
 */
export const productHasNoOpeningStock = (id: string, balances: BayloftBalances, documents: Documents, at?: Places) =>
  !productHasOnHand(balances, id, at) && !productHasStockDocument(documents, id);

/**
 * Matches line by line, so a document that moved another product at this place does not count.
 */
export const placeHasStockDocument = (documents: Documents, productId: string, placeId: string): boolean =>
  linesOf(documents, productId).some(({ document, line }) => documentLineTouchesPlace(document, line, placeId));

/**
 * Both halves are needed. A sold-out product has a quantity of 0, but its record shows that it was
 * opened before, and a second opening would be wrong. Negative stock does not block an opening by
 * itself.
 */
export const isOpeningEligibleAtPlace = (id: string, placeId: string, balances: BayloftBalances, docs: Documents) =>
  qtyAt(balances, id, placeId) <= 0 && !placeHasStockDocument(docs, id, placeId);

export const eligibleOpeningPlaces = (id: string, places: Places, balances: BayloftBalances, documents: Documents) =>
  places.filter((place) => isOpeningEligibleAtPlace(id, place.id, balances, documents));

/**
 * The exact complement of eligibleOpeningPlaces, so the two together hold every given place once.
 */
export const openedOpeningPlaces = (id: string, places: Places, balances: BayloftBalances, documents: Documents) =>
  places.filter((place) => !isOpeningEligibleAtPlace(id, place.id, balances, documents));

/**
 * One open place is enough. Without a list of places, the floor alone is asked about.
 */
export const isOpeningEligible = (id: string, balances: BayloftBalances, documents: Documents, places = MOCK_PLACES) =>
  eligibleOpeningPlaces(id, places, balances, documents).length > 0;

export const eligibleOpeningProducts = (
  products: readonly BayloftProduct[],
  balances: BayloftBalances,
  documents: Documents,
  places = MOCK_PLACES,
) => products.filter(({ id }) => isOpeningEligible(id, balances, documents, places));

export const openingLineBaseQty = (product: BayloftProduct, line: OpeningLine): number =>
  uomQtyToBase(product, line.qtyByUom);

export function mergeOpeningLinesToPlaceQty(product: BayloftProduct, lines: Lines): PlaceQty {
  const byPlace = emptyPlaceQty();
  // Adds rather than sets, so two lines for one place with 12 and 5 base units give 17 instead of
  // the later 5. A place whose lines are empty still gets its 0.
  for (const line of lines) byPlace[line.placeId] = (byPlace[line.placeId] ?? 0) + openingLineBaseQty(product, line);
  return byPlace;
}

/**
 * Keeps the quantities in the units they were typed in. The conversion to base units serves just
 * to drop those that come to nothing.
 */
export const flattenOpeningLines = (product: BayloftProduct, lines: Lines) =>
  lines.flatMap(({ placeId, qtyByUom }) =>
    productUoms(product)
      .map(({ id }) => ({ placeId, uomId: id, qty: qtyByUom[id] ?? 0 }))
      .filter(({ uomId, qty }) => toBaseQty(product, uomId, qty) > 0),
  );

/**
 * The current line's place stays on offer although that line uses it; otherwise its own choice
 * would vanish from the list.
 */
export const unusedOpeningPlaces = (places: Places, lines: Lines, currentPlaceId?: string) =>
  places.filter(({ id }) => id === currentPlaceId || lines.every(({ placeId }) => placeId !== id));

/**
 * Undefined once all places are taken.
 */
export const nextOpeningPlaceId = (places: Places, lines: Lines) => unusedOpeningPlaces(places, lines)[0]?.id;

/**
 * When no place is left, the line repeats the first one, and with no places at all it takes the
 * floor's id, so it has a place in any case.
 */
export const emptyOpeningLine = (product: BayloftProduct, places: Places, lines: Lines, key: string): OpeningLine => ({
  key,
  placeId: nextOpeningPlaceId(places, lines) ?? places[0]?.id ?? FLOOR_ID,
  qtyByUom: emptyQtyByUom(product),
});

/**
 * The key is built from the place's id, so it stays the same when the lines are made anew with the
 * same prefix.
 */
export const initialOpeningLines = (product: BayloftProduct, places: Places, keyPrefix: string): OpeningLine[] =>
  places.map(({ id }) => ({ key: `${keyPrefix}-${id}`, placeId: id, qtyByUom: emptyQtyByUom(product) }));

export const openingLinesHaveQty = (product: BayloftProduct, lines: Lines): boolean =>
  lines.some((line) => openingLineBaseQty(product, line) > 0);

/** Somebody else has opened the place with another quantity since these were typed. */
export const overtakenOpeningLines = (
  product: BayloftProduct,
  lines: Lines,
  balances: BayloftBalances,
  documents: Documents,
): Lines =>
  lines.filter((line) => {
    const typed = openingLineBaseQty(product, line);
    const isOpen = isOpeningEligibleAtPlace(product.id, line.placeId, balances, documents);
    // An equal quantity is let through, as it may well be these very lines, saved already. With 24
    // typed, a place that now holds 24 is left out and one that holds 30 is reported. Lines
    // without a quantity have nothing to lose.
    return typed > 0 && !isOpen && typed !== qtyAt(balances, product.id, line.placeId);
  });

/**
 * The unit labels are searched too, so a product can be found by the name of its pack.
 */
export const productMatchesOpeningQuery = ({ name, sku, barcode, uoms }: BayloftProduct, query: string): boolean =>
  holdsSearch(query, name, sku, barcode, ...uoms.map(({ label }) => label));
