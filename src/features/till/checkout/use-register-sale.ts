/*
 * Takes the cart from the pay button to the closed receipt. `openPayment` checks what can be
 * checked at once, then `prepare` does the slow checks, and only then do the pay options appear,
 * which is what opens the sheet. They carry the id of the sale, and the sheet closes if the cart
 * no longer has that id or is empty. A success closes the sale and shows the receipt, and closing
 * that leads to the next customer or the next visit. Meanwhile the hook clears up sales and
 * charges that an earlier session left behind.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useSalesRepJob } from '#features/auth/use-permission.ts';
import { useKeptQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import type { TaxSettings } from '#lib/trade/money/tax.ts';
import { acknowledge, showAlert, showUntilRead } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { showInfoToast } from '#platform/toast.ts';
import type { Customer } from '#services/customers/types.ts';
import { requestStillAtStopAsk } from '#services/field/stop/still-at-stop.ts';
import { FIELD_SELL_HUB_HREF } from '#services/navigation/paths.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { partnerPricingSettled } from '#services/till/cart/partner-sync.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { chargeOfCart } from '#services/till/cart/standing.ts';
import { deliverLaterLockedByHub, isNamedCustomer } from '#services/till/checkout/customer-rules.ts';
import { shouldRequireNamedFieldCustomer } from '#services/till/checkout/field-sell-gate.ts';
import { settleLeftCharges } from '#services/till/checkout/left-charges.ts';
import { closeOpenSale, dropCartIfSold, dropSoldParkedTills, saleIdOfCart } from '#services/till/checkout/open-sale.ts';
import { toSaleLine } from '#services/till/checkout/sale-lines.ts';
import { buildPaymentMetadata } from '#services/till/checkout/sale-metadata.ts';
import { startRefusal } from '#services/till/checkout/start-checks.ts';
import { stillOwedCents } from '#services/till/checkout/still-owed.ts';
import { stockRefusal } from '#services/till/checkout/stock-check.ts';
import { CASH_ONLY, loadTenderPolicy, type TenderPolicy } from '#services/till/checkout/tender-list.ts';
import type { CompletedSaleRecord, PayOptions, Refusal } from '#services/till/checkout/types.ts';
import { cartReadAgain } from '#services/till/session/persistence.ts';
import { cartLacks, followOtherWindow } from '#services/till/session/sold-cart.ts';
import { putReceiptAway } from '#services/till/session/unseen-receipt.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useCart, useCartStore } from '#state/cart-store.ts';
import type { CartActiveVisit } from '#state/cart-types.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { useCurrentLineId } from '../cart/current-line.ts';
import { useCartCustomer } from '../cart/use-cart-customer.ts';
import { useOutletTax } from '../cart/use-outlet-tax.ts';
import { REGISTER_ROUTE } from '../layout.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { useReceipt } from './receipt/use-receipt.ts';
import { hearAmountAhead } from './typed-ahead.ts';
import { useOfflineSalesLock } from './use-offline-sales-lock.ts';

const LEFT_CHARGES_EVERY_MS = 20_000;

/**
 * Outside the hook, so the tenders of an outlet outlast the screen that loaded them.
 */
const policyOfOutlets = new Map<string | null, TenderPolicy>();

/**
 * Stands in while the outlet's tax is unknown, so that the lines can be worked out. `canStartSale`
 * reports the settings as not loaded during that time.
 */
const NO_TAX: TaxSettings = { taxRate: 0, taxEnabled: false };

/**
 * Tells whether the cart itself was dropped. A paused sale that was dropped brings the same toast
 * but returns false, as the cart in hand can still be paid. A look that failed counts as nothing
 * dropped.
 */
async function dropSoldCart(): Promise<boolean> {
  const dropped = await attempt('[registerSale] Could not look for the last sale', dropCartIfSold);
  const droppedParked = await attempt('[registerSale] Could not look for the paused sales', dropSoldParkedTills);
  if (dropped || droppedParked) showInfoToast('The last sale was saved. Do not charge it again.', { duration: 'long' });
  return dropped === true;
}

/**
 * Only a payment through a provider takes long enough for credit to be spent elsewhere. A balance
 * that was read wins, even if it is 0; the debt on the record is used only when the read gave
 * nothing.
 */
async function tellOfRest(record: CompletedSaleRecord, currency: string): Promise<void> {
  if (!BY_PROVIDER.includes(record.payment_method)) return;
  const owedCents =
    (await attempt('[registerSale] Could not read the account', () => stillOwedCents(record))) ??
    nonNegativeCents(record.metadata.debtAmount);
  if (owedCents > 0)
    showUntilRead(
      `${formatCurrency(owedCents, currency)} of it is still owed`,
      'The customer’s store credit was spent at another till while they paid. Ask for the rest, or leave it on their account.',
    );
}

