/*
 * Draws the form for one unit: its name or size, prices, sales channels, order rules, receiving
 * and quantity discounts. The handlers write straight into the unit object they are given, which
 * is the one in the shared list, so there is no draft to save or throw away. Quantities and prices
 * of a unit are kept as text and parsed where a sum needs them, while its tiers hold numbers. The
 * base unit gets a shorter form, without deletion, receiving or the switch for selling in it.
 */
import {
  mdiFormatListChecks,
  mdiLockOutline,
  mdiStorefrontOutline,
  mdiTagOutline,
  mdiTrashCanOutline,
  mdiTruckOutline,
} from '@mdi/js';
import type { ReactNode } from 'react';
import { Button, Chip, chevron, Field, Fold, Group, Icon, Input, Lines, Link, SwitchRow } from '../shared/controls.tsx';
import { amount, cedis, leading, money } from '../shared/numbers.ts';
import { type Tier, tierCount } from '../shared/tiers.ts';
import { DiscountModes, Presets, TierMap } from '../shared/unit-pieces.tsx';
import { isBase, type PriceKind, remove, type Unit } from '../shared/units.ts';
import { addTier, basePlural, deleteUnit, isLargestBuyUnit, marginText, state, suggestTiers } from './state.ts';

interface Props {
  unit: Unit;
}

/**
 * Changes the unit itself rather than a copy. The selection and the default receiving unit are
 * found by object identity, so a copy put in its place would no longer match.
 */
const set = (unit: Unit, fields: Partial<Unit>) => Object.assign(unit, fields);
/**
 * Raises a number that is too low to the floor: with a floor of 2, "1" becomes 2 and "24" stays
 * 24.
 */
const atLeast = (floor: number, text: string) => Math.max(floor, leading(text));

/**
 * Gives a switch or chip its state and its handler together. Volume discounts are not among the
 * keys, because turning them on may also have to add a first tier; see `Savings`.
 */
const flag = (unit: Unit, key: 'pos' | 'mkt' | 'sellOn' | 'frac' | 'buy') => ({
  on: unit[key],
  // The field is read again at the press, so the handler flips the value of that moment, not the
  // one that was drawn.
  onPress: () => set(unit, { [key]: !unit[key] }),
});

/**
 * A folding section whose hint stays in the head, so that callers can sum up the current settings
 * there. The head is a function because its chevron depends on whether the section is open.
 */
const Rule = ({ icon, title, hint, children }: { icon: string; title: string; hint: string; children: ReactNode }) => (
  <Fold
    head={(isOpen) => (
      <>
        <Icon path={icon} />
        <Lines title={title} line={hint} />
        <span className="push">{chevron(isOpen)}</span>
      </>
    )}
  >
    {children}
  </Fold>
);

/**
 * The hint joins the channels that are on, such as "POS + Marketplace"; when both are off the
 * joined text is empty and "Not available" takes its place.
 */
const Channels = ({ unit }: Props) => (
  <Rule
    icon={mdiStorefrontOutline}
    title="Where it is sold"
    hint={[unit.pos && 'POS', unit.mkt && 'Marketplace'].filter(Boolean).join(' + ') || 'Not available'}
  >
    <div className="row channels">
      <Chip {...flag(unit, 'pos')}>POS</Chip>
      <Chip {...flag(unit, 'mkt')}>Marketplace</Chip>
    </div>
    {!isBase(unit) && (
      <SwitchRow
        title="Sell in this unit"
        line={`Show ${unit.name} at the till or online.`}
        name={`Sell in ${unit.name}`}
        {...flag(unit, 'sellOn')}
      />
    )}
  </Rule>
);

/**
 * An empty maximum means no limit, so it is stored as the empty text and skips the clamp. Any
 * other text is raised to the minimum order at least: with a minimum of 2, a maximum of "1" is
 * stored as "2". The minimum itself cannot be typed below 1.
 */
