// Whoever works on a shared till may leave a backup of what waits there, and has it restored. What they write into it in a
// colleague's name is no work of that colleague.
import { expect, test } from 'vitest';
import { deleteRow, insertRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { rebuildDatabase } from '#services/support/repair/rebuild.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, ledgerRow, sale } from '../../../../cloud/testing/operations.ts';
import { thawFrozenRows } from '../../outbox/frozen-work.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { backupPendingUploadsAfterSyncCycle } from './backup.ts';
import { packOf } from './pack.ts';
import { findCloudCopy, writeCloudCopy } from './places.ts';

const { cloud, storeId, sync, setOnline } = useSyncedDevice('akosua');

/**
 * The amount is negative because it comes off what Akua owes: -160,000 in the ledger is the
 * 1,600.00 that the messages below tell of. The id stays the same for any status, so a later
 * payload speaks of the same record.
 */
const cheque = (status: string) =>
  ledgerRow('cheque', -160_000, { ...AKUA, id: 'cheque', store_id: storeId, cheque_details: { status } });

/**
 * One person's turn at the till. The store comes down first, then frozen rows are thawed, and the
 * sync runs last so that whatever has thawed can go up in the same turn.
 */
async function openAs(person: 'akosua' | 'yaw' | 'kwabena') {
  await signInAs(person);
  await downloadAndBootstrapStore(storeId);
  await thawFrozenRows();
  await triggerForegroundSync();
}

/** Whether it is, and what people read of it. */
async function clearing() {
  const { status } = (await cloud.row('credit_transactions', 'cheque')).cheque_details;
  const told = await cloud.rows('messages', { type: 'named_sales' });
  // Keeps the last line of each body, where the amount and the customer stand. An empty list means
  // that no such message was written.
  return [status, told.map(({ body }) => String(body).split('\n').at(-1))];
}

// The counterpart of the cases below: he was signed in himself when this was queued, so it
// outlasts the rebuild, clears the cheque and calls for no message.
test('what the manager did without a network before a repair arrives', async () => {
  await (await cloud.signIn('akosua')).push(cheque('deposited'));
  await openAs('kwabena');
  setOnline(false);
  await updateChequeStatus('cheque', 'cleared');
  setOnline(true);
  await rebuildDatabase();
  await openAs('kwabena');
  expect(await clearing()).toEqual(['cleared', []]);
});

/**
 * Shapes a row as a backup holds it, with its payload as JSON text. The author is Kwabena's id
 * whoever is signed in, so the row claims him without his having done anything.
 */
const inHisName = (operation: 'create' | 'update', entity_id: string, payload: object) => {
  const at = nowIso();
  const times = { client_timestamp: at, created_at: at };
  const row = { id: newSyncUuid(), entity_type: 'credit_transactions', entity_id, operation, ...times };
  return { ...row, payload: JSON.stringify(payload), created_by_user_id: DEMO_PEOPLE.kwabena.id };
};

/**
 * What is passed as more is laid over the cheque's payload, last, so it can add fields or replace
 * them.
 */
const clear = (entityId = 'cheque', more = {}) =>
  inHisName('update', entityId, { ...cheque('cleared').payload, ...more });

// Each case gives the rows in the backup and the people who open the till after the repair, in
// that order. Kwabena comes last in each, so the outcome is read once he has signed in.
test.each<[string, () => ReturnType<typeof inHisName>[], Parameters<typeof openAs>[0][]]>([
  ['whose till has tried to send it', () => [clear()], ['akosua', 'kwabena']],
  ['who does not sign in after the repair', () => [clear()], ['kwabena']],
  ['who leaves the till to a colleague', () => [clear()], ['yaw', 'kwabena']],
  [
    // A till sends no edit ahead of the row that makes its record, and that one waits for him.
    'behind a row that has to wait',
    () => [
      inHisName(
        'create',
        'entry',
        ledgerRow('debit', 1, { ...AKUA, store_id: storeId, transaction_id: 'sale' }).payload,
      ),
      clear('entry', { unknown: { base_version: 1 } }),
    ],
    ['akosua', 'kwabena'],
  ],
])(
  'the manager reads of a cheque that was cleared in his name in a backup, by a cashier %s',
  async (_, rows, people) => {
    await (await cloud.signIn('akosua')).push(sale('sale', 1, AKUA), cheque('pending'));
    await sync();
    // packOf works out the checksum for these very rows, so nothing but the borrowed name sets
    // this copy apart.
    await writeCloudCopy(await packOf(storeId, rows()));
    await rebuildDatabase();
    for (const person of people) await openAs(person);
    expect(await clearing()).toEqual(['cleared', [expect.stringContaining('1,600.00 from Akua')]]);
    const [told] = await cloud.rows('messages', { type: 'named_sales' });
    // The subject names Akosua, though the row carries Kwabena's id.
    expect(told?.subject).toContain('Akosua');
  },
);

test('so he does where it has the id of a row of hers that had waited there while he worked on the till', async () => {
  await (await cloud.signIn('akosua')).push(cheque('pending'));
  // Her own row and the one written later in his name share this id; only the author differs.
  const own = { ...clear(), created_by_user_id: DEMO_PEOPLE.akosua.id };
  await insertRow('sync_queue', { ...own, sync_status: 'failed', retry_policy_reason: 'non_retriable' });
  await openAs('kwabena');
  await backupPendingUploadsAfterSyncCycle({ cycleStatus: 'success' });
  await openAs('akosua');
  await findCloudCopy(storeId);
  await deleteRow('sync_queue', own.id);
  await backupPendingUploadsAfterSyncCycle({ cycleStatus: 'success' });
  // That a row with this id was once backed up while he was signed in must not make this one his.
  await writeCloudCopy(await packOf(storeId, [{ ...clear(), id: own.id }]));
  await rebuildDatabase();
  await openAs('kwabena');
  expect(await clearing()).toEqual(['cleared', [expect.stringContaining('1,600.00 from Akua')]]);
});

test('a row that is written otherwise than tills do is not restored', async () => {
  await (await cloud.signIn('akosua')).push(cheque('pending'));
  // The checksum is taken here, before the first row is turned into text, and the spread below
  // keeps it. One row is then a string where tills write an object, the other has a blank before
  // its id; the cheque stays pending, so neither is taken in.
  const pack = await packOf(storeId, [clear(), { ...clear(), id: ' blank' }]);
  const [first, ...others] = pack.queue;
  await writeCloudCopy({ ...pack, queue: [JSON.stringify(first) as unknown as object, ...others] });
  await rebuildDatabase();
  await openAs('kwabena');
  expect(await clearing()).toEqual(['pending', []]);
});
