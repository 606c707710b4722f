import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { confirm, showInfo, showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { previewVoid, voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { moneyBackInWords } from '#services/sales/money-back/words.ts';
import { mayVoid } from '#services/sales/payments/online/under-way.ts';
import { type MenuAction, useAction } from '#ui/index.ts';
import { CreditNoteSheet } from './credit-note-sheet.tsx';

export interface CorrectedSale {
  id: string;
  storeId: string;
}

export interface CorrectionHost {
  currency: string;
  evatOn: boolean;
  onVoided?(): void;
  onCreditNote?(): void;
}

/** The void and the credit note of a recorded sale, as far as the user may make them. Draw `dialog` somewhere. */
export function useSaleCorrections({ currency, evatOn, onVoided, onCreditNote }: CorrectionHost) {
  const { can } = usePermission();
  const [credited, setCredited] = useState<CorrectedSale | null>(null);

  const voiding = useAction(async ({ id, storeId }: CorrectedSale) => {
    try {
      if (!(await mayVoid({ storeId, saleId: id }))) return;
      const money = await previewVoid(id);
      const question = 'Are you sure you want to void this transaction? This action cannot be undone.';
      const message = [question, money && moneyBackInWords(money, currency)].filter(Boolean).join(' ');
      if (!(await confirm('Void Transaction', message, { confirmText: 'Void Transaction', destructive: true }))) return;
      const voided = await voidSaleWithAccount(id);
      onVoided?.();
      const { refundedCents } = voided;
      const earlier = refundedCents > 0 && `${formatCurrency(refundedCents, currency)} was refunded before.`;
      const said = ['Transaction voided successfully.', earlier, moneyBackInWords(voided, currency)];
      showUntilRead('Success', said.filter(Boolean).join(' '));
      if (voided.back.cash > 0) void openDrawerForCash();
    } catch (error) {
      console.error('Void error:', error);
      showInfo('Error', 'Failed to void transaction');
    }
  });

  function actionsOf(sale: CorrectedSale): MenuAction[] {
    const actions: MenuAction[] = [];
    if (evatOn && can('settings', 'update'))
      actions.push({
        key: 'credit-note',
        label: 'Credit note',
        icon: 'document-text-outline',
        onPress: () => setCredited(sale),
      });
    if (can('sales', 'void'))
      actions.push({
        key: 'void',
        label: 'Void sale',
        icon: 'ban-outline',
        destructive: true,
        onPress: () => voiding.run(sale),
      });
    return actions;
  }

  const dialog = credited && (
    <CreditNoteSheet
      storeId={credited.storeId}
      saleId={credited.id}
      currency={currency}
      onClose={() => setCredited(null)}
      onSubmitted={onCreditNote}
    />
  );
  return { actionsOf, dialog, busy: voiding.busy || credited !== null };
}
