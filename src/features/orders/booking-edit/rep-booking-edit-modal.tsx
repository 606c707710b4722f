/*
 * Lets a rep change the quantities and products of a booked order and save them once the customer
 * agrees. The loaded booking seeds a list of edited lines, and totals, the money preview and the
 * changed state are worked out from that list on each render. Each edit goes through change, which
 * withdraws the agreement. Saving then runs in a fixed order: agreement, credit limit, service
 * call, and only after success the toast and the closing.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoredEdit } from '#features/shared/use-stored-edit.ts';
import { formatCurrency } from '#lib/money.ts';
import { isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import { besidesLinesCents } from '#lib/trade/orders/booking-changes.ts';
import { UserError } from '#lib/user-error.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { withinCreditLimit } from '#services/customers/collecting/credit-limit.ts';
import {
  bookingEditErrorMessage,
  bookingEditMoneyPreview,
  bookingSavedMessage,
  computeRepBookingEditTotals,
} from '#services/sales/booking-edit/booking-rules.ts';
import {
  loadRepBookingEditContext,
  OFFLINE_BOOKING_EDIT_NOTE,
  saveRepBookingEdit,
} from '#services/sales/booking-edit/booking-service.ts';
import { readSaleMoney } from '#services/sales/money-back/read-sale-money.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import {
  Banner,
  Button,
  Checkbox,
  confirmLeave,
  LoadState,
  OfflineNotice,
  Sheet,
  Stack,
  Total,
  useAction,
} from '#ui/index.ts';
import { formatOrderDetailTitle } from '../desk/order-words.ts';
import { BookingLine } from './booking-line.tsx';
import { addedLine, bookedLine, type EditLine, toSavedItem } from './edit-lines.ts';
import { ProductFinder } from './product-finder.tsx';

interface RepBookingEditModalProps {
  order: Pick<SalesRecord, 'id' | 'customerId' | 'customerName' | 'paymentMethod' | 'paymentRef'>;
  storeId: string;
  currencyCode: string;
  onClose(): void;
  onSaved?(): void;
}

/**
 * Only a failure to load the context is turned into a message for the user, with its cause kept.
 * Errors from the tax or money reads pass through unchanged.
 */
async function loadBooking(storeId: string, orderId: string, db?: LocalDb) {
  const context = await loadRepBookingEditContext(storeId, orderId, db).catch((cause) => {
    throw new UserError(bookingEditErrorMessage(cause, 'Could not load this order.'), { cause });
  });
  return { ...context, taxConfig: await loadOutletTax(storeId, db), money: await readSaleMoney(orderId, db) };
}

