/*
 * Runs the handshake against canned replies and once against a local test cloud, then checks the
 * result together with what it leaves behind: the snapshot, the quick fix shown, the stored outlet
 * facts and the repaired table. The tests share one database handle and one clock, and the clock
 * moves forward before each test, so a repair in one doesn't hold up the next. Two tests skip the
 * request and call the repair limiter and the health report directly.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { MIRRORED_ENSURES_SHAPE_VERSION } from '#db/schema/shape.ts';
import { MINUTE_MS, setClock } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getLocalStoreProtocolVersion } from '#services/cloud/offered.ts';
import { getOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { useQuickFixStore } from '#state/quick-fix-store.ts';
import { startTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { isOplogChangefeedCapable } from '../pull/oplog-cursor.ts';
import { type ClientHealthSignals, healthFromHandshakeResponse } from './device-health.ts';
import { reconcileLocalSchemaIfDrifted } from './reconcile.ts';
import { runSchemaHandshake } from './schema-handshake.ts';
import { getLastSchemaHandshakeSnapshot } from './snapshot.ts';
import type { HandshakeOptions, HandshakeReply } from './types.ts';

const db = useTestDatabase();
/**
 * The clock set in `beforeEach` reads this variable at each call, so raising it moves time for the
 * code under test as well.
 */
let now = Date.parse('2026-03-02T09:00:00Z');
/**
 * Six minutes is just more than the five for which a second silent repair is refused.
 */
const waitOutCooldown = () => {
  now += 6 * MINUTE_MS;
};

/**
 * A plain reply gets a passing capability unless it brings its own: `{ capability: {} }` replaces
 * the default and so counts as a refusal. Without that default, `{}` would be rejected as no
 * verdict. A `Response` goes through untouched, which is how the status codes are tested.
 */
async function shake(reply: HandshakeReply | Response, options?: HandshakeOptions) {
  resetDevice(() => (reply instanceof Response ? reply : { capability: { ok: true }, ...reply }));
  await secureStorage.setUserId('ama');
  return runSchemaHandshake({ storeId: 'osu', ...options });
}

/**
 * The version defaults to the device's own. With another one, such as 'next', the same absent
 * column does no harm, because the requirement isn't held against this device.
 */
const requiring = (table: string, column: string, version = MIRRORED_ENSURES_SHAPE_VERSION): HandshakeReply => ({
  required_shape: { [table]: { required_columns: { [column]: { types: [] } } } },
  required_shape_version: version,
});

beforeEach(() => {
  setClock(() => now);
  waitOutCooldown();
  useQuickFixStore.getState().resetAutoEpisode();
});

const OUTDATED = { client: { drift: { kind: 'store_protocol_update_required', required: 2, actual: 1 } } };

// The columns after the reply are `ok`, `blockSync`, `reason` and the quick fix on show. The two
// update rows differ on purpose: a blocking drift opens `update_app`, while a mere recommendation
// of it leaves the screen alone.
test.each([
  ['all is well', {}, true, false, undefined, null],
  ['the app is too old', OUTDATED, false, true, 'store_protocol_update_required', 'update_app'],
  ['the server is not ready', { capability: {} }, false, true, 'remote_capability_failed', null],
  ['a column cannot be had', requiring('products', 'colour'), false, false, 'local_capability_failed', 'repair_device'],
  ['the shape is of another version', requiring('products', 'colour', 'next'), true, false, undefined, null],
  ['the owner must act', { device_action: 'wait_for_owner' }, true, false, undefined, 'wait_for_owner'],
  ['an update can wait', { recommended_action: 'update_app' }, true, false, undefined, null],
  ['the server has no handshake', new Response('', { status: 405 }), true, false, 'endpoint_unavailable', null],
  ['the server fails', new Response('', { status: 500 }), false, false, 'request_failed', null],
])('when %s', async (_, reply, ok, blockSync, reason, quickFix) => {
  const result = await shake(reply);
  expect([result.ok, result.blockSync, result.reason]).toEqual([ok, blockSync, reason]);
  // The result leaves an absent reason undefined, but the snapshot stores null, hence the
  // conversion.
  expect(getLastSchemaHandshakeSnapshot()).toMatchObject({ ok, blockSync, reason: reason ?? null });
  // A kind counts only while the fix is visible, so one that is merely held in the store is read
  // as none.
  const { visible, kind } = useQuickFixStore.getState();
  expect(visible ? kind : null).toBe(quickFix);
});

