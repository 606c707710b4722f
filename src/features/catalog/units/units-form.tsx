import { useState } from 'react';
import { parsePositiveNumber } from '#services/catalog/units/typed-amounts.ts';
import { type CatalogUnit, normalizeUnitKey, unitNamed } from '#services/catalog/units/unit-catalog.ts';
import { autoPackAmount } from '#services/catalog/units/unit-economics.ts';
import { buildQuickUnitPills } from '#services/catalog/units/unit-labels.ts';
import {
  minSellFor,
  type PackDraft,
  packDraftOf,
  tidyMoneyText,
  type UnitsDraft,
} from '#services/catalog/units/units-draft.ts';
import { BASE_UNIT_ID, closeTierRanges } from '#services/catalog/units/volume-tiers.ts';
import { Button, FilterChip, IconButton, Row, Section, Stack } from '#ui/index.ts';
import { PackList } from './pack-list.tsx';
import { BaseUnitPicker, UnitSheet } from './unit-picker.tsx';
import { UnitPricingCard, type UnitPricingCardProps } from './unit-pricing-card.tsx';
import { UnitsChainStrip } from './units-chain-strip.tsx';

interface UnitsFormProps {
  draft: UnitsDraft;
  /** Undefined while it loads. */
  catalog: CatalogUnit[] | undefined;
  initialRecent: string[];
  isReadonly: boolean;
  /** `isEdit` is false where only the view changes. */
  onChange(draft: UnitsDraft, isEdit?: boolean): void;
}

const keysOf = (units: PackDraft[]) => new Set(units.map(({ name }) => normalizeUnitKey(name)));

export function UnitsForm({ draft, catalog, initialRecent, isReadonly, onChange }: UnitsFormProps) {
  const { base, packs } = draft;
  const [recent, setRecent] = useState(initialRecent);
  const [adding, setAdding] = useState(false);
  const units = { catalog: catalog ?? [], loading: !catalog };
  const [baseCost, baseSell] = [parsePositiveNumber(base.buyCost), parsePositiveNumber(base.sellPrice)];
  const excludeKeys = keysOf([base, ...packs]);

  function addPack(unit: CatalogUnit) {
    setAdding(false);
    setRecent([unit.name, ...recent].slice(0, 5));
    const pack = { ...packDraftOf(unit, { allowBuying: true }), expanded: true };
    // The closing sheet hands the focus back to its button. After that, the new pack's size field can keep it.
    setTimeout(() => onChange({ ...draft, packs: [...packs, pack] }));
  }

  function cardOf(unit: PackDraft): UnitPricingCardProps {
    const isBase = unit === base;
    const size = isBase ? null : parsePositiveNumber(unit.qty);
    const listPrice = unit.sellPrice ? parsePositiveNumber(unit.sellPrice) : autoPackAmount(baseSell, size);
    function set(changes: Partial<PackDraft>, isEdit = true) {
      const changed = (each: PackDraft) => (each === unit ? { ...each, ...changes } : each);
      onChange({ ...draft, base: changed(base), packs: packs.map(changed) }, isEdit);
    }
    return {
      ...unit,
      kind: isBase ? 'base' : 'bundle',
      baseUnitLabel: base.name,
      cost: unit.buyCost,
      costIsAuto: !unit.buyCost,
      autoCost: autoPackAmount(baseCost, size),
      unitListPrice: unit.allowSelling ? (listPrice ?? 0) : 0,
      channels: unit,
      moq: unit.minSell,
      more: { ...unit, showBuySell: !isBase },
      volumeUomId: isBase ? BASE_UNIT_ID : unit.id,
      tiers: draft.otherTiers && unit.tiers,
      isReadonly,
      onToggleExpanded: (expanded) => set({ expanded }, false),
      onChangeQty: (qty) => set({ qty }),
      onChangeCost: (buyCost) => set({ buyCost }),
      onChangeSellPrice: (sellPrice) => set({ sellPrice }),
      onBlurMoney: () => set({ buyCost: tidyMoneyText(unit.buyCost), sellPrice: tidyMoneyText(unit.sellPrice) }, false),
      onToggleChannel: (channel) =>
        set(channel === 'pos' ? { posEnabled: !unit.posEnabled } : { marketplaceEnabled: !unit.marketplaceEnabled }),
      onChangeMoq: (minSell) => set({ minSell }),
      onChangeMaxSell: (maxSell) => set({ maxSell }),
      onChangeMore: ({ isFractional, ...flags }) =>
        set(
          isFractional === undefined
            ? flags
            : {
                isFractional,
                minSell: minSellFor(unit.minSell, isFractional),
                tiers: closeTierRanges(unit.tiers, isFractional),
              },
        ),
      onToggleVolume: (volumeEnabled) => set({ volumeEnabled }),
      onChangeUnitTiers: (tiers) => set({ tiers }),
    };
  }

  return (
    <Stack gap="group">
      <UnitsChainStrip
        baseCost={baseCost ?? 0}
        baseSell={baseSell ?? 0}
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
          {...units}
          value={base}
          excludeKeys={keysOf(packs)}
          disabled={isReadonly}
          onChange={({ id, name }) => onChange({ ...draft, base: { ...base, id, name: name.trim() } })}
        />
        <UnitPricingCard {...cardOf(base)} />
      </Stack>
      <Section
        title="Packs"
        hint={packs.length > 1 && !isReadonly ? 'Hold and drag to reorder.' : 'Cartons, boxes and such.'}
        action={
          !isReadonly && <Button variant="secondary" icon="add" title="Add pack" onPress={() => setAdding(true)} />
        }
      >
        <PackList
          packs={packs}
          isReadonly={isReadonly}
          onReorder={(ordered) => onChange({ ...draft, packs: ordered })}
          renderPack={(pack, handle) => (
            <UnitPricingCard
              {...cardOf(pack)}
              leadingAccessory={handle}
              trailingAccessory={
                !isReadonly && (
                  <IconButton
                    icon="trash-outline"
                    label={`Delete ${pack.name}`}
                    onPress={() => onChange({ ...draft, packs: packs.filter((other) => other !== pack) })}
                  />
                )
              }
            />
          )}
        />
      </Section>
      {adding && (
        <UnitSheet
          {...units}
          title="Add a pack"
          excludeKeys={excludeKeys}
          onPick={addPack}
          onClose={() => setAdding(false)}
        >
          <Row wrap>
            {buildQuickUnitPills({ excludeKeys, recent, catalogNames: catalog?.map(({ name }) => name) }).map(
              (name) => (
                <FilterChip
                  key={name}
                  icon="add"
                  label={name}
                  onPress={() => addPack(unitNamed(units.catalog, name))}
                />
              ),
            )}
          </Row>
        </UnitSheet>
      )}
    </Stack>
  );
}
