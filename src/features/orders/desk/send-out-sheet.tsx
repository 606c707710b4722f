/*
 * Asks for the delivery day and sends the order out. The day starts from what was promised to the
 * customer and follows that promise if it changes while the sheet is open. Submitting dispatches
 * the order first. Where there is no delivery schedule the same submit also confirms the date and
 * saves a fee; otherwise the date goes along as a proposal only.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import * as v from 'valibot';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { businessDateInTimezone, formatStoreDate } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { dispatchOrder } from '#services/sales/fulfillment/delivery/delivery.ts';
import {
  confirmDeliveryDate,
  promisedDelivery,
  saveDeliveryFee,
} from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { showsTicketActions } from '#services/sales/fulfillment/delivery/mode.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { Banner, Button, DatePickerField, MoneyField, Sheet, Stack, useForm } from '#ui/index.ts';
import { deliveryDaySchema, deliveryTimeOn, proposedDay } from '../delivery-day.ts';
import { useFulfilmentMode } from '../use-fulfillment-mode.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { formatOrderDetailTitle } from './order-words.ts';

interface SendOutSheetProps {
  order: SalesRecord;
  viewer: OrderViewer;
  timeZone: string;
  onClose(): void;
}

export function SendOutSheet({ order, viewer, timeZone, onClose }: SendOutSheetProps) {
  // Today in the store's time zone. It bounds both the date picker and the schema, so a device in
  // another zone does not shift the earliest day.
  const today = businessDateInTimezone(nowMs(), timeZone);
  const currency = useTillCurrency();
  const [failure, setFailure] = useState<string | null>(null);
  // Without a delivery schedule this is where the date is agreed and the fee noted.
  const isSolo = showsTicketActions(useFulfilmentMode().mode);
  // A colleague may agree on another day with the customer while this is open.
  const promised = useLocalQuery((db) => promisedDelivery(order.id, db), [order.id]).data;
  // Until the query answers, or if it finds no promise, the day comes from the order as it was
  // passed in.
  const day = proposedDay([{ expectedDeliveryAt: promised ?? order.expectedDeliveryAt }], timeZone);
  // A null fee means that none was entered. It differs from 0, which is an amount and is saved.
  const form = useForm({
    initial: { day, feeCents: null as number | null },
    schema: v.object({
      day: deliveryDaySchema(today),
      feeCents: v.nullable(v.number()),
    }),
    onError: setFailure,
    // The order of the steps matters: the date and the fee are written only after the dispatch
    // went through, and the sheet closes last. If one of the calls throws, the sheet stays open
    // and what was entered is kept.
    async onSubmit({ day, feeCents }) {
      const isPos = order.saleChannel === 'pos';
      // Turns the picked calendar day into a moment, again by the store's time zone, so that the
      // toast names the same day that was picked.
      const expectedDeliveryAt = deliveryTimeOn(day, timeZone);
      await dispatchOrder({
        saleId: order.id,
        storeId: viewer.storeId,
        actorId: viewer.userId,
        isPos,
        expectedDeliveryAt,
      });
      const sent = isPos ? 'Shipped' : 'Dispatched';
      // Agreeing on the date belongs to whoever sends the order out here. With a delivery schedule
      // it is confirmed there instead, which is what the other toast tells the user.
      if (isSolo) {
        await confirmDeliveryDate(order.id, day, viewer.userId);
        if (feeCents !== null) await saveDeliveryFee(order.id, feeCents);
        showSuccessToast(`${sent} for ${formatStoreDate(expectedDeliveryAt, timeZone)}`);
      } else {
        showSuccessToast(`${sent} with a proposed delivery date — confirm on Delivery Schedule`);
      }
      onClose();
    },
  });
  // An effect event, so the effect runs when the proposed day changes and not on each render. It
  // hands the form the new day as its starting point, with no fee.
  const follow = useEffectEvent(() => form.follow({ day, feeCents: null }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each day that is proposed
  useEffect(() => follow(), [day]);
  // The labels follow the mode: the same field is a firm date without a schedule and a proposed
  // one with it, and the fee is asked for only in the first case.
  return (
    <Sheet
      visible
      title="Send out"
      subtitle={formatOrderDetailTitle(order)}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={<Button type="submit" title="Send out" icon="bicycle-outline" fullWidth loading={form.busy} />}
    >
      <Stack gap="md">
        {failure && <Banner tone="danger">{failure}</Banner>}
        <DatePickerField
          autoFocus
          label={isSolo ? 'Delivery date' : 'Proposed delivery date'}
          min={today}
          {...form.field('day')}
        />
        {isSolo && (
          <MoneyField
            label="Delivery fee"
            currency={currency}
            hint="If the outlet collects one. It never adds to the goods total."
            align="start"
            {...form.field('feeCents')}
          />
        )}
      </Stack>
    </Sheet>
  );
}
