// A cash-on-delivery order is handed over only when it is paid, or when a manager gives a reason.
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import {
  COD_DELIVERY_OVERRIDE_METADATA_KEY,
  COD_REFUSAL_CODES,
  COD_UNPAID_DELIVERY_CODE,
  type CodDeliveryDecision,
  codOverrideAllowed,
  decideCodDelivery,
} from '#lib/trade/orders/unpaid-handover.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { findOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { codDeliveryRemainingCents } from '../../allocations/open-orders.ts';

export interface CodContext {
  role?: string | null;
  canFulfil?: boolean;
  permissionsReady?: boolean;
  overrideReason?: string | null;
}

export type CodRefusal = Extract<CodDeliveryDecision, { ok: false }>;

export class CodDeliveryBlockedError extends UserError {
  override name = 'CodDeliveryBlockedError';
  readonly code = COD_UNPAID_DELIVERY_CODE;
  readonly decision: CodRefusal;

  constructor(decision: CodRefusal) {
    super(decision.message);
    this.decision = decision;
  }
}

export async function checkCodDelivery(
  saleId: string,
  cod: CodContext = {},
  db?: LocalDb,
): Promise<CodDeliveryDecision> {
  const owedCents = await codDeliveryRemainingCents(saleId, db);
  return decideCodDelivery({ owedCents, canOverride: codOverrideAllowed(cod), overrideReason: cod.overrideReason });
}

interface Decider {
  storeId: string;
  userId: string | null;
  role?: string | null;
  at: string;
}

export async function buildCodOverrideRecord(override: Decider & { reason: string; owedCents: number }) {
  return {
    id: newSyncUuid(),
    reason: override.reason,
    owed_cents: override.owedCents,
    decided_by: override.userId,
    decided_role: statusWord(override.role),
    decided_at: override.at,
    author_token: await findOutboxAuthorToken(override.storeId, override.userId),
  };
}

export async function codOverrideMetadataPatch({
  decision,
  ...decider
}: Decider & { decision: CodDeliveryDecision }): Promise<JsonRecord | null> {
  if (!decision.ok || !decision.override) return null;
  const record = await buildCodOverrideRecord({ ...decider, ...decision.override, owedCents: decision.owedCents });
  return { [COD_DELIVERY_OVERRIDE_METADATA_KEY]: record };
}

const REFUSAL_CODES: string[] = Object.values(COD_REFUSAL_CODES);

export function codRefusalFromServer(error: unknown): { code: string; message: string } | null {
  if (!(error instanceof ApiError) || !error.code || !REFUSAL_CODES.includes(error.code)) return null;
  const payload = asRecord(error.payload);
  return { code: error.code, message: firstText(payload.message, payload.error) ?? error.message };
}
