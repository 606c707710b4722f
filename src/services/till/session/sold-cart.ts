// Two windows share one cart, and one may add a line in the very moment in which the other completes, pauses or empties
// the sale. What did not leave with it stays on the till, for the next one.
import { newOutletId } from '#lib/outlet-ids.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { changedFields, isEqual } from '#lib/values.ts';
import { showUntilRead } from '#platform/alerts.ts';
import {
  clearLiveSale,
  replaceLiveTill,
  type StoredCart,
  takeOverwrittenCart,
  useCartStore,
} from '#state/cart-store.ts';
import type { CartItem, SoldCart } from '#state/cart-types.ts';
import { clearParkedTill, useParkedTillStore } from '#state/parked-till-store.ts';
import { applyBookPrice, dropAgreedPrice } from '../cart/pricing.ts';
import { resized } from '../cart/quantities.ts';
import { withQuantity } from '../cart/unit.ts';
import { closeTillPayment } from './pause.ts';

export interface SoldLine {
  product_id: string;
  selected_uom_id: string | null;
  quantity: number | null;
}

const goodsOf = (line: Pick<SoldLine, 'product_id' | 'selected_uom_id'>): string =>
  `${line.product_id}:${line.selected_uom_id || 'base'}`;

type Quantities = SoldCart['quantities'];

const quantitiesOf = (lines: readonly SoldLine[]): Quantities =>
  Object.fromEntries(lines.map((line) => [goodsOf(line), line.quantity ?? 0]));

const linesBeyond = (gone: Quantities, items: readonly CartItem[]): CartItem[] =>
  items.flatMap((line) => {
    const left = roundQuantity(line.quantity - (gone[goodsOf(line)] ?? 0));
    return left > 0 ? withQuantity(line, left) : [];
  });

/** A customer may pay a charge after goods were taken off its cart. */
export function cartLacks(lines: readonly SoldLine[]): boolean {
  const { items } = useCartStore.getState();
  return lines.some(
    (sold) => !items.some((line) => goodsOf(line) === goodsOf(sold) && line.quantity >= (sold.quantity ?? 0)),
  );
}

/** Of a line that was changed here since `base`, and by another window too. */
function withBothChanges(base?: CartItem, mine?: CartItem, theirs?: CartItem): CartItem | undefined {
  if (isEqual(mine, base)) return theirs;
  if (isEqual(theirs, base)) return mine;
  const line = mine && theirs && base ? { ...theirs, ...changedFields(base, mine) } : (theirs ?? mine);
  const quantity = roundQuantity((mine?.quantity ?? 0) + (theirs?.quantity ?? 0) - (base?.quantity ?? 0));
  return line && quantity > 0 ? resized(line, quantity) : undefined;
}

function mergeLines(base: readonly CartItem[], mine: readonly CartItem[], theirs: readonly CartItem[]): CartItem[] {
  const ids = new Set([...theirs, ...mine].map(({ id }) => id));
  const find = (lines: readonly CartItem[], id: string) => lines.find((line) => line.id === id);
  return [...ids].flatMap((id) => withBothChanges(find(base, id), find(mine, id), find(theirs, id)) ?? []);
}

/** The next sale has no customer yet, so prices of the last one's don't pass on. */
function keepOnTill(lines: readonly CartItem[]): void {
  if (lines.length === 0) return;
  const { items, saleId, storeId, partnerPricing } = useCartStore.getState();
  const priced = lines.map((line) =>
    applyBookPrice(dropAgreedPrice(line), line.public_unit_price_cents, partnerPricing),
  );
  useCartStore.setState({ items: mergeLines([], priced, items), saleId: saleId ?? newOutletId(storeId) });
}

function keepUnsold(lines: readonly CartItem[]): void {
  if (lines.length === 0) return;
  keepOnTill(lines);
  const names = lines.map(({ name }) => name).join(', ');
  showUntilRead('Not on the last receipt', `Added after its payment had begun, and still to be paid: ${names}.`);
}

/** Another window may have paused the sale while it was being paid. */
function takeOffPaused({ saleId, quantities }: SoldCart): void {
  const paused = useParkedTillStore.getState().sessions.find(({ cart }) => cart.saleId === saleId);
  if (!paused) return;
  clearParkedTill(paused.id);
  keepUnsold(linesBeyond(quantities, paused.cart.items));
}

/** The sale is recorded: the till is free for the next customer. */
export function takeOffTill(saleId: string, lines: readonly SoldLine[]): void {
  const cart = useCartStore.getState();
  const lastSold: SoldCart = { saleId, quantities: quantitiesOf(lines), isReceiptOpen: true };
  useCartStore.setState({ lastSold });
  takeOffPaused(lastSold);
  if (cart.saleId !== saleId) return;
  clearLiveSale();
  keepUnsold(linesBeyond(lastSold.quantities, cart.items));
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

/** The sale has left the till in one of the windows. What the other has added to it since `base` waits for the next. */
function keepLate(base: StoredCart, mine: StoredCart, theirs: StoredCart): void {
  const isBehind = theirs.saleId === base.saleId || theirs.saleId === null;
  const [till, other] = mine.saleId !== base.saleId && isBehind ? [mine, theirs] : [theirs, mine];
  replaceLiveTill(till);
  const late = linesBeyond(other.saleId === base.saleId ? quantitiesOf(base.items) : {}, other.items);
  const { lastSold } = useCartStore.getState();
  if (lastSold && lastSold.saleId === base.saleId) keepUnsold(late);
  else keepOnTill(late);
}

/** What was done here in the same moment is done again on what the other window has stored. */
function repeatChanges(): void {
  const crossed = takeOverwrittenCart();
  if (!crossed) return;
  const { base, mine } = crossed;
  const theirs = useCartStore.getState();
  const isOfBase = (cart: StoredCart) => cart.userId === base.userId && cart.storeId === base.storeId;
  // A till that was handed to the next cashier, or to another outlet, keeps nothing of the last one's.
  if (!isOfBase(theirs)) return;
  const latest = <Key extends keyof StoredCart>(key: Key) => (isEqual(mine[key], base[key]) ? theirs : mine)[key];
  useCartStore.setState({ lastSold: latest('lastSold'), userId: mine.userId, storeId: mine.storeId });
  if (!isOfBase(mine)) replaceLiveTill(mine);
  else if (mine.saleId !== theirs.saleId) keepLate(base, mine, theirs);
  // Otherwise both have resumed the same sale.
  else if (mine.saleId === base.saleId)
    replaceLiveTill({
      saleId: mine.saleId,
      items: mergeLines(base.items, mine.items, theirs.items),
      checkout: latest('checkout'),
      pendingOrder: latest('pendingOrder'),
      activeVisit: latest('activeVisit'),
    });
}

/** For `cartReadAgain`. Doing it twice changes nothing. */
export function followOtherWindow(before: StoredCart): void {
  repeatChanges();
  const { saleId, lastSold } = useCartStore.getState();
  if (!lastSold) return;
  takeOffPaused(lastSold);
  if (lastSold.saleId === before.saleId && saleId !== before.saleId && closeTillPayment())
    saySoldElsewhere(lastSold.saleId);
}
