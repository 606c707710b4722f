// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { CARTON, sellUnit } from '#tests/sample-cart.ts';

/** A window has its own memory over the storage that all share. What another has stored arrives when it `reads`. */
async function openWindow() {
  // Clears the module cache, so the imports below build stores of their own for this window.
  // Stores imported statically at the top would be the same for both windows.
  vi.resetModules();
  const { answerActionSheet, registerActionSheet } = await import('#platform/alerts.ts');
  const { durableKeyRestored } = await import('#platform/durable-storage.ts');
  const { useAuthStore } = await import('#state/auth-store.ts');
  const carts = await import('#state/cart-store.ts');
  const parked = await import('#state/parked-till-store.ts');
  const { cartInWords, milk, resetTill } = await import('#tests/sample-cart.ts');
  const { applyAgreedPrices, setCheckout } = await import('../cart/prices.ts');
  const { addToCart, applyLiveStock } = await import('../cart/quantities.ts');
  const { toSaleLine } = await import('../checkout/sale-lines.ts');
  const { bindTillToStore } = await import('./ownership.ts');
  const { pauseLiveTill } = await import('./pause.ts');
  const { cartReadAgain, watchTillStorage } = await import('./persistence.ts');
  const { followOtherWindow, takeOffTill } = await import('./sold-cart.ts');
  const cart = carts.useCartStore.getState;
  const sessions = () => parked.useParkedTillStore.getState().sessions;
  const dialogs: string[] = [];

  useAuthStore.setState({ user: { id: 'kofi', username: 'kofi' }, currentStoreId: 'adum' });
  watchTillStorage();
  // As the register and the cart's page do, which may both be mounted.
  for (let screens = 0; screens < 2; screens++) cartReadAgain.subscribe((before) => followOtherWindow(before));
  // Presses the first button at once, so no dialog holds up the next. The titles are kept for the
  // tests to compare.
  registerActionSheet((request) => {
    if (!request) return;
    dialogs.push(request.title);
    answerActionSheet(request.buttons[0]);
  });

  return {
    cart,
    setCart: carts.useCartStore.setState,
    cartInWords,
    dialogs,
    paused: () => sessions().map(({ label }) => label),
    addToCart,
    milk,
    toSaleLine,
    takeOffTill,
    applyAgreedPrices,
    add: (id: string) =>
      addToCart({ product: milk({ id, name: id, base_uom_id: null }), sellOption: null, quantityToAdd: 1 }),
    choose: (customerId: string) => setCheckout({ customerId }),
    countStock: () => applyLiveStock(new Map([['milk', 7]])),
    sell: () => takeOffTill(cart().saleId!, cart().items),
    pause: () => void pauseLiveTill(),
    clear: carts.clearCart,
    // The till to resume is picked before the open sale is paused, so that the one just parked
    // can't be taken instead. The live cart is replaced only after its sale has been parked.
    resume(): void {
      const [till] = sessions();
      if (cart().items.length > 0) pauseLiveTill();
      carts.replaceLiveTill(parked.parkedSaleOf(till!));
      parked.clearParkedTill(till!.id);
    },
    moveTo: bindTillToStore,
    setPaying: carts.setTillPaymentProcessing,
    // Until this is called, a window goes on working with what it has in memory, which is how the
    // tests let two changes cross.
    reads(): void {
      for (const key of [parked.PARKED_TILLS_STORAGE_KEY, carts.CART_STORAGE_KEY]) durableKeyRestored.emit(key);
    },
    reset(): void {
      resetTill();
      bindTillToStore('adum');
      dialogs.length = 0;
    },
  };
}

type Till = Awaited<ReturnType<typeof openWindow>>;
let here: Till;
let there: Till;

/**
 * Following the other window can change a cart and store it, which the other must then read in
 * turn. After three rounds both must have settled on the same till.
 */
function readAll(): void {
  for (let round = 0; round < 3; round++) for (const till of [here, there]) till.reads();
}

beforeAll(async () => {
  // Else each tap would be stored at once, and not after its frame.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  here = await openWindow();
  there = await openWindow();
});

// `there` reads the reset till before its dialogs are cleared, so nothing from the last test is
// left. The milk is rung up in one window and read by the other, so both start from the same sale
// under the same id.
beforeEach(() => {
  here.reset();
  there.reads();
  there.dialogs.length = 0;
  here.add('milk');
  there.reads();
});

test('a sale takes all its goods off the till: weighed, in packs, at an agreed price, from an older cart', () => {
  const { addToCart, cartInWords } = here;
  const product = here.milk();
  addToCart({ product, sellOption: sellUnit('Kg', { is_fractional: true }), quantityToAdd: 0.375 });
  addToCart({ product, sellOption: CARTON, quantityToAdd: 2 });
  here.choose('ama');
  const agreed = { id: 'milk:carton', unitPriceCents: 5000, priorUnitPriceCents: 5500, unitCostCents: null };
  here.applyAgreedPrices([agreed], { approverUserId: 'abena', approvedAt: '2026-03-05T10:00:00.000Z' });
  expect(cartInWords()).toEqual(['1 milk:base at 500', '0.375 milk:kg at 500', '2 milk:carton at 5000']);
  const { saleId, items } = here.cart();
  // This line id lacks its unit. Goods are matched by product and unit, not by line id, so the
  // line must still leave the till.
  here.setCart({ items: items.map((line, at) => (at === 0 ? { ...line, id: 'milk' } : line)) });
  const sold = here.cart().items.map((line) => here.toSaleLine(line, { taxRate: 0, taxEnabled: false }, null));
  here.takeOffTill(saleId!, sold);
  expect([cartInWords(), here.dialogs]).toEqual([[], []]);
});

