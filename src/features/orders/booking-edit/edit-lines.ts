/*
 * Makes editable lines from booked items or newly picked products, and turns them back into what
 * is saved. Whether originalQuantity is null tells the two kinds apart all the way through.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { isWholeQuantity } from '#lib/quantity.ts';
import {
  getMaxSellQuantity,
  getMinSellQuantity,
  isPosFractionalQuantitySupported,
} from '#lib/trade/goods/sell-quantity.ts';
import { exactUnitCents } from '#lib/trade/money/product-prices.ts';
import { UserError } from '#lib/user-error.ts';
import type { BookingItem, BookingProduct } from '#services/sales/booking-edit/booking-service.ts';
import { WHOLE_UNIT_QUANTITY_MESSAGE } from '#services/till/typed-quantity.ts';

export interface EditLine extends BookingProduct {
  id: string;
  /** Null while none is typed. */
  quantity: number | null;
  /** Null for a line that was added here. */
  originalQuantity: number | null;
}

/**
 * The new unit price must come after the spread, or the item's own price would overwrite it.
 */
export const bookedLine = (item: BookingItem): EditLine => ({
  ...item,
  unit_price_cents: exactUnitCents(item.unit_price_cents, item.quantity, item.subtotal_cents),
  originalQuantity: item.quantity,
});

export function addedLine(product: BookingProduct): EditLine {
  // Starts at 1, raised to the least that can be sold and then capped by the most, so the cap
  // wins: a minimum of 6 with a maximum of 4 gives 4. No maximum means no cap.
  const quantity = Math.min(Math.max(1, getMinSellQuantity(product)), getMaxSellQuantity(product) ?? Infinity);
  return { ...product, id: newSyncUuid(), quantity, originalQuantity: null };
}

/** Throws what the user must read when the quantity can't be sold. */
export function toSavedItem(line: EditLine) {
  const { quantity } = line;
  // Refuses 0 as well as null.
  if (!quantity) throw new UserError(`Enter a valid quantity for ${line.product_name}.`);
  if (!isPosFractionalQuantitySupported(line) && !isWholeQuantity(quantity))
    throw new UserError(WHOLE_UNIT_QUANTITY_MESSAGE);
  // Only an added line names its product and unit. For a booked one the spread of false adds
  // nothing, so just id and quantity are sent.
  const added = { product_id: line.product_id ?? undefined, selected_uom_id: line.selected_uom_id ?? undefined };
  return { id: line.id, quantity, ...(line.originalQuantity === null && added) };
}
