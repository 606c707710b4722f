// The one way in which the till takes money. No tender throws: a refusal is a result with the cashier's text.

import { isStorageTrouble } from '#db/storage-trouble.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';
import {
  type ClearsLaterId,
  isPaymentMethod,
  METHOD_NAMES,
  PAID_LATER,
  type PaymentMethodId,
} from '#lib/trade/money/payment-methods.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { currentUserLacks } from '#services/auth/permissions/access.ts';
import { describePermission } from '#services/auth/permissions/permission-wording.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { getOfflineSalesBlockMessage, isOfflineSalesBlocked } from '#services/auth/session/offline-read-only.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';
import { useCartStore } from '#state/cart-store.ts';
import { SaleIdTakenError } from '../transactions/record-sale.ts';
import { initiateDirectReceive, settleSaleWithCash, verifyMomoRegistration } from './online/direct-receive.ts';
import * as escrow from './online/escrow.ts';
import {
  failed,
  processCardPayment,
  processMobileMoneyPayment,
  resolveVerifyOutcome,
  verifyPayment,
} from './online/gateway.ts';
import { TENDERS, UNAVAILABLE_LINES_MESSAGE } from './policy/methods.ts';
import * as online from './policy/online-methods.ts';
import { resolveStoreLedgerEnabled } from './policy/policy.ts';
import { checkoutStoreId } from './tenders/checkout-context.ts';
import { recordChequeTenderForExistingSale } from './tenders/ledger-entries.ts';
import { persistSale, type TenderRule } from './tenders/persist-sale.ts';
import type { GivenTenderKeys } from './tenders/tender-keys.ts';
import {
  PAID_BY_STORE_CREDIT,
  settleByStoreCredit,
  settleInCash,
  settleOnAccount,
  settleOnceCleared,
  settleOnDelivery,
  settleRemainder,
} from './tenders/tenders.ts';
import type { PaymentRequest, PaymentResult } from './types.ts';

/**
 * What sets one tender apart from another. take hands the whole of it to persistSale as the rule
 * for settling, and uses the remaining fields to word its answer.
 */
interface Handling extends TenderRule {
  status: 'completed' | 'pending';
  message: string;
  /**
   * The log line goes to the console. The fallback is for refusals and for thrown values that are
   * no Error; any other Error gets NOT_SAVED in its place.
   */
  failure: [logLine: string, fallback: string];
  /** Throws before anything is written. */
  precheck?(request: PaymentRequest): Promise<void>;
  /** Reports what was really taken, where store credit makes that less than the request's amount. */
  reportsReceived?: boolean;
}

const NEEDS_INTERNET = 'No internet connection. Card and Mobile Money payments require internet.';
const COD_NEEDS_INTERNET = 'No internet connection. A cash-on-delivery order can be booked once there is one.';

/** What clears later is allowed for sales where it is allowed for debts. */
const assertAllowed = (method: ClearsLaterId) => async (request: PaymentRequest) => {
  const storeId = checkoutStoreId(request);
  // A request without a store allows nothing, so it is refused here like a method that is switched
  // off.
  const allowed = storeId ? await resolveStoreLedgerEnabled(storeId) : [];
  if (!allowed.includes(method)) throw new UserError(`${METHOD_NAMES[method]} is not enabled for this store.`);
};

const CASH: Handling = {
  method: 'cash',
  settle: settleInCash,
  incomplete: 'Cannot persist cash sale: incomplete checkout metadata',
  status: 'completed',
  message: 'Cash payment successful',
  failure: ['Cash payment error:', 'Cash payment failed'],
};

const ON_ACCOUNT: Handling = {
  method: 'on_account',
  settle: settleOnAccount,
  status: 'pending',
  message: 'Sale charged to Customer account.',
  failure: ['On account payment error:', 'On account sale failed'],
};

/**
 * Completed means that the cheque has been taken, not that the debt is gone: the customer's
 * balance still holds the amount until it clears.
 */
