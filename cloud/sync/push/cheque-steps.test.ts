/*
 * Checks under whose name the steps of a cheque are kept when tills push them, and which people
 * are told of it. The rows built by `cheque` share one id, so successive pushes in a test work on
 * a single cheque; `namesOf` then reads the kept history and `readBy` the notices of one person.
 */
import { expect, test } from 'vitest';
import { ago, cashier, cloud, manager, outcomes, pass, readBy, rep } from '#tests/adum.ts';
import { AKUA, ledgerRow, sale, saleOnAccount } from '../../testing/operations.ts';

const [AKOSUA, KWABENA] = ['Akosua Mensah', 'Kwabena Owusu'];

/** In the name of the manager, as the till says. */
const cheque = (status: string, step: string, by_name = KWABENA, by_user_id = manager.userId) => {
  // `status` and `step` are separate arguments so that a test can send a step that the cheque's
  // own status does not bear out.
  const status_history = [{ status: step, at: '2026-03-01T10:00:00.000Z', by_user_id, by_name }];
  return ledgerRow('cheque', -160_000, {
    id: 'cheque',
    created_at: ago(1),
    cheque_details: { amount_cents: 160_000, cheque_number: '004512', status, status_history },
  });
};

const namesOf = async (status: string) =>
  (await cloud.row('credit_transactions', 'cheque')).cheque_details.status_history
    .filter((step: { status: string }) => step.status === status)
    .map((step: { by_name: string }) => step.by_name);

test('each step of a cheque bears the name of whoever sent it first', async () => {
  await cashier.push(cheque('pending', 'pending'));
  // The row claimed the manager's name, but the cashier sent it, so hers is kept.
  expect(await namesOf('pending')).toEqual([AKOSUA]);
  // The status still says pending, so the deposited step is not kept. It counts once the status
  // agrees, in the next push.
  await cashier.push({ ...cheque('pending', 'deposited'), operation: 'update' });
  expect(await namesOf('deposited')).toEqual([]);
  await cashier.push({ ...cheque('deposited', 'deposited'), operation: 'update' });
  expect(await namesOf('deposited')).toEqual([AKOSUA]);
  await manager.push({ ...cheque('cleared', 'cleared'), operation: 'update' });
  // The step already bears the manager's name, so this later push under a third name changes
  // nothing.
  await cashier.push({ ...cheque('cleared', 'cleared', 'Abena'), operation: 'update' });
  expect(await namesOf('cleared')).toEqual([KWABENA]);
});

test('a shared till sends what two people did with a cheque who had signed in there without a network, and each reads of it', async () => {
  // Both people sign in on the manager's device. That is what lets the two steps below keep the
  // names they were sent with, although the manager pushes them.
  for (const person of ['akosua', 'abena'] as const) await cloud.signIn(person, 'adum', manager.deviceId);
  const owner = await cloud.signIn('abena');
  const taken = cheque('pending', 'pending', AKOSUA, cashier.userId);
  const cleared = cheque('cleared', 'cleared', 'Abena Boateng', owner.userId);
  await manager.push(taken, { ...cleared, operation: 'update' });
  expect([await namesOf('pending'), await namesOf('cleared')]).toEqual([[AKOSUA], ['Abena Boateng']]);
  expect(await readBy(owner, 'named_sales')).toEqual([expect.stringMatching(/cheque of ₵1,600.00 from Akua[^\n]+$/)]);
});

const takenBy = (by_user_id: string) => ({ status_history: [{ status: 'pending', at: ago(0), by_user_id }] });

// The columns are functions so that user ids are read when a test runs, not when the table is
// built. The last column is how many notices the colleague reads.
test.each([
  ['by whoever sends it', () => ({}), () => takenBy(cashier.userId), 0],
  ['by a colleague, as its first step says', () => ({}), () => takenBy(rep.userId), 1],
  ['by a colleague, as its record alone says', () => ({ recorded_by: rep.userId }), () => ({}), 1],
  [
    'by a colleague, for a sale that was not paid by cheque',
    () => ({ transaction_id: 'sold' }),
    () => takenBy(rep.userId),
    1,
  ],
])('a cheque for a debt was taken %s', async (_, more, details, told) => {
  await cloud.signIn('yaw', 'adum', cashier.deviceId);
  await rep.push(saleOnAccount('sold', 50));
  const cheque = ledgerRow('cheque', -160_000, { ...more(), cheque_details: { status: 'pending', ...details() } });
  expect(await cashier.push(cheque)).toMatchObject([{ success: true }]);
  expect(await readBy(rep, 'named_sales')).toHaveLength(told);
});

test('whoever has sold for a cheque reads of that once, where a colleague sends it', async () => {
  await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const sold = sale('sold', 5, { ...AKUA, payment_method: 'cheque', cashier_id: rep.userId });
  const cheque = { transaction_id: 'sold', recorded_by: rep.userId, cheque_details: takenBy(rep.userId) };
  await cashier.push(sold, ledgerRow('cheque', -16_000, cheque));
  // The sale and its cheque are both pushed, yet the joined notices hold a single match: 5 at 3200
  // makes ₵160.00.
  expect((await readBy(rep, 'named_sales')).join().match(/₵160.00[^\n]*/g)).toEqual([
    '₵160.00, for Akua Donkor, paid by cheque',
  ]);
});

test('of a decision about a cheque that waits on a till, whoever has made it reads what that was', async () => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await cashier.push(cheque('deposited', 'deposited'));
  const cleared = { ...cheque('cleared', 'cleared'), operation: 'update', queued_by_user_id: manager.userId };
  // The cashier's till sends a decision queued by the manager. It first waits; after time has
  // passed and the till has pushed again, the manager is told of it, with the word "cleared".
  expect(await outcomes(cashier, cleared)).toEqual(['waits']);
  await pass(25);
  await cashier.push();
  expect(await readBy(manager, 'refused_work')).toEqual([expect.stringMatching(/ from Akua Donkor, cleared, on /)]);
});
