// Two windows share one cart, and one may add a line in the very moment in which the other completes the sale. What is
// not on the receipt stays on the till, for the next one.
import { newSyncUuid } from '#lib/ids.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { showUntilRead } from '#platform/alerts.ts';
import { type CartState, clearLiveSale, useCartStore } from '#stores/cart-store.ts';
import type { CartItem, SoldCart } from '#stores/cart-types.ts';
import { withQuantity } from '../cart/line.ts';
import { applyBookPrice, dropAgreedPrice } from '../cart/pricing.ts';
import { closeTillPayment } from './pause.ts';

export interface SoldLine {
  product_id: string;
  selected_uom_id: string | null;
  quantity: number | null;
}

const goodsOf = (line: Pick<SoldLine, 'product_id' | 'selected_uom_id'>): string =>
  `${line.product_id}:${line.selected_uom_id || 'base'}`;

function unsoldLines(items: readonly CartItem[], { quantities }: SoldCart): CartItem[] {
  return items.flatMap((line) => {
    const left = roundQuantity(line.quantity - (quantities[goodsOf(line)] ?? 0));
    return left > 0 ? withQuantity(line, left) : [];
  });
}

/** A customer may pay a charge after goods were taken off its cart. */
export function cartLacks(lines: readonly SoldLine[]): boolean {
  const { items } = useCartStore.getState();
  return lines.some(
    (sold) => !items.some((line) => goodsOf(line) === goodsOf(sold) && line.quantity >= (sold.quantity ?? 0)),
  );
}

/** The next sale has no customer yet, so prices of the last one's don't pass on. */
function keepOnTill(lines: readonly CartItem[]): void {
  const { items, saleId, partnerPricing } = useCartStore.getState();
  const added = lines.filter((line) => !items.some(({ id }) => id === line.id));
  if (added.length === 0) return;
  const priced = added.map((line) =>
    applyBookPrice(dropAgreedPrice(line), line.public_unit_price_cents, partnerPricing),
  );
  useCartStore.setState({ items: [...items, ...priced], saleId: saleId ?? newSyncUuid() });
  const names = added.map(({ name }) => name).join(', ');
  showUntilRead('Not on the last receipt', `Added after its payment had begun, and still to be paid: ${names}.`);
}

/** The sale is recorded: the till is free for the next customer. */
export function takeOffTill(saleId: string, lines: readonly SoldLine[]): void {
  const cart = useCartStore.getState();
  const quantities = lines.map((line) => [goodsOf(line), line.quantity ?? 0]);
  const lastSold: SoldCart = { saleId, quantities: Object.fromEntries(quantities) };
  useCartStore.setState({ lastSold });
  if (cart.saleId !== saleId) return;
  clearLiveSale();
  keepOnTill(unsoldLines(cart.items, lastSold));
}

let toldAbout: string | null = null;

export function saySoldElsewhere(saleId: string): void {
  if (toldAbout === saleId) return;
  toldAbout = saleId;
  showUntilRead(
    'Completed in another window',
    'This sale was completed in another window, which shows its receipt. Do not take the money again.',
  );
}

/** For `cartReadAgain`. Doing it twice changes nothing. */
export function followOtherWindow(before: CartState): void {
  const { saleId, items, lastSold } = useCartStore.getState();
  if (saleId === before.saleId) return;
  if (lastSold && lastSold.saleId === before.saleId) {
    if (closeTillPayment()) saySoldElsewhere(lastSold.saleId);
    keepOnTill(unsoldLines(before.items, lastSold));
  } else if (before.lastSold && before.lastSold.saleId === saleId) {
    // It has stored its line over the cart that was sold here.
    useCartStore.setState(before);
    keepOnTill(unsoldLines(items, before.lastSold));
  }
}
