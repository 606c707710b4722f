import { expect, test } from 'vitest';
import { enqueue } from '#services/outbox/enqueue.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { upgradeOutletProtocol } from './protocol-upgrade.ts';
import { getSyncRecoveryState } from './recovery/recovery-state.ts';

useTestDatabase();

const UPGRADE = '/stores/osu/protocol/upgrade';

/** A cloud that answers the upgrade and refuses everything else. */
async function cloudAnswering(upgrade: unknown) {
  const device = resetDevice(({ path }) =>
    path === UPGRADE ? upgrade : Response.json({ error: 'Refused' }, { status: 403 }),
  );
  await pretendSignedIn({ storeId: 'osu', role: 'owner' });
  return device;
}

test('an outlet with an unsent sale is not upgraded', async () => {
  const { requests } = await cloudAnswering({ upgrade_committed: true });
  await enqueue({
    entityType: 'transactions',
    entityId: 'sale',
    operation: 'create',
    payload: { id: 'sale', store_id: 'osu' },
  });
  expect(await upgradeOutletProtocol('osu')).toEqual({
    ok: false,
    error: expect.stringContaining('waiting to upload'),
  });
  expect(requests.map(({ path }) => path)).not.toContain(UPGRADE);
});

test.each([
  [Response.json({ error: 'Update the other tills first.' }, { status: 409 }), 'Update the other tills first.'],
  [{ upgrade_committed: 'true' }, 'The outlet upgrade did not return a committed completion status. Try again.'],
])('an upgrade that is not committed leaves nothing behind (%#)', async (answer, error) => {
  await cloudAnswering(answer);
  expect(await upgradeOutletProtocol('osu')).toEqual({ ok: false, error });
  expect(await getSyncRecoveryState('osu')).toBeNull();
});

test('when the download after an upgrade fails, sync is left to finish it', async () => {
  await cloudAnswering({ upgrade_committed: true });
  const brokenScreen = () => expect.unreachable();
  expect((await upgradeOutletProtocol('osu', brokenScreen)).ok).toBe(false);
  expect(await getSyncRecoveryState('osu')).toMatchObject({ mode: 'upgrade_committed_refresh_pending', attempts: 1 });
});
