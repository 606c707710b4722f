import { expect, test } from 'vitest';
import { cashier, cloud, messages, pass, rep } from '#tests/adum.ts';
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
