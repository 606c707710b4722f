/*
 * Drives the outlet configuration services as a signed-in user against a test cloud and a test
 * database, then checks the outcome through a fresh read, a local row or the cloud's log of
 * requests. Saves go through a helper that reads the outlet first and lays a few changes over what
 * it read, so the baseline is real and just the differences are sent. The log of PUT requests then
 * tells which parts went out and in what order. The tests share one demo business and mostly one
 * demo outlet, and a hook resets the device and signs in before each of them.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { parseE164 } from '#lib/phone.ts';
import { pick } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { createMerchantCatalog } from '#services/cloud/business/catalogs.ts';
import {
  assignProductShelfLabel,
  createMerchantShelfLabel,
  fetchOutletCatalogListings,
} from '#services/cloud/business/listings.ts';
import { resolveStorePosPaymentMethods } from '#services/sales/payments/policy/policy.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { signInAs } from '#tests/session.ts';
import { addOutlet, type NewOutlet } from '../add-outlet.ts';
import { cancelCloseOutlet, getOutletClosure, requestCloseOutlet } from '../outlet-closure.ts';
import { catalogChangeMessage } from './catalog-preview.ts';
import { EMPTY_OUTLET_FORM, type OutletForm } from './form.ts';
import { hydrateOutlet, loadOutletSetup } from './hydrate.ts';
import { addOutletQuery } from './queries.ts';
import { type OutletSaveInput, saveOutletConfiguration } from './save.ts';
import { SETUP_SECTIONS, type SetupSection, saveSetupSection } from './setup-sections.ts';

useTestDatabase();
const cloud = useTestCloud();

const merchantId = DEMO_BUSINESS.id;
const storeId = DEMO_OUTLETS.adum.id;

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  await signInAs('abena');
});

const load = () => hydrateOutlet(merchantId, storeId);

/**
 * `more` is spread last, so a test can replace the tenders, the rights or even `loaded` itself.
 * The form still comes from the fresh read made here, not from a `loaded` passed in.
 */
async function save(changes: Partial<OutletForm>, more: Partial<OutletSaveInput> = {}) {
  const loaded = await load();
  const form = { ...loaded.form, ...changes };
  await saveOutletConfiguration({ ...loaded, merchantId, storeId, loaded, form, canUpdateSettings: true, ...more });
}

/**
 * Last path segment of each PUT in the order received, so a write to `/stores/<id>/profile` shows
 * as `profile`. Reads and other methods are filtered out.
 */
const written = async () =>
  (await cloud.requests()).filter(({ method }) => method === 'PUT').map(({ path }) => path.split('/').at(-1));

test('every section comes back as it was saved, and the till has it at once', async () => {
  const { posPayments, failed } = await load();
  expect(failed).toEqual([]);
  const changes = {
    displayName: 'Adum Depot',
    address: 'Harbour Road, Tema',
    deliveryMode: 'free_over_threshold',
    deliveryFlatFee: '12.50',
    marketplaceVisibility: 'hidden',
    payoutAccountName: 'Abena',
    fiscalMode: 'sandbox',
    fiscalTin: 'C001',
    fiscalBranch: '002',
  } as const;
  // These four do not come back as typed: `1,250.50` loses its comma, `12.6` is rounded to `13`,
  // the wallet number is not compared here, and the key returns as an empty field with
  // `fiscalHasKey` set.
  const typed = {
    freeDeliveryThreshold: '1,250.50',
    maxDiscountPercent: '12.6',
    payoutAccountNumber: '0244000111',
    fiscalKey: 'k',
  };
  // Cash is the one tender left on, which makes the till's answer below easy to tell from the
  // defaults.
  const cashOnly = posPayments.map((option) => ({ ...option, enabled: option.id === 'cash' }));
  await save({ ...changes, ...typed }, { posPayments: cashOnly, supplierIds: [], saveMarketplaceVisibility: true });

  expect(await load()).toMatchObject({
    form: { ...changes, freeDeliveryThreshold: '1250.50', maxDiscountPercent: '13', fiscalHasKey: true, fiscalKey: '' },
    posPayments: cashOnly,
    supplierIds: [],
  });
  // No sync runs between the save and these two checks. They pass because the save itself puts the
  // new tenders and discount limit on this device.
  expect(await resolveStorePosPaymentMethods(storeId)).toEqual(['cash']);
  expect(await getRow('store_settings', storeId)).toMatchObject({ max_product_discount_percent: 13 });
});

