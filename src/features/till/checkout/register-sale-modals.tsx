/*
 * Draws the dialogs around a sale on the register: payment, the cart's customer picker and the
 * receipt. It keeps no state, as the RegisterSale object says what is visible and receives the
 * callbacks. Payment reports to handlePaymentSuccess, and the receipt shows for as long as
 * completedTransaction is set.
 */
import { prefersDigitalReceiptDelivery } from '#services/printing/capabilities.ts';
import { PaymentCheckout, SaleCustomerPicker } from './payment-checkout.tsx';
import { ReceiptSheet } from './receipt/receipt-sheet.tsx';
import type { RegisterSale } from './use-register-sale.ts';

interface RegisterSaleModalsProps {
  sale: RegisterSale;
  /**
   * Concerns the cart's picker only. The payment dialog draws one of its own, which works on the
   * open checkout.
   */
  includeCustomerPicker?: boolean;
}

export function RegisterSaleModals({ sale, includeCustomerPicker = true }: RegisterSaleModalsProps) {
  // The receipt is mounted only with a transaction, because it reads the sale's metadata as soon
  // as it renders. The other two are told through visible.
  return (
    <>
      <PaymentCheckout
        visible={sale.showPaymentModal}
        onClose={sale.closePayment}
        onSuccess={sale.handlePaymentSuccess}
        amount={sale.total}
        currency={sale.currencyCode}
        metadata={sale.paymentMetadata}
        cartItems={sale.transactionItems}
        customer={sale.selectedCustomer}
        onCustomerChange={sale.setSelectedCustomer}
        needsNamedCustomer={sale.needsNamedCustomer}
        policy={sale.tenderPolicy}
        onLoadOnlinePayments={sale.loadOnlinePayments}
        initialMethod={sale.payOptions.initialMethod}
        typedAhead={sale.payOptions.typedAhead}
        tenderLocked={sale.payOptions.requireCash}
      />
      {includeCustomerPicker && (
        <SaleCustomerPicker
          visible={sale.showCustomerModal}
          onClose={() => sale.setShowCustomerModal(false)}
          onSelect={sale.chooseCartCustomer}
          storeId={sale.paymentMetadata.store_id}
          currencyCode={sale.currencyCode}
          currentCustomer={sale.selectedCustomer}
          excludeDefault={sale.needsNamedCustomer}
        />
      )}
      {sale.completedTransaction && (
        <ReceiptSheet
          transaction={sale.completedTransaction}
          currency={sale.currencyCode}
          onClose={sale.handleCloseReceipt}
          onPrint={sale.handlePrintReceipt}
          onSharePdf={sale.handleShareReceiptPdf}
          onAirPrint={sale.handleAirPrintReceipt}
          isPrinting={sale.isPrinting}
          digitalReceiptMode={prefersDigitalReceiptDelivery()}
        />
      )}
    </>
  );
}
