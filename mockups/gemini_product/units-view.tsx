/*
 * Draws the units editor: a chain that sums up the units, a picker for the base unit, a card for
 * the base and one for the pack. Edits to bound fields go into the shared state, where
 * recalcUomChain derives the pack cost from the base cost and the factor. The pack margin is
 * worked out once in UnitsView, so the chain and the pack card show the same figure. Channels,
 * minimum orders and discount tiers are sample content outside that state.
 */
import { Button, bind, Chip, Field, Fold, Input, Link, Select, ToggleChip } from '../shared/controls.tsx';
import { leading } from '../shared/numbers.ts';
import { Chain } from '../shared/unit-pieces.tsx';
import {
  marginText,
  overridePackCost,
  packFactor,
  packName,
  recalcUomChain,
  state,
  updateBaseUnitName,
} from './state.ts';

/**
 * Base units in each pack. The figures feed the button labels and the message; choosing one leaves
 * the state as it is.
 */
const QUICK_PACKS = { Crate: 12, Carton: 24, Dozen: 12, Case: 48 };

const addQuickPack = (name: string, factor: number) =>
  alert(`Added quick pack preset: ${name} (${factor}x). In full app, this appends a new pack card.`);

/**
 * Gives a price input its binding with recalcUomChain as the change handler, so an edited base
 * cost reaches the pack cost: 12.00 at a factor of 2 makes it 24.00.
 */
const price = (key: 'baseCost' | 'baseSell' | 'packSell') => ({
  type: 'number',
  prefix: '₵',
  ...bind(state, key, recalcUomChain),
});

/**
 * Null means that there is no profit to show, and gives a dash in a plain badge.
 */
const Margin = ({ text }: { text: string | null }) => (
  <span className={text ? 'badge good' : 'badge'}>{text ? `▲ ${text}` : '—'}</span>
);

const Channels = () => (
  <div className="row channels">
    <small>SELL ON:</small>
    <ToggleChip isOn>✓ POS</ToggleChip>
    <ToggleChip isOn>✓ Marketplace</ToggleChip>
  </div>
);

const MinimumChips = () =>
  [1, 5, 10].map((minimum) => (
    <Chip key={minimum} on={minimum === 1}>
      {minimum}
    </Chip>
  ));

const Check = ({ label, on }: { label: string; on?: boolean }) => (
  <label className="row nowrap">
    <input type="checkbox" defaultChecked={on} /> {label}
  </label>
);

/**
 * Takes the topic first and returns the function that Fold needs for its heading, so the arrow can
 * follow the open state: ▲ when open, ▼ when closed.
 */
const more = (what: string) => (isOpen: boolean) => `${isOpen ? '▲' : '▼'} More options (${what})`;

/**
 * The name and both prices come from the state, and the margin is worked out from the texts as
 * they stand. The tier and limit fields keep their own input, so typing there changes no margin.
 */
const BaseCard = () => (
  <div className="card stack">
    <div className="row">
      <b>🔒 {state.name}</b> <span className="badge">Base Unit</span>
    </div>
    <Channels />
    <div className="prices">
      <Field label="Base Cost Price" {...price('baseCost')} />
      <Field label="Base Selling Price" {...price('baseSell')} />
      <Margin text={marginText(leading(state.baseSell), leading(state.baseCost))} />
    </div>
    <div className="row">
      <span className="label">Min Order (MOQ):</span>
      <MinimumChips />
      <Input className="narrow" type="number" aria-label="Min Order" defaultValue="1" />
    </div>
    <Fold head={() => '+ Volume Discount Tiers'}>
      <b>Volume Discount Tiers for {state.name}</b>
      <div className="row nowrap">
        <Input type="number" aria-label="Min Qty" placeholder="Min Qty (e.g. 5)" defaultValue="5" />
        <Input type="number" aria-label="Unit Price" placeholder="Unit Price (GH₵)" defaultValue="14.00" />
        <Link aria-label="Delete tier">✕</Link>
      </div>
      <Link>+ Add Tier</Link>
    </Fold>
    <Fold head={more('Fractional selling, Max limits')}>
      <Check label="Allow Fractional Quantities (e.g., 0.5 kg, 1.5 litres)" />
      <Field label="Maximum Quantity Limit" type="number" placeholder="No maximum" />
    </Fold>
  </div>
);

/**
 * The name and the factor rerun the whole chain, because the pack cost and the label of the stock
 * step depend on them. The cost field uses overridePackCost instead: recalculating there would
 * overwrite the figure while it is being typed. The margin is passed in since it depends on a
 * fallback price that this card does not know.
 */
const PackCard = ({ margin }: { margin: string | null }) => (
  <div className="card stack unit bundle">
    <div className="row">
      <span className="grip">⋮⋮</span>
      <Input className="pack-name" aria-label="Pack name" {...bind(state, 'packName', recalcUomChain)} />
      <span className="badge">Bundle</span>
      <span className="row nowrap push">
        Factor =
        <Input className="narrow" type="number" aria-label="Factor" {...bind(state, 'factor', recalcUomChain)} />
        {state.names}
        <Link title="Delete Pack">🗑</Link>
      </span>
    </div>
    <div className="prices">
      <Field
        label="Cost Price"
        links={<small>(Auto: 2x Base)</small>}
        type="number"
        prefix="₵"
        {...bind(state, 'packCost', overridePackCost)}
      />
      <Field label="Selling Price" {...price('packSell')} />
      <Margin text={margin} />
    </div>
    <Channels />
    <div className="row">
      <span className="label">Min Order:</span>
      <MinimumChips />
    </div>
    <Fold head={more('Buying/Selling rules, Volume discounts')}>
      <Check label="Enable Buying in this Pack" on />
      <Check label="Enable Selling in this Pack" on />
      <Field label="Maximum Pack Order Limit" type="number" placeholder="No limit" />
    </Fold>
  </div>
);

/**
 * With the seed values, a pack sold at 26.00 and costing 20.00 has a margin of 6 / 26, shown as
 * +23.1%.
 */
export function UnitsView() {
  const packCost = leading(state.packCost);
  const derivedSell = state.isPackCostTyped ? 0 : leading(state.baseSell) * packFactor();
  const margin = marginText(leading(state.packSell) || derivedSell, packCost);
  return (
    <>
      <Chain
        arrow="➔"
        nodes={[
          ['base', state.name, 'Base unit'],
          ['pack', `${packName()} (${packFactor()}x)`, 'Bundled pack'],
        ]}
        figures={[
          ['PACK COST', `GH₵ ${packCost.toFixed(2)}`],
          ['PACK MARGIN', margin ?? '—'],
        ]}
      />
      <div className="row between note">
        <span className="badge">BASE UNIT</span>
        <Select
          label="Catalog smallest inventory tracking unit:"
          options={['Box', 'Piece', 'Bottle', 'Can', 'Sachet', 'Pack']}
          onPick={updateBaseUnitName}
        />
        <b>Factor = 1</b>
      </div>
      <BaseCard />
      <PackCard margin={margin} />
      <div className="row">
        <span className="label">+ Add another unit or pack:</span>
        {Object.entries(QUICK_PACKS).map(([name, factor]) => (
          <Button key={name} className="chip" onPress={() => addQuickPack(name, factor)}>
            + {name} ({factor}x)
          </Button>
        ))}
      </div>
    </>
  );
}