test('two colleagues who save at once both keep what they switched', async () => {
  const loaded = await load();
  // Locks are lifted because `usableIds` drops a locked option even when it is enabled, and then
  // the ids named here would not all be sent.
  const only = (...ids: string[]) =>
    loaded.posPayments.map((option) => ({ ...option, locked: false, enabled: ids.includes(option.id) }));
  await save({}, { posPayments: only('cash', 'card') });
  const seen = await load();
  // Both colleagues start from `seen`, which has cash and card. This one adds `cod` and clears the
  // suppliers.
  await save({}, { loaded: seen, posPayments: only('cash', 'card', 'cod'), supplierIds: [] });
  const warehouseIds: string[] = [];
  // The second colleague, unaware of `cod`, switches card off. Against `seen` that is one removal,
  // so the result is cash and `cod`, not cash alone. The supplier list equals the one in `seen`
  // and is therefore not sent, which keeps the first colleague's clearing.
  await save({}, { loaded: seen, posPayments: only('cash'), supplierIds: seen.supplierIds, warehouseIds });
  const { posPayments, ...now } = await load();
  expect(posPayments.flatMap(({ id, enabled }) => (enabled ? id : []))).toEqual(['cash', 'cod']);
  // The first element proves that there were suppliers to clear; without it the empty list would
  // prove nothing.
  expect([seen.supplierIds.length > 0, now.supplierIds, now.warehouseIds]).toEqual([true, [], []]);
});

test('held money goes to no half-typed wallet number', async () => {
  const numberOnFile = async () => (await load()).form.payoutMasked;
  const before = await numberOnFile();
  // The masked number is compared before and after, so the test also fails if the short number is
  // refused on screen but still reaches the cloud.
  await expect(save({ payoutAccountNumber: '0244' })).rejects.toThrow('valid contact number');
  expect(await numberOnFile()).toBe(before);
  // Spaces are accepted in a typed number; only the last digits are checked, since the file gives
  // back a masked form.
  await save({ payoutAccountNumber: '024 400 01 11' });
  expect(await numberOnFile()).toMatch(/0111$/);
});

test('sources that failed to load are never written back', async () => {
  for (const path of ['*/credentials', '*-payment-methods', '*/assets', '*/payout-profile']) {
    // The failures have to last through several reads: the `load()` below and the one inside each
    // `save()`.
    await cloud.addRule({ when: { method: 'GET', path }, times: 0, do: { status: 500 } });
  }
  // Four paths give five failed sources, as the payment-methods pattern matches both the till's
  // tenders and the checkout's. Sorting keeps the check free of the order in which the sources
  // fail.
  expect((await load()).failed.toSorted()).toEqual(['assignments', 'checkout', 'fiscal', 'payout', 'tenders']);
  // An email belongs to the profile, which did load, so this save goes through while the five
  // failed sources are left out.
  await save({ email: 'adum@example.com' });
  // Switching taxes off needs the fiscal settings, which were not read. The whole save is refused,
  // so the log still holds just the one earlier `profile`.
  await expect(save({ taxIncluded: false })).rejects.toThrow('EVAT settings could not be loaded');
  expect(await written()).toEqual(['profile']);
});

test.each<[Partial<OutletForm>, Partial<OutletSaveInput>, string]>([
  [{ openMarketId: null }, {}, 'Select an open market for this outlet.'],
  [{ displayName: ' ab ' }, {}, 'Store name must be at least 3 characters'],
  [{ email: 'adum@nyamekye' }, {}, 'Enter a valid email address for this outlet.'],
  [{ fiscalMode: 'sandbox' }, {}, 'Sandbox and live need a security key, TIN, and branch.'],
  [{ deliveryMode: 'free_over_threshold' }, {}, 'Enter a free-delivery threshold amount.'],
  [{}, { posPayments: [] }, 'Select at least one in-store POS payment method.'],
  [{ payoutMasked: null, payoutAccountName: 'Efua' }, {}, 'Enter the number that payouts go to.'],
  [{ payoutAccountNumber: '0244000111' }, { canUpdateSettings: false }, 'to change the payout account.'],
])('%j %j is refused before anything is sent', async (changes, more, message) => {
  // The valid email is a change that would be sent as a profile write, so an empty log proves that
  // the check ran before any request. It stands before `changes` so that the row with a bad email
  // can override it.
  await expect(save({ email: 'adum@example.com', ...changes }, more)).rejects.toThrow(message);
  expect(await written()).toEqual([]);
});

