/*
 * Follows a sale from pause to resume, and checks whose it is after another sign-in, a change of
 * outlet, an idle end or a logout. `park` rings up milk and pauses it, `signIn` and `endSession`
 * change the owner, and results are read from the live cart and the current owner's parked labels.
 * The tests share the stores and the stocked outlet, so `beforeEach` resets the till and puts the
 * price of milk back to 500.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { isOutletsId, newOutletId } from '#lib/outlet-ids.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { forgetCharge, noteCharge } from '#services/sales/payments/online/open-charges.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { CART_STORAGE_KEY, setTillPaymentProcessing, startActiveVisit, useCartStore } from '#state/cart-store.ts';
import { parseParkedTillSessions, sessionsFor, useParkedTillStore } from '#state/parked-till-store.ts';
import { cartInWords, milk, resetTill } from '#tests/sample-cart.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { setCheckout } from '../cart/prices.ts';
import { addToCart } from '../cart/quantities.ts';
import { CART_SUBJECT } from '../cart/standing.ts';
import { saleIdOfCart } from '../checkout/open-sale.ts';
import { repointLiveCartAndParked } from './customer-merge.ts';
import { followTillOwner, releaseTill } from './ownership.ts';
import { pauseLiveTill, tillContext } from './pause.ts';
import { resumeParkedTill } from './resume.ts';

useStockedOutlet();
const add = (quantityToAdd: number) =>
  addToCart({ product: milk({ base_uom_id: null, stock_quantity: 500 }), sellOption: null, quantityToAdd });
const signIn = (id: string, currentStoreId = 'adum') =>
  useAuthStore.setState({ user: { id, username: id }, currentStoreId });
const labels = () => sessionsFor(tillContext()).map(({ label }) => label);

/**
 * The till is released while the user is still signed in, since the owner's id is read from the
 * auth store. Only an idle end keeps the work.
 */
function endSession(cause: 'idle' | 'logout') {
  releaseTill({ cause, userId: useAuthStore.getState().user?.id ?? null, storeId: 'adum', keepWork: cause === 'idle' });
  useAuthStore.setState({ user: null, currentStoreId: null });
}

/**
 * Gives the session's id, or the reason where the pause is refused. The sale then stays in the
 * live cart.
 */
function park(quantity: number): string {
  add(quantity);
  const result = pauseLiveTill();
  return result.ok ? result.session.id : result.reason;
}

// `followTillOwner()` runs at once, as the tests are collected. What it returns is the cleanup
// that `afterAll` calls.
afterAll(followTillOwner());
beforeEach(async () => {
  // With nobody signed in first, `signIn('kofi')` is a change of user even if the last test ended
  // with kofi.
  useAuthStore.setState({ user: null });
  resetTill();
  signIn('kofi');
  await updateRow('products', 'milk', { price_cents: 500 });
});

