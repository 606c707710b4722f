/*
 * Checks the rules that a sale meets on its way through checkout: whether it may start, whether
 * stock covers it, how its tax is recorded, which tenders and quick cash amounts are offered, and
 * what is charged. Small builders make a valid cart, and each table row changes just the facts
 * that it is about. The start, stock-sum and amount checks are handed their facts directly, while
 * the stock refusal and tender cases first write rows, settings or the cart store and then let the
 * code read them back.
 */
import { describe, expect, test } from 'vitest';
import { upsertRow } from '#db/rows.ts';
import { resolveStoreTaxConfig } from '#lib/trade/money/tax-config.ts';
import type { Customer } from '#services/customers/types.ts';
import { persistStorePosPaymentOverride } from '#services/sales/payments/policy/policy.ts';
import { EMPTY_CART_CHECKOUT, useCartStore } from '#state/cart-store.ts';
import type { CartActiveVisit, CartItem, LiveSale } from '#state/cart-types.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { buildCartLine } from '../cart/line.ts';
import { withQuantity } from '../cart/unit.ts';
import { quickAmounts } from './cash-tender.ts';
import { toSaleLine } from './sale-lines.ts';
import { resolveCheckoutChargeCents, resolveStaffDisplayName } from './sale-metadata.ts';
import { type StartFacts, startRefusal } from './start-checks.ts';
import { getProductsExceedingStock, stockRefusal } from './stock-check.ts';
import { loadTenderPolicy, tendersForSale, usualTender } from './tender-list.ts';

useStockedOutlet();

/**
 * The quantity is set after the line is built and is not held to the stock, so a case can ask for
 * more than there is.
 */
const line = (quantity: number, stock_quantity: number | null, id = 'milk'): CartItem =>
  withQuantity(buildCartLine({ id, name: id, price_cents: 333, discount_cap: null, stock_quantity }, null), quantity);

const cart = (changes: Partial<LiveSale> = {}): LiveSale => ({
  saleId: null,
  items: [line(1, 5)],
  checkout: EMPTY_CART_CHECKOUT,
  pendingOrder: null,
  activeVisit: null,
  ...changes,
});

const later = { ...EMPTY_CART_CHECKOUT, fulfillmentMode: 'deliver_later' } as const;
/**
 * The customer matches ama below, so a visit and its customer agree unless a case says otherwise.
 */
const visit: CartActiveVisit = { visitId: 'v1', customerId: 'ama', startedAt: '', bagLocationId: 'van' };
const ama = { id: 'ama', name: 'Ama' } as Customer;

// Rows with two faults fix the order of the checks: an empty cart is reported before a block
// message, and the block message before settings that are still loading. An undefined title means
// that the sale may start.
test.each<[Partial<StartFacts>, string | undefined]>([
  [{}, undefined],
  [{ hasStoreAndUser: false, cart: cart({ items: [] }) }, 'Error'],
  [{ cart: cart({ items: [] }), blockMessage: 'Catching up' }, 'Empty Cart'],
  [{ blockMessage: 'Catching up', settingsLoaded: false }, 'Read-only'],
  [{ settingsLoaded: false }, 'Please wait'],
  [{ cashEnabled: false }, undefined],
  [{ cashEnabled: false, requireCash: true }, 'Cash unavailable'],
  [{ cart: cart({ checkout: later }), customer: { ...ama, is_default: 1 } }, 'Named customer required'],
  [{ cart: cart({ checkout: later }), customer: ama }, undefined],
  [{ fieldRuleNeedsCustomer: true }, 'Named customer required'],
  [{ cart: cart({ items: [{ ...line(1, 9), unavailable_reason: 'gone' }] }) }, 'No longer sold here'],
  [{ isFieldWorkspace: true, customer: ama }, 'Begin visit first'],
  [{ cart: cart({ activeVisit: { ...visit, bagLocationId: null } }), customer: ama }, 'No Van Inventory'],
  [{ cart: cart({ activeVisit: visit }), customer: ama }, undefined],
])('start check %#', (facts, title) => {
  const ready: StartFacts = {
    hasStoreAndUser: true,
    cart: cart(),
    blockMessage: null,
    settingsLoaded: true,
    cashEnabled: true,
    customer: null,
    fieldRuleNeedsCustomer: false,
    isFieldWorkspace: false,
  };
  // Facts replace whole fields of a sale that is ready to start, so a refusal comes from the row's
  // own changes.
  expect(startRefusal({ ...ready, ...facts })?.title).toBe(title);
});

