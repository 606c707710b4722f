// Prices that the cloud has corrected, because a product had two of them saved.
import { RUNS_BUSINESS } from '#lib/trade/people/rights.ts';
import type { PriceCorrection } from '../cloud/business/catalogs.ts';

/**
 * The price book grid takes its limits from these two as well, so a change here moves both.
 */
export const PRICE_UPDATE_MAX_PRODUCTS = 200;
export const PRICE_UPDATE_MAX_ROWS = 500;

export interface PriceCorrectionGroup {
  productId: string;
  productName: string | null;
  unitName: string | null;
  unitPriceCents: number;
  oldPrices: { label: string; cents: number | null }[];
  /** An old price looks like the price of so many units. */
  packOf: number | null;
}

export const canSeePriceReview = (role: string | null | undefined): boolean => RUNS_BUSINESS.includes(role);

// By business, for the life of the page.
const dismissed = new Set<string>();
/**
 * Kept apart from `dismissed`: releasing a claim doesn't bring back a notice that was dismissed.
 */
const claimed = new Set<string>();

export const dismissPriceReviewForSession = (merchantId: string): void => void dismissed.add(merchantId);
export const isPriceReviewDismissed = (merchantId: string): boolean => dismissed.has(merchantId);
export const releasePriceNotice = (merchantId: string): void => void claimed.delete(merchantId);

/** False while another screen shows the notice. */
export function claimPriceNotice(merchantId: string): boolean {
  // Whoever gets true holds the notice until `releasePriceNotice` is called; without that call,
  // later claims fail until the page is reloaded.
  if (claimed.has(merchantId)) return false;
  claimed.add(merchantId);
  return true;
}

/**
 * The kind is tested first, so the status only matters for prices that aren't an outlet's.
 */
function oldPriceLabel({ kind, status, store_name, unit_name }: PriceCorrection): string {
  if (kind === 'outlet_price') return `Old price at ${store_name || 'an outlet'}`;
  return status === 'keep_current' ? `Old ${unit_name?.toLowerCase() || 'unit'} price` : 'Old product price';
}

function detectPackOf(oldCents: number | null, unitCents: number): number | null {
  // An old price of null or 0 can't be a pack price, and a unit price of 0 would divide by zero.
  if (!oldCents || unitCents <= 0) return null;
  const ratio = oldCents / unitCents;
  const count = Math.round(ratio);
  // Allows for rounding in the old price: 5999 against 500 is 11.998 and still gives 12. A ratio
  // near 1 is no pack.
  return count >= 2 && Math.abs(ratio - count) < 0.01 ? count : null;
}

/**
 * Makes one group per product, in the order in which products first appear. Names and unit price
 * come from the first item that differs from its unit price; a product without such an item gets
 * no group.
 */
export function groupCorrections(items: readonly PriceCorrection[]): PriceCorrectionGroup[] {
  const groups = new Map<string, PriceCorrectionGroup>();
  for (const item of items) {
    const { product_id: productId, old_price_cents: cents, unit_price_cents: unitPriceCents } = item;
    if (cents === unitPriceCents) continue;
    const names = { productName: item.product_name, unitName: item.unit_name };
    const group = groups.get(productId) ?? { productId, ...names, unitPriceCents, oldPrices: [], packOf: null };
    groups.set(productId, group);
    // Equal old prices are listed once, under the label of the first.
    if (!group.oldPrices.some((old) => old.cents === cents))
      group.oldPrices.push({ label: oldPriceLabel(item), cents });
    // The first pack size found stays; later old prices are tried only while there is none.
    group.packOf ??= detectPackOf(cents, unitPriceCents);
  }
  return [...groups.values()];
}
