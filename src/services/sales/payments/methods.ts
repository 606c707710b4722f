/** Store credit is not a payment method: it is a flag and an amount in the sale's metadata. */
export type PaymentMethodId = 'cash' | 'card' | 'mobile_money' | 'cheque' | 'on_account' | 'cod';

export const UNAVAILABLE_LINES_MESSAGE = 'Remove lines that are no longer sold here before taking payment.';

export interface PaymentMethod {
  id: PaymentMethodId;
  name: string;
  enabled: boolean;
  description: string;
  icon: string;
  requiresOnline: boolean;
}

const method = (id: PaymentMethodId, name: string, description: string, icon: string): PaymentMethod => ({
  id,
  name,
  enabled: true,
  description,
  icon,
  requiresOnline: id === 'card' || id === 'mobile_money',
});

export const PAYMENT_METHODS: Readonly<Record<PaymentMethodId, PaymentMethod>> = {
  cash: method('cash', 'Cash', 'Works offline', '💵'),
  cod: method('cod', 'CoD', 'Collect on delivery', '🚚'),
  on_account: method('on_account', 'On account', 'Charge Customer account', '📒'),
  cheque: method('cheque', 'Cheque', 'Named customer only', '🏦'),
  card: method('card', 'Card', 'Requires internet', '💳'),
  mobile_money: method('mobile_money', 'Mobile Money', 'Requires internet', '📱'),
};