/** Puts an end to what an interrupted till has left: a cart whose sale was saved, and charges nobody finished. */
function useUnfinishedSales(storeId: string | null): void {
  const locked = useSessionLockStore((session) => session.isLocked);
  // A listener for each screen: the register stays mounted below the cart's page, and outlives it.
  useEffect(() => cartReadAgain.subscribe((before) => followOtherWindow(before)), []);
  // Not behind the lock, where nobody would read the message.
  useEffect(() => {
    // Runs on mount if the till is open, and again on each unlocking.
    if (!locked) void dropSoldCart();
  }, [locked]);
  useEffect(() => {
    if (locked || !storeId) return;
    const settle = () =>
      void attempt('[registerSale] Could not look for open charges', () => settleLeftCharges(storeId));
    // The timer's first run comes only after 20 seconds, so the first look is made here. Locking
    // the till or changing the outlet stops the timer.
    settle();
    const timer = setInterval(settle, LEFT_CHARGES_EVERY_MS);
    return () => clearInterval(timer);
  }, [locked, storeId]);
}

/**
 * The sale id ties the sheet to one cart: if the cart gets another id, the sheet closes.
 */
interface OpenPayment extends PayOptions {
  saleId: string;
  typedAhead?: string;
}

export type RegisterSale = ReturnType<typeof useRegisterSale>;

/**
 * Leads the cart to payment and on to the receipt. Hand the result to `RegisterSaleModals`. Its total, lines and metadata
 * are those of an open payment: before that, each tap on a product would wait for them.
 */
