/*
 * Runs upgradeOutletProtocol against a real test database and a cloud that answers nothing but the
 * upgrade. The cases follow the order of the work: waiting uploads stop it before the request, an
 * answer without a commit ends it without a trace, and a failed download afterwards leaves a
 * recovery state for sync.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { upgradeOutletProtocol } from './protocol-upgrade.ts';
import { getSyncRecoveryState } from './recovery/recovery-state.ts';

useTestDatabase();

const UPGRADE = '/stores/osu/protocol/upgrade';

/** A cloud that answers the upgrade and refuses everything else. */
async function cloudAnswering(upgrade: unknown) {
  // The 403 for all other paths matters twice: queued changes cannot leave the device, and the
  // download after the upgrade must fail.
  const device = resetDevice(({ path }) =>
    path === UPGRADE ? upgrade : Response.json({ error: 'Refused' }, { status: 403 }),
  );
  await pretendSignedIn({ storeId: 'osu', role: 'owner' });
  return device;
}

test.each([
  ['an unsent sale', 'transactions', {}],
  ['stock that was refused six times', 'inventory', { sync_status: 'failed', push_attempts: 6 }],
  ['a sale in Review', 'transactions', { sync_status: 'failed', retry_policy_reason: 'needs_review' }],
] as const)('an outlet with %s is not upgraded', async (_, type, state) => {
  const { requests } = await cloudAnswering({ upgrade_committed: true });
  await queueChange(type, 'osu:1', { store_id: 'osu' }, state);
  expect(await upgradeOutletProtocol('osu')).toEqual({
    ok: false,
    error: expect.stringContaining('waiting to upload'),
  });
  // The error alone would not show that the check came first; the cloud must never have been
  // asked.
  expect(requests.map(({ path }) => path)).not.toContain(UPGRADE);
});

// The second answer holds the text 'true', which must not pass for the boolean.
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
  // Throws at every progress message. Had that stopped the work, the state checked below would
  // never have been written.
  const brokenScreen = () => expect.unreachable();
  expect((await upgradeOutletProtocol('osu', brokenScreen)).ok).toBe(false);
  expect(await getSyncRecoveryState('osu')).toMatchObject({ mode: 'upgrade_committed_refresh_pending', attempts: 1 });
});
