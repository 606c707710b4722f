/*
 * Asks, step by step, for the smallest unit, how it is bought and which packs are sold, and shows
 * margin and packaging beside the answers. The whole setup belongs to the owner: each answer, pack
 * change or example leads to one onChange with a complete new setup, and the next render derives
 * everything again from it. Amounts stay as typed text in the setup and become cents and sizes
 * just for the calculations and previews.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { typingOf } from '#lib/typed-number.ts';
import {
  buysInPacks,
  centsOf,
  type GuidedPack,
  type GuidedSetup,
  guidedPack,
  setupFromPreset,
  sizeOf,
} from '#services/catalog/units/guided-setup.ts';
import { isMeasure } from '#services/catalog/units/unit-catalog.ts';
import { computeEconomics } from '#services/catalog/units/unit-economics.ts';
import { pluralUnitLabel } from '#services/catalog/units/unit-labels.ts';
import { GH_FMCG_PRESETS, getPresetById, guessQuickAddUnit } from '#services/catalog/units/unit-presets.ts';
import {
  Button,
  Card,
  FilterChip,
  Grid,
  IconButton,
  MoneyField,
  moneyAsText,
  NumberField,
  numberAsText,
  Row,
  Section,
  SelectField,
  Stack,
  Switch,
  TextField,
} from '#ui/index.ts';
import { MarginSummaryPanel, PackagingChainPreview, type PackagingLayer, QuickAddUnitChips } from './guided-panels.tsx';

/**
 * The keys match the setup's own text answers, which is how one helper can render the chips, mark
 * the chosen one and write the answer.
 */
const SUGGESTIONS = {
  baseUnit: ['Pack', 'Bottle', 'Tin', 'Sachet', 'Piece', 'Box'],
  purchaseUnit: ['Carton', 'Bag', 'Crate', 'Box', 'Tray', 'Bale'],
};
const PRESET_OPTIONS = GH_FMCG_PRESETS.map(({ id, name }) => ({ id, label: name }));

/**
 * A blank or all-space name still needs a word for the labels and previews, so it reads as Item
 * there. The setup keeps what was typed.
 */
const baseLabelOf = ({ baseUnit }: GuidedSetup): string => baseUnit.trim() || 'Item';

/**
 * Someone who buys singles has a factor of 1, so the cost they type is the cost of one base unit.
 * With packs, the same amount is spread over the pack's size.
 */
const purchaseOf = (setup: GuidedSetup) => ({
  conversionFactor: buysInPacks(setup) ? sizeOf(setup.purchaseQty) : 1,
  buyCostCents: centsOf(setup.purchaseCost),
});

/**
 * Lists the layers from the largest step to the smallest: the purchase unit if goods come in
 * packs, then the selling packs in the user's own order, and the base last. With a carton and two
 * packs there are four layers; with singles and no packs just the base remains.
 */
const layersOf = (setup: GuidedSetup, basePriceCents: number): PackagingLayer[] => [
  ...(buysInPacks(setup)
    ? [{ ...purchaseOf(setup), kind: 'purchase' as const, uomId: 'purchase', label: setup.purchaseUnit }]
    : []),
  ...setup.sellingUnits.map(({ key, name, qty, price }) => ({
    kind: 'middle' as const,
    uomId: key,
    label: name,
    conversionFactor: sizeOf(qty),
    priceCents: centsOf(price),
  })),
  { kind: 'base', uomId: 'base', label: baseLabelOf(setup), conversionFactor: 1, priceCents: basePriceCents },
];

interface PacksProps {
  packs: GuidedPack[];
  baseUnitLabel: string;
  disabled: boolean;
  onChange(packs: GuidedPack[]): void;
}

/**
 * Keeps no state of its own. Each change hands the owner a full new list, and the cards follow
 * from the next render. Cards are keyed by the pack's key and not its name, so typing a name does
 * not remount the field and lose the focus.
 */
function PackCards({ packs, baseUnitLabel, disabled, onChange }: PacksProps) {
  const currency = useBusinessCurrency();
  return packs.map((pack, index) => {
    // Copies the list with one pack replaced, since the array and its packs belong to the owner
    // and must not be changed in place.
    const set = (changes: Partial<GuidedPack>) => onChange(packs.with(index, { ...pack, ...changes }));
    // The list without this pack serves moving and deleting alike. In A, B, C, moving A down takes
    // B, C and inserts A at 1, which gives B, A, C. Its length equals the last index of the full
    // list, which is why the down button compares with it.
    const others = packs.toSpliced(index, 1);
    return (
      <Card key={pack.key}>
        <Stack>
          <Grid min={150}>
            <TextField label="Name" disabled={disabled} value={pack.name} onChange={(name) => set({ name })} />
            <NumberField
              label={`${pluralUnitLabel(baseUnitLabel)} inside`}
              {...typingOf(isMeasure(baseUnitLabel))}
              disabled={disabled}
              {...numberAsText(pack.qty, (qty) => set({ qty }))}
            />
            <MoneyField
              label="Sell price"
              currency={currency}
              disabled={disabled}
              {...moneyAsText(pack.price, (price) => set({ price }))}
            />
          </Grid>
          <Row wrap justify="space-between">
            <Row gap="group">
              <Switch
                label="POS"
                disabled={disabled}
                checked={pack.posEnabled}
                onChange={(posEnabled) => set({ posEnabled })}
              />
              <Switch
                label="Online"
                disabled={disabled}
                checked={pack.marketplaceEnabled}
                onChange={(marketplaceEnabled) => set({ marketplaceEnabled })}
              />
            </Row>
            <Row>
              <IconButton
                icon="arrow-up"
                label={`Move ${pack.name} up`}
                disabled={disabled || index === 0}
                onPress={() => onChange(others.toSpliced(index - 1, 0, pack))}
              />
              <IconButton
                icon="arrow-down"
                label={`Move ${pack.name} down`}
                disabled={disabled || index === others.length}
                onPress={() => onChange(others.toSpliced(index + 1, 0, pack))}
              />
              <IconButton
                icon="trash-outline"
                label={`Delete ${pack.name}`}
                disabled={disabled}
                onPress={() => onChange(others)}
              />
            </Row>
          </Row>
        </Stack>
      </Card>
    );
  });
}

