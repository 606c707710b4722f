/*
 * Follows partner changes from the server to the till, using a test cloud and a device that syncs
 * with it. A typical test makes a change through the API, calls device.sync(), and reads what a
 * customer would then be charged or what a list then shows. The steps inside a test build on one
 * another, so moving or removing one changes what later expectations mean. Tests of an open sale
 * also work through the shared cart store, whose pricing has to settle before it is read.
 */
import { expect, onTestFinished, test } from 'vitest';
import { DAY_MS, nowMs, setClock, toIso } from '#lib/time.ts';
import { useCartStore } from '#state/cart-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoId, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { savePriceUpdate } from '../catalog/price-update.ts';
import { updateProductStoreSellOptions } from '../cloud/business/listings.ts';
import { loadRepBookingEditContext, saveRepBookingEdit } from '../sales/booking-edit/booking-service.ts';
import { commitShortPick } from '../sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '../sales/payments/payment-service.ts';
import { salesService } from '../sales/records/sales-service.ts';
import { buildCartLine } from '../till/cart/line.ts';
import { loadCustomerBook, partnerPricingSettled, startPartnerPricingSync } from '../till/cart/partner-sync.ts';
import { setCheckout } from '../till/cart/prices.ts';
import { readRegisterProducts } from '../till/register/product.ts';
import {
  createPartnerInvite,
  decidePartnerJoinRequest,
  listPartnerInvites,
  listPartnerJoinRequests,
} from './invitations.ts';
import { searchMerchantProfilesForPartner } from './member-search.ts';
import {
  addPartnerMember,
  createPartner,
  createPartnerCoupon,
  deletePartner,
  detachPartnerCoupon,
  getPartnerSalesLines,
  getPartnerSalesReport,
  listPartnerMembers,
  setPartnerActiveAtOutlet,
} from './partners-api.ts';
import { COUPON_NOT_USABLE, previewPosCouponTotals } from './pos-terms.ts';
import {
  createPriceBook,
  deletePriceBook,
  getPriceBookGrid,
  listPriceBooks,
  savePriceBookGrid,
} from './price-books-api.ts';

const device = useSyncedDevice('abena');
const { storeId, cloud } = device;
const [groupId, bookId] = [demoId('partners', 'hospitality'), demoId('price_books', 'hospitality')];
/**
 * boadi belongs to the group and kofi does not, so the pair shows a member's price beside
 * everybody else's.
 */
const [boadi, kofi] = [demoCustomerId('boadi'), demoCustomerId('kofi')];
const product_id = demoProductId('NP-101');

test('a grid price, the outlet’s own price and a book price each reach the till in one sync, the later going first', async () => {
  const [unit] = (await getPriceBookGrid(storeId, bookId, [product_id])).rows;
  const uom_id = unit?.uom_id ?? '';
  const inGrid = (sell_price_cents: number) =>
    savePriceUpdate(DEMO_BUSINESS.id, [{ product_id, uom_id, sell_price_cents }]);
  // A null price takes the outlet's own price away again, and the default outlet is the one the
  // device belongs to.
  const atOutlet = (sell_price_cents: number | null, outletId = storeId) =>
    updateProductStoreSellOptions(DEMO_BUSINESS.id, product_id, outletId, [
      { uom_id, is_active: true, sell_price_cents },
    ]);
  const inBook = (sell_price_cents: number | null) =>
    savePriceBookGrid(storeId, bookId, [{ product_id, uom_id, sell_price_cents }]);

  /** What a member and somebody else are charged after one sync. */
  async function charged(change: Promise<unknown>) {
    await change;
    await device.sync();
    const [product] = await readRegisterProducts(storeId, [product_id]);
    const option = product?.sell_options.find((each) => each.uom_id === uom_id);
    if (!product || !option) throw new Error('The unit is not sold');
    const books = await Promise.all([boadi, kofi].map((id) => loadCustomerBook(storeId, id)));
    return books.map((book) => buildCartLine(product, option, book).price_cents);
  }

  expect(await charged(inGrid(11_100))).toEqual([11_100, 11_100]);
  // A price set at another outlet must not show here, so both still pay the grid's 11,100.
  expect(await charged(atOutlet(9_900, DEMO_OUTLETS.tafo.id))).toEqual([11_100, 11_100]);
  expect(await charged(atOutlet(12_200))).toEqual([12_200, 12_200]);
  // Only the member gets the book's 13,300, although it is higher than the outlet's 12,200: the
  // order of the sources decides, not the lowest price.
  expect(await charged(inBook(13_300))).toEqual([13_300, 12_200]);
  // The newest change is to the weakest source. Both the outlet's price and the book's still stand
  // before it.
  expect(await charged(inGrid(10_000))).toEqual([13_300, 12_200]);
  // With the partner off at this outlet, the member falls back to 12,200. Switching it on again
  // brings 13,300 back, so the book's price was kept.
  expect(await charged(setPartnerActiveAtOutlet(storeId, groupId, false))).toEqual([12_200, 12_200]);
  expect(await charged(setPartnerActiveAtOutlet(storeId, groupId, true))).toEqual([13_300, 12_200]);
  expect(await charged(inBook(null))).toEqual([12_200, 12_200]);
  // Once the outlet's price is gone too, the 10,000 set in the grid earlier finally shows.
  expect(await charged(atOutlet(null))).toEqual([10_000, 10_000]);
});