export function useRegisterSale() {
  const user = useAuthStore((auth) => auth.user);
  const selectedStore = useAuthStore((auth) => auth.selectedStore);
  const storeId = useAuthStore(activeStoreId);
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  const { isSalesRep } = useSalesRepJob(storeId, user?.id);
  const [payOptions, setPayOptions] = useState<OpenPayment | null>(null);
  // Lines are asked for only while a payment is open. Otherwise each tap on a product would draw
  // the whole screen again.
  const cart = useCart({ withLines: payOptions !== null });
  const { customer, choose } = useCartCustomer();
  const tax = useOutletTax();
  const currencyCode = useTillCurrency();
  const lock = useOfflineSalesLock();
  const policy = useKeptQuery(policyOfOutlets, (key, db) => loadTenderPolicy(key, db), storeId);
  const { showReceipt, ...receipt } = useReceipt();
  const [showCustomerModal, setShowCustomerModal] = useState(false);
  // A ref and not state, because a second tap can come before the next render and must already see
  // it.
  const opening = useRef(false);
  // The visit of the sale just made. The cart is closed before the receipt is, so by then it can't
  // be asked for its visit.
  const soldAt = useRef<CartActiveVisit>(null);

  useUnfinishedSales(storeId);
  // Another window may sell, pause or empty the cart while the sheet is open here.
  if (payOptions && (cart.saleId !== payOptions.saleId || cart.items.length === 0)) setPayOptions(null);

  // Until the outlet's policy is loaded, cash is the one tender on offer.
  const tenderPolicy = policy.data ?? CASH_ONLY;
  const cashEnabled = tenderPolicy.tenders.includes('cash');
  const memberRole = isSalesRep ? 'agent' : null;
  const fieldRuleNeedsCustomer = shouldRequireNamedFieldCustomer({ isFieldWorkspace: inField, memberRole });
  const transactionItems = useMemo(
    () => cart.items.map((line) => toSaleLine(line, tax ?? NO_TAX, cart.partnerPricing)),
    [cart.items, cart.partnerPricing, tax],
  );
  const paymentMetadata = buildPaymentMetadata({
    storeId: storeId ?? '',
    cashier: user,
    customer,
    cart,
    tax: tax ?? NO_TAX,
  });

  /** Nobody can deliver to a walk-in, and only the payment sheet and the checkout screen have the switch for it. */
  function chooseCartCustomer(next: Customer): void {
    choose(next);
    // A named customer can be delivered to, and where the hub locks the mode it isn't this
    // screen's to change. In both cases the mode stays.
    if (isNamedCustomer(next) || deliverLaterLockedByHub({ isFieldWorkspace: inField, activeVisit: cart.activeVisit }))
      return;
    setCheckout({ fulfillmentMode: 'take_now' });
  }

  // Shows a refusal and tells whether there was none. The line at fault becomes the current one;
  // `true` replaces the whole state, which is just the id. If a customer is missing, the picker
  // opens only after the message has been read, so that the two don't lie on top of each other.
  function passes(refusal: Refusal | null): boolean {
    if (refusal?.lineId) useCurrentLineId.setState(refusal.lineId, true);
    if (refusal?.needsCustomer) void acknowledge(refusal.title, refusal.message).then(() => setShowCustomerModal(true));
    else if (refusal) showAlert(refusal.title, refusal.message);
    return !refusal;
  }

  // Reads the cart from the store and not from the render: with the payment closed this hook isn't
  // drawn for a change of lines, so its own copy may be behind. It isn't a silent question, as a
  // refusal is shown to the cashier.
  const canStartSale = (options: PayOptions = {}): boolean =>
    passes(
      startRefusal({
        ...options,
        hasStoreAndUser: Boolean(storeId && user),
        cart: useCartStore.getState(),
        blockMessage: lock.salesBlocked ? lock.blockMessage : null,
        settingsLoaded: tax !== undefined && !policy.loading,
        cashEnabled,
        customer,
        fieldRuleNeedsCustomer,
        isFieldWorkspace: inField,
      }),
    );

  // The order matters. Partner prices must settle before anything is charged, and a cart whose
  // sale was saved must go before it can be charged twice. Then a charge that is already out wins
  // over the options passed in. Null means that no sheet opens.
  async function prepare(options: PayOptions): Promise<OpenPayment | null> {
    // Not waited for: the sheet opens with the policy at hand and follows when the new one
    // arrives.
    policy.reload();
    await partnerPricingSettled();
    if (await dropSoldCart()) return null;
    // A cart that an older version stored has no id yet.
    const saleId = saleIdOfCart();
    // The stock is not looked at again: the cloud may have taken it for this very sale.
    const charge = chargeOfCart();
    // The sheet opens on the tender of the charge, whichever one was asked for, so that the
    // payment is finished and not made a second time.
    if (charge) return { saleId, initialMethod: charge.method };
    if (!passes(await stockRefusal(storeId ?? '', user?.id ?? ''))) return null;
    return { ...options, saleId };
  }

  async function prepareAndShow(options: PayOptions): Promise<void> {
    // Must come before the first wait, or the digits typed during the checks would be lost.
    const endListening = hearAmountAhead();
    try {
      const payment = await prepare(options);
      // The next key must find the sheet.
      if (payment) flushSync(() => setPayOptions({ ...payment, typedAhead: endListening() }));
    } finally {
      // Needed when `prepare` fails or returns null, or the listener would go on swallowing
      // digits. After a sheet has opened this is a second call, which finds nothing left to
      // remove.
      endListening();
    }
  }

  function openPayment(options: PayOptions = {}): void {
    // The flag is tested first, so a double tap neither prepares twice nor shows the same refusal
    // twice.
    if (opening.current || !canStartSale(options)) return;
    opening.current = true;
    // The flag falls whether the sheet opened, was refused or failed; otherwise the pay button
    // would stay dead.
    void prepareAndShow(options).finally(() => {
      opening.current = false;
    });
  }

  /** For a tender that the outlet has switched on since the last sync. */
  async function loadOnlinePayments(): Promise<void> {
    await paymentService.getPaymentMethods(true, { storeId });
    // Only after the methods have arrived, as the policy is read again to include them.
    policy.reload();
  }

  function handlePaymentSuccess(record: CompletedSaleRecord): void {
    // Everything the cart still knows is read first: its visit, and whether it lacks goods that
    // were paid for. `closeOpenSale` comes after that, since it ends the sale these answers come
    // from.
    soldAt.current = useCartStore.getState().activeVisit;
    const paidForMore = chargeOfCart() !== null && cartLacks(record.items);
    closeOpenSale(record.items, payOptions?.saleId);
    showReceipt(record);
    // Not waited for, so the receipt doesn't hang on a read of the account.
    void tellOfRest(record, currencyCode);
    if (paidForMore)
      showUntilRead(
        'The cart changed after the charge',
        'The customer has paid for all that is on the receipt, also for what was taken off the cart since.',
      );
  }

  return {
    ...receipt,
    // Extends the receipt's own handler and so has to stand after the spread, which would
    // otherwise put the plain one back. A sale made on a visit leads back to the field hub, any
    // other to the register.
    handleCloseReceipt(): void {
      receipt.handleCloseReceipt();
      putReceiptAway();
      if (soldAt.current) requestStillAtStopAsk(soldAt.current);
      // The cart's own page is left too: the next customer is served at the register.
      router.replace(soldAt.current ? FIELD_SELL_HUB_HREF : REGISTER_ROUTE);
    },
    selectedStore,
    selectedCustomer: customer,
    setSelectedCustomer: choose,
    chooseCartCustomer,
    needsNamedCustomer: fieldRuleNeedsCustomer || cart.activeVisit !== null,
    activeVisit: cart.activeVisit,
    fulfillmentMode: cart.checkout.fulfillmentMode,
    total: paymentMetadata.total_cents,
    currencyCode,
    transactionItems,
    paymentMetadata,
    tenderPolicy,
    payOptions: (payOptions ?? {}) as Partial<OpenPayment>,
    showPaymentModal: payOptions !== null,
    canStartSale,
    openPayment,
    loadOnlinePayments,
    // Only puts the sheet away. The cart stays, and if a charge is out, `prepare` finds it when
    // the payment is opened again.
    closePayment: () => setPayOptions(null),
    handlePaymentSuccess,
    showCustomerModal,
    setShowCustomerModal,
  };
}
