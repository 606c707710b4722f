/*
 * A row left on a shared till has to count as its author's when another person's session brings
 * it, proved by the author's whole token or by one narrowed to that row. Each test takes the token
 * at a handshake, lets time pass and pushes from another session on the same device. It then looks
 * at the outcome, the stored seller or the messages that people get.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#lib/ids.ts';
import { HOUR_MS } from '#lib/time.ts';
import { narrowed, queuedWords } from '#lib/trade/people/queued-proof.ts';
import { asRecord, asRecords } from '#lib/values.ts';
import { ago, areTaken, cashier, cloud, manager, messages, pass, readBy, rep, visit } from '#tests/adum.ts';
import type { TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { narrowToken } from '../../core/signing.ts';
import { sale } from '../../testing/operations.ts';
import { readOperations, requestHash } from './operation.ts';

/** Anybody who has the whole token can make the proof of one row out of it, as the cloud does with its answer. */
function provenBy(token: string, row: ReturnType<typeof sale>) {
  // The hash covers the kind, and readOperations takes 'update' where a row names none.
  const [operation] = readOperations([{ operation: 'create', ...row }]);
  return operation ? narrowToken(token, `${row.id}:${requestHash(operation)}`) : token;
}

test.each([
  ['the whole proof', false],
  ['one that was made of it for this row', true],
])('a colleague who has left the till reads what comes there as theirs a day later, with %s', async (_, isNarrowed) => {
  const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const { outbox_author_token } = await colleague.succeed('POST', '/sync/schema-handshake', {});
  await colleague.pull();
  // They sign out without a network, and whoever works there next has a client of their own, which makes no handshake.
  await pass(24);
  const sold = sale('sold', 1, { cashier_id: colleague.userId });
  const proof = isNarrowed ? provenBy(outbox_author_token, sold) : outbox_author_token;
  const [result] = await cashier.push({ ...sold, outbox_author_token: proof });
  // Yaw is the account behind rep, so the sale stays with its author instead of passing to the
  // cashier who sent it.
  expect([result.success, (await cloud.row('transactions', 'sold')).cashier_id]).toEqual([true, rep.userId]);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(1);
});

/** As a till leaves what waits there once its author signs out. */
async function leftBy(author: TestTill) {
  const { outbox_author_token } = await author.succeed('POST', '/sync/schema-handshake', {});
  return (row: PushedOperation, clock_ahead_ms = 0): PushedOperation => {
    const at = ago(-clock_ahead_ms / HOUR_MS);
    // A clock that ran 20 minutes ahead and was put right has been set by minus 20, so 1200000
    // goes with -1200000.
    const clock = { clock_ahead_ms, clock_set_ms: 0 - clock_ahead_ms };
    const made = { queued_at: at, client_timestamp: at, ...clock, queued_by_user_id: author.userId };
    const sent = asRecord(asRecords(author.pushBody([{ ...row, ...made }]).operations)[0]);
    // The proof is made over the words as pushBody sends them, and is set last so that no token in
    // sent replaces it.
    return { ...row, ...sent, outbox_author_token: narrowed(outbox_author_token, queuedWords(sent), sha256Hex) };
  };
}

test.each([
  ['in turn', false, 0],
  ['its end first, as the cloud was busy with its beginning', true, 0],
  ['so, and the clock of the phone was put right in between', true, HOUR_MS / 3],
])(
  "a visit that waits on a phone is its own rep's, though a colleague's session brings it: %s",
  async (_, isEndFirst, aheadMs) => {
    const { userId } = rep;
    const left = await leftBy(rep);
    const begun = { agent_user_id: userId, started_at: ago(-aheadMs / HOUR_MS) };
    const beginning = left(visit('his', begun), aheadMs);
    await pass(0.1);
    // In the last case the start is stamped 20 minutes ahead and the end 6 minutes later by a
    // right clock, so by the stamps alone the visit ends 14 minutes before it begins.
    const ended = visit('his', { ...begun, status: 'ended', ended_at: ago(0) });
    const end = left({ ...ended, operation: 'update' });
    await rep.succeed('POST', '/auth/logout', { has_unsent: true });
    const colleague = await cloud.signIn('kwabena', 'adum', rep.deviceId);
    // The end is then sent twice, and has to be taken the second time too.
    if (isEndFirst) await colleague.push(end);
    expect(await areTaken(colleague, beginning, end)).toEqual([true, true]);
    expect(await messages(manager)).toEqual([]);
  },
);

test('a sale that waits for its author is read about where a colleague sends it as of another day, with a word about a conflict', async () => {
  const left = await leftBy(manager);
  await pass(10);
  const sold = left(sale('sold', 5, { created_at: ago(0) }));
  await manager.succeed('POST', '/auth/logout', { has_unsent: true });
  await pass(10);
  const colleague = await cloud.signIn('akosua', 'adum', manager.deviceId);
  // Any hint makes cameBackMerged true, but with resolved_at null isChosen stays false: nobody has
  // settled the conflict.
  const payload = { ...sold.payload, conflict_hint: { resolved_at: null } };
  await colleague.push({ ...sold, payload, id: 'beside', clock_ahead_ms: -3 * HOUR_MS });
  await (await cloud.signIn('kwabena', 'adum', manager.deviceId)).push(sold);
  expect(await readBy(await cloud.signIn('abena'), 'taken_orders')).toHaveLength(1);
});
