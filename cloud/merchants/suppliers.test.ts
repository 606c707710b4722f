/*
 * Tests a business's suppliers through the calls that a client would make, in two groups. The
 * first covers adding, changing, pausing, removing, repeated forms and who may do so. The second
 * lets a storekeeper change a supplier and then reads the owner's messages, to see which changes
 * are told to the others who run the outlet. What matters there is whether a known name ends up
 * beside other contact details, compared by meaning and not by spelling.
 */
import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy, signInKeeper } from '#tests/adum.ts';
import { DEMO_BUSINESS, type TestTill } from '#tests/cloud.ts';

const SUPPLIERS = `/merchants/${DEMO_BUSINESS.id}/suppliers`;

test('a supplier is added, changed, paused and removed, and the outlet sees only the active ones', async () => {
  const owner = await cloud.signIn('abena');
  const idsAt = async (path: string) => (await owner.succeed('GET', path)).map(({ id }: { id: string }) => id);
  const form = { store_id: owner.storeId, name: 'Aveyime Mills', contact_name: 'Edem', address: 'Ho' };
  const { id } = await owner.succeed('POST', SUPPLIERS, form);
  expect(await idsAt('/warehouses/outlet-suppliers')).toContain(id);

  // A null clears the contact, while the address, which is not sent, stays as it was.
  expect(await owner.succeed('PATCH', `${SUPPLIERS}/${id}`, { contact_name: null, is_active: false })).toMatchObject({
    name: 'Aveyime Mills',
    contact_name: null,
    address: 'Ho',
    is_active: false,
    assigned_stores: [{ id: owner.storeId }],
  });
  expect(await idsAt('/warehouses/outlet-suppliers')).not.toContain(id);
  // A paused supplier leaves the outlet's list but remains in that of the business, where it can
  // be found and made active again.
  expect(await idsAt(SUPPLIERS)).toContain(id);
  expect((await owner.call('PATCH', `${SUPPLIERS}/${id}`, { name: ' ' })).status).toBe(400);

  await owner.succeed('DELETE', `${SUPPLIERS}/${id}`);
  expect(await idsAt(SUPPLIERS)).not.toContain(id);
  expect((await owner.call('DELETE', `${SUPPLIERS}/${id}`)).status).toBe(404);
});

test.each([
  ['a day later, for want of an answer, brings what was corrected', 1, 200],
  ['weeks later changes nothing', 30, 409],
])("a supplier's form that is sent again %s", async (_, days, expected) => {
  const form = { id: crypto.randomUUID(), name: 'Aveyime Mills', contact_phone: '0244812717' };
  await manager.succeed('POST', SUPPLIERS, form);
  await pass(24 * days);
  // The same id marks this as a repeat, now with a corrected number. After 24 hours it is taken
  // and the new number is stored. After 720 hours it is refused with 409 and the first number
  // stays.
  const { status } = await manager.call('POST', SUPPLIERS, { ...form, contact_phone: '0209990001' });
  const { contact_phone } = await cloud.row('suppliers', form.id);
  expect([status, contact_phone]).toEqual([expected, expected === 200 ? '0209990001' : form.contact_phone]);
});

test("a cashier changes no supplier, and nobody reads another business's", async () => {
  const [owner, cashier] = [await cloud.signIn('abena'), await cloud.signIn('akosua')];
  const [{ id }] = await owner.succeed('GET', SUPPLIERS);
  const answers = [
    await cashier.call('POST', SUPPLIERS, { name: 'Mine' }),
    await cashier.call('PATCH', `${SUPPLIERS}/${id}`, { name: 'Mine' }),
    await cashier.call('DELETE', `${SUPPLIERS}/${id}`),
    await owner.call('GET', '/merchants/another/suppliers'),
  ];
  // A business that is not the caller's gives 403, the same as a missing right, and not 404.
  expect(answers.map(({ status }) => status)).toEqual([403, 403, 403, 403]);
});

