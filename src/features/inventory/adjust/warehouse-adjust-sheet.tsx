/*
 * Shows a sheet that changes one product's stock at one warehouse location, either by a signed
 * amount or by a physical count. The outer component decides whether there is anything to open,
 * and the inner one holds the form. On submit the typed number becomes a change in base units,
 * which is checked and then sent under a request key. The moment of typing travels with the
 * number, because goods may move between counting and saving. The success notice and the two
 * callbacks come only after the whole save has gone through.
 */
import { useRef } from 'react';
import type { LocalDb } from '#db/types.ts';
import { Chips } from '#features/shared/chips.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { type AdjustMode, correctedAs, reasonsFor } from '#lib/trade/goods/stock-reasons.ts';
import { typingOf } from '#lib/typed-number.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getInventoryProductById } from '#services/catalog/stock/inventory-list.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { type Moment, momentNow, timeOf } from '#services/cloud/clock.ts';
import { getWarehouseStockByLocation } from '#services/inventory/location-stock.ts';
import { readChangeSince, recountedText } from '#services/inventory/since-count.ts';
import { requireChange, requireStock, StockRefusal, stockQtyError } from '#services/inventory/stock-entry.ts';
import { adjustStock, changeTime } from '#services/warehouse/server-adjustments.ts';
import { warehouseChangeOf } from '#services/warehouse/warehouse-change.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  KeyValueList,
  NumberField,
  OfflineNotice,
  Segmented,
  Sheet,
  Stack,
  showInfo,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import type { WarehouseAdjustIntent } from '../inventory-links.ts';
import { showSaveFailure } from '../show-save-failure.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';
import { useRequestKey } from '../use-request-key.ts';
import { afterSaving, useChangeSince } from './after-saving.ts';
import { InitialStockByUnits } from './stock-by-units.tsx';

const MODES = [
  { id: 'delta', label: 'Add / remove' },
  { id: 'set', label: 'Physical count' },
] as const;

/**
 * The casts widen the literals and nulls so that later values fit the form. A null amount or count
 * means nothing has been typed yet, which differs from a typed 0. typedAt is written together with
 * amount or counted, so that it dates that number.
 */
const BLANK = {
  mode: 'delta' as 'delta' | 'set',
  amount: null as number | null,
  uomId: null as string | null,
  counted: null as number | null,
  typedAt: null as Moment | null,
  reason: 'correction',
  note: '',
};

/**
 * A null intent keeps the sheet closed. After a successful save onApplied runs first and onClose
 * second, while a failed save calls neither.
 */
interface SheetProps {
  intent: WarehouseAdjustIntent | null;
  onClose(): void;
  onApplied(): void;
}

/** An amount below 0 takes goods away. */
const wayOf = ({ mode, amount }: Pick<typeof BLANK, 'mode' | 'amount'>): AdjustMode =>
  mode === 'set' ? 'set' : (amount ?? 0) < 0 ? 'remove' : 'add';

/** Stock at a warehouse or in a van changes on the cloud only. It tests no right: whoever opens it has. */
export function InventoryWarehouseAdjustSheet({ intent, ...props }: SheetProps) {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  if (!intent || !storeId) return null;
  // The key remounts the form when store, place or product changes. Without it the typed values,
  // the remembered requests and the local queries with empty dependency lists would carry over to
  // another product.
  return (
    <OpenSheet key={`${storeId}:${intent.locationId}:${intent.productId}`} {...props} {...intent} storeId={storeId} />
  );
}

