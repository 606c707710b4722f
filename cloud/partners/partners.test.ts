/*
 * Checks the partner, price book, invitation and request routes from the outside, by the answers a
 * signed-in till gets. Each test is one story whose steps rely on those before it: a record is
 * made, refused or changed, and then read again to show what was really kept.
 */
import { beforeEach, expect, test } from 'vitest';
import { DEMO_OUTLETS, demoCustomerId, demoId, type TestTill, useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();
const outlet = `/stores/${DEMO_OUTLETS.adum.id}`;
const group = `${outlet}/partners/${demoId('partners', 'hospitality')}`;

let owner: TestTill;
// Signs in before each test. `ask` reads `owner` when it is called, so it works only inside a
// test.
beforeEach(async () => {
  owner = await cloud.signIn('abena');
});

/** Most answers stand under `data`. */
const ask = async (method: string, path: string, body?: object) => (await owner.succeed(method, path, body)).data;

test('a partner goes once nobody belongs to it, and its coupon serves another', async () => {
  const { id } = await ask('POST', `${outlet}/partners`, { name: 'Asafo Teachers', kind: 'school' });
  const school = `${outlet}/partners/${id}`;
  const coupon = await ask('POST', `${school}/benefits/coupons`, { code: 'term10', percent_off: 10 });
  // The school still holds the coupon, so another partner cannot take it.
  expect((await owner.call('POST', `${group}/benefits/coupons/${coupon.id}/attach`, {})).status).toBe(409);

  const member = await ask('POST', `${school}/members`, { customer_id: demoCustomerId('akua') });
  expect((await owner.call('DELETE', school)).status).toBe(409);
  await ask('DELETE', `${school}/members/${member.id}`);
  // Only the notices are sent. That the kind is still school shows that a PATCH leaves absent
  // fields alone.
  expect(await ask('PATCH', school, { notices: 'Ask for the card' })).toMatchObject({
    kind: 'school',
    member_count: 0,
  });
  expect(await ask('GET', school)).toMatchObject({ notices: 'Ask for the card' });
  await ask('DELETE', school);

  // The coupon was released, not deleted, along with the school. Its code was entered as term10
  // and is kept in capitals.
  expect((await ask('GET', `${group}/benefits`)).available_coupons).toMatchObject([{ code: 'TERM10' }]);
  await ask('POST', `${group}/benefits/coupons/${coupon.id}/attach`, {});
  expect((await ask('GET', `${group}/benefits`)).available_coupons).toEqual([]);
});

test('a price book that no partner uses can go, and null opens its end', async () => {
  const dates = { valid_from: '2026-01-01', valid_to: '2026-06-30' };
  const book = `${outlet}/price-books/${(await ask('POST', `${outlet}/price-books`, { name: 'Term', ...dates })).id}`;
  await ask('PATCH', book, { valid_to: null });
  // The start date was not in the PATCH and must survive it, while the null clears the end.
  expect(await ask('GET', book)).toMatchObject({ ...dates, valid_to: null });
  await ask('DELETE', book);
  expect((await owner.call('GET', book)).status).toBe(404);
});

test('what was decided about a shopper stays, and a link can be switched off', async () => {
  const requests = `${outlet}/store-access-requests`;
  const esi = `${requests}/${demoId('shopper_requests', 'esi')}`;
  // The second reject must succeed as well, since repeating a decision is no conflict; the approve
  // after it is.
  for (const _ of [1, 2]) await owner.succeed('POST', `${esi}/reject`, {});
  expect((await owner.call('POST', `${esi}/approve`, {})).status).toBe(409);
  expect((await owner.succeed('GET', requests)).requests).toEqual([]);

  const [{ id }] = (await ask('GET', `${outlet}/partner-invites`)).invites;
  const { invite } = await ask('POST', `${outlet}/partner-invites/${id}/disable`, {});
  expect(invite).toMatchObject({ status: 'disabled', is_disabled: true });
});
