// In which unit the goods of a line were bought.
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { factorOf, type LineUnit } from '#services/warehouse/form-lines.ts';
import { buyUnitCostCents, inBuyUnit, type ReceiveLine } from '#services/warehouse/receive-entry.ts';
import { EmptyState, Icon, ListRow, Sheet, StatusBadge } from '#ui/index.ts';

interface UnitPickerProps {
  /**
   * Undefined when the form no longer has the line; the sheet then says that no row is selected.
   */
  line: ReceiveLine | undefined;
  onChoose(fields: Partial<ReceiveLine>): void;
  onClose(): void;
}

/**
 * Lists the units of the line's product and hands the chosen one back as fields to merge into the
 * line.
 */
export function UnitPicker({ line, onChoose, onClose }: UnitPickerProps) {
  const seesCost = useSeesCost();
  const currency = useTillCurrency();
  function rowOf({ product, uomList, uomId }: ReceiveLine, unit: LineUnit) {
    // Without a product there is nothing to work a price out from, and the 0 keeps the price text
    // away.
    const cost = product ? buyUnitCostCents(unit, uomList, product) : 0;
    return (
      <ListRow
        key={unit.uom_id}
        variant="inset"
        leading={<Icon name={unit.uom_id === uomId ? 'checkmark-circle' : 'ellipse-outline'} />}
        title={unitName(unit)}
        titleBadge={unit.is_default_buy && <StatusBadge label="Default buy" />}
        subtitle={factorOf(unit) === 1 ? 'Base unit' : `${factorOf(unit)} base units`}
        detail={seesCost && cost > 0 && `Unit price ${formatCurrency(cost, currency)}`}
        selected={unit.uom_id === uomId}
        onPress={() => {
          // With a product, `inBuyUnit` supplies the fields that go with the new unit. Without
          // one, only the unit's id changes.
          onChoose(product ? inBuyUnit(unit, uomList, product) : { uomId: unit.uom_id });
          onClose();
        }}
      />
    );
  }
  // A unit with a factor of 12 reads `12 base units`, one with a factor of 1 reads `Base unit`. A
  // line with an empty unit list gets a message instead of rows.
  return (
    <Sheet visible flush title="Buy unit" subtitle={line?.product?.name} onClose={onClose}>
      {line?.uomList.map((unit) => rowOf(line, unit))}
      {!line?.uomList.length && (
        <EmptyState title={line ? 'No buy units configured for this product.' : 'No row selected.'} />
      )}
    </Sheet>
  );
}