export function GuidedQuestions({
  setup,
  disabled,
  onChange,
}: {
  setup: GuidedSetup;
  disabled: boolean;
  onChange(setup: GuidedSetup): void;
}) {
  // Hides both the cost field and the margin panel from users who may not see costs, since the
  // margin would give the cost away.
  const seesCost = useSeesCost();
  const currency = useBusinessCurrency();
  const packs = setup.sellingUnits;
  const setPacks = (sellingUnits: GuidedPack[]) => onChange({ ...setup, sellingUnits });
  // Leaves out the list of packs, so the writers below can put plain text under the key they are
  // given. Packs go through setPacks.
  type Answer = Exclude<keyof GuidedSetup, 'sellingUnits'>;
  // Copies the setup of the current render. Something that changes two answers at once must do so
  // in a single onChange, because a second copy would still hold the old first answer.
  const write = (key: Answer) => (text: string) => onChange({ ...setup, [key]: text });
  const field = (key: Answer) => ({ value: setup[key], disabled, onChange: write(key) });
  const money = (key: Answer) => ({ currency, disabled, ...moneyAsText(setup[key], write(key)) });
  // A chip writes through the same path as typing. It shows as selected on an exact match, so an
  // answer with other capitals leaves the chips unselected. When the form is disabled the row is
  // left out altogether.
  const suggestions = (key: keyof typeof SUGGESTIONS) =>
    !disabled && (
      <Row wrap>
        {SUGGESTIONS[key].map((name) => (
          <FilterChip
            key={name}
            label={name}
            selected={setup[key] === name}
            onPress={() => field(key).onChange(name)}
          />
        ))}
      </Row>
    );

  const baseUnitLabel = baseLabelOf(setup);
  // A price that is missing counts as 0, so the margin and the preview can be worked out while the
  // form is still being filled in.
  const basePriceCents = centsOf(setup.basePrice) ?? 0;
  const purchaseUnit = purchaseOf(setup);

  // Adds a pack with a guessed size and price, based on the base price and the purchase answers so
  // far. A guess of 0 turns into null, so the new pack starts without a price and not with a free
  // one.
  function quickAdd(name: string) {
    const { qty, priceCents } = guessQuickAddUnit(name, {
      basePriceCents,
      purchaseQty: sizeOf(setup.purchaseQty),
      purchaseCostCents: purchaseUnit.buyCostCents,
    });
    setPacks([...packs, guidedPack({ name, qty, priceCents: priceCents || null })]);
  }

  // Replaces the whole setup, packs included, so nothing typed before remains. An id without a
  // preset changes nothing.
  function applyPreset(id: string) {
    const preset = getPresetById(id);
    if (preset) onChange(setupFromPreset(preset));
  }

  return (
    <Stack gap="group">
      {!disabled && (
        <SelectField
          label="Start from an example"
          placeholder="Choose one"
          options={PRESET_OPTIONS}
          value={null}
          onChange={applyPreset}
        />
      )}
      <Section title="1. The smallest unit you sell">
        <Grid>
          <TextField label="Base unit" {...field('baseUnit')} />
          <MoneyField label="Retail price" {...money('basePrice')} />
        </Grid>
        {suggestions('baseUnit')}
      </Section>
      <Section title="2. How you buy it" hint="Leave it empty if you buy singles.">
        <Grid min={150}>
          <TextField label="Purchase unit" {...field('purchaseUnit')} />
          <NumberField
            label={`${pluralUnitLabel(baseUnitLabel)} in one`}
            {...typingOf(isMeasure(baseUnitLabel))}
            disabled={disabled}
            {...numberAsText(setup.purchaseQty, write('purchaseQty'))}
          />
          {seesCost && <MoneyField label="Cost of one" {...money('purchaseCost')} />}
        </Grid>
        {suggestions('purchaseUnit')}
        {seesCost && (
          <MarginSummaryPanel
            baseUnitLabel={baseUnitLabel}
            economics={computeEconomics({ basePriceCents, purchaseUnit })}
          />
        )}
      </Section>
      <Section
        title="3. Packs you also sell"
        action={
          !disabled && (
            <Button
              variant="secondary"
              icon="add"
              title="Add pack"
              onPress={() => setPacks([...packs, guidedPack({ name: '' })])}
            />
          )
        }
      >
        <PackCards packs={packs} baseUnitLabel={baseUnitLabel} disabled={disabled} onChange={setPacks} />
        {!disabled && <QuickAddUnitChips disabledLabels={packs.map(({ name }) => name)} onAdd={quickAdd} />}
      </Section>
      <Section title="From delivery to shelf">
        <PackagingChainPreview
          baseUnitLabel={baseUnitLabel}
          basePriceCents={basePriceCents}
          layers={layersOf(setup, basePriceCents)}
        />
      </Section>
    </Stack>
  );
}
