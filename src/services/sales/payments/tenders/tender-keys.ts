// What each tender adds to a sale's metadata. All amounts are cents. The names are stored and sent as they stand.
import type { ChequeInput } from '../types.ts';

/** Asks the service to spend the customer's store credit first; it works out how much. */
type CreditChoice = { applyStoreCredit: boolean };

export type CashKeys = {
  amountReceived: number;
  change: number;
  /** Store credit that the cashier has counted on. The sale is refused if the customer no longer holds it. */
  creditApplied: number;
  /** Of a part payment the debt that remains, else the change that stays on the account. */
  newCredit: number;
  debtCleared: number;
  changeToCredit: boolean;
  isPartial: boolean;
  originalTotal: number;
  fulfillmentStatus?: 'delivered';
  fulfillment_status?: 'delivered';
};

/** The cash that was taken before a cheque for the balance. */
export type CashPartKeys = {
  splitCashReceivedCents: number;
  amountReceived: number;
  creditApplied: number;
  isPartial: true;
};

/** There is no cheque where store credit covers the sale. */
export type ChequeKeys = CreditChoice & { chequeDetails?: ChequeInput } & Partial<CashPartKeys>;

export type OnAccountKeys = CreditChoice & { isOnAccount: true };

export type CodKeys = CreditChoice & {
  isCoD: true;
  fulfillmentMode: 'deliver_later';
  fulfillment_mode: 'deliver_later';
};

export type GatewayKeys = {
  applyStoreCredit?: boolean;
  /** Store credit covers the sale, so the gateway is not asked. */
  settleWithStoreCredit?: true;
  /** The gateway has collected what store credit left, under `payment_ref`. */
  recordTenderRemainder?: true;
  payment_ref?: string;
  charge_proof?: string;
  /** The store credit that the charge counted on. */
  creditApplied?: number;
  customerEmail?: string;
};

export interface TenderKeys {
  cash: CashKeys;
  cheque: ChequeKeys;
  on_account: OnAccountKeys;
  cod: CodKeys;
  card: GatewayKeys;
  mobile_money: GatewayKeys;
}

type KeyOfAny<Keys> = Keys extends unknown ? keyof Keys : never;

/** As the service reads them: the names are checked here, the values there, since a stored request may hold anything. */
export type GivenTenderKeys = { [Key in KeyOfAny<TenderKeys[keyof TenderKeys]>]?: unknown };
