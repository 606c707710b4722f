/*
 * Tells a client whether it can work with its outlet. `handshake` weighs the schema version and
 * the capabilities that the client names against the minimum here and the outlet's settings; the
 * first mismatch becomes a drift, which `advice` turns into one action with its reasons. A drift
 * goes out in the answer and is not thrown, so an outdated client still learns which shape and
 * versions it needs.
 */
import { MIRRORED_ENSURES_SHAPE_VERSION } from '#db/schema/shape.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import { endSessionsLeftHere } from '../auth/sessions.ts';
import { ADDRESSED_TABLES } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import { sentColumns } from '../core/wire.ts';
import { type Actor, can } from '../members/access.ts';
import type { WorkCall } from '../members/entries.ts';
import { STORE_PROTOCOL_VERSION } from '../stores/outlets.ts';
import { authorToken } from './push/authors.ts';

const MIN_SHAPE_VERSION = '2026-10-18-use-credit-allocations';
const MIN_SCHEMA_VERSION = '2026-07-13';

/**
 * Worked out once, as the module loads, from what `sentColumns` names for each addressed table, so
 * a change to those columns needs no upkeep here.
 */
const REQUIRED_SHAPE = Object.fromEntries(
  ADDRESSED_TABLES.map((table) => [
    table,
    { required_columns: Object.fromEntries(sentColumns(table).map((column) => [column, { types: [] }])) },
  ]),
);

const drift = (kind: string, required: unknown, actual: unknown) => ({
  kind,
  required,
  actual: actual ?? null,
  upgrade_message: 'This version of the app is too old for this outlet. Update the app.',
});

/** What keeps a client of these capabilities from working with the outlet, or null. */
export function capabilityDrift(cloud: Cloud, storeId: string, stockCapability: unknown, maxProtocol: unknown) {
  const settings = cloud.db.get('store_settings', storeId);
  const protocol = settings?.store_protocol_version ?? 0;
  // Stock comes before protocol and only one drift is given, so a client that lacks both hears of
  // stock alone.
  if (settings?.stock_authority === 'balances_v1' && stockCapability !== 'balances_v1') {
    return drift('stock_authority_update_required', 'balances_v1', stockCapability);
  }
  // A client that names no protocol counts as 0: at an outlet on 2 that is 0 < 2, a drift. An
  // outlet without settings is on 0 itself and lets it in.
  return (firstNumber(maxProtocol) ?? 0) < protocol
    ? drift('store_protocol_update_required', protocol, maxProtocol)
    : null;
}

function advice(actor: Actor, protocol: number, found: ReturnType<typeof drift> | null) {
  if (found) return { action: 'update_app', reasons: [{ code: found.kind, message: found.upgrade_message }] };
  // Without a drift the client will do, so from here on it can only be the outlet that is behind.
  if (protocol >= STORE_PROTOCOL_VERSION) return { action: 'none', reasons: [] };
  const reasons = [{ code: 'store_protocol_outdated', message: 'This outlet has not been upgraded yet.' }];
  return { action: can(actor, RUNS_OUTLET) ? 'upgrade_outlet' : 'wait_for_owner', reasons };
}

export function handshake(call: WorkCall) {
  const { cloud, body } = call;
  const { actor } = call;
  endSessionsLeftHere(cloud, call.caller, actor.store);
  const settings = cloud.db.get('store_settings', actor.store.id);
  const store_protocol_version = settings?.store_protocol_version ?? 0;
  const schemaVersion = firstText(body.local_schema_version) ?? MIN_SCHEMA_VERSION;
  // Versions that begin with year, month and day compare as text in order of time; a missing one
  // became the minimum above and passes. With an outdated schema the capabilities are not looked
  // at. A field in the body wins over its header.
  const clientDrift =
    schemaVersion < MIN_SCHEMA_VERSION
      ? drift('client_schema_outdated', MIN_SCHEMA_VERSION, schemaVersion)
      : capabilityDrift(
          cloud,
          actor.store.id,
          body.stock_authority_capability ?? call.header('X-Stock-Authority-Capability'),
          body.max_store_protocol_version ?? call.header('X-Max-Store-Protocol-Version'),
        );
  const { action, reasons } = advice(actor, store_protocol_version, clientDrift);
  return {
    server_time: cloud.nowIso(),
    capability: { ok: true, missing: [] },
    sync_features: { oplog_changefeed: cloud.settings.oplog_changefeed, sales_native_oplog: true },
    commerce_sales_aggregate: { effective: 'native', configured: 'native' },
    stock_authority: settings?.stock_authority ?? 'legacy',
    store_protocol_version,
    outbox_author_token: authorToken(cloud, actor, call.caller),
    client: { client_shape_version: firstText(body.client_shape_version), drift: clientDrift },
    drift_from_lock: null,
    required_shape: REQUIRED_SHAPE,
    required_shape_version: MIRRORED_ENSURES_SHAPE_VERSION,
    min_client_schema_version: MIN_SCHEMA_VERSION,
    min_client_shape_version: MIN_SHAPE_VERSION,
    recommended_action: action,
    device_action: action,
    health_reasons: reasons,
  };
}
