/*
 * Counts van products at a shop in two steps: tick the products, then enter a quantity and unit
 * for each. Going to the second step loads the units of the ticked products, and having them is
 * what switches the screen. Quantities are kept by product id beside the ticks, so they outlast a
 * return to the first step. Saving checks each ticked product first and builds the payload only
 * when none has an error.
 */
import { useState } from 'react';
import { typingOf } from '#lib/typed-number.ts';
import { errorMessage } from '#lib/values.ts';
import {
  type CountUom,
  cycleCountUom,
  defaultCountUom,
  loadCountUomsForProducts,
} from '#services/field/activities/count-units.ts';
import { buildStockCountPayload } from '#services/field/activities/payloads.ts';
import { stockQtyError } from '#services/inventory/stock-entry.ts';
import {
  Button,
  Card,
  confirmLeave,
  NumberField,
  Row,
  Stack,
  showInfo,
  Text,
  useAction,
  useConfirmLeave,
} from '#ui/index.ts';
import { ActionView } from '../stop/action-view.tsx';
import styles from './activities.module.css';
import { type ActivityFormProps, useSaveActivity } from './activity-form.ts';
import { useVanTicks, VanBagTickList } from './van-tick-list.tsx';

/**
 * Stands in for a product that has no loaded units, so that its row still has a label, a rule for
 * fractions and a factor. With a factor of 1 the typed quantity stands for itself.
 */
const FALLBACK_UNIT = { uom_id: 'unit', label: 'Unit', is_fractional: true, conversion_factor: 1 };

/**
 * By product id. A product has no entry until its quantity or unit is touched, and either half can
 * be there without the other.
 */
type Counts = Record<string, { qty?: number | null; uomId?: string }>;

export function StockCountForm(props: ActivityFormProps) {
  const ticks = useVanTicks(props);
  /** Read on the way to the quantities; null while products are ticked. */
  const [units, setUnits] = useState<Map<string, CountUom[]> | null>(null);
  const [counts, setCounts] = useState<Counts>({});
  const products = ticks.van.data ?? [];

  // Merges into the product's entry, so a new unit keeps the number: { qty: 3 } changed by {
  // uomId: 'box' } becomes { qty: 3, uomId: 'box' }. The 3 is not converted; it now means 3 of the
  // new unit.
  const change = (id: string, count: Counts[string]) =>
    setCounts((all) => ({ ...all, [id]: { ...all[id], ...count } }));
  const unitsOf = (id: string) => units?.get(id) ?? [];
  // The unit picked by tapping wins, then the default among the loaded ones, then the fallback. An
  // untouched product has no uomId, so it matches nothing and takes the default.
  const unitOf = (id: string) =>
    unitsOf(id).find((unit) => unit.uom_id === counts[id]?.uomId) ?? defaultCountUom(unitsOf(id)) ?? FALLBACK_UNIT;
  // Checked against the unit in use now, so switching the unit can raise or clear an error without
  // the number changing.
  const errorOf = (id: string) => {
    const { is_fractional, conversion_factor } = unitOf(id);
    return stockQtyError(counts[id]?.qty ?? null, is_fractional, conversion_factor);
  };

  const next = useAction(async () => {
    if (ticks.ticked.length === 0)
      return showInfo('Tick products', 'Tick at least one Van Inventory product to count.');
    // The units are set only when the load succeeds. On failure they stay null, which keeps the
    // rep on the ticking step with the ticks intact, and Next can be pressed again.
    await loadCountUomsForProducts(ticks.ticked).then(setUnits, (error) =>
      showInfo('Stock Count', errorMessage(error)),
    );
  });
  const save = useSaveActivity(props, {
    activityType: 'stock_count',
    refusalTitle: 'Finish the count',
    failure: 'Could not save stock count',
    build() {
      // Products are searched in the van's order, which is also the order of the cards, so the
      // message names the topmost wrong one. Unticked products are passed over even if a quantity
      // was typed for them earlier.
      const wrong = products.find(({ product_id: id }) => ticks.ticked.includes(id) && errorOf(id));
      if (wrong) return { ok: false, message: `${wrong.product_name}: ${errorOf(wrong.product_id)}.` };
      // Lines go out in the order of ticking, each with the unit shown on its card, so a default
      // that was never tapped is sent too.
      return buildStockCountPayload({
        lines: ticks.ticked.map((id) => ({
          product_id: id,
          name: products.find((line) => line.product_id === id)?.product_name,
          qty: counts[id]?.qty,
          uom_id: unitOf(id).uom_id,
          uom_name: unitOf(id).label,
        })),
      });
    },
  });

  // A typed 0 is a count and is guarded; an empty field or a mere change of unit is not.
  const isCounted = Object.values(counts).some(({ qty }) => typeof qty === 'number');
  useConfirmLeave(isCounted && !save.busy);

  // Back on the quantities sets the units to null again, so the next press of Next reloads them
  // for whatever is ticked by then.
  if (!units) {
    return (
      <ActionView
        title="Stock Count"
        hint="Tick Van Inventory SKUs to count at this shop."
        onBack={() => confirmLeave(isCounted, props.onCancel)}
        next={{ title: 'Next', disabled: ticks.van.loading, loading: next.busy, onPress: next.run }}
      >
        <VanBagTickList ticks={ticks} emptyLabel="Nothing in Van Inventory to count. Ask a manager to stock the bag." />
      </ActionView>
    );
  }
  return (
    <ActionView
      title="Quantities"
      hint="Enter qty. Tap the unit to switch sell/buy UoM."
      onBack={() => setUnits(null)}
      next={{ title: 'Save', loading: save.busy, onPress: save.run }}
    >
      {products
        .filter((line) => ticks.ticked.includes(line.product_id))
        .map(({ product_id: id, product_name }) => (
          <Card key={id}>
            <Stack gap="sm">
              <Text weight="bold" lines={2}>
                {product_name}
              </Text>
              <Row gap="sm">
                <NumberField
                  label={`Quantity of ${product_name}`}
                  labelAt="hidden"
                  {...typingOf(unitOf(id).is_fractional)}
                  error={errorOf(id)}
                  placeholder="0"
                  className={styles.quantity}
                  value={counts[id]?.qty ?? null}
                  onChange={(qty) => change(id, { qty })}
                />
                <Button
                  variant="secondary"
                  title={unitOf(id).label}
                  icon={unitsOf(id).length > 1 ? 'swap-horizontal' : undefined}
                  disabled={unitsOf(id).length <= 1}
                  onPress={() => change(id, { uomId: cycleCountUom(unitOf(id).uom_id, unitsOf(id))?.uom_id })}
                />
              </Row>
              <Text variant="sm" tone="muted">
                UoM {unitOf(id).label}
              </Text>
            </Stack>
          </Card>
        ))}
    </ActionView>
  );
}