const CHEQUE: Handling = {
  method: 'cheque',
  precheck: assertAllowed('cheque'),
  settle: (sale) => settleOnceCleared(sale, 'cheque'),
  incomplete: 'Could not save the cheque sale: sale details are incomplete. Nothing was recorded.',
  status: 'completed',
  message: 'Cheque recorded. Due stays until the cheque clears.',
  failure: ['Cheque payment error:', 'Cheque sale failed'],
};

/**
 * Also used by persistCodSale, which hands it straight to persistSale, so that status, message and
 * failure play no part there.
 */
const COD: Handling = {
  method: 'cod',
  settle: settleOnDelivery,
  status: 'pending',
  message: 'CoD order created. Payment pending.',
  failure: ['COD payment error:', 'COD order creation failed'],
};

type TakePayment = (request: PaymentRequest) => Promise<PaymentResult>;

const taking =
  (handling: Handling): TakePayment =>
  (request) =>
    take(request, handling);

/**
 * The Record type makes the compiler ask for an entry as soon as a payment method is added. Card
 * and mobile money do not pass through take, so they have to turn their own failures into results.
 */
const WAYS: Record<PaymentMethodId, TakePayment> = {
  cash: taking(CASH),
  on_account: taking(ON_ACCOUNT),
  cheque: taking(CHEQUE),
  cod: taking(COD),
  card: processCardPayment,
  mobile_money: processMobileMoneyPayment,
};

/**
 * Cash on delivery is ruled out by name, whatever its entry in TENDERS says, because its order can
 * only be booked with a connection.
 */
const worksOffline = (method: PaymentMethodId): boolean => method !== 'cod' && !TENDERS[method].requiresOnline;

/** A sale that is paid can't stand as on account or cash on delivery. */
const paidMethod = (method: PaymentMethodId, fallback: PaymentMethodId): PaymentMethodId =>
  PAID_LATER.includes(method) ? fallback : method;

/**
 * Made for each request, since the sale keeps the tender that was chosen unless that one is paid
 * later: card stays card, on account becomes cash.
 */
const storeCredit = (method: PaymentMethodId): Handling => ({
  method: paidMethod(method, 'cash'),
  settle: settleByStoreCredit,
  reportsReceived: true,
  status: 'completed',
  message: PAID_BY_STORE_CREDIT,
  failure: ['Store credit sale error:', 'Store credit sale failed'],
});

/**
 * Differs from store credit in its fallback: a method that is paid later is recorded as card here,
 * not as cash.
 */
const remainder = (method: PaymentMethodId): Handling => ({
  method: paidMethod(method, 'card'),
  settle: settleRemainder,
  reportsReceived: true,
  status: 'completed',
  message: 'Payment recorded',
  failure: ['Tender remainder sale error:', 'Could not record the sale'],
});

/** A save that broke off may have gone through: the next press finds it then, and records no second one. */
const NOT_SAVED = 'This sale could not be saved on this device. Try again: it is recorded only once.';

const NO_ROOM = 'This device’s storage is full. Pause this sale, then free up space.';

/**
 * Runs a tender from its precheck to the cashier's text. Everything that may throw stands inside
 * the try, so the caller gets a result either way.
 */
