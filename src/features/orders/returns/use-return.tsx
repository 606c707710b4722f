import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import type { SaleMoney } from '#lib/trade/money-back.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { readSaleMoney } from '#services/sales/money-back/read-sale-money.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { loadReturnableSale, quoteBasisOf, type ReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { evaluateReturnEligibility } from '#services/sales/returns/snapshot.ts';
import { useAction } from '#ui/index.ts';
import { ReturnItemsModal } from './return-items-modal.tsx';

interface SaleToReturn {
  sale: ReturnableSale;
  money: SaleMoney;
}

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
    const sale = await loadReturnableSale(storeId, id);
    if (!sale) return refuse('Could not load order details.', 'Error');
    const money = await readSaleMoney(id);
    const { eligible, message } = evaluateReturnEligibility(quoteBasisOf(sale, money).sale);
    if (!eligible) return refuse(message);
    if (sale.items.some((item) => item.returnableQuantity > 0)) return { sale, money };
    return refuse('All items from this order have already been returned.');
  }

  const { run: start, busy } = useAction(async (order: SalesRecord) => {
    if (!can('orders', 'refund'))
      return showInfo('Permission needed', 'You do not have permission to process returns.');
    const toReturn = await load(order).catch((error) => {
      console.error('[OrdersScreen] Failed to load sale details for return:', error);
      return refuse('Failed to load order details. Please try again.', 'Error');
    });
    const question = 'Do you want to return items from this order?';
    if (toReturn && (await confirm('Return Items', question, { confirmText: 'Yes, Return Items' })))
      setChosen(toReturn);
  });

  const dialog = chosen && <ReturnItemsModal {...chosen} currency={currency} onClose={() => setChosen(null)} />;
  return { start, busy, dialog };
}
