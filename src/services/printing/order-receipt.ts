import { showInfo } from '#platform/alerts.ts';
import type { SalesDetail } from '#services/sales/records/types.ts';
import { getTransaction } from '#services/sales/transactions/stored-sale.ts';
import { printSaleReceipt } from './sale-receipt.ts';

/** The receipt of a stored sale once more, with the drawer shut. Tells the user how it went. */
export async function reprintOrderReceipt(order: SalesDetail): Promise<void> {
  const sale = await getTransaction(order.id);
  if (!sale) return showInfo('Error', 'No receipt data available for printing.');
  const receipt = {
    ...sale,
    transaction_date: sale.created_at,
    cashier_name: order.cashierName,
    customer_phone: order.customerPhone,
    total_amount_cents: sale.total_amount_cents ?? sale.total_cents,
    tax_breakdown: order.metadata?.tax_breakdown,
    payment_method: order.paymentMethod,
    payment_reference: sale.payment_ref,
    status: order.paymentStatus,
    metadata: { customer_name: order.customerName, ...order.metadata },
    items: sale.items.map((line) => ({ ...line, product_name: line.product_name ?? 'Item' })),
  };
  await printSaleReceipt(receipt, { reprint: true });
}