test('taxes go off only once open fiscal documents are confirmed', async () => {
  const body = { error: 'Open documents', code: 'FISCAL_PENDING_EVENTS', pending: 3 };
  // The refusal is used up by the first save; the second one reaches the real handler.
  await cloud.addRule({ when: { method: 'PUT', path: '*/credentials' }, do: { status: 409, body } });
  await expect(save({ taxIncluded: false })).rejects.toMatchObject({ pending: 3 });
  // A profile write was also due, as the tax switch changes it. It is missing from the log because
  // the fiscal write goes first and its refusal stops the rest.
  expect(await written()).toEqual(['credentials']);
  await save({ taxIncluded: false }, { confirmFiscalDisable: true });
  expect((await load()).form).toMatchObject({ taxIncluded: false, fiscalEnabled: false });
});

test('a set-up section saves itself alone', async () => {
  // The setup screen has its own loader, and its form is both the baseline and the starting point
  // for the edits.
  const loaded = await loadOutletSetup(storeId);
  const form = {
    ...loaded.form,
    email: 'x@example.com',
    blockBusinessCreditLimit: true,
    blockPartnerMinimumOrder: true,
  };
  await saveSetupSection('delivery', { ...loaded, storeId, loaded, form, canUpdateSettings: true });
  // The two blocking switches belong to the delivery section and are kept. The email belongs to
  // the general section, so it reads back empty although it was in the form that was passed.
  expect((await loadOutletSetup(storeId)).form).toEqual({ ...form, email: '' });
});

/** Chosen, reckoned, or with rules that other tests try. */
const NOT_FREELY_TYPED =
  /^(displayName|code|audience|storeTypeScope|countryCode|currencyCode|storefrontUrl|catalog|fiscal|delivery|payout|freeDelivery|maxDiscount|marketplace)/;

/** `code` makes one text unlike the next. */
function typedTexts(code: string): Partial<OutletForm> {
  // With code `1`, `address` becomes `Some address 1`. The code has to be a single digit, because
  // it completes the phone number to its full length.
  const sampleOf = (field: string) => {
    if (field === 'email') return `${code}@example.com`;
    if (field === 'phone') return `+23324400010${code}`;
    return field.endsWith('Url') ? `https://example.com/${field}-${code}.png` : `Some ${field} ${code}`;
  };
  // A field counts as text by its value in the empty form, so a new text field joins this test by
  // itself unless the pattern above excludes it. Fields that start as null or a boolean are passed
  // over.
  const texts = Object.entries(EMPTY_OUTLET_FORM).filter(([, value]) => typeof value === 'string');
  return Object.fromEntries(
    texts.flatMap(([field]) => (NOT_FREELY_TYPED.test(field) ? [] : [[field, sampleOf(field)]])),
  );
}

test('whatever is typed about an outlet stands there afterwards, from either screen', async () => {
  await save(typedTexts('1'));
  expect((await load()).form).toMatchObject(typedTexts('1'));

  const typed = typedTexts('2');
  // A second code makes every text differ from the first round, so a section that saved nothing
  // would leave an old value behind.
  for (const [section, { fields }] of Object.entries(SETUP_SECTIONS)) {
    // Read again for each section, because the section before has just changed the outlet and the
    // baseline must match.
    const loaded = await loadOutletSetup(storeId);
    // The screen offers to save a section only for what it counts among its fields.
    const form = { ...loaded.form, ...pick(typed, fields) };
    await saveSetupSection(section as SetupSection, { ...loaded, storeId, loaded, form, canUpdateSettings: true });
  }
  // Compared with all the typed texts, not section by section: a text field that no section lists
  // would keep its first-round value and fail here.
  expect((await loadOutletSetup(storeId)).form).toMatchObject(typed);
});

test('an outlet moves to another catalog and back, and shelves a product', async () => {
  // The new catalog holds no products, hence the `0 products join` in the preview and the total of
  // 0 after the move.
  const { id } = await createMerchantCatalog(merchantId, { name: 'Pharmacy' }, 'form');
  expect(await catalogChangeMessage(merchantId, storeId, id)).toMatch(
    /^[1-9]\d* products leave\. 0 products join\. [1-9]/,
  );
  await save({ catalogId: id });
  expect((await fetchOutletCatalogListings(merchantId, storeId)).total).toBe(0);
  // A change of catalog also asks for all its products to be listed, which is why the first
  // product is expected to be `is_listed` after the return.
  await save({ catalogId: DEMO_BUSINESS.catalogId });
  // A function, not a value, so that the last check reads the product again after the label was
  // assigned.
  const first = async () => (await fetchOutletCatalogListings(merchantId, storeId)).products[0]!;
  const label = await createMerchantShelfLabel(merchantId, { name: 'Drugs', store_id: storeId }, 'form');
  await assignProductShelfLabel(storeId, (await first()).id, label.id);
  expect(await first()).toMatchObject({ is_listed: true, shelf_label_id: label.id });
});

