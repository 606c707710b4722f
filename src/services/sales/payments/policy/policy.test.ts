/*
 * Checks which tenders and ledger methods an outlet ends up with, given a stored policy and a
 * stored choice. Each test first writes to the test database, through the policy functions or
 * straight into the settings row, and then reads both answers back through `offered`. The last
 * test also sets up a device whose cloud reply is fixed and whose network can be cut.
 */
import { expect, test } from 'vitest';
import { upsertRow } from '#db/rows.ts';
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import {
  cacheGlobalPosPaymentPolicy,
  persistStorePosPaymentOverride,
  refreshPosPaymentPolicyFromApi,
  resolveStoreLedgerEnabled,
  resolveStorePosPaymentMethods,
} from './policy.ts';

useTestDatabase();

const ALL = methodsOffered('account');
/**
 * The pair has the same order as the last two columns of the table below: tenders, then ledger
 * methods.
 */
const offered = async () => [await resolveStorePosPaymentMethods('adum'), await resolveStoreLedgerEnabled('adum')];

test.each([
  [null, null, ['cash'], ALL],
  [{ global_enabled: ['card'], ledger_enabled: [] }, '{broken', [], ALL],
  [{ global_enabled: ['cash', 'card'] }, '{"methods":["card","cod","gold"]}', ['card'], ALL],
  [{ global_enabled: ['cash', 'card'], defaults: ['card'] }, '{"methods":["cod"]}', ['cash'], ALL],
  [{ ledger_enabled: ['cheque'] }, '["mobile_money","cash"]', ['mobile_money', 'cash'], ['cheque']],
  [null, '{"methods":["cash"],"ledger_enabled":[]}', ['cash'], []],
  [null, '"text"', ['cash'], []],
])('the policy %j and the choice %s offer %j and %j', async (policy, pos_payment_methods, tenders, ledger) => {
  await cacheGlobalPosPaymentPolicy(policy);
  // The row is written directly, because `persistStorePosPaymentOverride` could not produce broken
  // JSON or a bare list.
  await upsertRow('store_settings', { store_id: 'adum', pos_payment_methods });
  expect(await offered()).toEqual([tenders, ledger]);
});

test('saving the tenders alone leaves the ledger methods as they were', async () => {
  await persistStorePosPaymentOverride('adum', ['cod']);
  expect(await offered()).toEqual([['cod'], ALL]);
  await persistStorePosPaymentOverride('adum', ['cod'], ['mobile_money']);
  // No ledger list is passed, so the one saved by the call before must still be there.
  await persistStorePosPaymentOverride('adum', ['card']);
  expect(await offered()).toEqual([['card'], ['mobile_money']]);
});

test("the cloud's policy outlives a refresh without a network", async () => {
  const device = resetDevice(() => ({ pos_payment_policy: { defaults: ['cash', 'cod'] }, ledger_enabled: ['cheque'] }));
  await refreshPosPaymentPolicyFromApi('adum');
  // From here the second refresh cannot reach the cloud, so the expected lists can only come from
  // what the first one stored.
  device.setOnline(false);
  await refreshPosPaymentPolicyFromApi('adum');
  expect(await offered()).toEqual([['cash', 'cod'], ['cheque']]);
});
