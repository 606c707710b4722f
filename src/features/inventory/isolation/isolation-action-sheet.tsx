/*
 * Shows the sheet that releases isolated stock to the floor or writes it off, for one row at a
 * time. The quantity is checked by the same isolationQtyError while typing and again on submit,
 * and only then is a request sent. Success closes the sheet, a failure leaves it open with the
 * entries in place, and both end by refreshing the isolation list.
 */
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { isSoldInParts } from '#lib/trade/goods/sold-in-parts.ts';
import { typingOf } from '#lib/typed-number.ts';
import { errorMessage } from '#lib/values.ts';
import { type IsolationRow, releaseIsolationStock, writeOffIsolationStock } from '#services/warehouse/isolation.ts';
import { isolationQuery } from '#services/warehouse/queries.ts';
import { Button, NumberField, Segmented, Sheet, Stack, showInfo, TextField, useForm } from '#ui/index.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';
import { useRequestKey } from '../use-request-key.ts';
import {
  ISOLATION_WRITE_OFF_REASONS,
  type IsolationAction,
  isolationActionSheetTitle,
  isolationConfirmLabel,
  isolationQtyError,
  isolationUnitsLabel,
} from './isolation-model.ts';

interface IsolationActionSheetProps {
  storeId: string;
  row: IsolationRow;
  action: IsolationAction;
  onClose(): void;
}

export function IsolationActionSheet({ storeId, row, action, onClose }: IsolationActionSheetProps) {
  const keyOf = useRequestKey();
  // Decides both how the quantity may be typed and whether a fraction passes the check.
  const takesParts = isSoldInParts(usePackagingStacks([row.product_id]).getStack(row.product_id));
  // Starts with the whole quantity of the row, so clearing it fully needs no typing.
  const form = useForm({
    initial: { quantity: row.quantity_base as number | null, reason: 'damage' as 'damage' | 'loss', notes: '' },
    async onSubmit({ reason, notes, ...typed }) {
      // An emptied field is null and counts as 0, which the check below refuses as not positive.
      const quantity = typed.quantity ?? 0;
      const refusal = isolationQtyError(quantity, row.quantity_base, takesParts);
      // The heading hangs on the first word of the message, so rewording "Cannot process more
      // than" in isolationQtyError changes it. A refusal returns before any request or refresh.
      if (refusal) return showInfo(refusal.startsWith('Cannot') ? 'Quantity Exceeded' : 'Invalid Quantity', refusal);

      // Notes of only spaces become undefined rather than an empty text.
      const body = { product_id: row.product_id, quantity_base: quantity, notes: notes.trim() || undefined };
      try {
        if (action === 'release') {
          await releaseIsolationStock(storeId, body, keyOf(quantity));
          showInfo('Success', `Successfully released ${quantity} unit(s) to floor stock.`);
        } else {
          // The reason goes along only here; a release ignores whatever the form holds for it.
          await writeOffIsolationStock(storeId, { ...body, reason_type: reason }, keyOf(quantity));
          showInfo('Success', `Successfully written off ${quantity} unit(s) as ${reason}.`);
        }
        // Reached only when the request did not throw.
        onClose();
      } catch (error) {
        console.error('[InventoryIsolationScreen] Action failed', error);
        showInfo('Error', errorMessage(error, 'Failed to process isolation depot action'));
      }
      // After a failure too: it may be only the answer that was lost.
      void refreshQueries(isolationQuery);
    },
  });
  const { quantity, reason } = form.values;

  // While the quantity is empty no error stands under the field, although submitting it is still
  // refused.
  return (
    <Sheet
      visible
      title={isolationActionSheetTitle(action)}
      subtitle={row.product_name}
      width={420}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <Button
          type="submit"
          fullWidth
          variant={action === 'write_off' ? 'danger' : 'primary'}
          title={isolationConfirmLabel(action)}
          loading={form.busy}
        />
      }
    >
      <Stack gap="md">
        <NumberField
          label="Quantity"
          {...typingOf(takesParts)}
          hint={`${isolationUnitsLabel(row.quantity_base)} in the depot`}
          autoFocus
          {...form.field('quantity')}
          error={quantity === null ? null : isolationQtyError(quantity, row.quantity_base, takesParts)}
        />
        {action === 'write_off' && (
          <Segmented
            label="Reason"
            options={ISOLATION_WRITE_OFF_REASONS}
            value={reason}
            onChange={(reason) => form.set({ reason })}
          />
        )}
        <TextField label="Notes" placeholder="Optional note..." {...form.field('notes')} />
      </Stack>
    </Sheet>
  );
}
