// Whoever was paid for an order, or handed it over, while another till called it off has to hear of it.
import { formatShortOrderReference } from '#lib/order-reference.ts';
import { showInfo } from '#platform/alerts.ts';
import { isCalledOff, readOrderRows } from '../fulfilment/order-rows.ts';

const refused = new Set<string>();

export const noteRefusedOrder = (saleId: string): void => void refused.add(saleId);

/** Call after a pull, which brings what has become of them. */
export async function tellOfCalledOffOrders(): Promise<void> {
  const saleIds = [...refused];
  refused.clear();
  for (const saleId of saleIds) {
    if (!isCalledOff(await readOrderRows(saleId))) continue;
    showInfo(
      `Order #${formatShortOrderReference(saleId)} was cancelled at another till`,
      'Any money taken for it here is now the customer’s store credit, and its goods count as back in stock. If the customer has the goods, ring them up again and pay with the store credit.',
    );
  }
}
