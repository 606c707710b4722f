/*
 * Lays out the units form from one draft: the summary chain, the base unit's picker and price
 * card, then the packs. It keeps no copy of the draft. Edits go out through onChange, and the
 * chain shows whatever draft the parent hands back.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { parsePositiveNumber } from '#services/catalog/units/typed-amounts.ts';
import { withBaseUnit } from '#services/catalog/units/units-draft.ts';
import { BASE_UNIT_ID } from '#services/catalog/units/volume-tiers.ts';
import { Stack } from '#ui/index.ts';
import { keysOf, PackSection, type PackSectionProps, unitCard } from './pack-section.tsx';
import { BaseUnitPicker } from './unit-picker.tsx';
import { UnitPricingCard } from './unit-pricing-card.tsx';
import { UnitsChainStrip } from './units-chain-strip.tsx';

interface UnitsFormProps extends PackSectionProps {
  initialRecent: string[];
}

/**
 * Amounts in the draft are typed text. A base price that parses to nothing counts as 0, so the
 * chain can still be drawn, and a pack in the same state loses only its multiplier. The packs'
 * keys are excluded from the base unit's picker.
 */
export function UnitsForm(props: UnitsFormProps) {
  const { draft, loadCatalog, isReadonly, onChange } = props;
  const { base, packs } = draft;
  // With no dependencies, a new loadCatalog function on a later render is not by itself a reason
  // to read again.
  const { data: catalog } = useLocalQuery(() => loadCatalog(), []);
  return (
    <Stack gap="group">
      <UnitsChainStrip
        baseCost={parsePositiveNumber(base.buyCost) ?? 0}
        baseSell={parsePositiveNumber(base.sellPrice) ?? 0}
        nodes={[
          { id: BASE_UNIT_ID, kind: 'base', label: base.name || 'One item' },
          ...packs.map(({ id, name, qty }) => ({
            id,
            kind: 'bundle' as const,
            label: name,
            factor: parsePositiveNumber(qty),
          })),
        ]}
      />
      <Stack>
        <BaseUnitPicker
          catalog={catalog ?? []}
          loading={!catalog}
          value={base}
          excludeKeys={keysOf(packs)}
          disabled={isReadonly}
          onChange={(unit) => onChange(withBaseUnit(draft, unit))}
        />
        <UnitPricingCard {...unitCard(base, props)} />
      </Stack>
      <PackSection {...props} />
    </Stack>
  );
}
