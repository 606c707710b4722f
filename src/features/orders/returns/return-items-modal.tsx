import { useEffect, useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { BY_PROVIDER } from '#lib/trade/payment-methods.ts';
import { showInfo } from '#platform/alerts.ts';
import { isNamedCustomerOf } from '#services/sales/fulfillment/cancel-eligibility.ts';
import { quoteReturn, type ReturnCondition, type ReturnQuote } from '#services/sales/returns/quote.ts';
import { fetchReturnReasons, loadCachedReturnReasons } from '#services/sales/returns/reasons.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { quoteBasisOf, type ReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Banner, Button, FormError, KeyValueList, Segmented, Sheet, Stack, Text, Total, useForm } from '#ui/index.ts';
import { formatOrderDetailTitle, tenderLabel } from '../desk/order-words.ts';
import { ReturnLine } from './return-line.tsx';
import { ReturnReasonPicker } from './return-reason-picker.tsx';

function refundOptions(sale: ReturnableSale) {
  const cash = { id: 'cash', label: 'Cash' };
  const credit = isNamedCustomerOf(sale) ? [{ id: 'store_credit', label: 'Store credit' }] : [];
  const replacement = { id: 'replacement', label: 'Replacement' };
  if (BY_PROVIDER.includes(sale.paymentMethod)) return [{ id: 'original', label: tenderLabel(sale) }, replacement];
  if (sale.paymentMethod === 'store_credit') return [...credit, replacement];
  return sale.paymentMethod === 'on_account' ? [...credit, cash, replacement] : [cash, ...credit, replacement];
}

/** What the cashier must do about the money, or must not. */
function refundInWords({ tender, totalRefundCents }: ReturnQuote, currency: string): string {
  const amount = formatCurrency(totalRefundCents, currency);
  if (tender.method === 'replacement') return 'Hand over the same goods again. No money goes back.';
  if (totalRefundCents === 0) return 'No money goes back.';
  if (tender.status === 'finance_review')
    return `This payment was already paid out, so the refund of ${amount} goes to finance review. Hand back no cash.`;
  if (tender.needsProvider) return `${amount} goes back through the payment provider. Hand back no cash.`;
  return tender.method === 'store_credit'
    ? `${amount} goes to the customer's store credit.`
    : `Hand back ${amount} in cash.`;
}

interface ReturnItemsModalProps {
  sale: ReturnableSale;
  currency: string;
  onClose(): void;
  onReturned?(): void;
}

export function ReturnItemsModal({ sale, currency, onClose, onReturned }: ReturnItemsModalProps) {
  const cashierId = useAuthStore((state) => state.user?.id ?? null);
  const [reasons, setReasons] = useState(loadCachedReturnReasons);
  const [failure, setFailure] = useState<string | null>(null);
  useEffect(() => void fetchReturnReasons().then(setReasons), []);

  const refunds = refundOptions(sale);
  const form = useForm({
    initial: {
      quantities: {} as Record<string, number>,
      conditions: {} as Record<string, ReturnCondition>,
      usualCondition: 'sellable' as ReturnCondition,
      reason: null as string | null,
      refundMethod: refunds[0]?.id ?? 'cash',
    },
    onError: setFailure,
    async onSubmit({ reason: code, refundMethod }) {
      const reason = reasons.find((each) => each.code === code)?.label;
      if (!reason) throw new FormError({ reason: 'Choose a reason' });
      const recorded = await returnItems({
        storeId: sale.storeId,
        saleId: sale.id,
        cashierId,
        items,
        refundMethod,
        reason,
      });
      onClose();
      onReturned?.();
      showInfo('Return recorded', refundInWords(recorded, currency));
    },
  });
  const { quantities, conditions, usualCondition, reason, refundMethod } = form.values;
  const conditionOf = (id: string): ReturnCondition => conditions[id] ?? usualCondition;
  const items: Parameters<typeof returnItems>[0]['items'] = sale.items
    .map(({ id, productId }) => ({
      itemId: id,
      productId,
      returnQuantity: quantities[id] ?? 0,
      condition: conditionOf(id),
      reasonCode: reason,
    }))
    .filter((item) => item.returnQuantity > 0);
  const quote = quoteReturn({ ...quoteBasisOf(sale), requestedItems: items, requestedRefundMethod: refundMethod });
  const money = (cents: number) => cents > 0 && formatCurrency(cents, currency);
  const isReview = quote.tender.status === 'finance_review';

  return (
    <Sheet
      visible
      width={600}
      title="Return items"
      subtitle={formatOrderDetailTitle(sale)}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <Stack gap="sm" grow>
          {failure && <Banner tone="danger">{failure}</Banner>}
          {quote.ok && !failure && (
            <Text as="p" variant="sm" tone={isReview ? 'warning' : 'muted'} role="status">
              {refundInWords(quote, currency)}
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
        {!isReview && (
          <Segmented
            fullWidth
            label="Refund by"
            options={refunds}
            value={refundMethod}
            onChange={(id) => form.set({ refundMethod: id })}
          />
        )}
        {quote.ok && (
          <KeyValueList
            items={[
              { label: 'Goods', value: money(quote.merchandiseRefundCents + quote.allocatedDiscountCents) },
              { label: 'Less their share of the coupon', value: money(quote.allocatedDiscountCents) },
              { label: 'Tax included', value: money(quote.taxCreditCents) },
              refundMethod !== 'replacement' && {
                label: 'No longer owed',
                value: money(quote.outstandingReductionCents),
              },
            ]}
          />
        )}
      </Stack>
    </Sheet>
  );
}
