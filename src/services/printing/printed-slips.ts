// Which slips this device has put on paper, so that the next one of them says that it is a copy.
import { parseJson } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { isFiscalStamped, isSimulatorMode } from '#services/sales/fiscal/evat-view.ts';
import type { ReceiptData, ReceiptOptions } from './receipt/types.ts';

const KEY = 'printing:printed_slips';
const MOST = 500;

/**
 * A slip with its stamp, or of a sale that has been cancelled since, is not the one that the customer has. The
 * simulator's stamp was on that one already.
 */
export function slipName(receipt: ReceiptData, options: ReceiptOptions): string {
  const stamp = options.fiscal ?? receipt.fiscal;
  const isOwnSlip = isFiscalStamped(stamp) && !isSimulatorMode(stamp, options.fiscalMode);
  return [receipt.transaction.id, receipt.receiptType, isOwnSlip && stamp?.id].filter(Boolean).join(':');
}

function printed(): unknown[] {
  const stored = parseJson(keyValueStorage.getItem(KEY));
  return Array.isArray(stored) ? stored : [];
}

export const wasSlipPrinted = (name: string): boolean => printed().includes(name);

export function noteSlipPrinted(name: string): void {
  const others = printed().filter((other) => other !== name);
  keyValueStorage.setItem(KEY, JSON.stringify([...others, name].slice(-MOST)));
}
