// What a count on a till without a network can have known of what came back on record.

import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { ago, cashier, cloud, manager, outcomes, pass, readBy, rep, signInKeeper } from '#tests/adum.ts';
import { AKUA, AT_DOOR, movement, ofSale, sale } from '../../testing/operations.ts';

const takeForOrder = () => rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -50));
const callOff = () => rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });

/** A line of the manager's sheet, left at the record now. */
function leftLine(openMinutes: number) {
  const timestamp = ago(0);
  const count = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: openMinutes * MINUTE_MS } };
  return { ...movement(0, { ...count, timestamp }), queued_at: timestamp, client_timestamp: timestamp };
}

test.each([
  { sends: true, asks: false, last: 'kwabena' as const },
  { sends: true, asks: true, last: 'kwabena' as const },
  { sends: true, asks: true, last: 'esi' as const },
  { sends: false, asks: true, last: 'esi' as const },
])(
  'who counts there reads what came back meanwhile, where a colleague sends that first ($sends), or has asked for news in its name ($asks), and $last brings it',
  async ({ sends, asks, last }) => {
    await signInKeeper();
    await takeForOrder();
    const his = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
    const { outbox_author_token } = await his.succeed('POST', '/sync/schema-handshake', {});
    await his.pull();
    await cloud.advanceClock(5 * MINUTE_MS);
    const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
    await colleague.pull();
    const made_after = ago(0);
    await cloud.advanceClock(20 * MINUTE_MS);
    await callOff();
    await cloud.advanceClock(MINUTE_MS);
    if (asks) await colleague.pull();
    await cloud.advanceClock(MINUTE_MS);
    const line = { ...leftLine(1), outbox_author_token };
    // In minutes from the order, the till hears at 5, the goods come back at 25, and the line is
    // left at 27 with its sheet open since 26. By made_after as first written, the sheet reaches
    // back 27 - 5 = 22 minutes, behind the return. Reworded, 27 - 27 = 0 leaves only the 1 minute
    // that the sheet was open, which misses it.
    const reworded = { ...line, made_after: line.queued_at };
    await cloud.advanceClock(MINUTE_MS);
    if (sends) await colleague.push(reworded);
    await cloud.advanceClock(MINUTE_MS);
    const asMade = { ...line, made_after };
    // Here noteSaidSheet takes the earlier of 26 and 5, so a search that began too late is done
    // again from 5.
    await (await cloud.signIn(last, 'adum', cashier.deviceId)).push(asMade);
    await pass(24);
    await manager.push();
    // Exactly one message: the 50 may neither be missed nor told twice.
    expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(/Yaw[^:]*: 50 ×/)]);
  },
);

test('nobody reads of goods that were back days before a count, though its till could not send that at first', async () => {
  await signInKeeper();
  await takeForOrder();
  await cloud.advanceClock(HOUR_MS);
  // Reckoned from this pull, 48 hours before the goods came back, the sheet would wrongly reach
  // behind the return.
  await (await cloud.signIn('kwabena', 'adum', cashier.deviceId)).pull();
  await pass(48);
  await callOff();
  await pass(48);
  await cashier.pull();
  const made_after = ago(0);
  await cloud.advanceClock(10 * MINUTE_MS);
  // No token comes with it, so only the device says whose line it is. By made_after the sheet
  // reaches back max(5, 10) = 10 minutes, still two days after the return.
  const line = { ...leftLine(5), queued_by_user_id: manager.userId, made_after };
  await cloud.advanceClock(10 * MINUTE_MS);
  expect(await outcomes(cashier, line)).toEqual(['waits']);
  // What is heard 10 minutes after the line was left cannot have been known to its sheet.
  await cashier.pull();
  await cloud.advanceClock(10 * MINUTE_MS);
  expect(await outcomes(await cloud.signIn('esi', 'adum', cashier.deviceId), line)).toEqual(['taken']);
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([]);
});