function OrderRules({ unit }: Props) {
  // Without fractions the last entry is false, and the filter below drops it before the parts are
  // joined.
  const hint = [
    `Minimum ${unit.moq}`,
    unit.max ? `Maximum ${unit.max}` : 'No maximum',
    unit.frac && 'Fractions allowed',
  ];
  return (
    <Rule icon={mdiFormatListChecks} title="Order rules" hint={hint.filter(Boolean).join(' · ')}>
      <div className="pair">
        <Field
          label="Minimum order"
          type="number"
          min={1}
          value={unit.moq}
          onText={(text) => set(unit, { moq: String(atLeast(1, text)) })}
        >
          <div className="row">
            <Presets unit={unit} onPick={(moq) => set(unit, { moq })} />
          </div>
        </Field>
        <Field
          label="Maximum order"
          type="number"
          placeholder="No limit"
          hint="Leave blank for no upper limit."
          value={unit.max}
          onText={(text) => set(unit, { max: text && String(atLeast(leading(unit.moq), text)) })}
        />
      </div>
      <SwitchRow
        title="Allow fractions"
        line="Sell partial units, such as 0.5 kg."
        name="Allow fractional quantities"
        {...flag(unit, 'frac')}
      />
    </Rule>
  );
}

/**
 * Whether this is the default receiving unit is worked out from the whole list at each drawing and
 * stored nowhere. Turning the switch off for the largest unit therefore hands the default to the
 * next largest.
 */
const Receiving = ({ unit }: Props) => (
  <Rule
    icon={mdiTruckOutline}
    title="Receiving stock"
    hint={`${unit.buy ? `Can receive in ${unit.name}` : 'Not used for receiving'}${isLargestBuyUnit(unit) ? ' · Default receive unit' : ''}`}
  >
    <SwitchRow
      title="Buy / receive in this unit"
      line={`Use ${unit.name} when stock arrives from a supplier.`}
      name={`Buy or receive in ${unit.name}`}
      {...flag(unit, 'buy')}
    />
    <small>
      The largest enabled receiving unit becomes the default. Stock is still counted as {basePlural().toLowerCase()}.
    </small>
  </Rule>
);

function TierRow({ unit, tier, number }: Props & { tier: Tier; number: number }) {
  // A tier has to start above the minimum order, hence the 1: with a minimum of 2, a typed
  // quantity of 2 becomes 3.
  const [price, floor] = [amount(unit.sell), leading(unit.moq) + 1];
  // Against a selling price of 102, a tier at 97 saves 4.9%, shown as 5%. A tier dearer than the
  // normal price shows 0%, and so does a zero price, which cannot be divided by.
  const saving = price > 0 ? Math.round(Math.max(0, (1 - tier.price / price) * 100)) : 0;
  return (
    <div className="tier">
      <Input
        type="number"
        min={floor}
        aria-label={`Tier ${number} minimum quantity`}
        value={String(tier.min)}
        onText={(text) => Object.assign(tier, { min: atLeast(floor, text) })}
      />
      <Input
        inputMode="decimal"
        aria-label={`Tier ${number} price`}
        value={money(tier.price)}
        onText={(text) => Object.assign(tier, { price: amount(text) })}
      />
      <b className="good saving">{saving}% off</b>
      <Link aria-label="Delete tier" onPress={() => remove(unit.tiers, tier)}>
        <Icon path={mdiTrashCanOutline} />
      </Link>
    </div>
  );
}

/**
 * The discount field is keyed by the mode because a default value counts only when a field is
 * first mounted. On a change of mode React mounts a new one, which starts with "5%" or "GH₵5.00"
 * and loses what was typed. Tiers are listed in the order of their array, and `addTier` builds on
 * the last of them.
 */
const TierPanel = ({ unit }: Props) => (
  <div className="stack inset">
    <Group label="Auto discount for next tier">
      <div className="row">
        <DiscountModes mode={state.discountMode} onPick={(discountMode) => Object.assign(state, { discountMode })} />
        <Input
          key={state.discountMode}
          className="discount"
          aria-label="Automatic tier discount"
          defaultValue={state.discountMode === 'percent' ? '5%' : 'GH₵5.00'}
        />
        <Button onPress={() => suggestTiers(unit)}>Suggest tiers</Button>
      </div>
    </Group>
    <small>
      Quantities use {unit.name}. They must begin above the minimum order{unit.max && ` and cannot exceed ${unit.max}`}.
    </small>
    <TierMap tiers={unit.tiers} />
    <div className="tier">
      <small>From quantity</small>
      <small>Price each</small>
      <small className="saving">Saving</small>
    </div>
    {unit.tiers.map((tier, index) => (
      <TierRow key={tier.id} unit={unit} tier={tier} number={index + 1} />
    ))}
    {unit.tiers.length === 0 && <p className="muted">No price breaks yet.</p>}
    <Link onPress={() => addTier(unit)}>+ Add tier</Link>
  </div>
);

