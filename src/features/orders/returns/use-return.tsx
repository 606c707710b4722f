import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { loadReturnableSale, type ReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { evaluateReturnEligibility } from '#services/sales/returns/snapshot.ts';
import { useAction } from '#ui/index.ts';
import { ReturnItemsModal } from './return-items-modal.tsx';

/** From "Return items" on any list of sales to the recorded return. Draw `dialog` somewhere. */
export function useReturn(currency: string) {
  const { can } = usePermission();
  const [sale, setSale] = useState<ReturnableSale | null>(null);

  async function open({ storeId, id }: SalesRecord): Promise<void> {
    const detail = await loadReturnableSale(storeId, id);
    if (!detail) return showInfo('Error', 'Could not load order details.');
    const { eligible, message } = evaluateReturnEligibility(detail);
    if (!eligible) return showInfo('Cannot Return', message);
    if (detail.items.some((item) => item.returnableQuantity > 0)) setSale(detail);
    else showInfo('Cannot Return', 'All items from this order have already been returned.');
  }

  const { run: start, busy } = useAction(async (order: SalesRecord) => {
    if (!can('orders', 'refund'))
      return showInfo('Permission needed', 'You do not have permission to process returns.');
    const { eligible, message } = evaluateReturnEligibility(order, { requireLines: false });
    if (!eligible) return showInfo('Cannot Return', message);
    const question = 'Do you want to return items from this order?';
    if (!(await confirm('Return Items', question, { confirmText: 'Yes, Return Items' }))) return;
    await open(order).catch((error) => {
      console.error('[OrdersScreen] Failed to load sale details for return:', error);
      showInfo('Error', 'Failed to load order details. Please try again.');
    });
  });

  const dialog = sale && <ReturnItemsModal sale={sale} currency={currency} onClose={() => setSale(null)} />;
  return { start, busy, dialog };
}