describe('stock', () => {
  // An empty list here demands that nothing is reported. In floating point 0.1 + 0.2 comes out
  // just above 0.3, so the sum must be rounded before it is compared. Untracked stock and a figure
  // below zero don't count as a shortage.
  test.each([
    ['two units of one product count together', [line(6, 10), line(6, 10)], [{ needed: 12, available: 10 }]],
    ['all that there is', [line(10, 10)], []],
    ['tenths that add up', [line(0.1, 0.3), line(0.2, 0.3)], []],
    ['none left', [line(1, 0)], [{ needed: 1, available: 0 }]],
    ['not tracked', [line(6, null)], []],
    ['below zero', [line(6, -3)], []],
  ])('%s', (_, items, excess) => expect(getProductsExceedingStock(items)).toMatchObject(excess));

  // The first two rows show that the line's own figure doesn't decide: 101 is refused though the
  // line says 500, and 100 passes though it says 1. The van rows share one visit, and the answer
  // differs with the user.
  test.each<[string, Partial<LiveSale>, string, string | undefined]>([
    ['a stale figure is read again', { items: [line(101, 500)] }, 'kofi', 'milk is out of stock. Remove it'],
    ['and may have risen', { items: [line(100, 1)] }, 'kofi', undefined],
    ['a product without a figure is not out of stock', { items: [line(1, null, 'bread')] }, 'kofi', undefined],
    [
      'a visit sells from the van',
      { items: [line(31, 100), line(1, 9, 'bread')], activeVisit: visit },
      'kofi',
      'These items are not in your Van Inventory: milk, bread.',
    ],
    ['an empty van', { activeVisit: visit }, 'yaw', 'Van Inventory is empty.'],
    ['a van that was given to somebody else', { activeVisit: visit }, 'ama', 'You don’t have Van Inventory assigned.'],
    ['an order needs no van stock', { activeVisit: { ...visit, hubAction: 'take_order' } }, 'yaw', undefined],
    ['nor does a later delivery', { activeVisit: visit, checkout: later }, 'yaw', undefined],
  ])('%s', async (_, sale, userId, message) => {
    // Bread gets a product row and no stock figure here, which the shop lets through and the van
    // does not.
    await upsertRow('products', { id: 'bread', name: 'bread', store_id: 'adum' });
    const emptyVan = { store_id: 'adum', location_type: 'agent_bag', assigned_user_id: 'yaw' };
    await upsertRow('inventory_locations', { ...emptyVan, id: 'empty-van', name: 'Empty', code: 'V2' });
    // The whole sale is written, so that items or a visit from the row before don't linger.
    useCartStore.setState(cart(sale));
    // Where no message is expected this compares with undefined, so a refusal of any kind fails
    // the row.
    expect((await stockRefusal('adum', userId))?.message).toEqual(message && expect.stringContaining(message));
  });
});

test('tax is taken out of the line, not out of each unit', () => {
  const tax = resolveStoreTaxConfig({ country_code: 'GH' });
  const { subtotal_cents, tax_cents, metadata } = toSaleLine(line(3, null), tax, null);
  // The components add up to the tax: 125 + 21 + 20 = 166. As 166 is not a multiple of 3, no
  // whole-cent tax per unit, taken three times, could give it.
  expect([subtotal_cents, tax_cents, metadata.tax_components.map(({ cents }) => cents)]).toEqual([
    999,
    166,
    [125, 21, 20],
  ]);
  expect(toSaleLine({ ...line(3, null), tax_exempt: true, price_source: 'price_book' }, tax, null)).toMatchObject({
    tax_cents: 0,
    metadata: { tax_components: [], price_book_label: 'Partner price' },
  });
});

