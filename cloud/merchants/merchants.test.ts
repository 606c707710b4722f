/*
 * Runs the business and role pack calls against a test cloud with the demo data. The tests cover
 * who finds the business in their own list, how a lost role or a suspension empties that list, and
 * the life of a role pack from creation to removal.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, demoMemberId, useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();

test.each([
  ['abena', true, 'owner'],
  ['akosua', false, 'cashier'],
] as const)('%s finds her own business, and not its trading partners', async (person, is_owner, member_role_key) => {
  const till = await cloud.signIn(person);
  const { merchant_id: id } = await cloud.row('stores', till.storeId);
  // An expected array of one element also fixes the length, so a trading partner in the reply
  // would fail the test.
  expect(await till.succeed('GET', '/merchants/mine')).toMatchObject([{ id, is_owner, member_role_key }]);
});

test('a suspended cashier, and one without a job, learn nothing of the business', async () => {
  const [owner, cashier] = [await cloud.signIn('abena'), await cloud.signIn()];
  const member = `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}`;
  await owner.succeed('PATCH', `${member}/role`, { role: 'team_member' });
  expect(await cashier.succeed('GET', '/merchants/mine')).toEqual([]);
  // The role is given back first, so that the second empty list can come only from the suspension.
  await owner.succeed('PATCH', `${member}/role`, { role: 'cashier' });
  await owner.succeed('POST', `${member}/suspend`, {});
  expect(await cashier.succeed('GET', '/merchants/mine')).toEqual([]);
});

test('a role pack is made, renamed, filled anew and removed', async () => {
  const owner = await cloud.signIn('abena');
  const business = `/merchants/${DEMO_BUSINESS.id}`;
  const { roles } = await owner.succeed('GET', `${business}/roles`);
  // Packs take roles of the kind micro and no others, so two of these are picked from what the
  // business has.
  const [first, second] = roles.filter((role: any) => role.role_kind === 'micro').map((role: any) => role.id);
  const { pack } = await owner.succeed('POST', `${business}/role-packs`, { name: 'Counting', role_ids: [first] });
  const path = `${business}/role-packs/${pack.id}`;
  await owner.succeed('PATCH', path, { name: 'Stock', description: 'At night' });
  await owner.succeed('PUT', `${path}/items`, { role_ids: [second] });
  const known = async () => (await owner.succeed('GET', `${business}/role-packs`)).packs;
  // The items must equal this list of one. That shows the PUT replaced the first role instead of
  // adding to it, and that the rename before it was kept.
  expect(await known()).toContainEqual(
    expect.objectContaining({
      name: 'Stock',
      description: 'At night',
      items: [expect.objectContaining({ role_id: second })],
    }),
  );
  await owner.succeed('DELETE', path);
  expect(await known()).not.toContainEqual(expect.objectContaining({ id: pack.id }));
});
