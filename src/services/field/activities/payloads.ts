// From what the rep entered to what is stored. Reports and the photo gallery read these keys.
import { firstText } from '#lib/values.ts';
import { isFix } from '../location/geofence.ts';

export const MERCHANDISING_PHOTO_MIN = 1;
export const MERCHANDISING_PHOTO_MAX = 2;

export const FEEDBACK_OUTCOME_LABELS = {
  customer_closed: 'Customer closed',
  unavailable: 'Unavailable / not around',
  no_order: 'No order / declined',
  come_back_later: 'Come back later',
  other: 'Other',
};

export type FeedbackOutcome = keyof typeof FEEDBACK_OUTCOME_LABELS;

export const FEEDBACK_OUTCOMES = Object.keys(FEEDBACK_OUTCOME_LABELS) as FeedbackOutcome[];

export const hasFeedbackGps = isFix;

type Texts = readonly (string | null | undefined)[];

/**
 * An empty array vanishes in flatMap, so blank entries leave no gap and do not count towards a
 * minimum or a maximum.
 */
const filled = (texts: Texts = []): string[] => texts.flatMap((text) => firstText(text) ?? []);

const refused = (message: string) => ({ ok: false, message }) as const;
/**
 * The literal ok lets a caller tell a payload from a refusal, and TypeScript narrows the result by
 * it.
 */
const built = <Payload>(payload: Payload) => ({ ok: true, payload }) as const;

/**
 * Blank photo entries are dropped before counting, so one address and one blank pass as 1 photo.
 * The same photo given twice counts as 2, while repeated products are merged. Products may be
 * missing altogether.
 */
export function buildMerchandisingPayload(form: { productIds?: Texts; photoUrls?: Texts }) {
  const photo_urls = filled(form.photoUrls);
  if (photo_urls.length < MERCHANDISING_PHOTO_MIN) return refused('Add 1 or 2 merchandising photos.');
  if (photo_urls.length > MERCHANDISING_PHOTO_MAX) return refused('Keep merchandising photos to 2.');
  return built({ product_ids: [...new Set(filled(form.productIds))], photo_urls });
}

export function buildFeedbackPayload(form: {
  outcome?: FeedbackOutcome | null;
  notes?: string | null;
  photoUrls?: Texts;
  coords?: { latitude?: unknown; longitude?: unknown } | null;
  competitorPriceCents?: number | null;
}) {
  const { outcome, coords, competitorPriceCents } = form;
  if (!outcome) return refused('Pick a feedback outcome.');
  // Comes before the rules for single outcomes, so each kind of feedback needs a fix. It also lets
  // the coordinates be read below without a null check.
  if (!hasFeedbackGps(coords)) return refused('A GPS fix is required for this feedback.');
  const [photo_urls, notes] = [filled(form.photoUrls), form.notes?.trim() ?? ''];
  if (outcome === 'customer_closed' && photo_urls.length === 0)
    return refused('Customer closed needs a photo and GPS.');
  // The note is already trimmed here, so spaces cannot make up the two characters.
  if (outcome === 'other' && notes.length < 2) return refused('Other needs a short note and GPS.');
  // Optional keys are left out rather than stored empty. The price is compared with null, so a
  // price of 0 is kept.
  return built({
    outcome,
    latitude: coords.latitude,
    longitude: coords.longitude,
    ...(notes ? { notes } : {}),
    ...(photo_urls.length > 0 && { photo_urls }),
    ...(competitorPriceCents != null && { competitor_price_cents: competitorPriceCents }),
  });
}

export interface StockCountLine {
  product_id: string;
  name: string;
  qty: number;
  uom_id: string;
  uom_name: string;
}

/**
 * A line as it stands in the form, where any field may still be missing and the quantity may be
 * text.
 */
export type TypedCountLine = { [Key in Exclude<keyof StockCountLine, 'qty'>]?: string | null } & {
  qty?: number | string | null;
};

export function buildStockCountPayload(form: { lines: readonly TypedCountLine[] }) {
  const lines: StockCountLine[] = [];
  for (const line of form.lines) {
    const [product_id, uom_id, qty] = [firstText(line.product_id), firstText(line.uom_id), Number(line.qty)];
    // Skipped before the quantity is looked at, so a line without a product or a unit cannot cause
    // a refusal.
    if (!product_id || !uom_id) continue;
    // One bad quantity refuses the whole count. Text such as '2.5' becomes 2.5, while an empty or
    // null quantity becomes 0 and a missing one NaN, and these are refused.
    if (!Number.isFinite(qty) || qty <= 0) return refused('Enter a quantity for each counted product.');
    lines.push({
      product_id,
      name: firstText(line.name) ?? product_id,
      qty,
      uom_id,
      uom_name: firstText(line.uom_name) ?? 'Unit',
    });
  }
  // An empty form and a form whose lines were all skipped end in the same refusal.
  return lines.length > 0 ? built({ lines }) : refused('Tick at least one Van Inventory product to count.');
}
