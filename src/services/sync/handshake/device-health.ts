/*
 * Turns the cloud's handshake reply and the faults that the device has found in itself into one
 * report: a single recommended action and a list of reasons. `healthFromHandshakeResponse` settles
 * what the cloud wants, then passes it to `mergeClientHealthSignals`, which adds the local faults.
 * Reasons add up, while of the actions only the most urgent is kept. Nothing is stored, and the
 * reply's own list is copied before it grows.
 */
import { SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE } from '#db/schema-faults.ts';
import {
  DEVICE_ACTIONS,
  type DeviceAction,
  mapDeviceActionToQuickFixKind,
  type RecommendedAction,
} from '#services/cloud/quick-fix.ts';
import type { HandshakeReply, HealthReason, SchemaDrift } from './types.ts';

interface DeviceHealthReport {
  recommended_action: RecommendedAction;
  health_reasons: HealthReason[];
}

/** What the device knows of itself. */
export interface ClientHealthSignals {
  localCapabilityFailed?: boolean;
  missing?: unknown;
  schemaFaultStuck?: boolean;
  storageFailed?: boolean;
  localProtocolStale?: boolean;
}

/** A drift of such a kind, or a refusal for such a reason, means that this app is too old to sync. */
export const BLOCKING_DRIFT_KINDS = [
  'client_schema_outdated',
  'stock_authority_update_required',
  'store_protocol_update_required',
];
const TOO_OLD = 'This app version is too old for the current sync contract. Update the app.';

/**
 * Null also for a drift of another kind, such as `remote_vs_local`, which does not make the app
 * too old.
 */
export function blockingDriftOf(reply?: HandshakeReply | null): SchemaDrift | null {
  const drift = reply?.client?.drift;
  return drift && BLOCKING_DRIFT_KINDS.includes(drift.kind) ? drift : null;
}

export function mergeClientHealthSignals(
  report: Partial<DeviceHealthReport>,
  signals: ClientHealthSignals = {},
): DeviceHealthReport {
  const reasons = [...(report.health_reasons ?? [])];
  // May hold undefined when the report has no action. That does no harm, since the choice below
  // runs over `DEVICE_ACTIONS` and not over this set.
  const candidates = new Set([report.recommended_action]);
  function add(action: DeviceAction, reason: HealthReason) {
    candidates.add(action);
    reasons.push(reason);
  }

  if (signals.localCapabilityFailed) {
    const message = 'This device is missing required local database columns. Repair this device.';
    add('repair_device', { code: 'local_capability_failed', message, detail: { missing: signals.missing ?? null } });
  }
  if (signals.schemaFaultStuck) {
    add('update_app', { code: 'schema_fault_stuck', message: SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE });
  }
  if (signals.storageFailed) {
    const message = 'Local storage failed. Repair this device (pending uploads are backed up first).';
    add('repair_device', { code: 'storage_failed', message });
  }
  // When the outlet must be upgraded or its owner must act first, neither the refresh nor its
  // reason is added.
  if (signals.localProtocolStale && !candidates.has('upgrade_outlet') && !candidates.has('wait_for_owner')) {
    const message = 'Local store protocol is behind the server. Refresh outlet data.';
    add('refresh_device', { code: 'local_protocol_stale', message });
  }
  // The order of `DEVICE_ACTIONS` is the ranking, not the order of the checks above. Failed
  // storage and a stale protocol propose `repair_device` and `refresh_device`: both reasons are
  // listed, and the action that stands first there wins.
  const mostUrgent = DEVICE_ACTIONS.find((action) => candidates.has(action));
  return { recommended_action: mostUrgent ?? 'none', health_reasons: reasons };
}

export function healthFromHandshakeResponse(
  reply: HandshakeReply | null | undefined,
  signals?: ClientHealthSignals,
): DeviceHealthReport {
  const reasons = [...(reply?.health_reasons ?? [])];
  const asked =
    mapDeviceActionToQuickFixKind(reply?.recommended_action) ?? mapDeviceActionToQuickFixKind(reply?.device_action);
  // An action that the cloud names itself goes before one derived from the drift.
  const drift = asked ? null : blockingDriftOf(reply);
  // The cloud may have listed this drift among its reasons already; the user should not read it
  // twice.
  if (drift && !reasons.some(({ code }) => code === drift.kind)) {
    reasons.push({ code: drift.kind, message: drift.upgrade_message || TOO_OLD });
  }
  const action = asked ?? (drift ? 'update_app' : 'none');
  return mergeClientHealthSignals({ recommended_action: action, health_reasons: reasons }, signals);
}
