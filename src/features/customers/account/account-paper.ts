/*
 * Reads a customer's account and turns it into a CSV download or a printed receipt. readHistory
 * gathers rows, order numbers and balance, and the export builds its file from that result. Export
 * and printing turn their failures into toasts, whereas readHistory lets errors through to its
 * caller.
 */
import type { LocalDb } from '#db/types.ts';
// What of an account leaves the screen: a receipt, the history as a file, the way to an order.
import { errorMessage } from '#lib/values.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { router } from '#platform/navigation.ts';
import {
  buildCustomerCreditHistoryCsv,
  creditHistoryDownloadFileName,
} from '#services/customers/account/history-csv.ts';
import { resolveCreditOrderId } from '#services/customers/account/ledger-view.ts';
import { withChequesToGiveBack } from '#services/customers/cheques/queue.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { getCreditHistory } from '#services/customers/ledger/ledger.ts';
import { listUseCreditHistoryGroups } from '#services/customers/ledger/use-credit-history.ts';
import type { CreditTransaction, Customer } from '#services/customers/types.ts';
import { printCustomerAccountReceipt } from '#services/printing/account-receipt.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { runPrintOrOfferSetup } from '#services/printing/setup-prompt.ts';
import { readOrderNumbers } from '#services/sales/transactions/stored-sale.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { showErrorToast, showWarningToast } from '#ui/index.ts';

/** With the balance that the rows lead to: read later, it would be ahead of them or behind. */
export async function readHistory(customerId: string, db?: LocalDb) {
  // None of these needs another's result, so they run together. The later steps do wait: order
  // numbers are looked up for the list as it stands after the cheque step.
  const [customer, rows, useCreditGroups] = await Promise.all([
    getCustomerById(customerId, db),
    getCreditHistory(customerId, null, db),
    listUseCreditHistoryGroups(customerId, db),
  ]);
  // Deleted rows go first, so that neither the cheque step nor the order numbers take them into
  // account.
  const standing = rows.filter((row) => !row.deleted_at);
  const transactions = await withChequesToGiveBack(customerId, standing, db);
  // A row that resolves to no order adds an empty list, which flatMap drops, so no missing id is
  // looked up.
  const numberOf = await readOrderNumbers(
    transactions.flatMap((row) => resolveCreditOrderId(row) ?? []),
    db,
  );
  // A customer who is not found gives a balance of 0 instead of an error.
  return { transactions, useCreditGroups, numberOf, balanceCents: customer?.credit_balance_cents ?? 0 };
}

/**
 * Reading, building and downloading share one catch: a failure at any step shows a toast, and the
 * promise still resolves.
 */
export async function exportCreditHistory({ id, name, credit_balance_cents }: Customer): Promise<void> {
  try {
    const account = { customerId: id, customerName: name, creditBalanceCents: credit_balance_cents };
    const csv = buildCustomerCreditHistoryCsv({ ...account, ...(await readHistory(id)) });
    downloadTextFileInBrowser(creditHistoryDownloadFileName(name, id), csv);
  } catch (error) {
    showErrorToast(errorMessage(error, 'Could not export the credit history'));
  }
}

/**
 * The default balance is right only if `customer` was read after the transaction. A caller holding
 * an older one must pass the balance, as AccountPayment does.
 */
export function printAccountReceipt(
  customer: Customer,
  creditTx: CreditTransaction,
  balanceAfterCents = customer.credit_balance_cents,
): Promise<void> {
  // Read at the moment of printing; a hook could not be used in a plain function.
  const { selectedStore } = useAuthStore.getState();
  return runPrintOrOfferSetup(
    () =>
      printCustomerAccountReceipt({ customer, creditTx, selectedStore, balanceAfterCents }).then(
        showPrintResultFeedback,
      ),
    (error) => showWarningToast(errorMessage(error, 'Failed to print receipt')),
  );
}

/**
 * Pushed, not replaced, so going back returns to the page it was opened from.
 */
export const viewOrder = (saleId: string): void =>
  router.push({ pathname: '/(tabs)/order-history-report', params: { saleId } });
