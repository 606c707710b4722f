import { PAYMENT_METHODS, type PaymentMethodId } from '#lib/trade/payment-methods.ts';

export const UNAVAILABLE_LINES_MESSAGE = 'Remove lines that are no longer sold here before taking payment.';

/** A method as the list of tenders shows it. Store credit is none: it is a flag and an amount in the sale's metadata. */
export interface PaymentMethod {
  id: PaymentMethodId;
  name: string;
  enabled: boolean;
  description: string;
  icon: string;
  requiresOnline: boolean;
}

const tender = (id: PaymentMethodId, description: string, icon: string): PaymentMethod => ({
  id,
  name: PAYMENT_METHODS[id].name,
  enabled: true,
  description,
  icon,
  requiresOnline: PAYMENT_METHODS[id].through === 'provider',
});

export const TENDERS: Readonly<Record<PaymentMethodId, PaymentMethod>> = {
  cash: tender('cash', 'Works offline', '💵'),
  cod: tender('cod', 'Collect on delivery', '🚚'),
  on_account: tender('on_account', 'Charge Customer account', '📒'),
  cheque: tender('cheque', 'Named customer only', '🏦'),
  card: tender('card', 'Requires internet', '💳'),
  mobile_money: tender('mobile_money', 'Requires internet', '📱'),
};
