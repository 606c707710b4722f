/*
 * Takes a payment for one report order, from the form to the toast and the receipt. `save` gets
 * the form's input and either hands it straight to `record` or parks it in `pending`, which hides
 * the form and brings up the allocation screen; confirming there calls `record` with the chosen
 * lines. `record` checks what the customer was told, writes through `collectTicketPayment` and
 * closes the form only once a result is back. Errors from both ways in end in `tellFailure`.
 */
import { useState } from 'react';
import { printAccountReceipt } from '#features/customers/account/account-paper.ts';
import { PaymentAllocationPickScreen } from '#features/customers/payments/allocation-pick-screen.tsx';
import {
  RecordSalePaymentModal,
  type SalePaymentInput,
} from '#features/customers/payments/record-sale-payment-modal.tsx';
import { useAccountAsTold } from '#features/customers/payments/use-account-as-told.ts';
import { recordAsked } from '#features/orders/asked-sum.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { CreditTransaction } from '#services/customers/types.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { accountDueCents, collectableCents, collectTicketPayment } from '#services/reports/orders/collect-payment.ts';
import { referenceOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { resolveDefaultAllocationLines } from '#services/sales/allocations/debt-lines.ts';
import { type AllocationLine, sumLines } from '#services/sales/allocations/lines.ts';
import { isMarketplaceChannel } from '#services/sales/fulfillment/delivery/handover.ts';
import { resolveStoreLedgerEnabled } from '#services/sales/payments/policy/policy.ts';
import { useAuthStore } from '#state/auth-store.ts';

/**
 * Reads the customer by the entry's id, because the receipt is printed from the customer and the
 * entry together. It runs after the payment is recorded, so a customer who cannot be had costs
 * only the paper and gives a warning toast.
 */
async function printReceiptOf(entry: CreditTransaction): Promise<void> {
  const read = () => getCustomerById(entry.customer_id);
  const customer = await attempt('[OrderReportScreen] Failed to print account receipt', read);
  if (customer) await printAccountReceipt(customer, entry);
  else showWarningToast('Failed to print receipt');
}

/**
 * Last stop for errors of `save` and `record`. It does not call `onClose`, so an error thrown
 * before the form was closed leaves it up for another try.
 */
function tellFailure(error: unknown): void {
  console.error('[OrderReportScreen] Failed to settle payment', error);
  showWarningToast(errorMessage(error, 'Failed to record payment. Please try again.'));
}

/** From the payment form to the toast. It is open while it is mounted. */
export function CollectPayment(props: { ticket: OrderTicket; currency: string; onClose(): void }) {
  const { ticket, currency, onClose } = props;
  const { storeId, customerId } = ticket;
  const recordedBy = useAuthStore((auth) => auth.user?.id ?? null);
  const countryCode = useAuthStore((auth) => auth.selectedStore?.country_code);
  // An empty list until the query has answered, so the filter below can run on the first render.
  const methods = useLocalQuery((db) => resolveStoreLedgerEnabled(storeId, db), [storeId], { once: true }).data ?? [];
  const account = useLocalQuery((db) => accountDueCents(ticket, db), [ticket.id]);
  // The form's input while its allocation is being chosen. Null means that the form itself is
  // showing.
  const [pending, setPending] = useState<SalePaymentInput | null>(null);
  const isOnAccount = ticket.paymentMethod === 'on_account';
  const network = useNetworkStatus();
  const isAsTold = useAccountAsTold(isOnAccount ? customerId : null, currency);
  // Any other sale is closed by its payment, so the money must be there.
  const atOnce = isMarketplaceChannel(ticket.saleChannel) ? [] : methods.filter((id) => !CLEARS_LATER.includes(id));
  const money = (cents: number) => formatCurrency(cents, currency);

  // The customer counts what they were told when the form opened, and a colleague may change the order meanwhile.
  const owedCents = collectableCents(ticket);
  // useState takes its argument on the first render only, so this stays at the opening sum while
  // `owedCents` follows the ticket.
  const [openedCents] = useState(owedCents);

  // The order of steps matters: the check of what was told comes before any write, and closing,
  // toast, drawer and receipt come after it. A refusal at the check returns with the form still
  // open.
  async function record(input: SalePaymentInput, allocationLines?: AllocationLine[]): Promise<void> {
    if (!(await isAsTold(ticket.customerName ?? 'The customer'))) return;
    const payment = { ...input, allocationLines, recordedBy };
    // A part payment is below both sums. Opened at 5000 and now owing 4000, a payment of 3000 is a
    // part, but 4500 is not, though it is less than the customer was first told.
    const isPart = input.amountCents < Math.min(openedCents, owedCents);
    // Caps the sum at the larger of the two: with 5000 at opening and 4000 now, an input of 6000
    // is asked as 5000 and one of 4500 stays 4500.
    const askedCents = Math.min(input.amountCents, Math.max(openedCents, owedCents));
    // Payments on account and part payments go straight to the service. The others pass through
    // `recordAsked`, whose callback adds its `sums` to the payment before the same service call.
    const done =
      isOnAccount || isPart
        ? await collectTicketPayment(ticket, payment, currency)
        : await recordAsked(askedCents, currency, (sums) =>
            collectTicketPayment(ticket, { ...payment, sums }, currency),
          );
    // No result means that nothing more is to be done here: the form stays open, with no toast and
    // no receipt.
    if (!done) return;
    onClose();
    showSuccessToast(done.message);
    // Not awaited, so the receipt does not wait for the drawer.
    if (input.tender === 'cash') void openDrawerForCash();
    // Needs both the wish to print and a credit transaction in the result, since the receipt is
    // built from that entry.
    if (input.print && done.creditTransaction) await printReceiptOf(done.creditTransaction);
  }

  // Only a sale on account with a known customer can be spread over several debts. Any other
  // payment is recorded without allocation lines.
  async function save(input: SalePaymentInput): Promise<void> {
    if (!isOnAccount || !customerId) return record(input);
    // Asks for the connection at the moment of saving. Online, the user picks the lines on the
    // next screen; offline, the default lines for this amount are worked out and recorded at once.
    if (await isOnline()) setPending(input);
    else await record(input, await resolveDefaultAllocationLines(storeId, customerId, input.amountCents));
  }

  // Splits the payment for the confirm text. If 10000 is paid and the lines for this order add up
  // to 6000, it names 6000 for the order and 4000 for the rest of the account; when all of it goes
  // to the order, the second half is left out.
  function describe({ amountCents }: SalePaymentInput, lines: AllocationLine[]): string {
    const own = sumLines(lines.filter(({ saleId }) => saleId === ticket.id));
    const rest = amountCents > own ? `, ${money(amountCents - own)} to the rest of the account` : '';
    return `${money(own)} goes to order ${referenceOf(ticket)}${rest}.`;
  }

  // The form stays mounted and is only made invisible while `pending` is set, so going back shows
  // the same form again and not a new one.
  return (
    <>
      <RecordSalePaymentModal
        visible={!pending}
        storeId={storeId}
        countryCode={countryCode}
        onClose={onClose}
        saleId={ticket.id}
        customerId={customerId ?? undefined}
        customerName={ticket.customerName}
        customerPhone={ticket.customerPhone}
        outstandingCents={collectableCents(ticket)}
        accountDueCents={account.data}
        loading={account.loading}
        currencyCode={currency}
        methods={isOnAccount ? methods : atOnce}
        isFirstStep={isOnAccount && Boolean(customerId) && network.isOnline}
        onSave={(input) => save(input).catch(tellFailure)}
        onMomoPaid={(cents) => {
          // This payment does not pass through `record`: only the closing and the toast are left
          // to do here.
          onClose();
          showSuccessToast(`Payment of ${money(cents)} recorded`);
        }}
      />
      {pending && customerId && (
        <PaymentAllocationPickScreen
          storeId={storeId}
          customerId={customerId}
          currencyCode={currency}
          paymentCents={pending.amountCents}
          clearsLater={CLEARS_LATER.includes(pending.tender)}
          firstSaleId={ticket.id}
          describe={(lines) => describe(pending, lines)}
          onConfirm={(lines) => record(pending, lines).catch(tellFailure)}
          onBack={() => setPending(null)}
        />
      )}
    </>
  );
}
