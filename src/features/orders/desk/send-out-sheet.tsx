import { useState } from 'react';
import * as v from 'valibot';
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { HOUR_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { dispatchOrder } from '#services/sales/fulfillment/delivery.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { Banner, Button, DatePickerField, Sheet, Stack, useForm } from '#ui/index.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { formatOrderDetailTitle } from './order-words.ts';

interface SendOutSheetProps {
  order: SalesRecord;
  viewer: OrderViewer;
  timeZone: string;
  onClose(): void;
}

export function SendOutSheet({ order, viewer, timeZone, onClose }: SendOutSheetProps) {
  const today = businessDateInTimezone(nowMs(), timeZone);
  const [failure, setFailure] = useState<string | null>(null);
  const form = useForm({
    initial: { day: businessDateInTimezone(Math.max(nowMs(), parseTimeMs(order.expectedDeliveryAt) ?? 0), timeZone) },
    schema: v.object({
      day: v.pipe(
        v.string(),
        v.check((day) => day >= today, 'Choose today or a later day'),
      ),
    }),
    onError: setFailure,
    async onSubmit({ day }) {
      const isPos = order.saleChannel === 'pos';
      // Noon, so that it reads as the same day in any nearby time zone.
      const expectedDeliveryAt = toIso(Date.parse(storeLocalDayBounds(day, timeZone).startIso) + 12 * HOUR_MS);
      await dispatchOrder({
        saleId: order.id,
        storeId: viewer.storeId,
        actorId: viewer.userId,
        isPos,
        expectedDeliveryAt,
      });
      showSuccessToast(
        `${isPos ? 'Shipped' : 'Dispatched'} with a proposed delivery date — confirm on Delivery Schedule`,
      );
      onClose();
    },
  });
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
        <DatePickerField autoFocus label="Proposed delivery date" min={today} {...form.field('day')} />
      </Stack>
    </Sheet>
  );
}
