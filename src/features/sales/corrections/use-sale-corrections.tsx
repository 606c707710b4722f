import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { type MenuAction, useAction } from '#ui/index.ts';
import { CreditNoteSheet } from './credit-note-sheet.tsx';

interface Sale {
  id: string;
  storeId: string;
}

interface Host {
  currency: string;
  evatOn: boolean;
  onVoided?(): void;
  onCreditNote?(): void;
}

/** The void and the credit note of a recorded sale, as far as the user may make them. Draw `dialog` somewhere. */
export function useSaleCorrections({ currency, evatOn, onVoided, onCreditNote }: Host) {
  const { can } = usePermission();
  const [credited, setCredited] = useState<Sale | null>(null);

  const voiding = useAction(async ({ id }: Sale) => {
    const question = 'Are you sure you want to void this transaction? This action cannot be undone.';
    if (!(await confirm('Void Transaction', question, { confirmText: 'Void Transaction', destructive: true }))) return;
    try {
      const refunded = await voidSaleWithAccount(id);
      onVoided?.();
      const rest = `. ${formatCurrency(refunded, currency)} was refunded before, so only the rest goes back.`;
      showInfo('Success', `Transaction voided successfully${refunded > 0 ? rest : ''}`);
    } catch (error) {
      console.error('Void error:', error);
      showInfo('Error', 'Failed to void transaction');
    }
  });

  function actionsOf(sale: Sale): MenuAction[] {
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
