// The cart lives in the browser's storage and the sale in the database, so a page can die between recording the one
// and emptying the other. The sale's id is therefore noted beside the cart before any money is taken.
import { getRow } from '#db/rows.ts';
import { attemptSync } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { clearLiveSale, isTillPaymentProcessing, useCartStore } from '#stores/cart-store.ts';

const KEY = 'pos-open-sale';

function cartMark(): string {
  const { storeId, items } = useCartStore.getState();
  return JSON.stringify([storeId, items.map((line) => [line.id, line.quantity])]);
}

function notedSaleId(): string | null {
  const note = asRecord(keyValueStorage.getItem(KEY));
  return note.cart === cartMark() ? firstText(note.saleId) : null;
}

/** The same for as long as the cart is, in every tab and after a restart: asking twice sells once. */
export function saleIdOfCart(): string {
  const saleId = notedSaleId() ?? newSyncUuid();
  attemptSync('[registerSale] Could not note the open sale', () =>
    keyValueStorage.setJson(KEY, { saleId, cart: cartMark() }),
  );
  return saleId;
}

/** The sale is recorded: the till is free for the next customer, who may well buy the same. */
export function closeOpenSale(): void {
  clearLiveSale();
  keyValueStorage.removeItem(KEY);
}

/** Empties a cart whose sale was recorded just before the page died. True when there was one. */
export async function dropCartIfSold(): Promise<boolean> {
  if (isTillPaymentProcessing()) return false;
  const saleId = notedSaleId();
  if (!saleId) keyValueStorage.removeItem(KEY);
  const sold = saleId !== null && (await getRow('transactions', saleId)) !== null && notedSaleId() === saleId;
  if (sold) closeOpenSale();
  return sold;
}
