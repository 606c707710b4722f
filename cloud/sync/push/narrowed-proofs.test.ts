import { expect, test } from 'vitest';
import { sha256Hex } from '#lib/ids.ts';
import { narrowed, queuedWords } from '#lib/trade/people/queued-proof.ts';
import { asRecord, asRecords } from '#lib/values.ts';
import { ago, areTaken, cashier, cloud, manager, messages, pass, rep, visit } from '#tests/adum.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { narrowToken } from '../../core/signing.ts';
import { sale } from '../../testing/operations.ts';
import { readOperations, requestHash } from './operation.ts';

/** Anybody who has the whole token can make the proof of one row out of it, as the cloud does with its answer. */
function provenBy(token: string, row: ReturnType<typeof sale>) {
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
  expect([result.success, (await cloud.row('transactions', 'sold')).cashier_id]).toEqual([true, rep.userId]);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(1);
});

test.each([
  ['in turn', false],
  ['its end first, as the cloud was busy with its beginning', true],
])(
  "a visit that waits on a phone is its own rep's, though a colleague's session brings it: %s",
  async (_, isEndFirst) => {
    const { userId } = rep;
    const { outbox_author_token } = await rep.succeed('POST', '/sync/schema-handshake', {});
    // As its till leaves a row once he signs out.
    const left = (row: PushedOperation) => {
      const made = { queued_at: ago(0), client_timestamp: ago(0), clock_ahead_ms: 0, queued_by_user_id: userId };
      const sent = asRecord(asRecords(rep.pushBody([{ ...row, ...made }]).operations)[0]);
      return { ...row, ...sent, outbox_author_token: narrowed(outbox_author_token, queuedWords(sent), sha256Hex) };
    };
    const begun = { agent_user_id: userId, started_at: ago(0) };
    const beginning = left(visit('his', begun));
    await pass(0.1);
    const ended = visit('his', { ...begun, status: 'ended', ended_at: ago(0) });
    const end = left({ ...ended, operation: 'update' });
    await rep.succeed('POST', '/auth/logout', { has_unsent: true });
    const colleague = await cloud.signIn('kwabena', 'adum', rep.deviceId);
    if (isEndFirst) await colleague.push(end);
    expect(await areTaken(colleague, beginning, end)).toEqual([true, true]);
    expect(await messages(manager)).toEqual([]);
  },
);
