import type { LocalCapability, RequiredShape } from '#db/capability.ts';
import type { RecommendedAction } from '#services/cloud/quick-fix.ts';

/** How the device differs from the contract. */
export interface SchemaDrift {
  kind: string;
  required?: string | number;
  actual?: string | number;
  upgrade_message?: string;
}

export interface HealthReason {
  code: string;
  message: string;
  detail?: unknown;
}

export interface HandshakeReply {
  server_time?: string;
  capability?: { ok?: boolean; missing?: unknown[] };
  sync_features?: { oplog_changefeed?: boolean; sales_native_oplog?: boolean };
  commerce_sales_aggregate?: { effective?: string; configured?: string };
  stock_authority?: string;
  store_protocol_version?: number;
  outbox_author_token?: string;
  client?: { client_shape_version?: string; drift?: SchemaDrift | null };
  drift_from_lock?: SchemaDrift | null;
  required_shape?: RequiredShape;
  required_shape_version?: string;
  min_client_schema_version?: string;
  min_client_shape_version?: string;
  recommended_action?: string;
  device_action?: string;
  health_reasons?: HealthReason[];
}

export interface HandshakeOptions {
  token?: string | null;
  deviceId?: string | null;
  storeId?: string | null;
  localSchemaVersion?: string;
  includeTables?: readonly string[];
  /** Repairs a file that lacks what the cloud requires even when a repair has only just run. */
  forceLocalSchemaReconcile?: boolean;
}

export interface SchemaHandshakeResult {
  ok: boolean;
  /** Sync must not run while this is true. */
  blockSync: boolean;
  /** The kind of a blocking drift, or what failed. */
  reason?: string;
  upgradeMessage?: string;
  effectiveRecommendedAction?: RecommendedAction;
  response?: HandshakeReply;
  localCapability?: LocalCapability;
  /** A silent repair added what was missing. */
  localSchemaRepaired?: boolean;
  /** The user must repair this device. */
  requiresAttention?: boolean;
}