const MILK = '1 milk:base at 500';
const RICE = '1 rice:base at 500';
const rice = (till: Till) => void till.add('rice');

type Act = (till: Till) => void;
/**
 * Both windows start with one milk, make one change each, and must end with the same cart, paused
 * labels and notices. A line changed in both counts both changes: rice goes from 0 to 1 in each,
 * and 1 + 1 − 0 gives 2. Cart lines are listed in sorted order, because the test sorts them before
 * it compares.
 */
const CROSSINGS: [string, Act, Act, cart: string[], paused?: string[], dialogs?: string[]][] = [
  ['a sale and a new line', (till) => till.sell(), rice, [RICE], [], ['Not on the last receipt']],
  ['a pause and a new line', (till) => till.pause(), rice, [RICE], ['Walk-in · 1 item']],
  ['an emptied cart and a new line', (till) => till.clear(), rice, [RICE]],
  ['two new lines', (till) => void till.add('oil'), rice, [MILK, '1 oil:base at 500', RICE]],
  ['the same product twice', rice, rice, [MILK, '2 rice:base at 500']],
  ['a customer and a new line', (till) => till.choose('ama'), rice, [MILK, RICE]],
  ['a stock count and one more', (till) => till.countStock(), (till) => void till.add('milk'), ['2 milk:base at 500']],
  ['two pauses', (till) => till.pause(), (till) => till.pause(), [], ['Walk-in · 1 item']],
  ['a sale and a pause', (till) => till.sell(), (till) => till.pause(), []],
  ['another outlet and a new line', (till) => till.moveTo('tafo'), rice, []],
];

test.each(
  CROSSINGS.flatMap(([name, first, second, ...then]) => [
    [name, first, second, ...then] as const,
    [`${name}, the other way round`, second, first, ...then] as const,
  ]),
)('%s in the same moment', async (_, first, second, cart, paused = [], dialogs = []) => {
  // Neither window reads between the two acts, so the second is made without knowing of the first.
  first(here);
  second(there);
  readAll();
  for (const till of [here, there]) expect([till.cartInWords().toSorted(), till.paused()]).toEqual([cart, paused]);
  // The titles of both windows are joined, so a notice that both of them showed would fail here.
  await expect.poll(() => [...here.dialogs, ...there.dialogs]).toEqual(dialogs);
});

test('taps in both windows all count, though each is stored after its frame', () => {
  // Each round adds one rice per window: from n both go to n + 1, and the merge makes (n + 1) + (n
  // + 1) − n = n + 2. Three rounds give 6.
  for (let tap = 0; tap < 3; tap++) {
    for (const till of [here, there]) rice(till);
    readAll();
  }
  for (const till of [here, there]) expect(till.cartInWords()).toEqual([MILK, '6 rice:base at 500']);
});

test('a sale that was completed elsewhere leaves the till, and one that is rung up there since stays', () => {
  there.sell();
  // Rung up after the sale had left the till, so it belongs to a new sale. It is not late goods of
  // the old one, and neither window shows a notice.
  rice(there);
  readAll();
  expect([here.cartInWords(), here.dialogs, there.dialogs]).toEqual([[RICE], [], []]);
});

test.each<[string, Act, cart: string[], dialogs: string[]]>([
  ['adds a line', rice, [RICE], ['Not on the last receipt']],
  ['adds a line and pauses', (till) => [rice(till), till.pause()], [RICE], ['Not on the last receipt']],
  ['empties the cart', (till) => till.clear(), [], []],
])(
  'what is paid here is sold once, and nothing else, though another window %s meanwhile',
  async (_, act, cart, dialogs) => {
    here.setPaying(true);
    // Kept from before the other window acts, because only these goods are being paid for. The
    // cart must still show them alone after the read, while the payment is under way.
    const { saleId, items } = here.cart();
    act(there);
    here.reads();
    expect(here.cartInWords()).toEqual([MILK]);
    here.setPaying(false);
    here.takeOffTill(saleId!, items);
    readAll();
    // No paused sale may remain even where the other window paused it: the paid milk is taken out,
    // and the rice goes back to the till.
    for (const till of [here, there]) expect([till.cartInWords(), till.paused()]).toEqual([cart, []]);
    await expect.poll(() => here.dialogs).toEqual(dialogs);
    // What is left must not go on under the id of the sale that is already recorded.
    expect(here.cart().saleId).not.toBe(saleId);
  },
);

test('a paused sale that both windows resume at once is on the till once, and the one that gave way is paused once', () => {
  here.pause();
  rice(here);
  readAll();
  // Each window parks the rice and brings back the milk. Both carts then have the same sale id,
  // which differs from the one before, so their quantities are not added up: 1 milk, not 2.
  for (const till of [here, there]) till.resume();
  readAll();
  for (const till of [here, there]) expect([till.cartInWords(), till.paused()]).toEqual([[MILK], ['Walk-in · 1 item']]);
});
