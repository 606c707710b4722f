// Compiled by the check and never run: each of these mistakes must stay an error.
import { type Payment, send } from './payment.ts';

declare const payment: Payment;
declare const sometimes: boolean;
const cheque = { method: 'cheque', amount: 0, receipt: {} } as const;

void send(payment, { ...cheque, keys: { applyStoreCredit: true } });
// @ts-expect-error misspelt
void send(payment, { ...cheque, keys: { applyStoreCredits: true } });
// @ts-expect-error misspelt inside a spread
void send(payment, { ...cheque, keys: { applyStoreCredit: true, ...(sometimes && { creditAplied: 1 }) } });
// @ts-expect-error another tender's key
void send(payment, { ...cheque, keys: { applyStoreCredit: true, debtCleared: 1 } });
// @ts-expect-error cash without its amounts
void send(payment, { method: 'cash', amount: 0, keys: {}, receipt: {} });
// @ts-expect-error misspelt on the receipt
void send(payment, { ...cheque, keys: { applyStoreCredit: true }, receipt: { creditApplied: 1, chnage: 1 } });
