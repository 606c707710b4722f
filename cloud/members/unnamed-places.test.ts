/*
 * Signs Kwabena in by passcode and checks what abena then reads among the messages of kind
 * new_places. The first test sends no device header and searches for the words "without a name";
 * the second sends one and searches for his name. In both, the cashier's own business serves as a
 * second workplace, which has to hire him by phone before his session can go there.
 */
import { expect, test } from 'vitest';
import { cashier, cloud, pass, readBy } from '#tests/adum.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';

const { id: storeId } = DEMO_OUTLETS.adum;

test.each([
  ['stays at the outlet', false],
  ['has looked into another business since', true],
])(
  'a leader who signs in on a device that never names itself is read about, where that session %s',
  async (_, isMoved) => {
    const { phone, passcode } = DEMO_PEOPLE.kwabena;
    const { token } = await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId });
    if (isMoved) {
      const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
      const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', own);
      const hired = { firstName: 'K', phone, role: 'cashier' };
      await cashier.succeed('POST', `/stores/${store.id}/staff/create-member`, hired);
      // The token stays the same and only its context moves, so the sign-in at the first outlet
      // must still be told, exactly once.
      await cloud.succeed('POST', '/auth/context', { store_id: store.id }, { Authorization: `Bearer ${token}` });
    }
    // Time is given in hours here, as the supplier tests show with 24 * days.
    await pass(2);
    await cashier.push();
    const owner = await cloud.signIn('abena');
    const told = (await readBy(owner, 'new_places')).filter((text) => text.includes('without a name'));
    expect(told).toHaveLength(1);
  },
);

test('a leader who signs in at another business, on a device that is new, is read about once they work here', async () => {
  const { phone, passcode } = DEMO_PEOPLE.kwabena;
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', own);
  const hired = { firstName: 'K', phone, role: 'cashier' };
  await cashier.succeed('POST', `/stores/${store.id}/staff/create-member`, hired);
  const device = { 'X-Device-Id': 'P1_WEB' };
  const told = async () =>
    (await readBy(await cloud.signIn('abena'), 'new_places')).flatMap(
      (text) => text.match(/Kwabena Owusu, on .*/g) ?? [],
    );
  // The sign-in names the other business, and the inbox call with storeId is what brings him to
  // this outlet. The second round repeats both on the same device, and the total must stay at 1
  // rather than grow to 2.
  for (const count of [1, 1]) {
    const login = { phone, passcode, storeId: store.id };
    const { token } = await cloud.succeed('POST', '/auth/login-passcode', login, device);
    const headers = { ...device, Authorization: `Bearer ${token}`, 'X-Store-Id': storeId };
    await cloud.succeed('GET', `/messages/inbox?storeId=${storeId}`, undefined, headers);
    expect(await told()).toHaveLength(count);
  }
});
