/*
 * Takes a sale from a button press to an open return dialog. The steps run in order: permission,
 * loading, the user's confirmation, then storing the loaded sale, which makes the dialog appear.
 * Any step that fails tells the user why and leaves the dialog closed.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { loadSaleToReturn, type SaleToReturn } from '#services/sales/returns/returned-so-far.ts';
import { useAction } from '#ui/index.ts';
import { ReturnItemsModal } from './return-items-modal.tsx';

/**
 * Returns null so that a caller can show the message and give up in one expression.
 */
function refuse(message: string, title = 'Cannot Return'): null {
  showInfo(title, message);
  return null;
}

/** From "Return items" on any list of sales to the recorded return. Draw `dialog` somewhere. */
export function useReturn(currency: string) {
  const { can } = usePermission();
  const [chosen, setChosen] = useState<SaleToReturn | null>(null);

  /** Null once the user has read why not. */
  async function load({ storeId, id }: SalesRecord): Promise<SaleToReturn | null> {
    const toReturn = await loadSaleToReturn(storeId, id);
    if (!toReturn) return refuse('Could not load order details.', 'Error');
    return toReturn.refusal ? refuse(toReturn.refusal) : toReturn;
  }

  const { run: start, busy } = useAction(async (order: SalesRecord) => {
    if (!can('orders', 'refund'))
      return showInfo('Permission needed', 'You do not have permission to process returns.');
    // A thrown error becomes null here, just like a refusal, so the single check on toReturn below
    // covers both and no question is asked.
    const toReturn = await load(order).catch((error) => {
      console.error('[OrdersScreen] Failed to load sale details for return:', error);
      return refuse('Failed to load order details. Please try again.', 'Error');
    });
    const question = 'Do you want to return items from this order? You choose which ones next.';
    if (toReturn && (await confirm('Return Items', question, { confirmText: 'Yes, Return Items' })))
      setChosen(toReturn);
  });

  // The modal is mounted only while a sale is chosen, so closing it also drops whatever was
  // entered in it.
  const dialog = chosen && <ReturnItemsModal chosen={chosen} currency={currency} onClose={() => setChosen(null)} />;
  return { start, busy, dialog };
}