// Being named brings on_account, and a cheque needs both the ledger setting and a name. Cod needs
// a later delivery and a named customer. The tenders come in an order of their own, not in that of
// the saved methods.
test.each([
  [['cash'], [], false, 'take_now', 'cash'],
  [['cash'], [], true, 'take_now', 'cash on_account'],
  [['cash'], ['cheque'], false, 'take_now', 'cash'],
  [['mobile_money', 'cod', 'card', 'cash'], ['cheque'], true, 'take_now', 'cash card mobile_money on_account cheque'],
  [['cash', 'cod', 'card'], [], true, 'deliver_later', 'cash card on_account cod'],
  [['cash', 'cod'], [], false, 'deliver_later', 'cash'],
] as const)('policy %j, ledger %j, named %s, %s', async (methods, ledger, named, mode, offered) => {
  await persistStorePosPaymentOverride('adum', methods, ledger);
  const tenders = tendersForSale(await loadTenderPolicy('adum'), named, mode);
  expect(tenders.map(({ id }) => id).join(' ')).toBe(offered);
});

test.each([
  ['deliver_later', true, false, 'cod'],
  // Else cash that nobody has paid is a habit's press away.
  ['deliver_later', false, false, null],
  ['deliver_later', false, true, 'cash'],
  ['take_now', false, false, 'cash'],
] as const)('%s, with a network %s, cash typed %s: the tender is %s', async (mode, canBook, hasCash, tender) => {
  await persistStorePosPaymentOverride('adum', ['cash', 'cod'], []);
  // The customer counts as named throughout, otherwise cod would not be among the tenders to
  // choose from.
  expect(usualTender(tendersForSale(await loadTenderPolicy('adum'), true, mode), canBook, hasCash)).toBe(tender);
});

// For 128550, notes of 20, 50 and 100 all come to 130000, which is named by the largest, ₵100. For
// 3200 the ₵200 note would be a fourth amount and is cut. An amount equal to what is due is left
// out, so 20000 offers no notes.
test.each([
  [128550, 0, 0, 26000, 'Exact 128550, ₵10 notes 129000, ₵100 notes 130000, ₵200 notes 140000, Clear debt too 154550'],
  [3200, 0, 0, 0, 'Exact 3200, ₵20 notes 4000, ₵50 note 5000, ₵100 note 10000'],
  [20000, 0, 0, 0, 'Exact 20000'],
  [23000, 3000, 3000, 0, 'After store credit 20000'],
  [20000, 0, 3000, 0, 'Exact 20000, After store credit 17000'],
])('quick amounts for %i', (chargeCents, creditApplied, usableCredit, owedCents, offered) => {
  const amounts = quickAmounts({ chargeCents, creditApplied, owedCents }, usableCredit, 'GHS');
  expect(amounts.map(({ label, amount }) => `${label} ${amount}`).join(', ')).toBe(offered);
});

test('a debt that a cheque is to pay is not offered without a word', () => {
  // The cheque's 3900 is less than the 5000 owed, so it is named in full.
  const [offer] = quickAmounts(
    { chargeCents: 900, creditApplied: 0, owedCents: 5000, awaitingCents: 3900 },
    0,
    'GHS',
  ).filter(({ kind }) => kind === 'clear_debt');
  expect(offer?.description).toBe('Owes ₵50.00 · ₵39.00 of it waits on a cheque');
});

// The charge stops at zero, and a coupon that is negative or not a number takes nothing off.
test.each([
  [1000, 1500, 0],
  [1000, -200, 1000],
  [1000.9, 100.9, 900],
  [1000, Number.NaN, 1000],
])('a total of %d less a coupon of %d charges %d', (total, discount, charge) =>
  expect(resolveCheckoutChargeCents(total, discount)).toBe(charge),
);

// Names are trimmed, and one that is blank after that gives way to the username, then to a fixed
// word.
test.each([
  [{ first_name: ' Ama ', last_name: ' Owusu', username: 'ama' }, 'Ama Owusu'],
  [{ first_name: ' ', username: ' ama ' }, 'ama'],
  [{}, 'Cashier'],
])('the receipt names %o as %s', (user, name) => expect(resolveStaffDisplayName(user)).toBe(name));
