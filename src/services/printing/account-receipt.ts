// The slip for money received on a customer's account.
import { getRow } from '#db/rows.ts';
import { formatCurrency, knownCurrency, wholeCents } from '#lib/money.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import { isPaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { entryNotes } from '#services/customers/account/ledger-view.ts';
import type { CreditTransaction, Customer } from '#services/customers/types.ts';
import { buildReceiptAppInfo, resolveReceiptPhone } from '#services/sales/receipt-data.ts';
import { prepareStorePrinter } from './setup-prompt.ts';
import { loadPrinterService } from './triggers.ts';

type StoreField = 'id' | 'name' | 'city' | 'address_line1' | 'phone' | 'email' | 'currency_code';

/**
 * The balance comes from the caller and is not worked out from the transaction here.
 */
interface AccountReceiptInput {
  customer: Pick<Customer, 'id' | 'name' | 'phone' | 'email' | 'is_default'>;
  creditTx: CreditTransaction;
  selectedStore?: Partial<Record<StoreField, string | null>> | null;
  currencyCode?: string;
  /** Above 0 is due, below 0 store credit. */
  balanceAfterCents: number;
}

/**
 * The words carry the sign, so the amount is printed without one: -1250 reads as store credit of
 * 1250 cents, 1250 as due.
 */
function balanceLine(cents: number, currency: string): string {
  const amount = formatCurrency(Math.abs(cents), currency);
  if (cents === 0) return `Account balance: ${amount}`;
  return cents > 0 ? `Due: ${amount}` : `Store credit: ${amount}`;
}

/**
 * Builds the slip without waiting for anything. The store's phone stays empty and the cashier's
 * name is left out, because both need a lookup; printCustomerAccountReceipt adds them.
 */
export function buildCustomerAccountReceiptData(input: AccountReceiptInput) {
  const { customer, creditTx, selectedStore: store, balanceAfterCents } = input;
  // The slip shows what was received, whatever sign the entry has: -5000 and 5000 both give 5000.
  const amount = Math.abs(wholeCents(creditTx.amount_cents));
  const currency = knownCurrency(firstText(store?.currency_code, input.currencyCode));
  // Money on account is no product, so one line with a fixed id stands for it. With a quantity of
  // 1, its unit price and subtotal are both the whole amount.
  const line = { product_id: 'account-credit-received', product_name: 'Account credit received', quantity: 1 };
  const items = [{ ...line, unit_price_cents: amount, subtotal_cents: amount }];
  const notes = entryNotes(creditTx);
  // Without notes the first entry is empty, and the filter below drops it, so no blank line is
  // printed.
  const footer = [notes && `Notes: ${notes}`, balanceLine(balanceAfterCents, currency), 'Thank you for your business!'];
  const { id, name, phone, email } = customer;
  // The amount appears as the line's subtotal, the transaction's total, the subtotal and the
  // total. These must stay equal, as the tax is 0. The payment method is the tender if that is a
  // known method, else the type, else cash. A time that cannot be read becomes the present time.
  const receiptData = {
    app: buildReceiptAppInfo(),
    receiptType: 'Account Receipt',
    store: {
      name: firstText(store?.name) ?? 'Tavo POS Store',
      location: firstText(store?.city, store?.address_line1) ?? '',
      phone: '',
      email: store?.email ?? '',
      currency_code: currency,
    },
    customer: { id, name, phone, email, isWalkIn: Boolean(customer.is_default) },
    transaction: {
      id: creditTx.id,
      store_id: creditTx.store_id,
      cashier_id: creditTx.recorded_by ?? 'cashier',
      transaction_date: parseTimeMs(creditTx.created_at) ?? nowMs(),
      tax_cents: 0,
      total_amount_cents: amount,
      // A cheque may still bounce: it must not be receipted as cash.
      payment_method: [creditTx.tender, creditTx.type].find(isPaymentMethod) ?? 'cash',
      status: 'completed',
      items,
      notes: creditTx.notes,
      customer_phone: phone || undefined,
      customer_email: email || undefined,
      metadata: {
        accountReceipt: true,
        creditTransactionType: creditTx.type,
        creditBalanceAfterCents: balanceAfterCents,
        cheque_details: creditTx.cheque_details,
      },
    },
    items,
    subtotal: amount,
    total: amount,
    tax: 0,
  };
  return { receiptData, customFooter: `${footer.filter(Boolean).join('\n')}\n` };
}

export async function printCustomerAccountReceipt(input: AccountReceiptInput) {
  const { receiptData, customFooter } = buildCustomerAccountReceiptData(input);
  // The data was built afresh by the call above, so this does not touch the caller's input.
  receiptData.store.phone = (await resolveReceiptPhone(input.selectedStore)) ?? '';
  const { recorded_by: cashierId } = input.creditTx;
  // An entry with no recorder skips the lookup, and personName gets null.
  const cashier = cashierId ? await getRow('users', cashierId) : null;
  const cashier_name = personName(cashier);
  // The printer is settled before the service is asked to print. Where there is none, printerId is
  // undefined.
  const { printer } = await prepareStorePrinter();
  const service = await loadPrinterService();
  const result = await service.printReceipt(
    { ...receiptData, transaction: { ...receiptData.transaction, cashier_name } },
    { customFooter, printerId: printer?.id, cutPaper: true },
  );
  // The service reports a failure in its result. Throwing here means that a caller who gets a
  // result knows the slip was printed.
  if (!result.success) throw new UserError(result.error || 'Failed to print receipt');
  return result;
}
