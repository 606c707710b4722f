// The line that was touched last: it is kept in sight, and the keys act on it.
import { create } from 'zustand';
import { clamp } from '#lib/values.ts';
import { groupCartItemsByProduct } from '#services/till/cart/line-view.ts';
import { stepCartLine } from '#services/till/cart/quantities.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';

/**
 * Null until a line is touched. The id can outlive its line, so read it through `currentLineOf`.
 */
export const useCurrentLineId = create<string | null>(() => null);

/**
 * Grouping can order lines differently from the cart's array, and moving must follow the grouped
 * order.
 */
const linesAsShown = (items: CartItem[]) => groupCartItemsByProduct(items).flatMap((group) => group.lines);

useCartStore.subscribe(({ items }, before) => {
  if (items === before.items) return;
  const quantities = new Map(before.items.map((line) => [line.id, line.quantity]));
  // A new line has no old quantity, so it counts as touched. If several changed, the last in the
  // array wins; a removal alone touches none.
  const touched = items.findLast((line) => line.quantity !== quantities.get(line.id));
  if (touched) useCurrentLineId.setState(touched.id, true);
});

/**
 * Falls back to the cart's last line when the id is null or its line is gone, so only an empty
 * cart gives undefined.
 */
export const currentLineOf = (items: CartItem[], id = useCurrentLineId.getState()): CartItem | undefined =>
  items.find((line) => line.id === id) ?? items.at(-1);

export function stepCurrentLine(direction: -1 | 1): void {
  const line = currentLineOf(useCartStore.getState().items);
  if (line) stepCartLine(line, direction);
}

export function moveCurrentLine(by: -1 | 1): void {
  const { items } = useCartStore.getState();
  const lines = linesAsShown(items);
  const currentId = currentLineOf(items)?.id;
  const index = lines.findIndex(({ id }) => id === currentId);
  // Stops at both ends: with 3 lines, index 2 moved by 1 stays 2. An empty cart has no line to
  // find and stores null.
  useCurrentLineId.setState(lines[clamp(index + by, 0, lines.length - 1)]?.id ?? null, true);
}
