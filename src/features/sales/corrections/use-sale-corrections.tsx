/*
 * Offers the void and the credit note of a sale as menu actions and carries them out. A void runs
 * through a check, a preview of the money, the user's consent and the void itself, which is given
 * the money that was shown. The credit note only puts its sale into state, which makes the dialog
 * appear.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo, showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { previewVoid, type VoidMoney, voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { OtherMoneyBack } from '#services/sales/money-back/other-money-back.ts';
import { isFromDrawer, moneyBackInWords } from '#services/sales/money-back/words.ts';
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

/** The sale or the customer's account may change while somebody reads. Null when the void is not agreed to. */
async function voidAsShown(
  saleId: string,
  question: string,
  shown: VoidMoney | null,
  currency: string,
): Promise<VoidMoney | null> {
  // With no money to show, the question stands alone.
  const message = shown ? `${question} ${moneyBackInWords(shown, currency)}` : question;
  if (!(await confirm('Void Transaction', message, { confirmText: 'Void Transaction', destructive: true })))
    return null;
  try {
    // Hands over the money that the user agreed to, so that a differing amount can come back as
    // OtherMoneyBack.
    return await voidSaleWithAccount(saleId, shown ?? undefined);
  } catch (error) {
    if (!(error instanceof OtherMoneyBack)) throw error;
    // Asks again with the new quote, as often as the money changes. Each round needs its own
    // consent, and refusing any of them ends in null.
    return voidAsShown(saleId, 'Something has changed since you began.', error.quote, currency);
  }
}

/** The void and the credit note of a recorded sale, as far as the user may make them. Draw `dialog` somewhere. */
export function useSaleCorrections({ currency, evatOn, onVoided, onCreditNote }: CorrectionHost) {
  const { can } = usePermission();
  const [credited, setCredited] = useState<CorrectedSale | null>(null);

  const voiding = useAction(async ({ id, storeId }: CorrectedSale) => {
    try {
      // Comes before the preview and the question, so a sale that may not be voided now is never
      // asked about.
      if (!(await mayVoid({ storeId, saleId: id }))) return;
      const question = 'Are you sure you want to void this transaction? This action cannot be undone.';
      const voided = await voidAsShown(id, question, await previewVoid(id), currency);
      if (!voided) return;
      // Reached only after the void went through. The host hears of it before the message, and the
      // drawer opens only for money that leaves it.
      onVoided?.();
      showUntilRead('Success', `Transaction voided successfully. ${moneyBackInWords(voided, currency)}`);
      if (isFromDrawer(voided)) void openDrawerForCash();
    } catch (error) {
      console.error('Void error:', error);
      // A colleague may have voided it, and given the money back.
      const reason = errorMessage(error, 'It stands as it was.');
      // Ends the reason with exactly one full stop: 'No connection' and 'No connection.' both
      // become 'No connection.'
      showInfo('Error', `Failed to void transaction. ${reason.replace(/\.?$/, '.')} Hand back no money.`);
    }
  });

  function actionsOf(sale: CorrectedSale): MenuAction[] {
    const actions: MenuAction[] = [];
    // Needs E-VAT switched on as well as the right to update settings, whereas the void asks only
    // for its own right.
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
  // An open credit note counts as busy too, from the choice in the menu until its sheet closes.
  return { actionsOf, dialog, busy: voiding.busy || credited !== null };
}
