import { keyInWords } from '#lib/key-in-words.ts';
import {
  BY_PROVIDER,
  isPaymentMethod,
  METHOD_NAMES,
  normalizePaymentMethod,
  type PaymentMethodId,
} from '#lib/trade/money/payment-methods.ts';
import { UNDECIDED } from '#lib/trade/money/refunds.ts';
import { statusWord } from '#lib/values.ts';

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

/** A word that is no payment method reads as it stands. */
export function methodLabel(
  method: string | null | undefined,
  names: Readonly<Record<PaymentMethodId, string>> = METHOD_NAMES,
): string {
  const word = normalizePaymentMethod(method);
  if (isPaymentMethod(word)) return names[word];
  if (word === UNDECIDED) return 'Not refunded yet';
  return keyInWords(statusWord(word)) || '—';
}

const tender = (id: PaymentMethodId, description: string, icon: string): PaymentMethod => ({
  id,
  name: METHOD_NAMES[id],
  enabled: true,
  description,
  icon,
  requiresOnline: BY_PROVIDER.includes(id),
});

export const TENDERS: Readonly<Record<PaymentMethodId, PaymentMethod>> = {
  cash: tender('cash', 'Works offline', '💵'),
  cod: tender('cod', 'Collect on delivery', '🚚'),
  on_account: tender('on_account', 'Charge Customer account', '📒'),
  cheque: tender('cheque', 'Named customer only', '🏦'),
  card: tender('card', 'Requires internet', '💳'),
  mobile_money: tender('mobile_money', 'Requires internet', '📱'),
};
