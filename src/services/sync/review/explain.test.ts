/*
 * Checks the words and the choices that a shop owner gets for a change that waits for a decision.
 * A helper fills in a whole review item, and the tests override just the fields that matter to
 * them. The cases follow the order in which the explanation is decided: what the error says, how
 * the two sides compare, and whether online has a version to go back to. Many expected sentences
 * are compared in full, so a change of wording shows up here.
 */
import { expect, test, vi } from 'vitest';
import { explainSyncReviewItem } from './explain.ts';
import type { NeedsReviewItem } from './review-list.ts';

/**
 * The default error names another device, so an item without overrides is a conflict and offers
 * the two versions. Tests about refusals pass an error such as “No.”, which matches none of the
 * known patterns.
 */
const explain = (item: Partial<NeedsReviewItem>) =>
  explainSyncReviewItem({
    id: 'row',
    changeId: 'row',
    entityType: 'customers',
    entityId: 'abcdef1234567890',
    operation: 'update',
    lastError: 'Needs review: it was changed on another device',
    retryPolicyReason: 'needs_review',
    lastConflictAt: null,
    updatedAt: '',
    localPayload: {},
    currency: 'GHS',
    serverSnapshot: null,
    entityLabel: 'abcdef123456',
    ...item,
  });

// A removal outranks the phone number that differs too. In the last two rows only the distance
// changes: 0.0003 degrees is told as a new location, while 0.0001 counts as the same place, so the
// general conflict sentence stays.
test.each([
  [{ phone: '1' }, { phone: '2' }, 'This phone changed the phone number.'],
  [{ name: 'A', town: 'Tafo' }, { name: 'B' }, 'This phone changed the name and the town.'],
  [
    { name: 'A', credit_balance_cents: 1 },
    { name: 'B', town: 'Tafo', credit_balance_cents: 2 },
    'This phone changed the name, the town, and the credit.',
  ],
  [{ is_active: 0, phone: '1' }, { phone: '2' }, 'This phone removed this customer.'],
  [{}, { deleted_at: 'x' }, 'The saved version removed this customer.'],
  [{ latitude: 6.0003, longitude: 1 }, { latitude: 6, longitude: 1 }, 'This phone changed the shop location.'],
  [{ latitude: 6.0001, longitude: 1 }, { latitude: 6, longitude: 1 }, 'This was also changed on another phone.'],
])('customer %j against %j', (localPayload, serverSnapshot, whatHappened) => {
  expect(explain({ localPayload, serverSnapshot })).toMatchObject({ whatHappened });
});

// The stub has to go at the end, as later tests expect the wording for a phone.
test('a computer is not called a phone', () => {
  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/140' });
  const { whatHappened, choices } = explain({ localPayload: { phone: '1' }, serverSnapshot: { phone: '2' } });
  expect(whatHappened).toBe('This device changed the phone number.');
  expect(JSON.stringify(choices)).not.toContain('phone');
  vi.unstubAllGlobals();
});

// The permission sentence matches OUTRANKS_COMPARISON, so the different phone numbers don't become
// the headline. The title falls back on the first eight characters of the entity id.
test('a refusal outranks the comparison, and an id is never a name', () => {
  const refused = explain({
    lastError: 'Permission denied',
    localPayload: { phone: '1' },
    serverSnapshot: { phone: '2' },
  });
  expect(refused).toMatchObject({
    title: 'Customer abcdef12',
    subtitle: '1',
    whatHappened: 'You do not have permission to save this change.',
  });
  expect(explain({ entityType: 'products', entityLabel: 'Product abcdef12…' }).title).toBe('This product');
  expect(explain({ entityType: 'agent_visits', entityLabel: 'Shop visit' }).title).toBe('Shop visit');
});

// Exactly one field is in dispute, so each button can carry its outcome: 15500 cents becomes
// ₵155.00.
test('each choice shows the price that it leads to', () => {
  const { details, choices } = explain({
    entityType: 'products',
    localPayload: { price_cents: 15500 },
    serverSnapshot: { price_cents: 15800 },
  });
  expect(details).toBe('On this phone the price is ₵155.00. The saved version is ₵158.00.');
  expect(choices).toMatchObject([
    { id: 'keep_device', value: '₵155.00' },
    { id: 'keep_server', value: '₵158.00' },
  ]);
});

