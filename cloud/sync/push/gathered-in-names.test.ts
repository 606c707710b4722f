/*
 * Pushes a colleague's row from the cashier's till under the colleague's own token, for three
 * kinds of row. The rep must have the expected number of messages at once, and the manager the
 * same number after a further wait.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS, toIso } from '#lib/time.ts';
import { ago, cashier, cloud, manager, messages, pass, readBy, rep } from '#tests/adum.ts';
import { AKUA, LATER, ledgerRow, sale } from '../../testing/operations.ts';

test.each([
  ['a sale of today, which is no news to anybody', (at: string) => sale('sold', 50, { created_at: at }), 0],
  ['a sale of an earlier day, whose drawer is counted', () => sale('sold', 50, { created_at: ago(30) }), 1],
  [
    'a card payment of an order that was paid',
    (created_at: string) => ledgerRow('payment', -64_000, { created_at, tender: 'card', transaction_id: 'paid' }),
    1,
  ],
])('whoever is read about later reads at once what a colleague sends as theirs: %s', async (_, rowAt, told) => {
  // Must come first, as the card payment names this order by its id.
  await manager.push(sale('paid', 20, { ...AKUA, ...LATER }));
  const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const { outbox_author_token } = await colleague.succeed('POST', '/sync/schema-handshake', {});
  await colleague.pull();
  // They sign out without a network, so that is heard of once somebody else works there.
  await pass(15);
  await cashier.succeed('POST', '/sync/schema-handshake', {});
  const at = toIso(cloud.cloud.now() - MINUTE_MS);
  // All rows are queued a minute ago, but the second case ignores `at` for its `created_at`, so
  // only its sale dates from `ago(30)`.
  const row = { ...rowAt(at), outbox_author_token, queued_at: at, client_timestamp: at };
  expect(await cashier.push(row)).toMatchObject([{ success: true }]);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(told);

  await pass(100);
  await manager.push();
  // Adding both types lets one number serve each case, whichever type its message has.
  const about = [...(await readBy(manager, 'earlier_day')), ...(await readBy(manager, 'given_credit'))];
  expect(about).toHaveLength(told);
});
