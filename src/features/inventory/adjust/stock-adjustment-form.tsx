/*
 * Takes a change to one product's floor stock, as an addition, a removal or a count, shows what
 * the record will say afterwards, and saves it. The unit fields report one total in base units,
 * which the form keeps together with the moment it was typed. For a count, that moment is used to
 * look up what has moved since, and the preview takes it into account. After a save the user
 * acknowledges the notice, then the form and the unit fields are emptied, and only then are the
 * callbacks run.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen, titleOf } from '#features/shell/routing/pages.ts';
import { type AdjustMode, reasonsFor } from '#lib/trade/goods/stock-reasons.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { acknowledge } from '#platform/alerts.ts';
import {
  type FloorAdjustment,
  movesToIsolation,
  saveFloorAdjustment,
  stockChangeOf,
} from '#services/catalog/stock/floor-adjustment.ts';
import type { InventoryProduct } from '#services/catalog/stock/inventory-list.ts';
import { momentNow, timeOf } from '#services/cloud/clock.ts';
import { formatStockBaseSecondary } from '#services/inventory/packaging.ts';
import { recountedText } from '#services/inventory/since-count.ts';
import { StockRefusal } from '#services/inventory/stock-entry.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  Card,
  Choices,
  FormScreenLayout,
  KeyValueList,
  OfflineNotice,
  type Option,
  Section,
  Segmented,
  Stack,
  showInfo,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';
import { afterSaving, useChangeSince } from './after-saving.ts';
import { InitialStockByUnits } from './stock-by-units.tsx';

const MODES: Option<AdjustMode>[] = [
  { id: 'add', label: 'Add' },
  { id: 'remove', label: 'Remove' },
  { id: 'set', label: 'Set count' },
];

const RECEIVE_ROUTE = '/bayloft/receive';

const HEADINGS = { add: 'Quantity to add', remove: 'Quantity to remove', set: 'Counted on the shelf' };

/**
 * The part of an adjustment that the user fills in. Product, intent and units are added on submit.
 */
type Entry = Pick<FloorAdjustment, 'mode' | 'total' | 'typedAt' | 'reason' | 'notes'>;

function successText(entry: Entry, isOpening: boolean): string {
  // Tested first because opening stock also has the mode `set` and would otherwise be reported as
  // 'updated'.
  if (isOpening) return 'Opening stock saved';
  if (movesToIsolation(entry)) return 'Stock removed from floor and moved to Isolation Depot';
  return `Stock ${{ add: 'added', remove: 'removed', set: 'updated' }[entry.mode]} successfully`;
}

/**
 * `onSuccess` runs after a save and before `onClose`; `onClose` also serves the back button, so it
 * does not by itself mean that something was saved.
 */
interface StockAdjustmentFormProps {
  product: InventoryProduct;
  intent: FloorAdjustment['intent'];
  guidanceText?: string;
  onClose(): void;
  onSuccess?(): void;
}

