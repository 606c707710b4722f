// Whoever works on a shared till may leave a backup of what waits there, and has it restored. What they write into it in a
// colleague's name is no work of that colleague.
import { expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { rebuildDatabase } from '#services/support/repair/rebuild.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, ledgerRow } from '../../../../cloud/testing/operations.ts';
import { thawFrozenRows } from '../../outbox/frozen-work.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { packOf } from './pack.ts';
import { writeCloudCopy } from './places.ts';

const { cloud, storeId, sync, setOnline } = useSyncedDevice('akosua');

const cheque = (status: string) =>
  ledgerRow('cheque', -160_000, { ...AKUA, id: 'cheque', store_id: storeId, cheque_details: { status } });

async function openAs(person: 'akosua' | 'kwabena') {
  await signInAs(person);
  await downloadAndBootstrapStore(storeId);
  await thawFrozenRows();
  await triggerForegroundSync();
}

/** Whether it is, and what people read of it. */
async function clearing() {
  const { status } = (await cloud.row('credit_transactions', 'cheque')).cheque_details;
  const told = await cloud.rows('messages', { type: 'named_sales' });
  return [status, told.map(({ body }) => String(body).split('\n').at(-1))];
}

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

test('the manager reads of a cheque that a cashier has cleared in his name, in a backup of the till', async () => {
  await (await cloud.signIn('akosua')).push(cheque('pending'));
  await sync();
  const at = nowIso();
  const row = {
    id: newSyncUuid(),
    entity_type: 'credit_transactions',
    entity_id: 'cheque',
    operation: 'update' as const,
    payload: JSON.stringify(cheque('cleared').payload),
    client_timestamp: at,
    created_at: at,
    created_by_user_id: DEMO_PEOPLE.kwabena.id,
  };
  await writeCloudCopy(await packOf(storeId, [row]));
  await rebuildDatabase();
  await openAs('akosua');
  await openAs('kwabena');
  expect(await clearing()).toEqual(['cleared', [expect.stringContaining('1,600.00 from Akua')]]);
});