test("the business's warehouses name the outlets that they serve", async () => {
  const owner = await cloud.signIn('abena');
  const [warehouse] = await owner.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/warehouses`);
  expect(warehouse).toMatchObject({ id: DEMO_BUSINESS.warehouseId, assigned_stores: [{}, {}] });
});

test('a name that is known gives no second supplier, but the outlet may take the one there is', async () => {
  const owner = await cloud.signIn('abena');
  const known = await owner.succeed('POST', SUPPLIERS, { name: 'Aveyime Mills', contact_name: 'Esi' });
  // Other capitals, outer spaces and a double space still make this the known name.
  const form = { store_id: owner.storeId, name: ' aveyime  mills ', contact_name: 'Yaw', contact_phone: '0244812717' };
  expect((await owner.call('POST', SUPPLIERS, form)).body.code).toBe('SUPPLIER_EXISTS');
  // The known spelling and the contact Esi survive, and only the missing phone is taken from the
  // form.
  expect(await owner.succeed('POST', SUPPLIERS, { ...form, use_existing: true })).toMatchObject({
    id: known.id,
    name: known.name,
    contact_name: 'Esi',
    contact_phone: '0244812717',
    assigned_stores: [{ id: form.store_id }],
  });
});

test("the others who run the outlet read of a supplier's other number, and of nothing else that a storekeeper changes", async () => {
  const [owner, keeper] = [await cloud.signIn('abena'), await signInKeeper()];
  const form = { store_id: owner.storeId, name: 'Aveyime Mills', contact_phone: '0244812717' };
  const { id } = await keeper.succeed('POST', SUPPLIERS, form);
  const change = (body: object) => keeper.succeed('PATCH', `${SUPPLIERS}/${id}`, body);
  // +233 replaces the leading 0, so this is still 0244812717, and a new contact name alone is not
  // told either. The owner therefore has nothing to read.
  await change({ contact_name: 'Edem', contact_phone: '+233 24 481 2717' });
  expect(await readBy(owner)).toEqual([]);
  await change({ contact_phone: null });
  await change({ contact_phone: '0244812717' });
  await keeper.succeed('DELETE', `${SUPPLIERS}/${id}`);
  // The supplier before it was removed, yet the number is compared with the one that last stood
  // beside this name, which gives the second line expected below.
  const again = await keeper.succeed('POST', SUPPLIERS, { ...form, contact_phone: '0209990001' });
  await keeper.succeed('PATCH', `${SUPPLIERS}/${again.id}`, { address: 'Ho' });
  const [told] = await readBy(owner);
  // Just the last two lines count here. Neither the return of the old number nor the new address
  // may add a line after them.
  expect(told?.split('\n').slice(-2)).toEqual([
    'Aveyime Mills (+233 244 812 717), now Aveyime Mills (no phone)',
    'Aveyime Mills (0244812717), now Aveyime Mills (0209990001)',
  ]);
});

const [REAL, OTHER] = ['0244812717', '0209990001'];

// Each case gives the expected number of messages, the change to the first supplier and, if
// needed, a second supplier. One added name hides a zero-width space and a soft hyphen: it looks
// like the known name but differs as a plain string, and must still be told.
test.each<[string, number, object, object?]>([
  ['who has another number before their own', 1, { contact_phone: `${OTHER} / ${REAL}` }],
  ['whose orders go to another address', 1, { contact_email: 'mills@else.example' }],
  ['whose address is gone, so that another can follow', 1, { contact_email: null }],
  ['whose name somebody else has now', 1, { name: 'Mills (old)' }, { name: 'Aveyime Mills', contact_phone: OTHER }],
  [
    'whose name another seems to have',
    1,
    { name: 'Mills' },
    { name: 'Aveyime\u200b Mills\u00ad', contact_phone: OTHER },
  ],
  ['who is called otherwise, while another is new', 0, { name: 'Mills' }, { name: 'Volta Oils', contact_phone: OTHER }],
])('the others who run the outlet read of a supplier %s: %i', async (_, told, change, added) => {
  const [owner, keeper] = [await cloud.signIn('abena'), await signInKeeper()];
  const form = { name: 'Aveyime Mills', contact_phone: REAL, contact_email: 'orders@mills.example' };
  const { id } = await owner.succeed('POST', SUPPLIERS, form);
  await keeper.succeed('PATCH', `${SUPPLIERS}/${id}`, change);
  // This comes after the change, because a new supplier is refused while another one bears its
  // name.
  if (added) await keeper.succeed('POST', SUPPLIERS, added);
  expect(await readBy(owner)).toHaveLength(told);
});

/** Each supplier bears the same name, and is removed before the next one is added. Null has no number. */
test.each([
  ['their own number once more', [REAL, REAL], 0],
  ['their own number, after one without any', [REAL, null, '+233 24 481 2717'], 0],
  ['another', [REAL, OTHER], 1],
  ['another, after one without any', [REAL, null, OTHER], 1],
  ['another before their own, in wide digits', [REAL, `０２０９９９０００１ / ${REAL}`], 1],
  ['another before their own, partly in letters', [REAL, `O2O-999-OOOl ${REAL}`], 1],
])('the others who run the outlet read of a supplier who is added anew with %s: %i', async (_, numbers, told) => {
  const [owner, keeper] = [await cloud.signIn('abena'), await signInKeeper()];
  for (const [at, contact_phone] of numbers.entries()) {
    const { id } = await keeper.succeed('POST', SUPPLIERS, { name: 'Aveyime Mills', contact_phone });
    // The last supplier stays. For REAL, null, OTHER the first two are removed, and the third is
    // compared with REAL across the one without a number.
    if (at < numbers.length - 1) await keeper.succeed('DELETE', `${SUPPLIERS}/${id}`);
  }
  // The wide digits and the letters O and l both spell 0209990001 in front of the real number.
  // Finding the real number somewhere in the text must not be enough to keep quiet.
  expect(await readBy(owner, 'supplier_phone')).toHaveLength(told);
});

// Each case brings its own change. The second needs no id, because it leaves the first supplier
// alone and renames another one to the same name, which a PATCH allows although a POST would be
// refused.
test.each<[string, (keeper: TestTill, id: string) => Promise<unknown>]>([
  [
    'after it had none for a while',
    async (keeper, id) => {
      await keeper.succeed('PATCH', `${SUPPLIERS}/${id}`, { contact_phone: null });
      await keeper.succeed('PATCH', `${SUPPLIERS}/${id}`, { contact_phone: OTHER });
    },
  ],
  [
    'as another supplier gets that name too',
    async (keeper) => {
      const other = await keeper.succeed('POST', SUPPLIERS, { name: 'Mills', contact_phone: OTHER });
      await keeper.succeed('PATCH', `${SUPPLIERS}/${other.id}`, { name: 'Aveyime Mills' });
    },
  ],
])('the others who run the outlet read which number stands beside a name now, %s', async (_, change) => {
  const [owner, keeper] = [await cloud.signIn('abena'), await signInKeeper()];
  const { id } = await owner.succeed('POST', SUPPLIERS, { name: 'Aveyime Mills', contact_phone: REAL });
  await change(keeper, id);
  const [told] = await readBy(owner);
  // The old number shown is REAL in both cases, although the first supplier had none in between,
  // and in the second case the new number belongs to another supplier. The line follows the name,
  // not the record.
  expect(told?.split('\n').at(-1)).toBe(`Aveyime Mills (${REAL}), now Aveyime Mills (${OTHER})`);
});
