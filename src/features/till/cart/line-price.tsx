/*
 * Draws the unit price of a cart line and a small mark for where that price comes from. Neither
 * part works out a price: the cents are on the line, and the line-view service decides whether
 * there is an original to strike or a partner book to name. Both carry their own wording for
 * screen readers, as a struck number or an icon alone would tell them little.
 */
import { formatCurrency } from '#lib/money.ts';
import {
  cartLineStruckOriginalCents,
  type LabelledLine,
  resolvePartnerBookLineLabel,
} from '#services/till/cart/line-view.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { Icon } from '#ui/index.ts';
import styles from './line-price.module.css';

export function CartUnitPrice({
  item,
  currencyCode,
  suffix = '',
}: {
  item: CartItem;
  currencyCode: string;
  suffix?: string;
}) {
  const price = formatCurrency(item.price_cents, currencyCode);
  const struckCents = cartLineStruckOriginalCents(item);
  // Compared with null, so an original of 0 would still be shown struck.
  if (struckCents === null) return <span>{price + suffix}</span>;
  const original = formatCurrency(struckCents, currencyCode);
  return (
    <span>
      <span className="sr">{`Original price ${original}. New unit price ${price}`}</span>
      <span aria-hidden>
        <s>{original}</s> {price + suffix}
      </span>
    </span>
  );
}

/** Says where a price comes from when it isn't the public one. */
export function PartnerBookLineLabel({ item }: { item: LabelledLine }) {
  const book = useCartStore((cart) => resolvePartnerBookLineLabel(item, cart.partnerPricing));
  const agreed = item.price_source === 'agreed';
  // An agreed price goes before a book: a line with both is marked 'Dynamic'. With neither there
  // is no mark.
  if (!agreed && !book) return null;
  return (
    <span role="img" aria-label={agreed ? 'Dynamic pricing line' : `Partner price: ${book}`} className={styles.source}>
      <Icon name={agreed ? 'pricetag-outline' : 'book-outline'} size={12} />
      <span className="clip">{agreed ? 'Dynamic' : book}</span>
    </span>
  );
}
