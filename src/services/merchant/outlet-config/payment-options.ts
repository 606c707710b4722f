/*
 * Turns the methods offered at the till, the marketplace checkout and on account into lists of
 * options, then lays an outlet's policy and choice over them and reduces them to the ids that can
 * be used.
 */
import { METHOD_NAMES, methodsOffered, type OfferedAt } from '#lib/trade/money/payment-methods.ts';

export interface PaymentOption<Id extends string = string> {
  id: Id;
  label: string;
  enabled: boolean;
  /** The platform does not allow it. */
  locked: boolean;
}

const option = <Id extends string>(id: Id, label: string, enabled = false): PaymentOption<Id> => ({
  id,
  label,
  enabled,
  locked: false,
});

/** In the order in which they are listed. */
const LABELS: Record<OfferedAt<'till' | 'marketplace'>, string> = {
  cash: 'Cash',
  cod: 'Cash on Delivery / COD',
  mobile_money: 'Mobile Money (MoMo)',
  card: 'Visa / Mastercard',
};

/**
 * Order follows `LABELS`, not `offered`, and just the `usual` method starts enabled.
 */
const optionsOf = (offered: readonly string[], usual: string) =>
  Object.entries(LABELS).flatMap(([id, label]) => (offered.includes(id) ? option(id, label, id === usual) : []));

export const POS_PAYMENT_OPTIONS = optionsOf(methodsOffered('till'), 'cash');

export const CHECKOUT_PAYMENT_OPTIONS = optionsOf(methodsOffered('marketplace'), 'cod');

/** Beside cash. */
export const ACCOUNT_PAYMENT_OPTIONS = methodsOffered('account').map((id) =>
  option(id, id === 'mobile_money' ? 'MoMo' : METHOD_NAMES[id]),
);

/**
 * The two flags are set independently: a method chosen earlier and later disallowed is both
 * enabled and locked. `usableOptions` then drops it without losing the choice.
 */
export const withPolicy = <Id extends string>(
  of: PaymentOption<Id>,
  allowed: readonly string[],
  chosen: readonly string[],
): PaymentOption<Id> => ({
  ...of,
  enabled: chosen.includes(of.id),
  locked: !allowed.includes(of.id),
});

export const usableOptions = (options: readonly PaymentOption[]) =>
  options.filter(({ enabled, locked }) => enabled && !locked);

export const usableIds = (options: readonly PaymentOption[]): string[] => usableOptions(options).map(({ id }) => id);
