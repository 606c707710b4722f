// Whoever packed an order, handed it over or was paid for it while another till changed it or called it off has to hear
// of it.
import { sharedDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { formatShortOrderReference } from '#lib/order-reference.ts';
import { showInfo } from '#platform/alerts.ts';
import { isCalledOff, readOrderRows } from './order-rows.ts';

const refused = new Set<string>();

/** With the goods that were packed for them. */
const packed = new Map<string, string>();

async function goodsOf(saleId: string, db: LocalDb): Promise<string> {
  const sql = 'SELECT id, quantity FROM transaction_items WHERE transaction_id = ? AND deleted_at IS NULL ORDER BY id';
  return JSON.stringify(await db.all(sql, [saleId]));
}

export const noteRefusedOrder = (saleId: string): void => void refused.add(saleId);

/** Call before the pull: until an order has gone up, its rows stay as they were packed. */
export async function notePackedOrder(saleId: string, db: LocalDb): Promise<void> {
  packed.set(saleId, await goodsOf(saleId, db));
}

/** Call after a pull, which brings what has become of them. */
export async function tellOfOvertakenOrders(): Promise<void> {
  const [refusedIds, packedOrders] = [[...refused], [...packed]];
  refused.clear();
  packed.clear();
  for (const saleId of refusedIds) {
    if (!isCalledOff(await readOrderRows(saleId))) continue;
    showInfo(
      `Order #${formatShortOrderReference(saleId)} was cancelled at another till`,
      'Any money taken for it here is now the customer’s store credit, and its goods count as back in stock. If the customer has the goods, ring them up again and pay with the store credit.',
    );
  }
  for (const [saleId, goods] of packedOrders) {
    if (goods === (await goodsOf(saleId, sharedDb)) || isCalledOff(await readOrderRows(saleId))) continue;
    showInfo(
      `Order #${formatShortOrderReference(saleId)} was changed at another till`,
      'It was packed here as it stood before. The bill and the stock follow the change, so compare the goods with the order. Add what is missing. Put back what is too much, or ring it up if the customer has it.',
    );
  }
}
