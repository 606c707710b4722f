/*
 * Checks which later rows about an order, sent in somebody else's name, bring the Sales Rep a
 * message. The one test signs yaw in on the cashier's device and keeps the author token from the
 * handshake there, then lets the cashier take the till over and push the rows of the case under
 * that token. The rep's messages of type named_sales are counted at the end.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS, toIso } from '#lib/time.ts';
import { cashier, cloud, manager, messages, pass, rep } from '#tests/adum.ts';
import { demoMemberId } from '#tests/cloud.ts';
import { AKUA, change, delivered, LATER, ofSale, operation, sale, shortRefundOf } from '../../testing/operations.ts';

const missing = (decidedAt: string) => ({ lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt });
const otherPhone = { id: AKUA.customer_id, phone: '0209990001', base_version: 99 };

test.each([
  [
    'handed over whole, which is no news to them',
    (at: string) => [
      ofSale('order', -20, { timestamp: at }),
      delivered('order', { stockCapturedAt: at, deliveredAt: at }),
    ],
    0,
  ],
  ['packed short', (at: string) => [change('order', { metadata: { shortPick: missing(at) } })], 1],
  ['whose money they gave back', (at: string) => [shortRefundOf('order', 19, { ...AKUA, created_at: at })], 1],
  ['whose customer has another number', () => [operation('customers', otherPhone, 'update')], 1],
])('a Sales Rep reads of an order that another one sends as theirs the morning after: %s', async (_, rowsAt, told) => {
  const owner = await cloud.signIn('abena');
  await owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await manager.push(sale('order', 20, { ...AKUA, ...LATER }));
  const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const { outbox_author_token } = await colleague.succeed('POST', '/sync/schema-handshake', {});
  await colleague.pull();
  // They sign out without a network, so that is heard of once somebody else works there.
  await pass(15);
  await cashier.succeed('POST', '/sync/schema-handshake', {});
  // One minute behind the cloud's clock, so nothing is dated ahead. The same moment serves as the
  // time inside the row and as the time it was queued.
  const at = toIso(cloud.cloud.now() - MINUTE_MS);
  const proof = { outbox_author_token, queued_at: at, client_timestamp: at };
  const results = await cashier.push(...rowsAt(at).map((row) => ({ ...row, ...proof })));
  // Refused rows would give a count of 0 as well, so the first case proves something only after
  // this line.
  expect(results.every(({ success }) => success)).toBe(true);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(told);
});
