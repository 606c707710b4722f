import { newSyncUuid } from '#lib/ids.ts';
import type { BookingItem, BookingProduct } from '#services/sales/booking-edit/booking-service.ts';
import { formatSellQuantityValue, getMaxSellQuantity, getMinSellQuantity } from '#services/till/sell-quantity.ts';
import { parseSellQuantityInput, sellQuantityErrorMessage } from '#services/till/typed-quantity.ts';

export interface EditLine extends BookingProduct {
  id: string;
  /** As typed. */
  quantity: string;
  /** Null for a line that was added here. */
  originalQuantity: number | null;
}

export const bookedLine = (item: BookingItem): EditLine => ({
  ...item,
  quantity: formatSellQuantityValue(item.quantity),
  originalQuantity: item.quantity,
});

export function addedLine(product: BookingProduct): EditLine {
  const quantity = Math.min(Math.max(1, getMinSellQuantity(product)), getMaxSellQuantity(product) ?? Infinity);
  return { ...product, id: newSyncUuid(), quantity: formatSellQuantityValue(quantity), originalQuantity: null };
}

/** Throws what the user must read when the quantity can't be sold. */
export function toSavedItem(line: EditLine) {
  const parsed = parseSellQuantityInput(line.quantity, line);
  if (!parsed.ok) {
    const isFraction = parsed.error === 'whole_only';
    throw new Error(
      isFraction ? sellQuantityErrorMessage('whole_only') : `Enter a valid quantity for ${line.product_name}.`,
    );
  }
  const added = { product_id: line.product_id ?? undefined, selected_uom_id: line.selected_uom_id ?? undefined };
  return { id: line.id, quantity: parsed.quantity, ...(line.originalQuantity === null && added) };
}