test('a fresh device has everything that the local cloud requires', async () => {
  setClock();
  const cloud = await startTestCloud();
  // Registered as soon as the cloud runs, so that it is closed even when a later step or
  // expectation fails.
  onTestFinished(() => cloud.close());
  const { token, storeId, deviceId } = await cloud.signIn();
  resetDevice(cloud.apiUrl);
  const result = await runSchemaHandshake({ token, storeId, deviceId });
  expect(result).toMatchObject({ ok: true, effectiveRecommendedAction: 'none', localCapability: { missing: [] } });
  expect(isOplogChangefeedCapable()).toBe(true);
});

test('what the cloud says of the outlet is stored, even when it blocks sync', async () => {
  await db.run("INSERT INTO store_settings (store_id) VALUES ('osu')");
  // The drift ends the handshake with a refusal, yet the version and the token must be there
  // afterwards, because they are stored before the reply is judged.
  const result = await shake({ ...OUTDATED, store_protocol_version: 2, outbox_author_token: 'proof' });
  expect(result.upgradeMessage).toContain('needs an update');
  expect(await getLocalStoreProtocolVersion('osu')).toBe(2);
  // 'ama' is the user whom `shake` signs in; the token is kept for an outlet and a user together.
  expect(await getOutboxAuthorToken('osu', 'ama')).toBe('proof');
});

test('a missing column is added silently, but not twice in five minutes unless that is forced', async () => {
  const reply = requiring('store_products', 'marketplace_enabled');
  const loseColumn = () => db.exec('ALTER TABLE store_products DROP COLUMN marketplace_enabled');
  await loseColumn();
  expect(await shake(reply)).toMatchObject({ ok: true, localSchemaRepaired: true });
  await loseColumn();
  // The clock hasn't moved since the first repair, so this one falls within the pause and the
  // column stays away. The last call happens at the same moment and succeeds only because it is
  // forced.
  expect(await shake(reply)).toMatchObject({ ok: false, requiresAttention: true, localSchemaRepaired: false });
  expect(await shake(reply, { forceLocalSchemaReconcile: true })).toMatchObject({
    ok: true,
    localSchemaRepaired: true,
  });
});

test('a drift that three repairs did not mend is left alone', async () => {
  const ran = [];
  for (let round = 0; round < 4; round++) {
    // Waiting before each round rules out the pause as the cause, so the final false can come only
    // from the number of repairs already run.
    waitOutCooldown();
    ran.push(await reconcileLocalSchemaIfDrifted({ kind: 'remote_vs_local' }, { tables: {} }));
  }
  expect(ran).toEqual([true, true, true, false]);
});

// A stuck schema fault raises `refresh_device` to `update_app`, whereas a stale protocol neither
// outranks `upgrade_outlet` nor adds a reason to it. An unknown action such as 'dance' is passed
// over, which leaves the signal to decide. The last row shows that signals are enough without a
// reply.
test.each<[HandshakeReply | null, ClientHealthSignals, string, string[]]>([
  [{ recommended_action: 'refresh_device' }, { schemaFaultStuck: true }, 'update_app', ['schema_fault_stuck']],
  [{ recommended_action: 'upgrade_outlet' }, { localProtocolStale: true }, 'upgrade_outlet', []],
  [{ recommended_action: 'dance' }, { localProtocolStale: true }, 'refresh_device', ['local_protocol_stale']],
  [OUTDATED, {}, 'update_app', ['store_protocol_update_required']],
  [null, { storageFailed: true }, 'repair_device', ['storage_failed']],
])('%j with the signals %j recommends %s', (reply, signals, action, codes) => {
  const report = healthFromHandshakeResponse(reply, signals);
  expect([report.recommended_action, report.health_reasons.map(({ code }) => code)]).toEqual([action, codes]);
});