function OpenSheet(props: Omit<SheetProps, 'intent'> & WarehouseAdjustIntent & { storeId: string }) {
  const { storeId, productId, locationId, onClose, onApplied } = props;
  const { isOnline } = useNetworkStatus();
  const keyOf = useRequestKey();
  /** By the request's key: when the change was made, by the cloud's clock. A repeat must say the same. */
  const sent = useRef(new Map<string, string | undefined>());
  // A product without an entry at this location counts as 0. Rendering passes in the query's db,
  // while saving calls this again without one, so that the checks use a fresh figure and not the
  // one on screen.
  const readStock = async (db?: LocalDb) => (await getWarehouseStockByLocation(locationId, db)).get(productId) ?? 0;
  const { data: product } = useLocalQuery((db) => getInventoryProductById(storeId, productId, db), []);
  const { data: quantity } = useLocalQuery(readStock, []);
  const stacks = usePackagingStacks([productId]);
  const units = stacks.getUnits(productId);
  // With several, 5 may be cartons or sachets: only who types it knows.
  const unitOf = (uomId: string | null) => (units.length === 1 ? units[0] : units.find((unit) => unit.uomId === uomId));

  // With no units at all nothing is open, and the amount is taken in base units. A single unit is
  // chosen by itself, so only a product with several can leave this true.
  const isUnitOpen = (uomId: string | null) => units.length > 0 && !unitOf(uomId);
  // Parts are allowed unless the packaging row of the chosen unit says otherwise, so a missing row
  // or an open unit does not block a fraction.
  const isSoldInParts = (uomId: string | null) =>
    stacks.getStack(productId).find((row) => row.uom_id === unitOf(uomId)?.uomId)?.is_fractional ?? true;

  const form = useForm({
    initial: BLANK,
    async onSubmit({ mode, amount, uomId, counted, typedAt, reason, note }) {
      if (!locationId) return showInfo('Warehouse unavailable', 'Select or create a warehouse before adjusting stock.');
      try {
        // An empty amount or 0 passes this check. The refusals thrown in this block land in the
        // catch below, which leaves the sheet open with its values.
        if (mode === 'delta' && amount && isUnitOpen(uomId))
          throw new StockRefusal('Unit Required', 'Please choose the unit of this amount');
        // The list of reasons depends on the direction, so it is tested again here: a reason
        // picked while the amount was 10 may not be offered once it is -5.
        if (!reasonsFor(wayOf({ mode, amount })).some(({ id }) => id === reason))
          throw new StockRefusal('Reason Required', 'Please select a reason for this adjustment');
        // Without a known unit the factor is 1, so the number stands for base units as typed.
        const factor = unitOf(uomId)?.conversionFactor ?? 1;
        const isFractional = isSoldInParts(uomId);
        // Falls back to now where no typing time is held, for instance after switching the mode
        // and back, which clears typedAt but keeps the amount.
        const at = timeOf(typedAt ?? momentNow());
        // What has moved since somebody counted is not in the count.
        const moved = mode === 'set' ? (await readChangeSince({ storeId, productId, locationId }, at)).change : 0;
        // Takes the stock back to the moment of the count. If 8 are recorded now and 2 were sold
        // since, moved is -2 and current is 8 - (-2) = 10, so the count is set against 10. For an
        // added or removed amount moved is 0 and current is simply the stock.
        const current = (await readStock()) - moved;
        const change = warehouseChangeOf({ mode, amount, factor, isFractional, counted, current });
        // The same key guards the request and looks up the remembered time, so both treat a
        // repeated change as the same one.
        const key = keyOf(change);
        // After a lost answer the goods may have gone already, and the cloud tells.
        if (mode === 'delta' && !sent.current.has(key)) {
          // The sign is turned because this asks how much must be there: a change of -5 needs 5. A
          // repeat skips it, since the first attempt may already have lowered the stock and would
          // make a valid retry look short.
          requireStock(-change, current, units, product?.base_uom_id);
          // Stored before the request goes out, so the time is still there for a repeat if the
          // answer gets lost.
          sent.current.set(key, await changeTime(at));
        }
        // A count carries its own time in count.at, and changed_at stays undefined for it, because
        // only the other mode fills the map. The reason and a trimmed note become one text such as
        // "correction: broken seal"; a blank note leaves just the reason.
        await adjustStock(
          {
            product_id: productId,
            adjustment_type: correctedAs(reason),
            quantity_change: change,
            reason: [reason, note.trim()].filter(Boolean).join(': '),
            store_id: storeId,
            location_id: locationId,
            location_type: 'warehouse',
            count: mode === 'set' && counted !== null ? { quantity: counted, at } : undefined,
            changed_at: sent.current.get(key),
          },
          { idempotencyKey: key },
        );
        requireChange(change);
      } catch (error) {
        // A shortage found by the cloud is told in the cloud's own words. Other errors, including
        // the refusals thrown above, go to the general failure notice.
        if (error instanceof ApiError && error.code === 'INSUFFICIENT_STOCK')
          return showInfo('Insufficient Stock', error.message);
        return showSaveFailure(error, 'Failed to adjust stock');
      }
      showInfo('Success', 'Stock adjusted successfully');
      onApplied();
      onClose();
    },
  });
  const { mode, amount, uomId, counted, typedAt, reason } = form.values;
  const reasons = reasonsFor(wayOf(form.values));
  const unit = unitOf(uomId);
  // Checked only once the unit is known, since the limits depend on its factor and on whether it
  // is sold in parts.
  const amountError = unit && stockQtyError(amount, isSoldInParts(uomId), unit.conversionFactor);
  // Null outside a count, or before anything is counted, means there is no moment to look back to.
  const since = useChangeSince({ storeId, productId, locationId }, mode === 'set' ? typedAt && timeOf(typedAt) : null);
  const recordText = (quantity: number) => stacks.recordLabel(productId, quantity, product?.base_uom_id);
  // Previews the stock after saving, or gives null while it can't be told.
  function stockAfter(): number | null {
    // Adds what moved after the count: 12 counted and 2 sold since gives 10. Once somebody else's
    // recount is reported there is no figure, and the banner explains why.
    if (mode === 'set') return counted === null || since.recountedAt ? null : roundQuantity(counted + since.change);
    if (!amount || amountError || isUnitOpen(uomId) || quantity === undefined) return null;
    // The amount is converted before it is added: -2 of a unit with factor 12 on a stock of 100
    // gives 76.
    return roundQuantity(quantity + amount * (unit?.conversionFactor ?? 1));
  }

  return (
    <Sheet
      visible
      title="Adjust Stock"
      closeLabel="Close"
      width={400}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <Button
          type="submit"
          fullWidth
          title="Confirm Adjustment"
          loading={form.busy}
          disabled={!isOnline || !stacks.loaded}
        />
      }
    >
      <Stack gap="md">
        <div>
          <Text as="p" weight="semiBold">
            {product?.name ?? 'Product'}
          </Text>
          <Text as="p" tone="muted">
            Current Stock: {quantity === undefined ? '…' : recordText(quantity)}
          </Text>
        </div>
        <OfflineNotice>Connect to adjust the stock of this place.</OfflineNotice>
        <Segmented
          label="Adjustment"
          options={MODES}
          value={mode}
          onChange={(mode) => form.set({ mode, counted: null, typedAt: null })}
        />
        {mode === 'set' && (
          <InitialStockByUnits
            productId={productId}
            showTotal
            disabled={form.busy}
            onBaseQuantityChange={(counted) => form.set({ counted, typedAt: momentNow() })}
          />
        )}
        {since.recountedAt && <Banner tone="warning">{recountedText(since.recountedAt)}</Banner>}
        {mode === 'delta' && units.length > 1 && (
          <Chips
            label="Unit"
            options={units.map((unit) => ({ id: unit.uomId, label: unit.name ?? unit.abbr ?? 'Unit' }))}
            value={unit?.uomId ?? null}
            onChange={(uomId) => form.set({ uomId })}
          />
        )}
        {mode === 'delta' && (
          <NumberField
            signed
            {...typingOf(isSoldInParts(uomId))}
            label="Adjustment Amount (+/-)"
            placeholder="-5 or 10"
            autoFocus
            {...form.field('amount')}
            onChange={(amount) => form.set({ amount, typedAt: momentNow() })}
            error={amountError}
          />
        )}
        <KeyValueList
          items={[afterSaving(stockAfter(), recordText, amount && isUnitOpen(uomId) ? 'Choose a unit' : undefined)]}
        />
        <Stack gap="xs">
          <Text variant="sm" weight="medium">
            Reason Code
          </Text>
          <Chips label="Reason Code" options={reasons} value={reason} onChange={(reason) => form.set({ reason })} />
        </Stack>
        <TextField label="Notes" placeholder="Optional note..." {...form.field('note')} />
      </Stack>
    </Sheet>
  );
}