test('a sync also reaches the sale of a member that is already open, but not during its payment', async () => {
  useCartStore.setState({ storeId });
  setCheckout({ customerId: boadi });
  // Starting the sync returns the function that stops it. It is registered at once, so a failing
  // test does not leave it running for the next.
  onTestFinished(startPartnerPricingSync());
  // The pricing is worked out in the background, so reading the store without waiting could give
  // the old book.
  const bookInUse = () => partnerPricingSettled().then(() => useCartStore.getState().partnerPricing?.priceBookId);
  await device.sync();
  expect(await bookInUse()).toBe(bookId);

  // The customer is about to pay the sum they were told, so the sale keeps its book although the
  // sync has brought the change.
  useCartStore.setState({ paymentProcessing: true });
  await setPartnerActiveAtOutlet(storeId, groupId, false);
  await device.sync();
  expect(await bookInUse()).toBe(bookId);
  // No further sync runs here: the end of the payment alone must make the sale catch up.
  useCartStore.setState({ paymentProcessing: false });
  expect(await bookInUse()).toBeUndefined();
});

test('a book that ends at midnight leaves the sale that is open, once its payment has ended', async () => {
  await device.sync();
  // Sets today as the book's last day, straight in the device's table. The last day is inclusive,
  // so the sale still has the book at first.
  await device.db.run('UPDATE price_books SET valid_to = ? WHERE id = ?', [toIso(nowMs()).slice(0, 10), bookId]);
  useCartStore.setState({ storeId });
  setCheckout({ customerId: boadi });
  onTestFinished(startPartnerPricingSync());
  const bookInUse = () => partnerPricingSettled().then(() => useCartStore.getState().partnerPricing?.priceBookId);
  expect(await bookInUse()).toBe(bookId);
  // Registered before the clock is moved, so the real time comes back even if an expectation
  // fails.
  onTestFinished(() => setClock());
  // One day on, the book has ended. No sync follows, so passing time must be noticed by the device
  // itself.
  setClock(() => Date.now() + DAY_MS);
  useCartStore.setState({ paymentProcessing: true });
  expect(await bookInUse()).toBe(bookId);
  useCartStore.setState({ paymentProcessing: false });
  expect(await bookInUse()).toBeUndefined();
});

test('a member moves only when asked to, and then pays by the new partner’s book, which cannot be deleted', async () => {
  const input = {
    id: demoId('price_books', 'annex'),
    name: 'Annex',
    valid_from: null,
    valid_to: null,
    is_active: true,
  };
  // Created twice with the same id, as after a lost answer. The list must hold two books, the demo
  // one and this one, not three.
  await createPriceBook(storeId, input);
  await createPriceBook(storeId, input);
  expect(await listPriceBooks(storeId)).toHaveLength(2);
  // Every call uses the same form id, so the three calls stand for one form sent again. The second
  // corrects the name under the first id, and the third changes nothing.
  const create = (name: string) =>
    createPartner(storeId, { name, parent_partner_id: groupId, price_book_id: input.id }, 'form');
  const { id: firstId } = await create('Anex');
  // Corrected after an answer that was lost.
  const annex = await create('Annex');
  expect(await create('Annex')).toEqual(annex);
  expect(annex).toMatchObject({ id: firstId, name: 'Annex' });

  // Without `move` the server refuses and names the current partner, which the question to the
  // user needs.
  await expect(addPartnerMember(storeId, annex.id, boadi)).rejects.toMatchObject({
    payload: { code: 'PARTNER_MEMBERSHIP_EXISTS', current_partner_id: groupId },
  });
  await addPartnerMember(storeId, annex.id, boadi, { move: true });
  // A move takes the customer out of the old group, and does not leave them in both.
  expect(await listPartnerMembers(storeId, groupId)).toEqual([]);
  await device.sync();
  // Annex was created without a minimum order of its own, yet the member gets one of 20,000 along
  // with Annex's own book.
  expect(await loadCustomerBook(storeId, boadi)).toMatchObject({
    priceBookId: input.id,
    effectiveMinimumOrderCents: 20_000,
  });
  // The book is in use by a sub-partner only, and that is enough to refuse its deletion.
  await expect(deletePriceBook(storeId, input.id)).rejects.toThrow('Annex uses this price book');
  // The group has no members left, but it is still the parent of Annex.
  await expect(deletePartner(storeId, groupId)).rejects.toMatchObject({ statusCode: 409 });
});

