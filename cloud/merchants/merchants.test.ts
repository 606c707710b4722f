import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();

test.each([
  ['abena', true, 'owner'],
  ['akosua', false, 'cashier'],
] as const)('%s finds her own business, and not its trading partners', async (person, is_owner, member_role_key) => {
  const till = await cloud.signIn(person);
  const { merchant_id: id } = await cloud.row('stores', till.storeId);
  expect(await till.succeed('GET', '/merchants/mine')).toMatchObject([{ id, is_owner, member_role_key }]);
});