export function StockAdjustmentForm({ product, intent, guidanceText, onClose, onSuccess }: StockAdjustmentFormProps) {
  const isOpening = intent === 'opening';
  const storeId = useAuthStore((auth) => auth.selectedStore?.id ?? '');
  const { can } = usePermission();
  const stacks = usePackagingStacks([product.id]);
  // Serves as the key of the unit fields. They hold their typed counts in their own state, which
  // `form.reset` does not reach, so a higher number mounts them anew and empty.
  const [saves, setSaves] = useState(0);
  // For opening stock the mode and reason are set here and their controls are left out below, so
  // they keep these values. Otherwise the form starts on `add` with no reason chosen.
  const form = useForm<Entry>({
    initial: {
      mode: isOpening ? 'set' : 'add',
      total: null,
      typedAt: null,
      reason: isOpening ? 'opening' : null,
      notes: '',
    },
    async onSubmit(entry) {
      try {
        await saveFloorAdjustment({ ...entry, product, intent, units: stacks.getUnits(product.id) });
      } catch (error) {
        // A refusal brings its own title and message for the user and is not logged as an error.
        // Both failure paths return before the reset, so the entry stays in the fields for another
        // try.
        if (error instanceof StockRefusal) return showInfo(error.title, error.message);
        console.error('[StockAdjustmentForm] Error adjusting stock:', error);
        return showInfo('Error', errorMessage(error, 'Failed to adjust stock. Please try again.'));
      }
      await acknowledge('Success', successText(entry, isOpening));
      // The screen stays mounted, and must not offer the same entry again at the next visit. Not before the notice has
      // gone: the new fields take the focus.
      form.reset();
      setSaves(saves + 1);
      onSuccess?.();
      onClose();
    },
  });

  const { mode, total, typedAt = null, reason } = form.values;
  // Only a count needs the moment of typing. Adding and removing pass null, since they apply to
  // whatever the record holds.
  const since = useChangeSince({ storeId, productId: product.id }, mode === 'set' ? typedAt && timeOf(typedAt) : null);
  const current = product.stock_quantity;
  // Somebody else's count has come in after this one was typed. The preview then shows a dash, and
  // a banner tells of the newer count.
  const isOutdated = since.recountedAt !== null;
  // `current - since.change` is the stock at the time of the count. With 12 on record and a change
  // of -2 since then, that is 14. If 13 counted against 14 makes a change of -1, the preview says
  // 12 - 1 = 11, so what moved after the count is kept and not overwritten by it.
  const after = total === null || isOutdated ? null : current + stockChangeOf(mode, total, current - since.change);
  const stockText = (quantity: number) => stacks.recordLabel(product.id, quantity, product.base_uom_id);
  const inAll = formatStockBaseSecondary(stacks.breakdown(product.id, current, product.base_uom_id));

  // Switching the mode keeps the chosen reason only if the new mode lists it too; otherwise it is
  // cleared, so no reason stays selected that the user cannot see. Each change in the unit fields
  // sets the total and its moment together, so the two belong to the same entry. The button to
  // Receiving needs the right to open that page and is left out for opening stock.
  return (
    <FormScreenLayout
      title={isOpening ? 'Opening stock' : 'Adjust Stock'}
      subtitle={guidanceText}
      onBack={onClose}
      actions={
        !isOpening &&
        mayOpen(RECEIVE_ROUTE, can) && (
          <Button
            size="chrome"
            variant="secondary"
            icon="archive-outline"
            title={titleOf(RECEIVE_ROUTE)}
            onPress={() => router.push(RECEIVE_ROUTE)}
          />
        )
      }
      onSubmit={form.submit}
      footer={
        <Button
          type="submit"
          size="next"
          title={isOpening ? 'Save opening stock' : 'Save adjustment'}
          loading={form.busy}
        />
      }
    >
      <Stack gap="lg">
        {isOpening && <OfflineNotice>Connect to record opening stock.</OfflineNotice>}
        <Card>
          <Text as="h2" variant="lg" weight="semiBold">
            {product.name}
          </Text>
          <Text as="p" variant="sm" tone="muted">
            {dotted(product.sku, inAll)}
          </Text>
          <KeyValueList
            items={[
              { label: 'On the floor', value: stockText(current), tone: current < 0 ? 'danger' : undefined },
              afterSaving(after, stockText),
            ]}
          />
        </Card>
        {!isOpening && (
          <Segmented
            label="Adjustment"
            options={MODES}
            value={mode}
            onChange={(next) =>
              form.set({ mode: next, reason: reasonsFor(next).some(({ id }) => id === reason) ? reason : null })
            }
          />
        )}
        <Section title={HEADINGS[mode]}>
          <InitialStockByUnits
            key={saves}
            productId={product.id}
            showTotal={mode === 'set'}
            onBaseQuantityChange={(total) => form.set({ total, typedAt: momentNow() })}
          />
        </Section>
        {since.recountedAt && <Banner tone="warning">{recountedText(since.recountedAt)}</Banner>}
        {!isOpening && (
          <Section title="Reason">
            <Choices
              label="Reason"
              layout="strip"
              options={reasonsFor(mode)}
              value={reason}
              onChange={(reason) => form.set({ reason })}
            />
          </Section>
        )}
        {movesToIsolation(form.values) && (
          <Banner>These goods go to the Isolation Depot, to be written off or released.</Banner>
        )}
        <TextField label="Notes" placeholder="Optional note..." {...form.field('notes')} />
      </Stack>
    </FormScreenLayout>
  );
}