test('a coupon gives a member the better of itself and the book, and nobody else anything', async () => {
  // Two pieces at a public price of 1000 each; the argument is what the book charges for one.
  const line = (unit_price_cents: number) => ({
    unit_price_cents,
    public_unit_price_cents: 1000,
    subtotal_cents: unit_price_cents * 2,
  });
  const preview = (coupon_code: string, customer_id = boadi, items: object[] = [1000, 980, 900].map(line)) =>
    previewPosCouponTotals(storeId, { coupon_code, customer_id, partner_id: groupId, items });
  const refused = { discountCents: 0, message: COUPON_NOT_USABLE };

  // The coupon takes 5% off the public 2000, which gives 1900 a line. Against lines of 2000, 1960
  // and 1800 it saves 100, 60 and nothing, since the book is already cheaper in the last. The code
  // is found in small letters too.
  expect((await preview('akwaaba5')).discountCents).toBe(100 + 60 + 0);
  // Somebody agreed to 856.50 for 300, which is 2.855 for one.
  const agreed = { quantity: 300, unit_price_cents: 286, public_unit_price_cents: 300, subtotal_cents: 85_650 };
  expect((await preview('akwaaba5', boadi, [agreed])).discountCents).toBe(85_650 - 0.95 * 90_000);
  // The request names the partner, but kofi is not a member, so the coupon gives nothing.
  expect(await preview('AKWAABA5', kofi)).toEqual(refused);
  const old = { code: 'OLD', percent_off: 50, valid_from: null, valid_to: '2020-01-01' };
  // The second press, after a lost answer: as it was, and corrected.
  for (const percent_off of [5, 50, 50]) await createPartnerCoupon(storeId, groupId, { ...old, percent_off }, 'form');
  // The coupon exists and belongs to the group, but it ended in 2020.
  expect(await preview('OLD')).toEqual(refused);
  // A detached coupon no longer belongs to the partner, so the code that worked above is now
  // refused.
  await detachPartnerCoupon(storeId, groupId, demoId('coupons', 'akwaaba'));
  expect(await preview('AKWAABA5')).toEqual(refused);
});

/** Five for 10000. */
async function bookForMember(): Promise<string> {
  const saleId = crypto.randomUUID();
  const sums = { subtotal_cents: 10_000, tax_cents: 0, total_cents: 10_000 };
  // Puts the partner and the book on the sale itself, and leaves the goods to be delivered later.
  // That is what makes it a booked order that can still be edited or packed short.
  const terms = { customer_id: boadi, partner_id: groupId, price_book_id: bookId, fulfillment_mode: 'deliver_later' };
  const cartItems = [{ ...sums, product_id, product_name: 'Rice', quantity: 5, unit_price_cents: 2000 }];
  const metadata = { ...sums, ...terms, store_id: storeId, cashier_id: DEMO_PEOPLE.abena.id, cartItems };
  // Put on account, so the order exists without any money having been taken.
  const payment = loosePayment({ saleId, method: 'on_account', amount: 10_000, currency: 'GHS', metadata });
  await paymentService.processPayment(payment);
  return saleId;
}

