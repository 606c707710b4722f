import { expect, test } from 'vitest';
import { demoMemberId, useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();

test.each([
  ['abena', true, 'owner'],
  ['akosua', false, 'cashier'],
] as const)('%s finds her own business, and not its trading partners', async (person, is_owner, member_role_key) => {
  const till = await cloud.signIn(person);
  const { merchant_id: id } = await cloud.row('stores', till.storeId);
  expect(await till.succeed('GET', '/merchants/mine')).toMatchObject([{ id, is_owner, member_role_key }]);
});

test('a suspended cashier, and one without a job, learn nothing of the business', async () => {
  const [owner, cashier] = [await cloud.signIn('abena'), await cloud.signIn()];
  const member = `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}`;
  await owner.succeed('PATCH', `${member}/role`, { role: 'team_member' });
  expect(await cashier.succeed('GET', '/merchants/mine')).toEqual([]);
  await owner.succeed('PATCH', `${member}/role`, { role: 'cashier' });
  await owner.succeed('POST', `${member}/suspend`, {});
  expect(await cashier.succeed('GET', '/merchants/mine')).toEqual([]);
});
