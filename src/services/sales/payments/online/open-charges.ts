// A charge is written to disk before the customer can pay it, and stays until its end is known. So a lost answer, a
// closed sheet or a power cut leads back to that charge, and not to a second one.
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { createSignal } from '#lib/signal.ts';
import { MINUTE_MS, nowMs } from '#lib/time.ts';
import { moreThanOwed } from '#lib/trade/money/account-balance.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstNumber, parseJson } from '#lib/values.ts';
import { confirm } from '#platform/alerts.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { PaymentResult } from '../types.ts';
import { type DirectReceiveRequest, initiateDirectReceive } from './direct-receive.ts';
import { verifyPayment } from './gateway.ts';

const STORAGE_KEY = 'pos-open-charges';
const GIVEN_UP = 'given-up:';
/** The cloud's clock may be behind this device's. */
const PROOF_MARGIN_MS = MINUTE_MS;

export const MOMO_REVIEW = 'The money was taken. Do not charge again; ask a manager to review this sale.';

interface Charge {
  /** What is being paid: a cart, an order, an account. Each has at most one open charge. */
  subject: string;
  storeId: string;
  amountCents: number;
  currency: string;
  /** What the caller needs to finish the sale as it was charged. */
  memo?: unknown;
  /** The cloud has said so once. That holds when the line goes down before the sale is finished. */
  paid?: boolean;
  /** The sale that the cloud has made with the payment. */
  saleId?: string;
  chargeProof?: string;
  /** The subject that it had before the cashier gave it up. */
  givenUpFrom?: string;
}

export interface CardCharge extends Charge {
  method: 'card';
  reference: string;
  email: string;
  authorizationUrl: string | null;
}

export interface WalletCharge extends Charge {
  method: 'mobile_money';
  request: DirectReceiveRequest;
  proofExpiresAt: number;
  sentAt?: number;
  /** Absent until the cloud's answer has arrived. */
  reference?: string;
  /** The money was taken, but the cloud holds it for a second payment of the sale. */
  flagged?: boolean;
  /** What of it paid no debt. */
  creditedCents?: number;
  /** What the customer owes of the sale: their store credit was spent while they decided. */
  owedCents?: number;
}

export type OpenCharge = CardCharge | WalletCharge;

let lastRead: { text: string | null; charges: Record<string, OpenCharge> } = { text: null, charges: {} };

/** A charge is the same object until something about it changes, so that a screen can follow it. */
function stored(): Record<string, OpenCharge> {
  const text = durableStorage.getItem(STORAGE_KEY);
  if (text !== lastRead.text) lastRead = { text, charges: asRecord(parseJson(text)) as Record<string, OpenCharge> };
  return lastRead.charges;
}

export const chargesChanged = createSignal('[payments]');

function store(charges: Record<string, OpenCharge>): void {
  durableStorage.setJson(STORAGE_KEY, charges);
  stored();
  chargesChanged.emit();
}

export const openCharges = (): OpenCharge[] => Object.values(stored());

export const openChargeOf = (subject: string): OpenCharge | null => stored()[subject] ?? null;

export const noteCharge = (charge: OpenCharge): void => store({ ...stored(), [charge.subject]: charge });

/** As this window last read it, for a touch that must not wait for the storage. */
export const knownChargeOf = (subject: string): OpenCharge | null => lastRead.charges[subject] ?? null;

export function forgetCharge(subject: string): void {
  const { [subject]: charge, ...others } = stored();
  if (charge) store(others);
}

export const outcomeOf = ({ data }: PaymentResult): Pick<WalletCharge, 'creditedCents' | 'owedCents'> => ({
  creditedCents: firstNumber(data?.credited_cents) ?? undefined,
  owedCents: firstNumber(data?.owed_cents) ?? undefined,
});

export function notePaid({ subject, reference }: OpenCharge, result: PaymentResult): void {
  const kept = openChargeOf(subject);
  if (!kept || kept.reference !== reference) return;
  const outcome = kept.method === 'mobile_money' && outcomeOf(result);
  const { chargeProof, transactionId: saleId = kept.saleId } = result;
  noteCharge({ ...kept, ...outcome, saleId, chargeProof, paid: true });
}

/** Null unless the debt was gone, or smaller, when the money came. */
export function excessInWords(charge: OpenCharge | null): string | null {
  const cents = charge?.method === 'mobile_money' ? (charge.creditedCents ?? 0) : 0;
  return cents > 0 ? moreThanOwed(cents, knownCurrency(charge?.currency)) : null;
}

/** Throws when the charge is not on disk: then the customer must not be asked to pay it. */
export async function keepCharge(charge: OpenCharge): Promise<void> {
  noteCharge(charge);
  try {
    await durableStorage.saved();
  } catch (cause) {
    forgetCharge(charge.subject);
    throw new UserError('Could not save this payment on the device. Nothing was charged.', { cause });
  }
}

