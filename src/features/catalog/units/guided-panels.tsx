// What the guided set-up shows beside its questions.
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { formatCurrency } from '#lib/money.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { normalizeUnitKey } from '#services/catalog/units/unit-catalog.ts';
import { computeSavingsCents, type Economics } from '#services/catalog/units/unit-economics.ts';
import { pluralUnitLabel } from '#services/catalog/units/unit-labels.ts';
import { QUICK_ADD_CHIP_LABELS } from '#services/catalog/units/unit-presets.ts';
import { cx, FilterChip, KeyValueList, MetaTitle, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import styles from './units.module.css';

/**
 * Binds the currency once, so the panels below pass cents alone.
 */
function useMoney() {
  const currency = useBusinessCurrency();
  return (cents: number | null) => formatCurrency(cents, currency);
}

/**
 * Without a known cost there is nothing to work out, so a hint replaces the figures. Profit and
 * margin may still be null when the cost is known, and the margin then shows as a dash.
 */
export function MarginSummaryPanel({ baseUnitLabel, economics }: { baseUnitLabel: string; economics: Economics }) {
  const money = useMoney();
  const { costPerBaseCents, profitPerBaseCents, marginPercent } = economics;
  if (costPerBaseCents === null) {
    return (
      <Text as="p" variant="sm" tone="muted">
        Add what you pay the supplier to see your cost, profit, and margin.
      </Text>
    );
  }
  const unit = baseUnitLabel.toLowerCase();
  // Breaking even counts as success, and so does a profit that is not known. Only a real loss
  // turns the profit and the margin red.
  const tone = (profitPerBaseCents ?? 0) >= 0 ? 'success' : 'danger';
  return (
    <KeyValueList
      items={[
        { label: `Cost on one ${unit}`, value: money(costPerBaseCents) },
        { label: `Profit on one ${unit}`, value: money(profitPerBaseCents), tone },
        {
          label: 'Your margin',
          value: <StatusBadge tone={tone} label={marginPercent === null ? '—' : `${marginPercent.toFixed(2)}%`} />,
        },
      ]}
    />
  );
}

/**
 * One step on the way from delivery to shelf. The conversion factor counts base units, so a carton
 * of 12 bottles has 12 and the base itself has 1. The buying cost is read for purchase layers
 * alone.
 */
export interface PackagingLayer {
  kind: 'purchase' | 'middle' | 'base';
  uomId: string;
  label: string;
  conversionFactor: number;
  priceCents?: number | null;
  buyCostCents?: number | null;
}

const HEADINGS = { purchase: 'HOW YOU BUY', middle: 'WAY TO SELL', base: 'ONE ITEM' };

export function PackagingChainPreview(props: {
  baseUnitLabel: string;
  basePriceCents: number;
  layers: readonly PackagingLayer[];
}) {
  const money = useMoney();
  const seesCost = useSeesCost();
  const { baseUnitLabel, basePriceCents, layers } = props;

  // Words the line under a layer. The purchase layer tells what a delivery adds to stock, the base
  // layer names the counting unit, and the middle layers tell their contents.
  function explain({ kind, label, conversionFactor, priceCents }: PackagingLayer) {
    const contents = countText({ quantity: conversionFactor, unit: baseUnitLabel });
    if (kind === 'base')
      return `Smallest unit. All stock is counted in ${pluralUnitLabel(baseUnitLabel.toLowerCase())}.`;
    if (kind === 'purchase')
      return (
        <>
          Receiving 1 {label} adds <b>+{contents}</b> to stock.
        </>
      );
    // A pack without a price skips the comparison and gets 0, which leaves out the savings
    // sentence. A pack that costs the same as its singles or more leaves it out too.
    const saving = priceCents == null ? 0 : computeSavingsCents(basePriceCents, conversionFactor, priceCents);
    return (
      <>
        Contains <b>{contents}</b>
        {saving > 0 && `. Saves ${money(saving)} vs singles.`}
      </>
    );
  }

  function block(layer: PackagingLayer, position: number) {
    const { kind, priceCents, buyCostCents } = layer;
    // The cost appears for the purchase layer, and just for users who may see costs. Otherwise the
    // selling price is used, where 0 is shown as a price and a missing one yields false, which
    // React renders as nothing.
    const figure =
      kind === 'purchase' && seesCost && buyCostCents != null
        ? `Cost ${money(buyCostCents)}`
        : priceCents != null && money(priceCents);
    // The position keeps the key unique where two layers carry the same uomId.
    return (
      <div key={`${layer.uomId}:${position}`} className={cx(styles.layer, kind !== 'base' && styles.tinted)}>
        <Row justify="space-between">
          <MetaTitle as="span">{HEADINGS[kind]}</MetaTitle>
          <Text weight="semiBold" numeric>
            {figure}
          </Text>
        </Row>
        <Text as="p" weight="bold">
          1 x {layer.label}
        </Text>
        <Text as="p" variant="sm">
          {explain(layer)}
        </Text>
      </div>
    );
  }
  return <Stack gap="sm">{layers.map(block)}</Stack>;
}

export function QuickAddUnitChips({
  onAdd,
  disabledLabels = [],
}: {
  onAdd(label: string): void;
  disabledLabels?: readonly string[];
}) {
  // Both sides are normalised before they are compared, so a typed name blocks its chip even when
  // the spelling differs in ways that normalising removes. A taken chip stays in the row but is
  // disabled.
  const taken = disabledLabels.map(normalizeUnitKey);
  return (
    <Row wrap>
      <Text variant="sm" tone="muted">
        Quick add:
      </Text>
      {QUICK_ADD_CHIP_LABELS.map((label) => (
        <FilterChip
          key={label}
          icon="add"
          label={label}
          disabled={taken.includes(normalizeUnitKey(label))}
          onPress={() => onAdd(label)}
        />
      ))}
    </Row>
  );
}