describe('pausing', () => {
  test('eight sales wait for each cashier, and the ninth stays on the till', () => {
    for (let sale = 0; sale < 8; sale++) park(1);
    expect([park(2), cartInWords()]).toEqual(['cap', ['2 milk:base at 500']]);
    signIn('ama');
    park(3);
    expect(labels()).toEqual(['Walk-in · 3 items']);
  });

  test('resuming brings today’s price and stock, and parks the open sale', async () => {
    // `add` claims a stock of 500, so 120 can be rung up. The resume reads the outlet's own stock,
    // which cuts the sale to 100.
    const id = park(120);
    await updateRow('products', 'milk', { price_cents: 600 });
    add(1);
    // Both calls find the session at first and then wait for their reads. The one that gets
    // through first takes it off the list, so the other's second lookup finds nothing. 'Esi'
    // labels the open sale that is parked in exchange.
    const [first, second] = await Promise.all([resumeParkedTill(id, 'Esi'), resumeParkedTill(id)]);
    expect([first, second]).toMatchObject([
      { ok: true, swapped: true, clampedNames: ['Milk'] },
      { reason: 'not_found' },
    ]);
    expect([cartInWords(), labels()]).toEqual([['100 milk:base at 600'], ['Esi · 1 item']]);
  });

  test('a sale whose payment is out comes back as its customer was asked for it', async () => {
    const id = park(120);
    // The charge is tied to the sale's id, which must be read while the sale is parked. Its amount
    // is 120 × 500 = 60000, so a new price or a cut to 100 would no longer match what was asked.
    const subject = CART_SUBJECT + sessionsFor(tillContext())[0]?.cart.saleId;
    const charge = { subject, storeId: 'adum', amountCents: 60000, currency: 'GHS', email: '', authorizationUrl: null };
    noteCharge({ ...charge, method: 'card', reference: 'r' });
    await updateRow('products', 'milk', { price_cents: 600 });
    expect(await resumeParkedTill(id)).toMatchObject({ ok: true, clampedNames: [] });
    expect(cartInWords()).toEqual(['120 milk:base at 500']);
    forgetCharge(subject);
  });

  test.each([
    ['ama', 'adum'],
    ['kofi', 'tafo'],
  ])('%s at %s can’t resume what kofi parked at adum', async (userId, storeId) => {
    // Sessions are looked up among those of the current user and outlet, so the id of someone
    // else's sale is simply not found.
    const id = park(1);
    signIn(userId, storeId);
    expect(await resumeParkedTill(id)).toEqual({ ok: false, reason: 'not_found' });
  });

  // All start from 200 parked. An order keeps them, a van sale is cut to the 30 on the van, and a
  // completed visit is taken off the sale, which then gets the outlet's 100.
  test.each([
    ['take_order', 'active', 200],
    ['van_sale', 'active', 30],
    ['take_order', 'completed', 100],
  ] as const)('after a restart a %s visit that is %s resumes with %d', async (hubAction, status, quantity) => {
    await insertRow('agent_visits', {
      id: 'v',
      store_id: 'adum',
      agent_user_id: 'kofi',
      customer_id: 'esi',
      started_at: '',
      status,
    });
    startActiveVisit({ visitId: 'v', customerId: 'esi', startedAt: '', bagLocationId: 'van', hubAction });
    const id = park(200);
    // Reads the sessions back from storage, so the visit and its `hubAction` must have been stored
    // with the sale.
    await useParkedTillStore.persist.rehydrate();
    await resumeParkedTill(id);
    expect(cartInWords()).toEqual([`${quantity} milk:base at 500`]);
  });

  test('damaged entries are dropped, and odd ones put right', () => {
    // `7` and `{}` have no id and are dropped from the items, the visit lacks its other fields and
    // becomes null, and the unknown mode falls back to `take_now`.
    const cart = { items: [{ id: 'a' }, 7, {}], activeVisit: { visitId: 'v' } };
    const odd = { id: '1', userId: 'u', storeId: 's', cart, checkout: { fulfillmentMode: 'DELIVER_LATER' } };
    expect(parseParkedTillSessions([null, { id: '2' }, odd])).toMatchObject([
      {
        label: 'Walk-in',
        cart: { items: [{ id: 'a' }], activeVisit: null },
        checkout: { fulfillmentMode: 'take_now' },
      },
    ]);
  });
});

describe('whose till it is', () => {
  test('a session that ends by itself costs no sale, and the next cashier sees none of them', () => {
    park(1);
    add(2);
    endSession('idle');
    signIn('ama');
    expect([cartInWords(), labels()]).toEqual([[], []]);
    // These go with ama's logout, while kofi's 2 on the till and 1 parked wait until he signs in
    // again.
    park(3);
    add(4);
    endSession('logout');
    signIn('ama');
    expect([cartInWords(), labels()]).toEqual([[], []]);
    endSession('logout');
    signIn('kofi');
    expect([cartInWords(), labels()]).toEqual([['2 milk:base at 500'], ['Walk-in · 1 item']]);
  });

  test('a sale keeps its id, unless another window has begun it at another outlet', () => {
    add(1);
    const ids = [useCartStore.getState().saleId, saleIdOfCart()];
    useCartStore.setState({ storeId: 'bantama', saleId: newOutletId('bantama') });
    // The first call must replace the id made for bantama with one for adum, and the second must
    // return that same id, or one sale would have two.
    ids.push(saleIdOfCart(), saleIdOfCart());
    expect(ids).toEqual([ids[0], ids[0], ids[3], ids[3]]);
    expect(ids.map((id) => isOutletsId(String(id), 'adum'))).toEqual([true, true, true, true]);
  });

  test('a restart brings the sale back, but not a payment in progress', async () => {
    add(2);
    setTillPaymentProcessing(true);
    // Copied while the payment flag is on and put back after the reset, so the rehydrate meets a
    // cart stored in mid-payment.
    const stored = keyValueStorage.getItem(CART_STORAGE_KEY) ?? '';
    resetTill();
    keyValueStorage.setItem(CART_STORAGE_KEY, stored);
    await useCartStore.persist.rehydrate();
    expect([cartInWords(), useCartStore.getState().paymentProcessing]).toEqual([['2 milk:base at 500'], false]);
  });

  test('sales of a merged customer go on for the one that stays', () => {
    setCheckout({ customerId: 'old' });
    park(1);
    // Set again because the pause took the first checkout along with its sale. One customer is now
    // on both a parked and a live sale.
    setCheckout({ customerId: 'old' });
    repointLiveCartAndParked('old', 'new');
    const sales = [useCartStore.getState(), ...sessionsFor(tillContext())];
    expect(sales.map((sale) => sale.checkout.customerId)).toEqual(['new', 'new']);
  });
});
