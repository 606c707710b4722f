import type { JsonRecord } from '#lib/values.ts';
import type { OutboxRow } from '#services/outbox/types.ts';

/** The cloud's answer for one row. */
export interface PushResult {
  id: string;
  success?: boolean;
  /** False: handled, but not saved. */
  applied?: boolean;
  error?: string | null;
  code?: string | null;
  reason?: string | null;
  retriable?: boolean;
  needs_review?: boolean;
  /** Of a request that was refused whole while it held only this row. */
  request_status?: number;
  server_timestamp?: string | null;
  author_proof?: string | null;
  server_location_balance?: JsonRecord | null;
  server_inventory?: JsonRecord | null;
  /** The record as the cloud holds it, where that differs from what was sent. */
  server_row?: JsonRecord | null;
  row?: JsonRecord | null;
  winner_id?: string | null;
}

export interface PushResponse {
  results: PushResult[];
  /** The newest place in the feed, with its mark. */
  feed?: JsonRecord | null;
  server_time?: string | null;
  /** Rows left without an answer when a request failed after earlier ones had landed. */
  unsent?: { ids: string[]; error: string; cause: unknown };
}

export interface Answered {
  row: OutboxRow;
  result: PushResult;
}

export interface PushConflict {
  id: string;
  server?: unknown;
  client?: unknown;
  message?: string | null;
  server_version?: unknown;
}
