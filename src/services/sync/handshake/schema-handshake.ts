/*
 * Tells the cloud which schema and protocol this device has, and turns the answer into a result
 * that says whether sync may run. The local shape is read first, then the cloud is asked, then its
 * features and outlet facts are taken over, and only then is the reply judged. Judging stops at
 * the first refusal; if there is none, it may repair the local tables and open a quick fix. An
 * error anywhere on that path becomes a result too, and whatever the outcome, it is captured as
 * the latest snapshot.
 */
import type { LocalSchemaIntrospection } from '#db/introspection.ts';
import { MIRRORED_ENSURES_SHAPE_VERSION } from '#db/schema/shape.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { noteCloudTime, questionNow } from '#services/cloud/clock.ts';
import { CURRENT_MAX_STORE_PROTOCOL_VERSION, STOCK_AUTHORITY_CAPABILITY } from '#services/cloud/protocol-headers.ts';
import { openRecommendedQuickFix } from '#services/cloud/quick-fix.ts';
import { persistStoreProtocolVersion } from '#services/cloud/store-protocol.ts';
import { persistServerStockAuthority } from '#services/inventory/stock-authority.ts';
import { saveOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { isLocalSchemaFaultStuck } from '#services/outbox/schema-faults.ts';
import { setCommerceSalesAggregatePhase, setSalesNativeOplogCapability } from '#services/sales/sync-capabilities.ts';
import { setOplogChangefeedCapability } from '../pull/oplog-cursor.ts';
import { blockingDriftOf, healthFromHandshakeResponse } from './device-health.ts';
import { type CheckedShape, checkAndRepairShape, readLocalSchemaVersion, readLocalShape } from './local-shape.ts';
import { reconcileLocalSchemaIfDrifted } from './reconcile.ts';
import { captureHandshakeSnapshot } from './snapshot.ts';
import type { HandshakeOptions, HandshakeReply, SchemaDrift, SchemaHandshakeResult } from './types.ts';

const TAG = '[schemaHandshake]';

async function askCloud(options: HandshakeOptions, fingerprint: string | null): Promise<HandshakeReply> {
  // Absent ids are sent as null because JSON would drop an undefined key. The schema version is
  // read from the device only when the caller gives none.
  const body = {
    local_fingerprint: fingerprint,
    local_schema_version: options.localSchemaVersion ?? (await readLocalSchemaVersion()),
    device_id: options.deviceId ?? null,
    store_id: options.storeId ?? null,
    client_shape_version: MIRRORED_ENSURES_SHAPE_VERSION,
    stock_authority_capability: STOCK_AUTHORITY_CAPABILITY,
    max_store_protocol_version: CURRENT_MAX_STORE_PROTOCOL_VERSION,
  };
  const headers = options.token ? { Authorization: `Bearer ${options.token}` } : undefined;
  const quietly = { skipSessionInvalidation: true };
  // Taken before the request, so that the server's time can be set against the moment of asking.
  // The time is noted ahead of the verdict check, so even a reply that is then rejected supplies
  // it.
  const asked = questionNow();
  const reply = await apiClient.post<HandshakeReply | null>('/sync/schema-handshake', body, headers, quietly);
  noteCloudTime(reply?.server_time, asked);
  // An empty answer is no verdict on this device, and must not stop its sales from going up.
  if (!reply?.capability && !reply?.client) throw new Error('The server gave no verdict');
  // The reply can't be null here, since the check above throws for null. One with only `client`
  // does pass; if its drift doesn't block, it ends as `remote_capability_failed`.
  return reply;
}

/**
 * The flags are not treated alike. A reply that leaves out the changefeed flag, or has it false,
 * doesn't switch that capability off here, whereas the native oplog capability is set anew each
 * time and goes off when its flag is absent. The effective phase wins over the configured one.
 */
function adoptSyncFeatures({ sync_features: features, commerce_sales_aggregate: phase }: HandshakeReply): void {
  if (features?.oplog_changefeed === true) setOplogChangefeedCapability(true);
  setSalesNativeOplogCapability(features?.sales_native_oplog === true);
  setCommerceSalesAggregatePhase(phase?.effective ?? phase?.configured);
}

/**
 * Each write catches its own failure, so one that fails is logged and neither holds back the next
 * nor changes the verdict. The version is tested by type, so 0 would be stored too. The token is
 * passed on even when the reply has none.
 */
async function storeOutletFacts(reply: HandshakeReply, storeId: string, userId: string | null): Promise<void> {
  const failed = (what: string) => (error: unknown) => console.warn(`${TAG} Failed to persist ${what}:`, error);
  if (reply.stock_authority) {
    await persistServerStockAuthority(storeId, reply.stock_authority).catch(failed('stock authority'));
  }
  if (typeof reply.store_protocol_version === 'number') {
    await persistStoreProtocolVersion(storeId, reply.store_protocol_version).catch(failed('store protocol version'));
  }
  await saveOutboxAuthorToken(storeId, userId, reply.outbox_author_token).catch(failed('outbox author token'));
}

/**
 * The quick fix opens here even for `update_app`, which a passing handshake holds back, because
 * sync can't go on without the update. An empty upgrade message falls back to the standard text as
 * well.
 */
function refuseOutdatedApp(reply: HandshakeReply, drift: SchemaDrift): SchemaHandshakeResult {
  console.warn(`${TAG} client schema outdated — blocking sync`, drift);
  const health = healthFromHandshakeResponse(reply);
  openRecommendedQuickFix(health);
  return {
    ok: false,
    blockSync: true,
    reason: drift.kind,
    upgradeMessage: drift.upgrade_message || 'This app needs an update before it can sync again.',
    effectiveRecommendedAction: health.recommended_action,
  };
}

/**
 * Unlike an outdated app, a device that lacks a column does not block sync: the result is not ok
 * and asks for attention, but `blockSync` stays false.
 */
function askForRepair(reply: HandshakeReply, missing: unknown): SchemaHandshakeResult {
  console.warn(`${TAG} local capability check failed`, missing);
  const health = healthFromHandshakeResponse(reply, { localCapabilityFailed: true, missing });
  openRecommendedQuickFix(health);
  return {
    ok: false,
    blockSync: false,
    requiresAttention: true,
    reason: 'local_capability_failed',
    effectiveRecommendedAction: health.recommended_action,
  };
}

async function judge(
  reply: HandshakeReply,
  options: HandshakeOptions,
  local?: LocalSchemaIntrospection,
): Promise<SchemaHandshakeResult> {
  // Comes before the capability check, so that a reply with both a blocking drift and no passing
  // capability tells the user to update instead of reporting `remote_capability_failed`.
  const blocking = blockingDriftOf(reply);
  if (blocking) return refuseOutdatedApp(reply, blocking);
  // Only an explicit true passes. `{ capability: {} }` therefore blocks sync just as `ok: false`
  // does.
  if (reply.capability?.ok !== true) {
    console.warn(`${TAG} remote capability check failed`, reply.capability?.missing);
    return { ok: false, blockSync: true, reason: 'remote_capability_failed', effectiveRecommendedAction: 'none' };
  }

  // When no local shape could be read, nothing is checked and `localCapability` stays undefined,
  // which the next test doesn't take for a failure. `introspection` is split off because `checked`
  // is spread into the result.
  const { introspection, ...checked }: CheckedShape = local
    ? await checkAndRepairShape(local, reply, options)
    : { localSchemaRepaired: false };
  if (checked.localCapability?.ok === false)
    return { ...askForRepair(reply, checked.localCapability.missing), ...checked };

  // A drift that gets this far is not a blocking one. It is logged and may lead to a silent
  // repair.
  const drift = reply.client?.drift;
  if (drift) console.warn(`${TAG} drift reported by server`, drift);
  // Set only on true, so that a repair already made by the shape check isn't overwritten by a
  // false from this second step.
  if (await reconcileLocalSchemaIfDrifted(drift, introspection)) checked.localSchemaRepaired = true;

  // If the fault state can't be read, it counts as not stuck; otherwise the error would turn a
  // good verdict into `request_failed`.
  const schemaFaultStuck = await isLocalSchemaFaultStuck().catch(() => false);
  const health = healthFromHandshakeResponse(reply, { schemaFaultStuck });
  // An update that sync can do without is no reason to interrupt a sale.
  if (health.recommended_action !== 'update_app') openRecommendedQuickFix(health);
  return { ok: true, blockSync: false, effectiveRecommendedAction: health.recommended_action, ...checked };
}

async function shakeHands(options: HandshakeOptions): Promise<SchemaHandshakeResult> {
  // Read before the call: the author token belongs to whoever asked, not to who is signed in when it comes. During a
  // sign-in the store doesn't name them yet.
  const userId = await secureStorage.getUserId();
  const local = await readLocalShape(options);
  const reply = await askCloud(options, local?.fingerprint ?? null);
  // Features and outlet facts are taken over before judging, so a reply that blocks sync still
  // leaves them behind. Without an outlet id there is nothing to store them under.
  adoptSyncFeatures(reply);
  if (options.storeId) await storeOutletFacts(reply, options.storeId, userId);
  // The reply is attached here for each verdict. Results made from an error have none, and readers
  // must allow for that.
  return { ...(await judge(reply, options, local?.introspection)), response: reply };
}

/** A handshake request that fails never blocks sync. */
function withoutVerdict(error: unknown): SchemaHandshakeResult {
  // A server that answers 404 or 405 has no handshake to offer, and the device carries on as ok.
  // Any other error gives `ok: false`, including one thrown locally before the request went out.
  if (hasApiStatus(error, 404, 405)) return { ok: true, blockSync: false, reason: 'endpoint_unavailable' };
  console.warn(`${TAG} handshake call failed (non-fatal):`, error);
  return { ok: false, blockSync: false, reason: 'request_failed' };
}

/** Agrees with the cloud that both speak the same sync contract, and acts on its verdict. Never fails. */
export async function runSchemaHandshake(options: HandshakeOptions = {}): Promise<SchemaHandshakeResult> {
  // The catch covers the whole chain, and the capture follows it, so failed handshakes appear in
  // the snapshot too.
  const result = await shakeHands(options).catch(withoutVerdict);
  captureHandshakeSnapshot(result);
  return result;
}
