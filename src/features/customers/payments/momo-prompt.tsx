import { useEffect } from 'react';
import { DirectReceivePrompt } from '#features/sales/payments/direct-receive-prompt.tsx';
import { openChargeOf } from '#services/sales/payments/online/open-charges.ts';
import { chargeSubjectOf } from '#services/sales/payments/online/under-way.ts';
import type { MomoValues } from './collect-fields.tsx';

export interface MomoPayer {
  storeId: string;
  customerId?: string | null;
  customerPhone?: string | null;
  saleId?: string;
  visitId?: string | null;
}

interface MomoPromptProps {
  payer: MomoPayer;
  amountCents: number;
  currencyCode: string;
  wallet: MomoValues;
  /** While true, no other tender may be offered. */
  onCharging(isCharging: boolean): void;
  /** A charge that was left open may have been for another amount. */
  onPaid(amountCents: number): void;
  onCancel(): void;
}

/** The cloud records the charge itself; nothing is written to the ledger here. */
export function MomoPrompt({ payer, wallet, currencyCode, onCharging, onPaid, ...prompt }: MomoPromptProps) {
  useEffect(() => () => onCharging(false), [onCharging]);
  return (
    <DirectReceivePrompt
      {...payer}
      {...prompt}
      compact
      currency={currencyCode}
      isNamedCustomer={Boolean(payer.customerId)}
      initialPhone={wallet.phone || undefined}
      initialChannel={wallet.network || undefined}
      onPaid={() => onPaid(openChargeOf(chargeSubjectOf(payer))?.amountCents ?? prompt.amountCents)}
      onPhaseChange={(phase) => onCharging(phase === 'waiting' || phase === 'paid')}
    />
  );
}
