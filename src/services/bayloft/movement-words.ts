// How a stock document is named and explained.

import { formatRecentTime } from '#lib/calendar/index.ts';
import { numberText } from '#lib/quantity.ts';
import { stockReasonText } from '#lib/trade/goods/stock-reasons.ts';
import { dotted } from '#lib/values.ts';
import type { BayloftDocType, BayloftDocument, BayloftProduct } from './model.ts';
import { exactStock } from './unit-words.ts';

export const MOVEMENTS_DETAIL_TITLES: Record<BayloftDocType, string> = {
  opening: 'Opening stock',
  receive: 'Stock received',
  transfer: 'Stock moved',
  return: 'Return',
  count: 'Physical count',
  sale: 'Sold',
  void: 'Sale cancelled',
  correction: 'Stock corrected',
  write_off: 'Written off',
};

/**
 * A document's own title wins, even an empty one, as only null and undefined fall through to the
 * type's title.
 */
export const movementTitle = ({ type, title }: Pick<BayloftDocument, 'type' | 'title'>): string =>
  title ?? MOVEMENTS_DETAIL_TITLES[type];

/**
 * The order within each entry matters, since describeMovementDocument takes the three texts apart
 * by position.
 */
const DESCRIPTORS: Record<BayloftDocType, [eyebrow: string, explanation: string, productsHeading: string]> = {
  opening: ['This opening', 'The first quantity recorded at a place.', 'Products opened'],
  receive: ['This receive', 'Goods came in.', 'Products received'],
  transfer: ['This transfer', 'Stock left one place and arrived at another.', 'Products moved'],
  return: ['This return', 'Goods were returned.', 'Products returned'],
  count: ['This count', 'Stock was counted, and corrected by the difference.', 'Products counted'],
  sale: ['This sale', 'Stock went out to a customer.', 'Products sold'],
  void: ['This void', 'A sale was cancelled. Its stock came back in.', 'Products put back'],
  correction: ['This correction', 'Somebody changed the stock by hand.', 'Products corrected'],
  write_off: ['This write-off', 'Goods in isolation were given up.', 'Products written off'],
};

const RETURN_EXPLANATIONS = {
  supplier: 'Stock sent back to the supplier.',
  customer: 'A customer returned goods. Stock came back in.',
};

/** As in "INV-20260331" or "TRF-0007". */
const REFERENCE = /\b[A-Z]{2,6}-[A-Z\d-]*\d[A-Z\d]*\b/;
/** How the cloud notes a shipment. Its reference is whatever stood on the waybill. */
const SHIPMENT = /^(?:Consignment|Transfer) (.*\d.*)$/;
/**
 * Not anchored, so it also finds an id in the middle of a note. Without the global flag a replace
 * takes out the first one and leaves a second standing.
 */
const UUID = /[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/i;

/** A note made of these words alone only repeats the title. */
const STOCK_WORDS =
  /\b(opening|initial|stock|physical|count|sale|received|consignment|transfer|return|void|transaction)\b/gi;

/** Nobody reads out a whole UUID. */
const normalizeRef = (text = ''): string | undefined =>
  text.trim().replace(UUID, (id) => id.slice(0, 8).toUpperCase()) || undefined;

/**
 * Splits a note into a reference and the text that is worth showing beside the title. Either can
 * be undefined, and a missing note gives neither.
 */
function parseNote(note = '') {
  // Tested before the general pattern, because a waybill's reference may have any form: "Transfer
  // 0012" gives the token "0012", which REFERENCE would not match. The note holds nothing else
  // then, so nothing is shown.
  const shipment = SHIPMENT.exec(note.trim());
  if (shipment) return { token: normalizeRef(shipment[1]), shown: undefined };
  // Ids, references and stock words are removed just to see whether anything remains. "Opening
  // stock INV-20260331" leaves blanks, so its token is kept and no note is shown. "Physical count,
  // shelf B" leaves "shelf B", and then the whole note is shown, not the remainder.
  const rest = note.replace(UUID, '').replace(REFERENCE, '').replace(STOCK_WORDS, '');
  return {
    token: REFERENCE.exec(note)?.[0],
    shown: /[\p{L}\d]/u.test(rest) ? stockReasonText(note.trim()) : undefined,
  };
}

export function describeMovementDocument(document: BayloftDocument) {
  const [eyebrow, explanation, productsHeading] = DESCRIPTORS[document.type];
  const { token, shown } = parseNote(document.note);
  // The document's own reference number goes before one found in its note. A blank number becomes
  // undefined in normalizeRef and so gives way to the token.
  const written = normalizeRef(document.referenceNumber) ?? token;
  // The document's id is the last resort, with a UUID in it cut to its first eight characters. The
  // label below looks at `written` alone, so an id that happens to start with "INV" is still a
  // "Ref".
  const humanRef = written ?? normalizeRef(document.id);
  // A return without a kind keeps the general explanation, and a kind on a document of another
  // type is ignored.
  const returnKind = document.type === 'return' && document.returnKind;
  return {
    eyebrow,
    productsHeading,
    explanation: returnKind ? RETURN_EXPLANATIONS[returnKind] : explanation,
    humanRef,
    humanRefLabel: humanRef && (written?.startsWith('INV') ? 'Invoice' : 'Ref'),
    note: shown,
  };
}

const inPacks = (qty: number, product?: BayloftProduct) => (product ? exactStock(product, qty) : numberText(qty));

/**
 * The sign is put in front here and the amount passed on without it, so the wording of packs does
 * not have to deal with negative quantities.
 */
export function formatMovementQty(type: BayloftDocType, qty: number, product?: BayloftProduct): string {
  // Zero has no sign. For a count it is a result in itself: the shelf agreed with the record.
  if (qty === 0) return type === 'count' ? 'No change' : '0';
  return `${qty > 0 ? '+' : '−'}${inPacks(Math.abs(qty), product)}`;
}

export const countedAgainstRecord = (counted = 0, recorded = 0, product?: BayloftProduct): string =>
  `counted ${inPacks(counted, product)} vs system ${inPacks(recorded, product)}`;

export function movementQtyBadgeTone(qty: number): 'neutral' | 'success' | 'danger' {
  if (qty === 0) return 'neutral';
  return qty > 0 ? 'success' : 'danger';
}

export const movementRowSubtitle = (row: { placeLabel: string; at: string; actor: string; displayRef?: string }) =>
  dotted(row.placeLabel, formatRecentTime(row.at), row.actor, row.displayRef);

/** Within its document: the end of a transfer that moved at another time names who was there. */
export function movementEffectSubtitle(
  document: BayloftDocument,
  { placeLabel, at = document.at, actor }: { placeLabel: string; at?: string; actor?: string },
): string {
  // The formatted texts are compared, not the instants, so two times that read alike count as one
  // and are not repeated. Without a time of its own the line takes the document's, and the place
  // stands alone.
  const time = formatRecentTime(at);
  return time === formatRecentTime(document.at) ? placeLabel : dotted(placeLabel, time, actor);
}

export function movementDocumentListSubtitle(document: BayloftDocument): string {
  const { humanRef, humanRefLabel } = describeMovementDocument(document);
  // Without a reference both parts drop out and this is an empty text.
  const reference = [humanRefLabel, humanRef].filter(Boolean).join(' ');
  return dotted(reference, formatRecentTime(document.at), document.actor);
}