test('a second press after a lost answer makes no second outlet', async () => {
  const business = await addOutletQuery.fetch({ merchantId }, new AbortController().signal);
  // Entry, defaults and idempotency key are fixed once and shared by both presses, as when a user
  // presses twice on the same open form.
  const entry: NewOutlet = {
    name: 'Bantama',
    phone: parseE164('+233244000222'),
    storeTypeScope: 'mall',
    openMarketId: null,
    catalogStrategy: 'share_pick',
    newCatalogName: '',
    catalogId: null,
    copyListings: true,
    sourceOutletId: storeId,
    warehouseChoice: 'create',
    warehouseIds: [],
    newWarehouseName: 'Bantama store room',
  };
  const press = () => addOutlet(entry, { ...business, merchantId, idempotencyKey: 'one-form' });
  // The request is carried out but its answer is lost, so the caller sees an error although the
  // outlet exists.
  await cloud.addRule({ when: { path: '*/add-for-current-user' }, do: { drop: 'after' } });
  await expect(press()).rejects.toThrow();
  const created = await press();
  // Matching against a one-element array also checks the count: a second outlet of that name would
  // fail here.
  expect(await cloud.rows('stores', { name: 'Bantama' })).toMatchObject([{ id: created.storeId, tax_rate: 0.2 }]);
  expect((await hydrateOutlet(merchantId, created.storeId!)).warehouseIds).toHaveLength(1);
  // A real outlet id under the wrong business is refused, not shown.
  await expect(hydrateOutlet('another-business', created.storeId!)).rejects.toThrow('another organisation');
});

test('a closure needs a real day that has not passed, and can be called off', async () => {
  const typed = { typedStoreName: DEMO_OUTLETS.adum.name, reason: 'The lease ends' };
  // One day in the past, one that is not in the calendar and one that is no date. February 31 must
  // not roll over into March.
  for (const removeBy of ['2020-01-31', '2099-02-31', 'soon']) {
    await expect(requestCloseOutlet(storeId, { ...typed, removeBy })).rejects.toThrow('today or later');
  }
  await requestCloseOutlet(storeId, { ...typed, removeBy: '2099-01-31' });
  // The typed day is kept as midnight UTC, whatever the time zone of the device.
  expect((await getOutletClosure(storeId)).closure?.remove_by).toBe('2099-01-31T00:00:00.000Z');
  await cancelCloseOutlet(storeId, typed);
  expect((await getOutletClosure(storeId)).closure).toBeNull();
});

test('a cashier changes none of it', async () => {
  // The calls go straight to the cloud as the cashier, past the services and their
  // `canUpdateSettings` check, so the refusal tested is the cloud's own.
  const till = await cloud.signIn('akosua');
  const settings = [
    'pos-payment-methods',
    'delivery-pricing-policy',
    'product-discount-policy',
    'marketplace-visibility',
  ];
  for (const path of [
    ...settings.map((name) => `/stores/${storeId}/${name}`),
    `/merchants/${merchantId}/outlets/${storeId}/assets`,
  ]) {
    // The empty body would be invalid for a manager too; a 403 shows that the right is checked
    // before the content. The path is passed as the message to name the endpoint that failed.
    expect((await till.call('PUT', path, {})).status, path).toBe(403);
  }
});

test('outside Ghana "Prices include tax" goes off and stays off, without a word to E-VAT', async () => {
  const { store } = await apiClient.post<{ store: { id: string } }>('/stores/add-for-current-user', {
    storeName: 'Lagos Island',
    merchant_id: merchantId,
    countryCode: 'NG',
    currencyCode: 'NGN',
    store_type_scope: 'standalone',
  });
  const outlet = { merchantId, storeId: store.id };
  // On first, then off: whatever a new outlet starts with, at least the second round is a real
  // change.
  for (const taxIncluded of [true, false]) {
    const loaded = await hydrateOutlet(merchantId, store.id);
    const form = { ...loaded.form, taxIncluded };
    await saveOutletConfiguration({ ...loaded, ...outlet, loaded, form, canUpdateSettings: true });
    expect((await hydrateOutlet(merchantId, store.id)).form).toMatchObject({ countryCode: 'NG', taxIncluded });
  }
  // The log covers the loads as well as the saves, so neither may ask for fiscal settings for an
  // outlet outside Ghana.
  expect((await cloud.requests()).filter(({ path }) => path.includes('fiscal'))).toEqual([]);
});