test('what is added to a member’s booked order costs what a till would charge them', async () => {
  const orderId = await bookForMember();
  await device.sync();
  const [unit] = (await getPriceBookGrid(storeId, bookId, [demoProductId('NP-102')])).rows;
  const added = { product_id: unit!.product_id, selected_uom_id: unit!.uom_id };
  const price = { product_id: unit!.product_id, uom_id: unit!.uom_id, sell_price_cents: 777 };
  // The price changes after the order was booked, and no device.sync() runs before the edit is
  // loaded. The product offered for adding must still cost 777.
  await savePriceBookGrid(storeId, bookId, [price]);
  const { items: booked, products } = await loadRepBookingEditContext(storeId, orderId);
  expect(products).toContainEqual(expect.objectContaining({ ...added, unit_price_cents: 777 }));
  // The first item repeats the booked line with its quantity unchanged; the second is new and gets
  // an id of its own.
  const items = [
    { id: booked[0]!.id, quantity: 5 },
    { id: crypto.randomUUID(), quantity: 1, ...added },
  ];
  const saved = await saveRepBookingEdit({ storeId, orderId, booked, items, customerConfirmed: true });
  // The booked five keep their 10,000 and the added piece costs 777, so the total is 10,777.
  expect(saved.totals.total_cents).toBe(10_777);
});

test('a member’s order that was packed short counts with what was there', async () => {
  const saleId = await bookForMember();
  const sale = await salesService.getSaleDetail(storeId, saleId);
  // Three of the five are packed. At 2000 each that is 6000, and both the report and its lines
  // must show it instead of the 10,000 that was booked.
  const lines = [{ itemId: sale?.items[0]?.id ?? '', fulfilledSelectedQuantity: 3 }];
  await commitShortPick({ saleId, storeId, actorId: DEMO_PEOPLE.abena.id, lines, isMarketplace: false, online: true });
  await device.sync();
  expect((await getPartnerSalesReport(storeId)).totals).toMatchObject({ sale_count: 1, total_cents: 6000 });
  expect((await getPartnerSalesLines(storeId)).lines).toMatchObject([{ quantity: 3, subtotal_cents: 6000 }]);
});

test('an approved shopper becomes a member once, and a link ends with its days', async () => {
  const [request] = await listPartnerJoinRequests(storeId);
  // Approving again, as after a lost answer, must neither fail nor add the shopper a second time.
  // The list below has each member once.
  for (const _ of [1, 2]) await decidePartnerJoinRequest(storeId, request?.id ?? '', 'approve');
  expect((await listPartnerMembers(storeId, groupId)).map(({ name }) => name)).toEqual([
    'Boadi Guest House',
    'Nhyiaeso Lodge',
  ]);
  const link = { partner_id: groupId, requires_approval: false, expires_in_days: 1, max_uses: null, label: null };
  const { id } = await createPartnerInvite(storeId, link, 'form');
  // The same form sent again returns the first invitation, not a second link.
  expect(await createPartnerInvite(storeId, link, 'form')).toMatchObject({ id });
  expect((await listPartnerInvites(storeId))[0]?.status).toBe('active');
  // 25 hours in milliseconds, one hour past the single day the link was given.
  await cloud.advanceClock(25 * 3_600_000);
  const { data } = await (await cloud.signIn('abena')).succeed('GET', `/stores/${storeId}/partner-invites`);
  expect(data.invites[0].status).toBe('expired');
});

// One letter is too short to search with. '%%' must not work as a wildcard that finds everybody,
// and the walk-in customer cannot be a member. A phone number is found in its local form with
// spaces and also by its last digits.
test.each([
  ['k', []],
  ['%%', []],
  ['walk-in', []],
  ['Adjoa Nyarko', []],
  ['024 481 2717', ['Kofi Asante']],
  ['481 2717', ['Kofi Asante']],
])('the member search for "%s" finds %j', async (query, names) => {
  expect((await searchMerchantProfilesForPartner(storeId, query)).map((match) => match.display_name)).toEqual(names);
});

test('a cashier can neither read nor change partners and their prices', async () => {
  const cashier = await cloud.signIn('akosua');
  // Covers reading as well as changing, with ids that exist where a path needs one, so a refusal
  // cannot come from a record that is missing.
  const calls = [
    ...['partners', 'partners/sales/lines', 'price-books', 'partner-invites', 'store-access-requests'].map((path) => [
      'GET',
      path,
    ]),
    ['POST', `partners/${groupId}/members`],
    ['POST', `partners/${groupId}/benefits/coupons`],
    ['POST', `partner-join-requests/${demoId('shopper_requests', 'lodge')}/approve`],
    ['PATCH', `price-books/${bookId}/grid`],
  ];
  for (const [method = '', path] of calls) {
    // The changes are sent with an empty body. A 403 therefore shows that the role is checked
    // before the contents matter.
    const { status } = await cashier.call(method, `/stores/${storeId}/${path}`, method === 'GET' ? undefined : {});
    // The path is given as the message, so a failure in the loop names the call that got through.
    expect(status, path).toBe(403);
  }
});