async function take(request: PaymentRequest, handling: Handling): Promise<PaymentResult> {
  // Protection against a second record hangs on this id. A caller that may ask again has to send
  // the same saleId, as a fresh one makes a new sale.
  const transactionId = request.saleId ?? newSyncUuid();
  try {
    await handling.precheck?.(request);
    // Gives back nothing where this sale had been saved before. The answer is then still a
    // success, built from the request and the handling, and marked wasRecorded.
    const settlement = await persistSale(transactionId, request, handling);
    const amount = handling.reportsReceived && settlement ? settlement.amountReceivedCents : request.amount;
    return {
      success: true,
      status: handling.status,
      transactionId,
      message: settlement?.message ?? handling.message,
      data: { amount, currency: request.currency, method: handling.method, timestamp: nowMs() },
      ...(!settlement && { wasRecorded: true }),
    };
  } catch (error) {
    const [logLine, fallback] = handling.failure;
    console.error(logLine, error);
    // Tested ahead of the general cases because this refusal too must carry wasRecorded, which
    // tells the caller that the id already has a sale.
    if (error instanceof SaleIdTakenError) return { ...failed(error.message), wasRecorded: true };
    // A UserError is a refusal with wording for the cashier. Any other Error means that saving
    // itself broke, and then the cashier should learn that trying again is harmless.
    const isDeviceFault = error instanceof Error && !(error instanceof UserError);
    if (!isStorageTrouble(error, 'full')) return failed(errorMessage(error, isDeviceFault ? NOT_SAVED : fallback));
    // It stands behind the refusal, and pauses the sale by itself.
    offerStorageFix(error);
    return failed(NO_ROOM);
  }
}

/**
 * Checks go from what stops all selling to what stops one tender, and the first that fails gives
 * the message.
 */
async function processPayment(request: PaymentRequest): Promise<PaymentResult> {
  if (await isOfflineSalesBlocked()) return failed(getOfflineSalesBlockMessage(await isOnline()));
  // Looks at the cart on screen, not at the lines in the request.
  if (useCartStore.getState().items.some((line) => line.unavailable_reason)) return failed(UNAVAILABLE_LINES_MESSAGE);
  if (await currentUserLacks('sales:create', 'payments:process'))
    return failed(describePermission('payments', 'process'));
  // Counts once the general checks have passed, even if the tender is then refused.
  recordMeaningfulActivity();

  const { method } = request;
  const { settleWithStoreCredit, recordTenderRemainder }: GivenTenderKeys = asRecord(request.metadata);
  // These two come before the connection check, so a card sale that store credit covers goes
  // through offline. Only a real true counts, not a text or a number.
  if (settleWithStoreCredit === true) return take(request, storeCredit(method));
  if (recordTenderRemainder === true) return take(request, remainder(method));
  // isPaymentMethod has to come first, because worksOffline looks the method up in TENDERS and an
  // unknown one has no entry there.
  if (isPaymentMethod(method) && worksOffline(method)) return WAYS[method](request);
  // An unknown method gets this far as well, so without a connection it is answered with the
  // internet message.
  if (!(await online.hasInternetConnection())) return failed(method === 'cod' ? COD_NEEDS_INTERNET : NEEDS_INTERNET);
  return isPaymentMethod(method) ? WAYS[method](request) : failed(`Unsupported payment method: ${method}`);
}

/**
 * The checks at the head of processPayment run only there; the entries for single tenders start at
 * the tender itself. Where names collide, the later spread wins.
 */
export const paymentService = {
  processPayment,
  processCashPayment: WAYS.cash,
  processOnAccountPayment: WAYS.on_account,
  processChequePayment: WAYS.cheque,
  processCodPayment: WAYS.cod,
  processStoreCreditCoveredSale: (request: PaymentRequest) => take(request, storeCredit(request.method)),
  processTenderRemainderSale: (request: PaymentRequest) => take(request, remainder(request.method)),
  // Unlike the process entries, these two return what persistSale returns and let its errors
  // through, so the caller has to catch them.
  persistCodSale: (saleId: string, request: PaymentRequest) => persistSale(saleId, request, COD),
  persistOnAccountSale: (saleId: string, request: PaymentRequest) => persistSale(saleId, request, ON_ACCOUNT),
  recordChequeTenderForExistingSale,
  ...online,
  getOfflinePaymentMethods: online.buildOfflineMethods,
  processCardPayment,
  processMobileMoneyPayment,
  verifyPayment,
  resolveVerifyOutcome,
  verifyMomoRegistration,
  initiateDirectReceive,
  settleSaleWithCash,
  ...escrow,
  createPayoutBatchIdempotencyKey: newSyncUuid,
};