export const isGivenUp = ({ subject }: OpenCharge): boolean => subject.startsWith(GIVEN_UP);

export const isFlagged = (charge: OpenCharge): boolean => charge.method === 'mobile_money' && charge.flagged === true;

export const describeCharge = ({
  method,
  amountCents,
  currency,
}: Pick<OpenCharge, 'method' | 'amountCents' | 'currency'>): string =>
  `${method === 'card' ? 'card' : 'mobile money'} payment of ${formatCurrency(amountCents, currency)}`;

/** The cloud has read the request and turned it down, so nothing stands under its key. */
export const wasTurnedDown = ({ status, data }: PaymentResult): boolean =>
  status === 'network_error' && [400, 409, 422].includes(Number(data?.statusCode));

/** How the charge stands. Unlike sending it again, this never prompts the customer. */
export async function askAboutCharge(charge: OpenCharge): Promise<PaymentResult['status']> {
  if (isFlagged(charge)) return 'double_payment_flagged';
  if (charge.paid) return 'completed';
  if (charge.method === 'card' || charge.reference) {
    const result = await verifyPayment(charge.reference ?? '');
    if (result.status === 'completed') notePaid(charge, result);
    return result.status;
  }
  // With its proof expired, a repeat can only bring the first answer or a refusal.
  if (nowMs() < charge.proofExpiresAt + PROOF_MARGIN_MS) return 'pending';
  const result = await initiateDirectReceive(charge.request);
  if (result.reference && result.status === 'pending') return (await verifyPayment(result.reference)).status;
  if (wasTurnedDown(result)) return 'failed';
  return result.data ? result.status : 'network_error';
}

/** What somebody is about to do while a charge is open. */
export interface Intent {
  risk: string;
  confirmText: string;
  cancelText?: string;
  /** What the charge is for, where that is not plain. */
  about?: string;
}

export const TAKE_ANOTHER: Intent = {
  risk: 'Another payment could charge them twice.',
  confirmText: 'Take another payment',
};

export const CANCEL_ORDER: Intent = {
  risk: 'If the order is cancelled, that money stays on their account.',
  confirmText: 'Cancel order',
  cancelText: 'Keep order',
};

export const RETURN_GOODS: Intent = {
  risk: 'If the goods come back first, what they no longer owe of it becomes store credit.',
  confirmText: 'Record return',
  cancelText: 'Wait',
};

export const VOID_SALE: Intent = {
  risk: 'The void would not give that money back.',
  confirmText: 'Void anyway',
  cancelText: 'Keep sale',
};

export function mayGoOnDespite(
  charge: Pick<OpenCharge, 'method' | 'amountCents' | 'currency'>,
  status: PaymentResult['status'],
  { about, ...intent }: Intent = TAKE_ANOTHER,
): Promise<boolean> {
  const standings: Partial<Record<typeof status, string>> = {
    completed: 'has gone through.',
    double_payment_flagged: 'was captured and needs review.',
  };
  const standing = standings[status] ?? 'may still go through. Make sure that the customer has cancelled it.';
  const message = `A ${[describeCharge(charge), about, standing].filter(Boolean).join(' ')} ${intent.risk}`;
  const title = status === 'completed' ? 'An earlier payment went through' : 'Earlier payment still open';
  return confirm(title, message, intent);
}

/** For an account or an order, which may be paid more than once: a paid charge must not bar the next for ever. */
export async function mayPayAgain(subject: string, intent?: Intent): Promise<boolean> {
  const way = await makeWayForPayment(subject, intent);
  const charge = openChargeOf(subject);
  if (way !== 'paid' || !charge) return way === 'clear';
  requestSync();
  if (!(await mayGoOnDespite(charge, 'completed', intent))) return false;
  forgetCharge(subject);
  return true;
}

/** Money that has gone through already is no reason to ask: the void gives it back. */
export const mayVoidSale = async (subject: string, intent = VOID_SALE): Promise<boolean> =>
  (await makeWayForPayment(subject, intent)) !== 'kept';

/**
 * To be asked before any other payment for the subject. A charge whose end is unknown is given up only on the
 * cashier's word, and is still watched afterwards.
 */
export async function makeWayForPayment(subject: string, intent?: Intent): Promise<'clear' | 'paid' | 'kept'> {
  const charge = openChargeOf(subject);
  if (!charge) return 'clear';
  const status = await askAboutCharge(charge);
  if (status === 'completed') return 'paid';
  if (status !== 'failed') {
    if (!(await mayGoOnDespite(charge, status, intent))) return 'kept';
    // The customer had their phone in hand all the while that the cashier was reading.
    if (status === 'pending' && (await askAboutCharge(charge)) === 'completed') return 'paid';
    noteCharge({ ...charge, subject: GIVEN_UP + newSyncUuid(), givenUpFrom: subject });
  }
  forgetCharge(subject);
  return 'clear';
}
