/*
 * Shows the packs of a units draft as pricing cards that can be changed, reordered, deleted and
 * added. Nothing is stored here but the recent names and whether the sheet is open; the draft
 * belongs to the owner and is replaced through onChange. One function turns a unit into card props
 * and its callbacks into new drafts, and it serves the base unit as well. Adding opens a sheet,
 * whose choice becomes a new opened pack at the end of the list.
 */
import { type ReactNode, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { parsePositiveNumber } from '#services/catalog/units/typed-amounts.ts';
import { type CatalogUnit, normalizeUnitKey, unitNamed } from '#services/catalog/units/unit-catalog.ts';
import { autoPackAmount } from '#services/catalog/units/unit-economics.ts';
import { buildQuickUnitPills } from '#services/catalog/units/unit-labels.ts';
import { type PackDraft, packDraftOf, type UnitsDraft, withFractions } from '#services/catalog/units/units-draft.ts';
import { BASE_UNIT_ID } from '#services/catalog/units/volume-tiers.ts';
import { Button, FilterChip, IconButton, Row, Section } from '#ui/index.ts';
import { PackList } from './pack-list.tsx';
import { UnitSheet } from './unit-picker.tsx';
import { UnitPricingCard, type UnitPricingCardProps } from './unit-pricing-card.tsx';

export interface UnitsEditing {
  draft: UnitsDraft;
  isReadonly?: boolean;
  /** `isEdit` is false where only the view changes. */
  onChange(draft: UnitsDraft, isEdit?: boolean): void;
}

/**
 * Normalised, so names can be compared whatever their spelling differences that normalising
 * removes.
 */
export const keysOf = (units: PackDraft[]) => new Set(units.map(({ name }) => normalizeUnitKey(name)));

/** A unit of the draft, the base unit too, as its card shows and changes it. */
export function unitCard(unit: PackDraft, { draft, isReadonly, onChange }: UnitsEditing): UnitPricingCardProps {
  const { base, packs } = draft;
  const isBase = unit === base;
  // The base has no size in base units of its own, so null goes into the automatic amounts below.
  const size = isBase ? null : parsePositiveNumber(unit.qty);
  // A typed price goes before the one worked out from the base price and the pack's size. Typed
  // text that does not parse to a positive number ends as 0 in the list price and does not bring
  // the automatic one back.
  const listPrice = unit.sellPrice
    ? parsePositiveNumber(unit.sellPrice)
    : autoPackAmount(parsePositiveNumber(base.sellPrice), size);
  // Replaces one unit and leaves the others as the same objects. The spread starts from the draft
  // of this render, so changes that belong together must go into one call.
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
    autoCost: autoPackAmount(parsePositiveNumber(base.buyCost), size),
    unitListPrice: unit.allowSelling ? (listPrice ?? 0) : 0,
    channels: unit,
    moq: unit.minSell,
    more: { ...unit, showBuySell: !isBase },
    volumeUomId: isBase ? BASE_UNIT_ID : unit.id,
    tiers: draft.otherTiers && unit.tiers,
    isReadonly,
    // Opening a card is a change of view, so the owner is told that it is no edit and the draft
    // does not count as unsaved.
    onToggleExpanded: (expanded) => set({ expanded }, false),
    onChangeQty: (qty) => set({ qty }),
    onChangeCost: (buyCost) => set({ buyCost }),
    onChangeSellPrice: (sellPrice) => set({ sellPrice }),
    onToggleChannel: (channel) =>
      set(channel === 'pos' ? { posEnabled: !unit.posEnabled } : { marketplaceEnabled: !unit.marketplaceEnabled }),
    onChangeMoq: (minSell) => set({ minSell }),
    onChangeMaxSell: (maxSell) => set({ maxSell }),
    // Whether fractions are allowed goes through withFractions, which works out the changes from
    // the unit. Other flags sent in the same call are not applied, so they need a call of their
    // own.
    onChangeMore: ({ isFractional, ...flags }) =>
      set(isFractional === undefined ? flags : withFractions(unit, isFractional)),
    onToggleVolume: (volumeEnabled) => set({ volumeEnabled }),
    onChangeUnitTiers: (tiers) => set({ tiers }),
  };
}

export interface PackSectionProps extends UnitsEditing {
  /** Asked when a pack is added. */
  loadCatalog(): Promise<CatalogUnit[]>;
  initialRecent?: string[];
  /** Stands under the pack's card. */
  noteOn?(pack: PackDraft): ReactNode;
}

export function PackSection(props: PackSectionProps) {
  const { draft, isReadonly, onChange, loadCatalog, initialRecent = [], noteOn } = props;
  const { base, packs } = draft;
  // The prop gives just the first value. Later picks live here and are gone when the section
  // unmounts.
  const [recent, setRecent] = useState(initialRecent);
  const [adding, setAdding] = useState(false);

  function addPack(unit: CatalogUnit) {
    setAdding(false);
    // The newest name comes first, and a sixth drops off the end.
    setRecent([unit.name, ...recent].slice(0, 5));
    // Opened from the start, so the user can fill in the size straight away.
    const pack = { ...packDraftOf(unit, { allowBuying: true }), expanded: true };
    // The closing sheet hands the focus back to its button. After that, the new pack's size field can keep it.
    setTimeout(() => onChange({ ...draft, packs: [...packs, pack] }));
  }

  return (
    <Section
      title="Packs"
      hint={packs.length > 1 && !isReadonly ? 'Hold and drag to reorder.' : 'Cartons, boxes and such.'}
      action={!isReadonly && <Button variant="secondary" icon="add" title="Add pack" onPress={() => setAdding(true)} />}
    >
      <PackList
        packs={packs}
        isReadonly={isReadonly}
        onReorder={(ordered) => onChange({ ...draft, packs: ordered })}
        renderPack={(pack, handle) => (
          <>
            <UnitPricingCard
              {...unitCard(pack, props)}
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
            {noteOn?.(pack)}
          </>
        )}
      />
      {adding && (
        <AddPackSheet
          excludeKeys={keysOf([base, ...packs])}
          recent={recent}
          loadCatalog={loadCatalog}
          onPick={addPack}
          onClose={() => setAdding(false)}
        />
      )}
    </Section>
  );
}

/**
 * Mounted while a pack is being added, so the catalog is asked for when the sheet opens and not
 * with the page. The names already in the draft are passed on to both the pills and the sheet, to
 * be left out.
 */
function AddPackSheet(props: {
  excludeKeys: ReadonlySet<string>;
  recent: string[];
  loadCatalog(): Promise<CatalogUnit[]>;
  onPick(unit: CatalogUnit): void;
  onClose(): void;
}) {
  const { recent, loadCatalog, ...sheet } = props;
  const { data: catalog } = useLocalQuery(() => loadCatalog(), []);
  // Does not wait for the catalog. Until it has come, the pills are built without its names, and a
  // pill pressed then is looked up in an empty list.
  const pills = buildQuickUnitPills({ ...sheet, recent, catalogNames: catalog?.map(({ name }) => name) });
  return (
    <UnitSheet {...sheet} title="Add a pack" catalog={catalog ?? []} loading={!catalog}>
      <Row wrap>
        {pills.map((name) => (
          <FilterChip key={name} icon="add" label={name} onPress={() => sheet.onPick(unitNamed(catalog ?? [], name))} />
        ))}
      </Row>
    </UnitSheet>
  );
}
