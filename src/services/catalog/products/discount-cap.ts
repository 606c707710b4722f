// How far below its price an outlet may sell. Every page that changes a price or a discount asks here.
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { TitledError } from '#lib/titled-error.ts';

export class EditRefusal extends TitledError {}

interface Offer {
  priceCents: number;
  discountPriceCents: number | null;
  discountPercentage: number | null;
}

/** For a price or a discount that was changed. Null for `cap` allows any. */
export function checkDiscount({ priceCents, discountPriceCents, discountPercentage }: Offer, cap: number | null): void {
  if (discountPriceCents !== null && !(discountPriceCents > 0 && discountPriceCents < priceCents)) {
    const message = 'Discount price must be greater than 0 and less than selling price.';
    throw new EditRefusal('Invalid Discount Price', message);
  }
  if (discountPercentage !== null && !(discountPercentage > 0 && discountPercentage < 100)) {
    throw new EditRefusal('Invalid Discount Percentage', 'Discount percentage must be between 1 and 99.');
  }
  // The till charges the discount price, so a modest percentage beside it must not get it past the cap.
  const offPrice = Math.round((100 * (priceCents - (discountPriceCents ?? priceCents))) / priceCents);
  if (cap !== null && Math.max(discountPercentage ?? 0, offPrice) > cap) {
    throw new EditRefusal('Discount cap exceeded', `In-store discounts cannot exceed ${cap}% for this store.`);
  }
}

/** Null: any discount. */
export async function readDiscountCap(storeId: string | null, db?: LocalDb): Promise<number | null> {
  return (storeId && (await getRow('store_settings', storeId, db))?.max_product_discount_percent) || null;
}

/** A fixed discount price is a greater discount once the price rises. */
export async function checkDiscountAtNewPrice(
  product: Pick<Row<'products'>, 'price_cents' | 'discount_price_cents' | 'discount_percentage'>,
  priceCents: number,
  storeId: string | null,
): Promise<void> {
  const discountPriceCents = product.discount_percentage ? null : product.discount_price_cents;
  if (priceCents <= product.price_cents || !discountPriceCents || discountPriceCents >= priceCents) return;
  checkDiscount({ priceCents, discountPriceCents, discountPercentage: null }, await readDiscountCap(storeId));
}
