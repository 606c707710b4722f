/*
 * Shows one entry of the return log as a sheet of labelled values, with a way to the sale it came
 * from. The entry and the currency come from the caller, which also decides when the sheet is
 * open, as nothing here holds state. Lines that do not apply to the entry evaluate to false within
 * the list.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { router } from '#platform/navigation.ts';
import { formatSalePaymentMethodLabel } from '#services/printing/receipt/payment-labels.ts';
import type { ReturnLogEntry } from '#services/sales/returns/return-log.ts';
import { Button, KeyValueList, Sheet } from '#ui/index.ts';
import { ORDER_RETURNS_ROUTE, orderReturnsFocusHref } from '../inventory-links.ts';
import { inventoryReturnsLogUnitsLabel, saleNumberOf } from './returns-model.ts';
import { Outcome } from './returns-tables.tsx';

interface ReturnSheetProps {
  entry: ReturnLogEntry;
  currency: string;
  onClose(): void;
}

export function ReturnSheet({ entry, currency, onClose }: ReturnSheetProps) {
  const { can } = usePermission();
  // Needs both a linked sale and the right to open the route; without either, the footer has no
  // button.
  const maySeeSale = entry.originalTransactionId && mayOpen(ORDER_RETURNS_ROUTE, can);
  // Closes the sheet before leaving, so it is not still open when the user comes back.
  function openSale(): void {
    onClose();
    router.push(orderReturnsFocusHref(entry.originalTransactionId));
  }
  // The payment method is left out when the return did nothing but clear debt. Refund 0 with 500
  // cleared shows just the cleared debt; refund 300 with 200 cleared shows both; refund 0 with 0
  // cleared still names the method.
  return (
    <Sheet
      visible
      title={entry.customerName ?? 'Walk-in customer return'}
      subtitle={formatStoreDateTime(entry.createdAt)}
      onClose={onClose}
      footer={maySeeSale && <Button variant="secondary" title="Open the sale" onPress={openSale} />}
    >
      <KeyValueList
        items={[
          { label: 'Refund', value: formatCurrency(entry.refundAmountCents, currency), strong: true },
          (entry.refundAmountCents > 0 || entry.clearedDebtCents === 0) && {
            label: 'Refunded by',
            value: formatSalePaymentMethodLabel(entry.refundMethod),
          },
          entry.clearedDebtCents > 0 && {
            label: 'No longer owed',
            value: formatCurrency(entry.clearedDebtCents, currency),
          },
          { label: 'Products', value: entry.productsLabel || '—' },
          { label: 'Goods', value: inventoryReturnsLogUnitsLabel(entry) },
          { label: 'Outcome', value: <Outcome of={entry} /> },
          { label: 'Reason', value: entry.reason },
          { label: 'Sale', value: saleNumberOf(entry), mono: true },
          entry.hasPendingSync && { label: 'Sync', value: 'Pending sync', tone: 'warning' },
        ]}
      />
    </Sheet>
  );
}