function Savings({ unit }: Props) {
  function toggle() {
    unit.vol = !unit.vol;
    // Tiers outlive being switched off, so they come back when the switch is turned on again. Only
    // an empty list gets a first tier, so that the panel does not open bare.
    if (unit.vol && unit.tiers.length === 0) addTier(unit);
  }
  return (
    <Rule
      icon={mdiTagOutline}
      title="Quantity savings"
      hint={`${unit.vol ? tierCount(unit.tiers.length) : 'Off'} · Starts above minimum order`}
    >
      <SwitchRow
        title="Volume discounts"
        line={`Lower the price when a customer buys more ${unit.name.toLowerCase()}s.`}
        name="Enable volume discounts"
        on={unit.vol}
        onPress={toggle}
      />
      {unit.vol && <TierPanel unit={unit} />}
    </Rule>
  );
}

/**
 * Serves both as the suggestions for the base unit's name and as the list of names that are taken
 * over while typing.
 */
const BASE_NAMES = ['Piece', 'Bottle', 'Can', 'Sachet', 'Pack', 'Box'];

/**
 * While the base name is being typed, only a full match from the list renames the unit, so half a
 * word does not spread to the other labels. On leaving the field any other name is accepted,
 * trimmed, and a blank one falls back to the current name. Larger units have a size instead, of at
 * least 2, since 1 would equal the base unit.
 */
const Size = ({ unit }: Props) =>
  isBase(unit) ? (
    <Group label="Base unit name · Search catalog">
      <div className="row nowrap">
        <Icon path={mdiLockOutline} />
        <Input
          aria-label="Base unit name"
          list="base-names"
          value={unit.name}
          onText={(text) => BASE_NAMES.includes(text) && set(unit, { name: text })}
          onLeave={(text) => set(unit, { name: text.trim() || unit.name })}
        />
        <span className="badge">Factor 1</span>
      </div>
      <datalist id="base-names">
        {BASE_NAMES.map((name) => (
          <option key={name} value={name} />
        ))}
      </datalist>
    </Group>
  ) : (
    <Field
      label={`Bottles in one ${unit.name.toLowerCase()}`}
      links={<small>× {basePlural()}</small>}
      type="number"
      min={2}
      value={unit.qty}
      onText={(text) => set(unit, { qty: String(atLeast(2, text)) })}
    />
  );

export function UnitEditor({ unit }: Props) {
  // Parsed anew at each drawing, so profit and margin follow the fields: 102 against 78 gives a
  // profit of 24 and a margin of 23.5%.
  const [sell, cost, isPack] = [amount(unit.sell), amount(unit.cost), !isBase(unit)];
  // Builds what the cost and selling price fields share. The typed text is stored as it stands,
  // and the formatting is applied only to what is shown.
  const price = (kind: PriceKind) => ({
    prefix: 'GH₵',
    value: money(amount(unit[kind])),
    onText: (text: string) => set(unit, { [kind]: text }),
  });
  return (
    <div className="card stack">
      <div className="row">
        <h2>{unit.name}</h2>
        <span className="badge">{isPack ? 'Larger unit' : 'Base unit'}</span>
        {isPack && (
          <Button className="link bad push" onPress={() => deleteUnit(unit)}>
            <Icon path={mdiTrashCanOutline} /> Delete
          </Button>
        )}
      </div>
      <p className="muted">
        {isPack
          ? `1 ${unit.name} = ${unit.qty} ${basePlural()}`
          : 'The smallest unit. Factor = 1 and cannot be deleted.'}
      </p>
      <Size unit={unit} />
      <div className="pair">
        <Field label="Cost" links={isPack && <small>auto until edited</small>} {...price('cost')} />
        <Field label="Selling price" {...price('sell')} />
      </div>
      <b className="good">
        Profit {cedis(sell - cost)} · {marginText(sell, cost)} margin
      </b>
      <div>
        <Channels unit={unit} />
        <OrderRules unit={unit} />
        {isPack && <Receiving unit={unit} />}
        <Savings unit={unit} />
      </div>
    </div>
  );
}
