/*
 * Restarts the till with page storage that is stale, full or empty, or with the database copies
 * gone, and checks that the live cart and the parked sales come back. The tests ring up milk with
 * `add`, and `restartWith` then refills the page storage, rehydrates both stores and restores the
 * durable copies, in that order. The last two tests cover what is dropped once its sale is
 * recorded, and what sign-out asks. Stores, storage and database are shared, so the hooks reset
 * the till before a test and wait for pending saves after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deleteAppState, listAppState } from '#db/app-state.ts';
import { databaseCopies } from '#db/durable-copies.ts';
import { insertRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { type ActionSheetRequest, hideActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { durableStorage, keepDurableCopiesIn, restoreDurableStorage } from '#platform/durable-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useParkedTillStore } from '#state/parked-till-store.ts';
import { cartInWords, milk, resetTill } from '#tests/sample-cart.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { addToCart } from '../cart/quantities.ts';
import { dropCartIfSold, dropSoldParkedTills } from '../checkout/open-sale.ts';
import { pauseLiveTill } from './pause.ts';
import { watchTillStorage } from './persistence.ts';
import { mayDropSalesAtSignOut } from './sign-out-check.ts';

useStockedOutlet();
watchTillStorage();
beforeEach(() => {
  resetTill();
  keepDurableCopiesIn(databaseCopies);
  useAuthStore.setState({ user: { id: 'kofi', username: 'kofi' }, currentStoreId: 'adum' });
});
// Mocks go first, so that `setItem` works again while pending saves are awaited. The copies are
// detached from the database only after that.
afterEach(async () => {
  vi.restoreAllMocks();
  await durableStorage.saved();
  keepDurableCopiesIn(null);
});

const add = (quantityToAdd: number) =>
  addToCart({ product: milk({ base_uom_id: null, stock_quantity: 500 }), sellOption: null, quantityToAdd });
const parked = () => useParkedTillStore.getState().sessions.map(({ label }) => label);
const onDisk = () => keyValueStorage.keys().map((key) => [key, keyValueStorage.getItem(key)!] as const);

/**
 * Pending saves are awaited before the page storage is wiped, or the database could lag behind
 * what was on the screen. `[]` stands for a page storage that lost everything.
 */
async function restartWith(entries: ReturnType<typeof onDisk>): Promise<void> {
  await durableStorage.saved();
  keepDurableCopiesIn(databaseCopies);
  keyValueStorage.clear();
  for (const [key, value] of entries) keyValueStorage.setItem(key, value);
  await Promise.all([useCartStore.persist.rehydrate(), useParkedTillStore.persist.rehydrate()]);
  await restoreDurableStorage();
}

test('the till comes back as it was last seen, whatever the page storage kept', async () => {
  add(1);
  // Taken before the pause, so it knows neither the parked sale nor the cart of 2 that follows.
  const stale = onDisk();
  pauseLiveTill();
  add(2);
  const asSeen = [['2 milk:base at 500'], ['Walk-in · 1 item']];

  await restartWith(stale);
  expect([cartInWords(), parked()]).toEqual(asSeen);

  // With `[]` the loop in `restartWith` writes nothing, so this error can only strike the stores
  // and the restore.
  vi.spyOn(keyValueStorage, 'setItem').mockImplementation(() => {
    throw new Error('full');
  });
  await restartWith([]);
  expect([cartInWords(), parked()]).toEqual(asSeen);
});

test('an emptied database costs no parked sale, and gets its copy again', async () => {
  add(1);
  pauseLiveTill();
  await durableStorage.saved();
  // The first restart still has the page's entries, the second has only the database. It passes
  // only if the first one stored the copies there again.
  await deleteAppState((await listAppState('durable:')).map(({ key }) => key));
  await restartWith(onDisk());
  await restartWith([]);
  expect(parked()).toEqual(['Walk-in · 1 item']);
});

test('a cart or a parked till whose sale is recorded is dropped, and no other', async () => {
  async function record(): Promise<void> {
    const { saleId, items } = useCartStore.getState();
    await insertRow('transactions', { id: saleId!, store_id: 'adum', total_cents: 500 });
    for (const { product_id, quantity } of items)
      await insertRow('transaction_items', { id: newSyncUuid(), transaction_id: saleId!, product_id, quantity });
  }
  add(1);
  await record();
  pauseLiveTill();
  add(2);
  pauseLiveTill();
  add(3);
  await record();
  // The cart now holds 3 + 1 = 4 while the rows of its sale say 3, so 1 must stay. Of the parked
  // tills, the 1 was recorded and goes, and the 2 was not.
  add(1);
  await restartWith([]);
  expect([await dropCartIfSold(), await dropSoldParkedTills()]).toEqual([true, true]);
  // The one that was added since is not paid.
  expect([cartInWords(), parked()]).toEqual([['1 milk:base at 500'], ['Walk-in · 2 items']]);
});

test('signing out asks only when it would clear a sale', async () => {
  const asked: ActionSheetRequest[] = [];
  const unregister = registerActionSheet((request) => request && asked.push(request));
  expect(await mayDropSalesAtSignOut()).toBe(true);
  add(1);
  pauseLiveTill();
  add(2);
  // Not awaited yet, as the answer comes only once the sheet is closed. Hiding it counts as a no.
  const answer = mayDropSalesAtSignOut();
  hideActionSheet();
  unregister();
  expect(await answer).toBe(false);
  expect(asked.map(({ message }) => message)).toEqual(['Signing out clears the sale on the till and 1 paused sale.']);
});
