import { chequeStatus } from '#lib/trade/ledger-rows.ts';

export const LEGACY_PAYMENT_ORDER_TRACKING_LABEL =
  'Payment before debt tracking — account balance unchanged; split not stored.';

/** The ledger has no kind for a card. A `payment` with these notes went through the shop's terminal, not into the drawer. */
export const CARD_PAYMENT_NOTES = 'Paid by card';

const TYPE_LABELS = new Map([
  ['debit', 'Due'],
  ['payment', 'Received'],
  ['mobile_money', 'MoMo'],
  ['adjustment', 'Adjustment'],
  ['credit', 'Store credit'],
]);

export function getCreditTypeLabel(type: string, chequeDetails?: Parameters<typeof chequeStatus>[0]): string {
  if (type !== 'cheque') return TYPE_LABELS.get(type) ?? type;
  const status = chequeDetails && chequeStatus(chequeDetails);
  return status ? `Cheque · ${status === 'pending' ? 'received' : status}` : 'Cheque';
}
