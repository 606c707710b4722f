import type { LocalDb } from '#db/types.ts';
// Which tenders an outlet takes, which of them fit a sale, and where each leads.
import { attempt } from '#lib/attempt.ts';
import { CLEARS_LATER, METHOD_NAMES, PAYMENT_METHODS, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { getFloorLocationId } from '#services/inventory/locations.ts';
import type { FulfillmentMode } from '#services/sales/delivery-fields.ts';
import { type PaymentMethod, TENDERS } from '#services/sales/payments/policy/methods.ts';
import { resolveStoreLedgerEnabled, resolveStorePosPaymentMethods } from '#services/sales/payments/policy/policy.ts';
import { POS_PAYMENT_METHODS } from '#services/sales/payments/policy/policy-rules.ts';

export interface TenderPolicy {
  /** In the order in which they are offered. */
  tenders: readonly PaymentMethodId[];
  floorLocationId: string | null;
}

export const CASH_ONLY: TenderPolicy = { tenders: ['cash'], floorLocationId: null };

async function readPolicy(storeId: string, db?: LocalDb): Promise<TenderPolicy> {
  const [allowed, onAccounts, floorLocationId] = await Promise.all([
    resolveStorePosPaymentMethods(storeId, db),
    resolveStoreLedgerEnabled(storeId, db),
    getFloorLocationId(storeId, db),
  ]);
  const tenders = new Set<PaymentMethodId>([
    ...allowed.filter((id) => !TENDERS[id].requiresOnline),
    ...POS_PAYMENT_METHODS.filter((id) => TENDERS[id].requiresOnline && allowed.includes(id)),
    'on_account',
    ...onAccounts.filter((id) => CLEARS_LATER.includes(id)),
  ]);
  return { tenders: [...tenders], floorLocationId };
}

/** A till that can't read its policy still takes cash. */
export async function loadTenderPolicy(storeId: string | null, db?: LocalDb): Promise<TenderPolicy> {
  if (!storeId) return CASH_ONLY;
  return (
    (await attempt('[PaymentCheckout] Failed to load payment methods', () => readPolicy(storeId, db))) ?? CASH_ONLY
  );
}

/** Cash on delivery comes last: it is not a row like the others but books at once. */
export function tendersForSale(policy: TenderPolicy, named: boolean, mode: FulfillmentMode): PaymentMethod[] {
  const rows = policy.tenders.filter((id) => id !== 'cod' && (named || PAYMENT_METHODS[id].paid === 'at_once'));
  const books = named && mode === 'deliver_later' && policy.tenders.includes('cod');
  return [...rows, ...(books ? (['cod'] as const) : [])].map((id) => TENDERS[id]);
}

/**
 * What most customers do, until the cashier says otherwise: they pay where they get the goods. Where that can't be booked,
 * nobody has said that they pay now, so the list opens. `hasCash`: an amount is typed already.
 */
export function usualTender(
  offered: readonly PaymentMethod[],
  canBook: boolean,
  hasCash: boolean,
): PaymentMethodId | null {
  const usual = !hasCash && offered.some(({ id }) => id === 'cod') ? 'cod' : 'cash';
  return (usual === 'cash' || canBook) && offered.some(({ id }) => id === usual) ? usual : null;
}

export type PaymentStep = 'method' | 'cash' | 'card' | 'mobile' | 'cheque' | 'confirm_book' | 'confirm_account';

interface PaymentEntry {
  step: PaymentStep;
  pendingBook: 'on_account' | 'cod' | null;
}

const STEPS: Record<PaymentMethodId, PaymentStep> = {
  cash: 'cash',
  card: 'card',
  mobile_money: 'mobile',
  cheque: 'cheque',
  on_account: 'confirm_account',
  cod: 'confirm_book',
};

const LABELS: Record<PaymentMethodId, string> = {
  ...METHOD_NAMES,
  cod: 'Cash on delivery',
  mobile_money: 'Mobile money',
};

export function resolvePaymentEntryStep(tender: PaymentMethodId | null, mode: FulfillmentMode): PaymentEntry {
  if (tender === 'cod' || (tender === 'on_account' && mode === 'deliver_later')) {
    return { step: 'confirm_book', pendingBook: tender };
  }
  return { step: tender ? STEPS[tender] : 'method', pendingBook: null };
}

export const paymentTenderLabel = (tender: PaymentMethodId | null): string => (tender ? LABELS[tender] : 'Checkout');
