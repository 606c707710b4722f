export interface PaymentOption {
  id: string;
  label: string;
  enabled: boolean;
  /** The platform does not allow it. */
  locked: boolean;
}

const option = (id: string, label: string, enabled = false): PaymentOption => ({ id, label, enabled, locked: false });

const WALLET_AND_CARD = [option('mobile_money', 'Mobile Money (MoMo)'), option('card', 'Visa / Mastercard')];

export const POS_PAYMENT_OPTIONS = [
  option('cash', 'Cash', true),
  option('cod', 'Cash on Delivery / COD'),
  ...WALLET_AND_CARD,
];

export const CHECKOUT_PAYMENT_OPTIONS = [option('cod', 'Cash on Delivery / COD', true), ...WALLET_AND_CARD];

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
