// How a customer's store credit shares a sale with the tender. A balance above 0 is owed, below 0 it is credit.

import { nonNegativeCents } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { PAID_LATER, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { asRecord } from '#lib/values.ts';

type Cents = number | null | undefined;

export interface CreditStanding {
  /** A customer of their own: neither the outlet's default customer nor a walk-in. */
  named: boolean;
  balanceCents: Cents;
}

export interface TenderStoreCreditPlan {
  availableCreditCents: number;
  owedCents: number;
  creditAppliedCents: number;
  /** What the tender must still bring now. */
  tenderCents: number;
  /** New debt, for what is paid later. */
  accountDebtCents: number;
  balanceDeltaCents: number;
  paidByCredit: boolean;
  partialCredit: boolean;
}

export const storeCreditToApplyCents = (sale: CreditStanding & { apply: boolean; saleTotalCents: Cents }): number =>
  sale.apply
    ? Math.min(readBalance(sale.balanceCents, sale.named).storeCreditCents, nonNegativeCents(sale.saleTotalCents))
    : 0;

export function planTenderStoreCredit(
  sale: CreditStanding & { tender: PaymentMethodId; saleTotalCents: Cents; applyCredit: boolean },
): TenderStoreCreditPlan {
  const total = nonNegativeCents(sale.saleTotalCents);
  const creditAppliedCents = storeCreditToApplyCents({ ...sale, apply: sale.applyCredit });
  const remainder = total - creditAppliedCents;
  const accountDebtCents = PAID_LATER.includes(sale.tender) ? remainder : 0;
  return {
    availableCreditCents: readBalance(sale.balanceCents, sale.named).storeCreditCents,
    owedCents: readBalance(sale.balanceCents, sale.named).dueCents,
    creditAppliedCents,
    tenderCents: remainder - accountDebtCents,
    accountDebtCents,
    balanceDeltaCents: creditAppliedCents + accountDebtCents,
    paidByCredit: total > 0 && remainder === 0,
    partialCredit: creditAppliedCents > 0 && remainder > 0,
  };
}

export function metadataRequestsStoreCredit(metadata: unknown): boolean {
  const { applyStoreCredit, apply_store_credit } = asRecord(metadata);
  return applyStoreCredit === true || apply_store_credit === true;
}
