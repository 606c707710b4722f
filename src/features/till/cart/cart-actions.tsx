// What can be done to the sale on the till, with its keys and dialogs: the same on the register and the cart screen.
import { createContext, type ReactNode, use, useEffect, useMemo, useRef, useState } from 'react';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { showWarningToast, withdrawToast } from '#platform/toast.ts';
import { DYNAMIC_PRICE_WALK_IN_REASON, dynamicPriceWalkInReason } from '#services/till/agreed-prices.ts';
import { getCartLineMaxQuantity } from '#services/till/cart/line.ts';
import { getCartLineUnitLabel } from '#services/till/cart/line-view.ts';
import { removeFromCart, updateQuantity } from '#services/till/cart/quantities.ts';
import { isPaymentUnderWay, SALE_STANDS_MESSAGE } from '#services/till/cart/standing.ts';
import type { TenderPolicy } from '#services/till/checkout/tender-list.ts';
import { clearCart, ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { ConfirmModal } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import { RegisterSaleModals } from '../checkout/register-sale-modals.tsx';
import { useRegisterSale } from '../checkout/use-register-sale.ts';
import { useOpenCashDrawerShortcut } from '../shortcuts/use-cash-drawer.ts';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import { currentLineOf, moveCurrentLine, stepCurrentLine } from './current-line.ts';
import { PauseTillKey } from './pause-till.tsx';
import type { QuantityQuestion } from './quantity-sheet.tsx';
import { usePriceUpdateToast } from './use-price-update-toast.ts';

/**
 * Loaded by a dynamic import, so the code of these dialogs is not part of this module's own static
 * imports.
 */
const AgreedPriceFlow = later(async () => (await import('../pricing/agreed-price-flow.tsx')).AgreedPriceFlow);
const KeysSheet = later(async () => (await import('../shortcuts/keys-sheet.tsx')).KeysSheet);
const QuantitySheet = later(async () => (await import('./quantity-sheet.tsx')).QuantitySheet, { needed: 'sale' });

/**
 * One constant, because the toast is shown with this text and later withdrawn by the same text.
 */
const NAME_THE_CUSTOMER = `${DYNAMIC_PRICE_WALK_IN_REASON}. A walk-in pays less only for products that are on offer, or by quantity.`;

interface CartActions {
  pay(): void;
  payWith(method: PaymentMethodId): void;
  tenderPolicy: TenderPolicy;
  chooseCustomer(): void;
  /** Begins with this line's price. */
  agreePrices(lineId?: string): void;
  askToClear(): void;
  showKeys(): void;
  askQuantity(question: QuantityQuestion): void;
}

/**
 * Null outside a provider, which lets useCartActions throw a clear error instead of handing out
 * actions that do nothing.
 */
const Actions = createContext<CartActions | null>(null);

export function useCartActions(): CartActions {
  const actions = use(Actions);
  if (!actions) throw new Error('useCartActions must be used within a CartActionsProvider');
  return actions;
}

/**
 * The ceiling is worked out from the cart as it stands when the question is made. The answer goes
 * by the line's id, so it does not write back this copy of the line.
 */
export const lineQuantityQuestion = (line: CartItem): QuantityQuestion => ({
  name: line.name,
  unit: line,
  unitLabel: getCartLineUnitLabel(line),
  quantity: line.quantity,
  ceiling: getCartLineMaxQuantity(line, useCartStore.getState().items, ignoresStock()),
  onAnswer: (quantity) => updateQuantity(line.id, quantity),
});

/**
 * Reads the cart when the key is pressed, not when it was registered. An empty cart has no current
 * line, and the key then does nothing.
 */
function removeCurrentLine(): void {
  const line = currentLineOf(useCartStore.getState().items);
  if (line) removeFromCart(line.id);
}

/**
 * Continue, clear and the moves between lines are enabled only while the cart has lines.
 * `onContinue` falls back to payment when it is left undefined.
 */
function useCartKeys(actions: CartActions, onContinue = actions.pay): void {
  const hasLines = useCartStore((cart) => cart.items.length > 0);
  useShortcut('primaryContinue', onContinue, { enabled: hasLines });
  useShortcut('clearCart', actions.askToClear, { enabled: hasLines });
  useShortcut('previousLine', () => moveCurrentLine(-1), { enabled: hasLines });
  useShortcut('nextLine', () => moveCurrentLine(1), { enabled: hasLines });
  useShortcut('showKeys', actions.showKeys);
  useOpenCashDrawerShortcut();
  useShortcut('increaseLine', () => stepCurrentLine(1));
  useShortcut('decreaseLine', () => stepCurrentLine(-1));
  useShortcut('removeLine', removeCurrentLine);
}

function ClearCartDialog({ onClose }: { onClose(): void }) {
  function clear() {
    clearCart();
    onClose();
  }
  return (
    <ConfirmModal
      visible
      title="Clear Cart?"
      message="This will remove all items from the cart. This action cannot be undone."
      confirmText="Clear Cart"
      confirmStyle="destructive"
      icon="trash-outline"
      onConfirm={clear}
      onCancel={onClose}
    />
  );
}

/** `onContinue` is where the Continue key leads, if not to payment. */
export function CartActionsProvider({ children, onContinue }: { children: ReactNode; onContinue?(): void }) {
  const sale = useRegisterSale();
  const { tenderPolicy } = sale;
  // One state for all dialogs, so opening one replaces another. The simple ones are named by a
  // word, while a quantity question is kept as the object itself.
  const [dialog, setDialog] = useState<'clear' | 'prices' | 'keys' | QuantityQuestion | null>(null);
  const [pricedLineId, setPricedLineId] = useState<string>();
  // `typeof null` is also 'object', so a closed dialog passes the test too, but then yields null
  // and no sheet is drawn.
  const question = typeof dialog === 'object' ? dialog : null;
  const close = () => setDialog(null);
  // An open payment draws this anew with every change of the cart, and whoever acts on the sale must not be.
  const latest = useRef(sale);
  // Set on every render, so that the memoized actions below reach the present sale and not the one
  // from the render in which they were made.
  latest.current = sale;
  /** Whoever is asked for a customer on the way to a discount goes on to it. */
  const pricesWait = useRef(false);
  // Depends on the tender policy alone: the state setters are stable and the sale is reached
  // through `latest`. Adding `sale` to the dependencies would hand new actions to everyone who
  // uses this context whenever the sale object changes.
  const actions = useMemo(
    (): CartActions => ({
      pay: () => latest.current.openPayment(),
      payWith: (initialMethod) => latest.current.openPayment({ initialMethod }),
      tenderPolicy,
      chooseCustomer: () => latest.current.setShowCustomerModal(true),
      agreePrices(lineId) {
        // Kept before any check, so that the price dialog still begins with this line when it
        // opens only after a customer has been chosen.
        setPricedLineId(lineId);
        // A payment under way is looked at first and ends the matter with a warning. The customer
        // is asked for only if the walk-in rule is what stands in the way; any other reason is
        // just shown.
        const reason = isPaymentUnderWay()
          ? SALE_STANDS_MESSAGE
          : dynamicPriceWalkInReason(latest.current.selectedCustomer, useCartStore.getState());
        if (reason === DYNAMIC_PRICE_WALK_IN_REASON) {
          showWarningToast(NAME_THE_CUSTOMER, { duration: 'long' });
          pricesWait.current = true;
          latest.current.setShowCustomerModal(true);
        } else if (reason) showWarningToast(reason);
        else setDialog('prices');
      },
      askToClear: () => setDialog('clear'),
      showKeys: () => setDialog('keys'),
      askQuantity: setDialog,
    }),
    [tenderPolicy],
  );
  // Resumes the way to the prices once the customer dialog closes. While it is open the effect
  // returns early and `pricesWait` stays set. After a dialog that was opened for another purpose
  // the flag is false and nothing follows.
  useEffect(() => {
    if (sale.showCustomerModal || !pricesWait.current) return;
    // Cleared before the customer is checked, so that closing the dialog without a choice drops
    // the request. Otherwise a customer chosen later for another reason would bring up the prices
    // unasked.
    pricesWait.current = false;
    if (dynamicPriceWalkInReason(latest.current.selectedCustomer, useCartStore.getState())) return;
    withdrawToast(NAME_THE_CUSTOMER);
    setDialog('prices');
  }, [sale.showCustomerModal]);
  useCartKeys(actions, onContinue);
  usePriceUpdateToast();
  return (
    <Actions value={actions}>
      {children}
      <PauseTillKey />
      <RegisterSaleModals sale={sale} />
      {dialog === 'keys' && <KeysSheet onClose={close} />}
      {dialog === 'clear' && <ClearCartDialog onClose={close} />}
      {dialog === 'prices' && <AgreedPriceFlow lineId={pricedLineId} onClose={close} />}
      {question && <QuantitySheet question={question} onClose={close} />}
    </Actions>
  );
}