// There is no server snapshot here. The saved side comes from local_before, which the edit carries
// with it, and the choice is about sending, not about two versions.
test.each([
  ['products', { price_cents: 4100 }, { price_cents: 3200 }, 'price is ₵41.00. The saved version is ₵32.00.'],
  ['product_categories', { name: 'Corn' }, { name: 'Grains' }, 'name is “Corn”. The saved version is “Grains”.'],
  [
    'sales',
    { fulfillment_status: 'shipped' },
    { fulfillment_status: 'placed' },
    'delivery stage is “Out for delivery”. The saved version is “New”.',
  ],
  ['customers', { town: 'Tafo' }, { town: null }, 'town is “Tafo”. The saved version has none.'],
])('a refused edit of %s shows both sides, though nobody else changed it', (entityType, payload, before, sentence) => {
  const localPayload = { ...payload, base_version: 1, local_before: before };
  const { details, choices } = explain({ entityType, localPayload, lastError: 'No.', retryPolicyReason: null });
  expect(details).toBe(`On this phone the ${sentence}\nOnline said: No.`);
  expect(choices.map(({ id }) => id)).toEqual(['send_again', 'dont_send']);
});

// The payment status is looked at before the sign of the total: -500 makes a return, 500 a sale.
test.each([
  [{ payment_status: 'cancelled' }, 'cancellation'],
  [{ total_cents: -500 }, 'return'],
  [{ total_cents: 500 }, 'sale'],
])('a refused upload of the sale %j is called a %s', (transaction, noun) => {
  const { whatHappened } = explain({
    entityType: 'transactions',
    operation: 'create',
    lastError: 'No.',
    retryPolicyReason: null,
    localPayload: { transaction },
  });
  expect(whatHappened).toBe(`This ${noun} did not save online. It is safe on this device.`);
});

// The payload nests the sale under transaction while the snapshot is flat, and still both statuses
// must reach the choices.
test('a sale that was voided elsewhere shows both sides', () => {
  const { choices } = explain({
    entityType: 'transactions',
    localPayload: { transaction: { payment_status: 'completed' } },
    serverSnapshot: { payment_status: 'voided' },
  });
  expect(choices.map(({ value }) => value)).toEqual(['completed', 'voided']);
});

// A new sale can only be sent again, even when permission was denied, and so can stock that
// belongs to a sale. A credit entry may be given up, and a refused removal of a customer is
// dropped instead.
test.each<[Partial<NeedsReviewItem>, string[]]>([
  [{ entityType: 'transactions', operation: 'create', lastError: 'No.' }, ['send_again']],
  [
    {
      entityType: 'transactions',
      operation: 'create',
      lastError: 'Permission denied',
      retryPolicyReason: 'non_retriable',
    },
    ['send_again'],
  ],
  [{ entityType: 'credit_transactions', operation: 'create', lastError: 'No.' }, ['send_again', 'dont_send']],
  [{ entityType: 'inventory', saleId: 't1', lastError: 'No.' }, ['send_again']],
  [{ entityType: 'inventory', saleId: 't1', retryPolicyReason: 'version_conflict' }, ['send_again']],
  [{ operation: 'delete', lastError: 'cannot hard-delete', retryPolicyReason: 'non_retriable' }, ['drop_removal']],
])('what online does not have offers no saved version: %j', (item, ids) => {
  expect(explain(item).choices.map(({ id }) => id)).toEqual(ids);
});

// The first choice is sending again, so it is skipped here.
test('a stock change that is given up says that it is undone here as well', () => {
  const [, giveUp] = explain({ entityType: 'inventory', lastError: 'No.' }).choices;
  expect(giveUp).toMatchObject({ id: 'dont_send', hint: expect.stringContaining('undone here as well') });
});
