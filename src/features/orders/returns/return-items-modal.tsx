/*
 * Lets a cashier choose which goods of a sale come back, in what condition, why, and how the money
 * is returned, and then records the return. A quote is worked out at each render from the sale,
 * the chosen items and the refund method, and it feeds the footer, the breakdown and the submit
 * alike. The quote shown is sent along when recording; if the service answers with another sum,
 * the cashier is asked before it goes through. The sale is followed in the local database while
 * the sheet is open, so its limits may change under the form.
 */
import { useEffect, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import type { SaleMoney } from '#lib/trade/money/money-back.ts';
import { IN_PLACE_OF_CASH, type InPlaceOfCash, WAYS_IN_PLACE } from '#lib/trade/money/refunds.ts';
import { sumBy } from '#lib/values.ts';
import { confirm, showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { isNamedCustomerOf } from '#services/sales/fulfillment/orders/cancel-eligibility.ts';
import { OtherMoneyBack } from '#services/sales/money-back/other-money-back.ts';
import { moneyBackInWords } from '#services/sales/money-back/words.ts';
import { mayTakeGoodsBack } from '#services/sales/payments/online/under-way.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { quoteReturn, type ReturnCondition, type ReturnQuote } from '#services/sales/returns/quote.ts';
import { fetchReturnReasons, loadCachedReturnReasons } from '#services/sales/returns/reasons.ts';
import { type NewReturn, returnItems } from '#services/sales/returns/return-items.ts';
import { listMissingReplacements } from '#services/sales/returns/return-stock.ts';
import {
  loadSaleToReturn,
  quoteBasisOf,
  type ReturnableSale,
  type SaleToReturn,
} from '#services/sales/returns/returned-so-far.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, FormError, KeyValueList, Segmented, Sheet, Stack, Text, Total, useForm } from '#ui/index.ts';
import { formatOrderDetailTitle } from '../desk/order-words.ts';
import { formatQuantityNumber } from '../line-quantity.ts';
import { ReturnLine } from './return-line.tsx';
import { ReturnReasonPicker } from './return-reason-picker.tsx';

/** What came in cash may go back another way. All else goes back as it came. */
function refundOptions(sale: ReturnableSale, { paid }: SaleMoney) {
  // Two different ways are enough to tell that the payment was mixed, so no more are taken from
  // the set. Cash alone is named as such; cash and card together, or no payment at all, read 'As
  // it was paid'.
  const [way, other] = new Set(paid.map((part) => part.way));
  const asPaid = { id: 'original', label: way && !other ? methodLabel(way) : 'As it was paid' };
  const mayTake = (way: InPlaceOfCash) => !IN_PLACE_OF_CASH[way].needsCustomer || isNamedCustomerOf(sale);
  // One cash part is enough to offer the other ways, even if the rest was paid differently. Ways
  // that need a customer are left out when the sale has no named one.
  const offered = paid.some((part) => part.way === 'cash') ? WAYS_IN_PLACE.filter(mayTake) : [];
  const inPlace = offered.map((id) => ({ id, label: methodLabel(id) }));
  const replacement = { id: 'replacement', label: 'Replacement' };
  // The order counts, as the first option becomes the form's initial refund method. For a sale on
  // account that is a way in place of cash if one is offered, and otherwise as it was paid.
  return sale.paymentMethod === 'on_account' ? [...inPlace, asPaid, replacement] : [asPaid, ...inPlace, replacement];
}

/** A colleague may take goods of the same sale back meanwhile. Null when the other sum is not agreed to. */
async function recordAsShown(
  input: NewReturn,
  shown: NewReturn['shown'],
  currency: string,
): Promise<ReturnQuote | null> {
  try {
    // The await is needed here: a promise returned bare would reject outside this try, and the
    // catch would not see it.
    return await returnItems({ ...input, shown });
  } catch (error) {
    // Only a differing sum is a question for the cashier. Every other error goes on to the caller.
    if (!(error instanceof OtherMoneyBack)) throw error;
    const question = moneyBackInWords(error.quote, currency);
    const isAgreed = await confirm('Something has changed since you began', question, { confirmText: 'Record return' });
    // Tries again with the sum just agreed to as the one shown. It may change once more while the
    // question is open, and then the cashier is asked anew, so no sum is recorded without a yes to
    // it.
    return isAgreed ? recordAsShown(input, error.quote, currency) : null;
  }
}

interface ReturnItemsModalProps {
  /** As it was when the dialog was opened. */
  chosen: SaleToReturn;
  currency: string;
  onClose(): void;
  onReturned?(): void;
}

export function ReturnItemsModal({ chosen, currency, onClose, onReturned }: ReturnItemsModalProps) {
  const { storeId, id } = chosen.sale;
  const followed = useLocalQuery((db) => loadSaleToReturn(storeId, id, db), [storeId, id]);
  // Until the query has an answer, the sale as it was at opening is used, so the sheet has content
  // from its first render.
  const { sale, money, refusal } = followed.data ?? chosen;
  const cashierId = useAuthStore((state) => state.user?.id ?? null);
  // Passed as a function, so the cache is read once, at mount. The fetched reasons then take its
  // place.
  const [reasons, setReasons] = useState(loadCachedReturnReasons);
  const [failure, setFailure] = useState<string | null>(null);
  // `void` makes the effect return undefined. React would take a returned promise for a cleanup
  // function.
  useEffect(() => void fetchReturnReasons().then(setReasons), []);

  const refunds = refundOptions(sale, money);
  const form = useForm({
    initial: {
      quantities: {} as Record<string, number>,
      conditions: {} as Record<string, ReturnCondition>,
      usualCondition: 'sellable' as ReturnCondition,
      reason: null as string | null,
      refundMethod: refunds[0]?.id ?? 'original',
    },
    onError: setFailure,
    // The items and the quote used in here are declared further down. That works because this runs
    // on submit, when the render has already set them.
    async onSubmit({ reason: code, refundMethod }) {
      // The return as a whole records the label, while each item carries the code. A code that is
      // not among the current reasons counts as no choice.
      const reason = reasons.find((each) => each.code === code)?.label;
      if (!reason) throw new FormError({ reason: 'Choose a reason' });
      // Asked before anything is recorded. On a no, the sheet stays open with the choices as they
      // are.
      if (!(await mayTakeGoodsBack({ storeId: sale.storeId, saleId: sale.id }))) return;
      const input = { storeId: sale.storeId, saleId: sale.id, cashierId, items, refundMethod, reason };
      const recorded = await recordAsShown(input, quote, currency);
      // Null means that the cashier did not agree to the changed sum. Nothing was recorded, so the
      // sheet stays open and onReturned is not called.
      if (!recorded) return;
      onClose();
      onReturned?.();
      showUntilRead('Return recorded', moneyBackInWords(recorded, currency));
      // Goes by what was recorded, not by the quote on screen, as the sum may have changed on the
      // way. A replacement opens no drawer, whatever its cash figure says.
      if (recorded.tender.method !== 'replacement' && recorded.back.cash > 0) void openDrawerForCash();
    },
  });
  const { quantities, conditions, usualCondition, reason, refundMethod } = form.values;
  // Only conditions set on a line itself are stored per line. All others follow the usual
  // condition, so picking another reason changes them at once and leaves the ones set by hand
  // alone.
  const conditionOf = (id: string): ReturnCondition => conditions[id] ?? usualCondition;
  // Lines left at 0 are dropped: with 2 of one item chosen and none of another, only the first is
  // quoted and recorded.
  const items: Parameters<typeof returnItems>[0]['items'] = sale.items
    .map(({ id, productId }) => ({
      itemId: id,
      productId,
      returnQuantity: quantities[id] ?? 0,
      condition: conditionOf(id),
      reasonCode: reason,
    }))
    .filter((item) => item.returnQuantity > 0);
  const quote = quoteReturn({
    ...quoteBasisOf(sale, money),
    requestedItems: items,
    requestedRefundMethod: refundMethod,
  });
  // Gives false instead of text for zero or less, so a row such as the coupon share has no value
  // when there is nothing to tell.
  const amount = (cents: number) => cents > 0 && formatCurrency(cents, currency);
  const isExchange = refundMethod === 'replacement' && quote.ok;
  // The items are a new array at each render, so their text serves as the dependency. Compared by
  // reference, they would make the stock query run each time. Outside an exchange the text is just
  // 'false'.
  const exchanged = JSON.stringify(isExchange && items);
  const missing = useLocalQuery(
    (db) => listMissingReplacements(sale.storeId, isExchange ? quote.lines : [], db),
    [exchanged],
  );
  // What may still come back after this return, summed over all lines: with 5 returnable and 2
  // chosen, a line adds 3.
  const left = sumBy(sale.items, (line) => line.returnableQuantity - (quantities[line.id] ?? 0));
  const isReview = quote.tender.status === 'finance_review';

  // A refusal of the sale goes before a failed submit in the banner. Picking a reason also sets
  // the usual condition: sellable if it is restockable, expired for 'expired', and damaged for the
  // rest. In the breakdown the goods are shown before the coupon, so the discount is added back
  // first: a refund of 900 cents with a share of 100 reads as goods of 1000, less 100.
  return (
    <Sheet
      visible
      width={600}
      // Always of one height: a sheet that grows would take the stepper away from under the finger.
      style={{ height: 680 }}
      title="Return items"
      subtitle={formatOrderDetailTitle(sale)}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <Stack gap="sm" grow>
          {(refusal ?? failure) && <Banner tone="danger">{refusal ?? failure}</Banner>}
          {quote.ok && !failure && (
            <Text as="p" variant="sm" tone={isReview ? 'warning' : 'muted'} role="status">
              {moneyBackInWords(quote, currency)}
            </Text>
          )}
          <Total
            label="Refund"
            note={quote.ok ? undefined : 'Choose what comes back'}
            cents={quote.totalRefundCents}
            currency={currency}
          />
          <Button type="submit" size="next" title="Record return" disabled={!quote.ok} loading={form.busy} />
        </Stack>
      }
    >
      <Stack>
        {/* Above the goods, each of which folds out as soon as it is chosen. */}
        <ReturnReasonPicker
          {...form.errorAt('reason')}
          reasons={reasons}
          value={reason}
          onSelect={(code, isRestockable) =>
            form.set({
              reason: code,
              usualCondition: isRestockable ? 'sellable' : code === 'expired' ? code : 'damaged',
            })
          }
        />
        {sale.items.map((line) => (
          <ReturnLine
            key={line.id}
            line={line}
            currency={currency}
            quantity={quantities[line.id] ?? 0}
            condition={conditionOf(line.id)}
            onQuantity={(quantity) => form.set({ quantities: { ...quantities, [line.id]: quantity } })}
            onCondition={(condition) => form.set({ conditions: { ...conditions, [line.id]: condition } })}
          />
        ))}
        <Segmented
          fullWidth
          label="Refund by"
          options={refunds}
          value={refundMethod}
          onChange={(id) => form.set({ refundMethod: id })}
        />
        {isExchange && missing.data && missing.data.length > 0 && (
          <Banner tone="warning">{`Not enough on the shelf to replace: ${missing.data.join(', ')}.`}</Banner>
        )}
        {isExchange && (
          <Text as="p" variant="sm" tone="muted">
            {`Replaced items count as returned. After this, ${left > 0 ? formatQuantityNumber(left) : 'none'} of this sale may still come back.`}
          </Text>
        )}
        {quote.ok && (
          <KeyValueList
            items={[
              { label: 'Goods', value: amount(quote.merchandiseRefundCents + quote.allocatedDiscountCents) },
              { label: 'Less their share of the coupon', value: amount(quote.allocatedDiscountCents) },
              { label: 'Tax included', value: amount(quote.taxCreditCents) },
              refundMethod !== 'replacement' && {
                label: 'No longer owed',
                value: amount(quote.outstandingReductionCents),
              },
            ]}
          />
        )}
      </Stack>
    </Sheet>
  );
}
