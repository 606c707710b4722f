// The details stored on a cheque's ledger row, and its status: received, then cleared or bounced.
import { nowIso } from '#lib/time.ts';
import { chequeStatus, creditRowBalanceAmount, type LedgerAmount } from '#lib/trade/money/ledger-rows.ts';
import { UserError } from '#lib/user-error.ts';
import { isRecord, parseJson, statusWord } from '#lib/values.ts';

type ChequeStatus = 'pending' | 'deposited' | 'cleared' | 'bounced';
/**
 * Pending is where a cheque starts, never what it is moved to.
 */
export type NextChequeStatus = Exclude<ChequeStatus, 'pending'>;

interface ChequeHistoryEntry {
  status: string;
  at: string;
  by_user_id?: string | null;
  by_name?: string | null;
}

/**
 * All fields are optional because parseChequeDetails checks only that the stored value is an
 * object, not what is in it.
 */
export interface ChequeDetails {
  cheque_number?: string;
  amount_cents?: number;
  bank_code?: string;
  photo_url?: string | null;
  /** Missing means pending. */
  status?: string;
  received_at?: string;
  cheque_date?: string | null;
  due_date?: string | null;
  /**
   * Oldest first; each change of status adds one entry at the end.
   */
  status_history?: ChequeHistoryEntry[];
  /**
   * applyChequeStatus builds the names of these three time fields from the status, so they have to
   * stay the status plus "_at".
   */
  deposited_at?: string | null;
  cleared_at?: string | null;
  bounced_at?: string | null;
}

/** What is kept of every payment that clears later. A cheque adds its number, bank, dates and photo. */
export const toBeCleared = (amount_cents: number, at = nowIso()) => {
  const status = 'pending' as const;
  // One time serves both fields, so the first entry of the history agrees with received_at.
  return { amount_cents, status, received_at: at, status_history: [{ status, at }] };
};

export type ToBeCleared = ChequeDetails & ReturnType<typeof toBeCleared>;

export interface ChequeStatusActor {
  userId?: string | null;
  displayName?: string | null;
}

/**
 * Takes JSON text as well as an object that is already parsed. Anything that does not come out as
 * an object gives null.
 */
export function parseChequeDetails(value: unknown): ChequeDetails | null {
  const parsed = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(parsed) ? parsed : null;
}

export function serializeChequeDetails(value: ChequeDetails | string | null | undefined): string | null {
  if (!value) return null;
  // Text is taken as already serialized; encoding it again would store a string inside a string.
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/**
 * How far the balance has to move when a row changes. A row that counted for 0 and now counts for
 * -5000 gives -5000; one that counts the same before and after gives 0.
 */
export const chequeBalanceDelta = (before: LedgerAmount | null, after: LedgerAmount | null): number =>
  creditRowBalanceAmount(after) - creditRowBalanceAmount(before);

/** Never stored: nobody has taken it to the bank, and its sale was called off since. */
export const TO_GIVE_BACK = 'to_give_back';

/**
 * The one table of labels and allowed moves. An empty "next" makes a status final, and that is
 * also what isChequeOpen in the queue goes by.
 */
const STEPS = new Map<string, { label: string; next: readonly NextChequeStatus[] }>([
  ['pending', { label: 'Received', next: ['deposited', 'bounced'] }],
  ['deposited', { label: 'Deposited', next: ['cleared', 'bounced'] }],
  ['cleared', { label: 'Cleared', next: [] }],
  ['bounced', { label: 'Bounced', next: [] }],
  [TO_GIVE_BACK, { label: 'To give back', next: [] }],
]);

type MaybeStatus = string | null | undefined;

const orPending = (status: MaybeStatus): string => statusWord(status) || 'pending';

/**
 * A missing status has no label here, while chequeLifecycleLabel reads it as pending and says
 * "Received".
 */
export const clearingLabel = (status: MaybeStatus): string | undefined => STEPS.get(statusWord(status))?.label;

export const chequeLifecycleLabel = (status: MaybeStatus): string => clearingLabel(orPending(status)) ?? 'Cheque';

/**
 * An unknown status allows no move, so such a cheque counts as closed.
 */
export const allowedChequeTransitions = (current: MaybeStatus): readonly NextChequeStatus[] =>
  STEPS.get(orPending(current))?.next ?? [];

export const canTransitionChequeStatus = (current: MaybeStatus, next: string): boolean =>
  allowedChequeTransitions(current).some((allowed) => allowed === next);

/**
 * Asked only after a move was refused. The order matters: a target that can never be chosen is
 * named first, then a finished cheque, then a skipped step.
 */
function transitionRefusal(current: string, next: string): string {
  if (next === 'pending' || next === TO_GIVE_BACK || !STEPS.has(next))
    return 'Cheque status must be deposited, cleared, or bounced.';
  if (current === 'cleared' || current === 'bounced') return 'This cheque is already finished.';
  if (next === 'cleared' && current === 'pending') return 'Cheques must be marked deposited before clearing.';
  // Pending and deposited cheques may bounce, so this is reached only from "to give back" or an
  // unknown status.
  if (next === 'bounced') return 'Bounce is only allowed while the cheque is still open.';
  return `Cannot mark this cheque as ${next}.`;
}

export function assertChequeStatusTransition(current: MaybeStatus, next: string): void {
  if (!canTransitionChequeStatus(current, next)) throw new UserError(transitionRefusal(orPending(current), next));
}

export function appendChequeStatusHistory(
  details: ChequeDetails | null,
  status: string,
  at: string,
  actor: ChequeStatusActor = {},
): ChequeHistoryEntry[] {
  // A history that is missing or not a list starts anew, and the old list is copied, not changed.
  const history = Array.isArray(details?.status_history) ? details.status_history : [];
  return [...history, { status, at, by_user_id: actor.userId ?? null, by_name: actor.displayName ?? null }];
}

export function applyChequeStatus(
  details: ChequeDetails | null,
  next: NextChequeStatus,
  at: string,
  actor?: ChequeStatusActor,
): ChequeDetails {
  assertChequeStatusTransition(chequeStatus(details), next);
  // The order of the spreads counts: nulls fill in missing times, stored details replace them, and
  // the new status and its time come last. A cheque that is deposited and later cleared therefore
  // keeps its deposited_at, while bounced_at stays null.
  return {
    deposited_at: null,
    cleared_at: null,
    bounced_at: null,
    ...details,
    status: next,
    status_history: appendChequeStatusHistory(details, next, at, actor),
    [`${next}_at`]: at,
  };
}
