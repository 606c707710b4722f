import { errorMessage } from '#lib/values.ts';
import { isRefusal } from '#services/cloud/api-error.ts';
import { StockRefusal } from '#services/inventory/stock-entry.ts';
import { showInfo } from '#ui/index.ts';

/** The cloud knows what a colleague has done meanwhile, such as withdrawn the goods, so its reason goes with `failure`. */
export function showSaveFailure(error: unknown, failure: string): void {
  if (error instanceof StockRefusal) {
    showInfo(error.title, error.message);
    return;
  }
  console.error(`[Warehouse] ${failure}`, error);
  showInfo('Error', isRefusal(error) ? `${failure.replace(/\.$/, '')}. ${errorMessage(error)}` : failure);
}
