// What is to be paid at the door, or stands on nobody's account, is handed over only when it is paid, or when a manager
// gives a reason.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import {
  COD_DELIVERY_OVERRIDE_METADATA_KEY,
  COD_REFUSAL_CODES,
  COD_UNPAID_DELIVERY_CODE,
  type CodDeliveryDecision,
  codOverrideAllowed,
  decideCodDelivery,
  owedAtHandoverCents,
} from '#lib/trade/orders/unpaid-handover.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { findOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { codDeliveryRemainingCents } from '../../allocations/open-orders.ts';

export interface CodContext {
  role?: string | null;
  canFulfil?: boolean;
  permissionsReady?: boolean;
  overrideReason?: string | null;
}

export type CodRefusal = Extract<CodDeliveryDecision, { ok: false }>;

/**
 * Carries the whole refusal beside its message, so that whoever catches it can tell why the
 * handover was stopped without parsing text.
 */
export class CodDeliveryBlockedError extends UserError {
  override name = 'CodDeliveryBlockedError';
  readonly code = COD_UNPAID_DELIVERY_CODE;
  readonly decision: CodRefusal;

  constructor(decision: CodRefusal) {
    super(decision.message);
    this.decision = decision;
  }
}

/**
 * A sale that is not found, or is called off, owes nothing and so holds no handover back.
 * Otherwise the sum depends on what is left to pay at the door and on whether the customer has an
 * account.
 */
async function readOwedAtHandover(saleId: string, db: LocalDb): Promise<number> {
  const sale = await getRow('sales', saleId, db);
  if (!sale || isSaleCalledOff(sale)) return 0;
  const hasAccount = (await accountHolderId(sale.customer_id, db)) !== null;
  return owedAtHandoverCents({ sale, hasAccount, atDoorCents: await codDeliveryRemainingCents(saleId, db) });
}

/**
 * Only reads and decides. Where an override lets the order go, the caller still has to store it,
 * with the patch that codOverrideMetadataPatch makes from this decision.
 */
export async function checkCodDelivery(
  saleId: string,
  cod: CodContext = {},
  db?: LocalDb,
): Promise<CodDeliveryDecision> {
  const owedCents = await withLocalDb((db) => readOwedAtHandover(saleId, db), db);
  return decideCodDelivery({ owedCents, canOverride: codOverrideAllowed(cod), overrideReason: cod.overrideReason });
}

interface Decider {
  storeId: string;
  userId: string | null;
  role?: string | null;
  at: string;
}

/**
 * Keeps the sum owed at the time of the decision, since later payments change what is open.
 */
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
  // Null when the handover was refused, and also when it needed no override: there is then nothing
  // to record.
  if (!decision.ok || !decision.override) return null;
  // The owed sum is set last, so it is the one the decision was based on.
  const record = await buildCodOverrideRecord({ ...decider, ...decision.override, owedCents: decision.owedCents });
  return { [COD_DELIVERY_OVERRIDE_METADATA_KEY]: record };
}

const REFUSAL_CODES: string[] = Object.values(COD_REFUSAL_CODES);

/**
 * The cloud may refuse what this device allowed. Null means that the error is something else, and
 * the caller has to deal with it as such.
 */
export function codRefusalFromServer(error: unknown): { code: string; message: string } | null {
  if (!(error instanceof ApiError) || !error.code || !REFUSAL_CODES.includes(error.code)) return null;
  const payload = asRecord(error.payload);
  // Prefers the words in the response body, and falls back to the error's own message.
  return { code: error.code, message: firstText(payload.message, payload.error) ?? error.message };
}
