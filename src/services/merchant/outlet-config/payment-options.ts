import { methodsOffered, type OfferedAt } from '#lib/trade/money/payment-methods.ts';

export interface PaymentOption {
  id: string;
  label: string;
  enabled: boolean;
  /** The platform does not allow it. */
  locked: boolean;
}

const option = (id: string, label: string, enabled = false): PaymentOption => ({ id, label, enabled, locked: false });

/** In the order in which they are listed. */
const LABELS: Record<OfferedAt<'till' | 'marketplace'>, string> = {
  cash: 'Cash',
  cod: 'Cash on Delivery / COD',
  mobile_money: 'Mobile Money (MoMo)',
  card: 'Visa / Mastercard',
};

const optionsOf = (offered: readonly string[], usual: string) =>
  Object.entries(LABELS).flatMap(([id, label]) => (offered.includes(id) ? option(id, label, id === usual) : []));

export const POS_PAYMENT_OPTIONS = optionsOf(methodsOffered('till'), 'cash');

export const CHECKOUT_PAYMENT_OPTIONS = optionsOf(methodsOffered('marketplace'), 'cod');

export const LEDGER_CHEQUE_OPTION = option('cheque', 'Cheque');
export const LEDGER_MOMO_OPTION = option('mobile_money', 'MoMo');

export const withPolicy = (of: PaymentOption, allowed: readonly string[], chosen: readonly string[]) => ({
  ...of,
  enabled: chosen.includes(of.id),
  locked: !allowed.includes(of.id),
});

export const usableOptions = (options: readonly PaymentOption[]) =>
  options.filter(({ enabled, locked }) => enabled && !locked);

export const usableIds = (options: readonly PaymentOption[]): string[] => usableOptions(options).map(({ id }) => id);