export function RepBookingEditModal({
  order,
  storeId,
  currencyCode: currency,
  onClose,
  onSaved,
}: RepBookingEditModalProps) {
  const { isOnline } = useNetworkStatus();
  // The connection is one of the keys, so going offline or coming back loads the booking again,
  // and with it whether it is read-only.
  const booking = useLocalQuery((db) => loadBooking(storeId, order.id, db), [storeId, order.id, isOnline], {
    once: true,
  });
  // Undefined goes in until the booking has loaded, hence the empty list that lines falls back to.
  const edit = useStoredEdit<EditLine[]>(booking.data?.items.map(bookedLine));
  const [agreed, setAgreed] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const formatMoney = (cents: number) => formatCurrency(cents, currency);

  // Until the booking is there, it counts as read-only with nothing booked.
  const { items = [], readOnly = true, taxConfig = null, money = null, totals: booked } = booking.data ?? {};
  const lines = edit.value ?? [];
  const previousTotalCents = booked?.total_cents ?? 0;
  const next = lines.map((line) => {
    const quantity = line.quantity ?? 0;
    // Rounded line by line to whole cents: 1.5 at 333 cents is 499.5, which becomes 500. An
    // emptied quantity counts as 0.
    return { ...line, quantity, subtotal_cents: Math.round(quantity * line.unit_price_cents) };
  });
  // fixedCents is worked out from the booked total, the booked items and the edited lines
  // together. It must therefore see the same quantities and prices as the lines passed beside it,
  // or the total would not add up.
  const totals = computeRepBookingEditTotals({
    lines: lines.map((line) => ({
      quantity: line.quantity ?? 0,
      unitPriceCents: line.unit_price_cents,
      taxExempt: line.tax_exempt,
    })),
    taxConfig,
    fixedCents: besidesLinesCents(previousTotalCents, items, next),
  });
  // May be null, when there is no banner to show. A 'debt' turns the banner red and is the one
  // kind that leads to a credit check on saving.
  const move = bookingEditMoneyPreview({
    money,
    previousTotalCents,
    nextTotalCents: totals.totalCents,
    customerName: order.customerName,
    formatMoney,
  });
  // The count alone would miss a swap. Removing one booked line and adding another keeps the
  // length, but the new line has a quantity of 1 against an original of null, so it counts as a
  // change. Typing a booked quantity back in makes the line unchanged again.
  const isChanged = lines.length !== items.length || lines.some((line) => line.quantity !== line.originalQuantity);

  /** The customer agreed to what they saw, so every change asks again. */
  function change(next: EditLine[]) {
    edit.change(next);
    setAgreed(false);
    setFailure(null);
  }

  async function mayOweMore(): Promise<boolean> {
    const { customerId, paymentMethod } = order;
    // The limit matters only when the change adds debt for a known customer who doesn't pay at the
    // door. Every other case may go on.
    if (move?.kind !== 'debt' || !customerId || isPaidAtDoor(paymentMethod)) return true;
    // Asks about the amount of the move, not about the new total of the order.
    return withinCreditLimit({ customerId, storeId, currency }, move.cents);
  }

  const save = useAction(async () => {
    // The button is only marked unfinished without the tick and can still be pressed, so this is
    // where the user learns what is lacking.
    if (!agreed) return setFailure('Ask the customer, then tick that they agree.');
    // A refusal stops before anything is saved, with the sheet open and the edited lines kept.
    if (!(await mayOweMore())) return;
    try {
      // toSavedItem throws for a line without a usable quantity. As it runs inside the try, that
      // is reported in the same way as a refusal by the service.
      const saved = await saveRepBookingEdit({
        storeId,
        orderId: order.id,
        booked: items,
        items: lines.map(toSavedItem),
        customerConfirmed: agreed,
      });
      showSuccessToast(bookingSavedMessage(saved, money, formatMoney));
      onSaved?.();
      onClose();
    } catch (error) {
      // The order may have changed since it was loaded, so a failure reads it again. The tick is
      // taken away too, and the customer has to be asked once more before the next attempt.
      booking.reload();
      setAgreed(false);
      // While a failure is set, it takes the place of the money banner in the footer.
      setFailure(bookingEditErrorMessage(error));
      showWarningToast(bookingEditErrorMessage(error));
    }
  });

  // An order can't be saved without lines; the sheet then says to keep an item or cancel the
  // order.
  const canSave = isChanged && lines.length > 0;
  const footer = booking.data && (
    <Stack gap="sm" grow>
      {failure && <Banner tone="danger">{failure}</Banner>}
      {move && !failure && (
        <Banner tone={move.kind === 'debt' ? 'danger' : 'success'} icon="wallet-outline">
          {move.text}
        </Banner>
      )}
      <Total
        label="Total"
        note={
          isChanged
            ? `Was ${formatMoney(previousTotalCents)}`
            : totals.taxCents > 0 && `Tax included ${formatMoney(totals.taxCents)}`
        }
        cents={totals.totalCents}
        currency={currency}
      />
      {!readOnly && (
        <>
          <Checkbox
            label="The customer agrees to this change"
            disabled={!canSave}
            checked={agreed}
            onChange={(agreed) => {
              // Set directly and not through change, which would clear the tick again at once.
              setAgreed(agreed);
              setFailure(null);
            }}
          />
          <Button
            size="next"
            title="Save changes"
            disabled={!canSave}
            unfinished={!agreed}
            loading={save.busy}
            onPress={save.run}
          />
        </>
      )}
    </Stack>
  );

  // The handlers below find a line by object identity, so an edit must replace that one object and
  // hand the others on as they are. Closing goes through confirmLeave, which is told whether there
  // are changes to lose.
  return (
    <Sheet
      visible
      width={560}
      title="Edit order"
      subtitle={formatOrderDetailTitle(order)}
      busy={save.busy}
      onClose={() => confirmLeave(isChanged, onClose)}
      footer={footer}
    >
      <LoadState of={booking}>
        {({ products }) => (
          <Stack>
            <OfflineNotice when={readOnly}>{OFFLINE_BOOKING_EDIT_NOTE}</OfflineNotice>
            {lines.length === 0 && <Banner tone="warning">Keep at least one item, or cancel the order.</Banner>}
            {lines.map((line) => (
              <BookingLine
                key={line.id}
                line={line}
                currency={currency}
                disabled={readOnly || save.busy}
                onQuantity={(quantity) => change(lines.map((each) => (each === line ? { ...line, quantity } : each)))}
                onRemove={() => change(lines.filter((each) => each !== line))}
              />
            ))}
            {products.length > 0 && (
              <ProductFinder
                products={products}
                onOrder={lines}
                currency={currency}
                onAdd={(product) => change([...lines, addedLine(product)])}
              />
            )}
          </Stack>
        )}
      </LoadState>
    </Sheet>
  );
}
