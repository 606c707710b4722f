// One card with everything about a unit. The pages that show it differ in its rules, which they hand in.
import { Button, Chip, chevron, classes, Field, Fold, Input, Lines, Link, SwitchRow } from './controls.tsx';
import { amount, money, plural } from './numbers.ts';
import { floorOf, savingLabel, type Tier, tierCount, tierValidity } from './tiers.ts';
import { DiscountModes, MarginBadge, Presets, reorder } from './unit-pieces.tsx';
import { isBase, PRICE_KINDS, type PriceKind, remove, switchVolume, type Unit } from './units.ts';

/**
 * The card never changes the unit directly. The setters, `addTier` and `removePack` are called
 * from inside the change given to `edit`, so they take effect when `edit` runs it. `maximum`,
 * `volumeNote` and `saving` are called while the card is being drawn and should only read.
 */
export interface CardRules {
  /** Every change goes through here. */
  edit(change: () => void, what?: 'discount'): void;
  /** Whether limits and tiers are taken at each keystroke or when their field is left. */
  takes: 'onText' | 'onLeave';
  setPrice(unit: Unit, kind: PriceKind, text: string): void;
  setQty(unit: Unit, text: string): void;
  /**
   * Null stands for no limit: no tier is then marked as above the maximum, and the volume note
   * leaves out the cap.
   */
  maximum(unit: Unit): number | null;
  addTier(unit: Unit): void;
  setTierMin(unit: Unit, tier: Tier, text: string): void;
  setTierPrice(tier: Tier, text: string): void;
  removePack(unit: Unit): void;
  /**
   * Replaces the whole default sentence, cap included. Returning an empty text still replaces it,
   * as only null or undefined falls back.
   */
  volumeNote?(unit: Unit): string;
  saving?: typeof savingLabel;
}

interface Props {
  unit: Unit;
  rules: CardRules;
}

/**
 * Merges the fields into the unit itself, as the page keeps one record and changes it in place.
 * `what` is passed on so that `edit` can tell a discount change from the rest.
 */
const setter =
  ({ unit, rules }: Props) =>
  (fields: Partial<Unit>, what?: 'discount') =>
    rules.edit(() => Object.assign(unit, fields), what);

/**
 * Builds the one handler prop to spread into an `Input`: with `takes` set to 'onLeave' the result
 * is `{ onLeave: take }`. That way the same markup serves both kinds of page.
 */
const taken = ({ takes }: CardRules, take: (text: string) => void) => ({ [takes]: take });

/**
 * Keyed by the results of `tierValidity` other than 'valid', so a new result there needs a text
 * here.
 */
const INVALID = { below: 'Below MOQ', above: 'Above max' };

function TierRow({ unit, rules, tier }: Props & { tier: Tier }) {
  // Worked out at each draw, so a changed MOQ or maximum marks the tiers without touching them.
  const validity = tierValidity(tier.min, unit.moq, rules.maximum(unit));
  // A tier out of range shows the reason where its saving would stand. Otherwise its price is
  // compared with the unit's selling price; while that is empty it counts as 0, and `savingLabel`
  // gives a dash.
  const { text, tone } =
    validity === 'valid'
      ? (rules.saving ?? savingLabel)(amount(unit.sell), tier.price)
      : { text: INVALID[validity], tone: 'bad' };
  return (
    <div className={classes('tier', validity !== 'valid' && 'invalid')}>
      <Input
        aria-label="Min qty"
        inputMode="numeric"
        value={String(tier.min)}
        {...taken(rules, (min) => rules.edit(() => rules.setTierMin(unit, tier, min)))}
      />
      <Input
        aria-label="Price"
        prefix="₵"
        value={money(tier.price)}
        {...taken(rules, (price) => rules.edit(() => rules.setTierPrice(tier, price)))}
      />
      <b className={tone}>{text}</b>
      <Link aria-label="Delete tier" onPress={() => rules.edit(() => remove(unit.tiers, tier))}>
        ✕
      </Link>
    </div>
  );
}

function Volume({ unit, rules }: Props) {
  const set = setter({ unit, rules });
  // Switching either way empties the tiers, and switching on then adds a first one. Removing the
  // discounts and adding them again therefore starts over and does not bring the old tiers back.
  const toggle = () => rules.edit(() => switchVolume(unit));
  if (!unit.vol) return <Button onPress={toggle}>+ Add volume discounts</Button>;
  const max = rules.maximum(unit);
  const cap = max === null ? '' : ` and are capped at ${max}`;
  const count = unit.tiers.length === 0 ? 'none' : tierCount(unit.tiers.length);
  const head = (isOpen: boolean) => (
    <>
      <Lines title={`Volume discounts (${count})`} line="Applies on top of the min order quantity." />
      {chevron(isOpen)}
    </>
  );
  return (
    <div className="stack inset">
      <Link onPress={toggle}>− Remove volume discounts</Link>
      <small>
        {rules.volumeNote?.(unit) ??
          `Volume tiers apply for quantities greater than the minimum order (${floorOf(unit.moq)})${cap}.`}
      </small>
      <Fold head={head} startsOpen>
        <div className="row">
          <span className="label">Auto tier discount</span>
          <DiscountModes mode={unit.discMode} onPick={(discMode) => set({ discMode }, 'discount')} />
          <Input
            className="narrow"
            aria-label="Auto tier discount"
            prefix={unit.discMode === 'percent' ? '%' : '₵'}
            value={unit.disc}
            onText={(disc) => set({ disc }, 'discount')}
          />
        </div>
        <div className="tier">
          <small>Min qty</small>
          <small>Price</small>
          <small>Saving</small>
        </div>
        {unit.tiers.map((tier) => (
          <TierRow key={tier.id} unit={unit} rules={rules} tier={tier} />
        ))}
        <Link onPress={() => rules.edit(() => rules.addTier(unit))}>+ Add tier</Link>
      </Fold>
    </div>
  );
}

/**
 * The keys are fields of `Unit`, and `as const` keeps them literal so that `unit[key]` has a
 * boolean type. The order matters: a base unit's card shows the first entry alone.
 */
const OPTIONS = [
  ['frac', 'Allow fractions', 'Sell partial units (e.g. 0.5 kg).'],
  ['buy', 'Buy / receive in this unit', 'Use when receiving stock from suppliers.'],
  ['sellOn', 'Sell in this unit', 'Show this unit at the till / online.'],
] as const;

function Head({ unit, rules, base, packs }: Props & { base: Unit; packs: Unit[] }) {
  // The base unit has a fixed factor of 1, so its head offers no quantity, no delete and no drag.
  if (isBase(unit)) {
    return (
      <div className="row">
        🔒 <b>{unit.name}</b> <span className="badge">Base</span> <small className="push">○ Factor = 1</small>
      </div>
    );
  }
  // The pack has already moved within `packs` when the callback runs; the empty change just lets
  // `edit` treat the move like other edits. A drop on the head bubbles to the card's own handler
  // as well, but the first handler has cleared the dragged pack by then, so it moves once.
  return (
    <div className="row" {...reorder(packs, unit, () => rules.edit(() => {}))}>
      <span className="grip" title="Drag to reorder">
        ≡
      </span>
      <b>{unit.name}</b> <span className="badge">Bundle</span>
      <span className="row nowrap push">
        🔗
        <Input
          className="narrow"
          aria-label={`${unit.name} quantity`}
          inputMode="decimal"
          value={unit.qty}
          onText={(text) => rules.edit(() => rules.setQty(unit, text))}
        />
        × {plural(base.name)}
        <Link
          title="Delete"
          aria-label={`Delete ${unit.name}`}
          onPress={() => rules.edit(() => rules.removePack(unit))}
        >
          🗑
        </Link>
      </span>
    </div>
  );
}

/**
 * `packs` must be the page's own list and not a copy, because a drop reorders it in place. `base`
 * supplies the name after a pack's quantity, as in "6 × Bottles".
 */
export function UnitCard(props: Props & { base: Unit; packs: Unit[] }) {
  const { unit, rules, packs } = props;
  // The fields without a rule of their own go through this. The max limit link sets `maxOn` and
  // blanks `max` in one change, so a limit that was switched off leaves no number behind.
  const set = setter(props);
  // The cost of a pack reads as automatic until `costManual` is set.
  const labels = { cost: isBase(unit) || unit.costManual ? 'Cost' : 'Cost (auto)', sell: 'Selling price' };
  // The head starts a drag, so that text in the fields can still be selected; the whole card takes the drop.
  const { draggable: _, onDragStart: __, ...target } = reorder(packs, unit, () => rules.edit(() => {}));
  return (
    <section className={classes('card stack unit', !isBase(unit) && 'bundle')} aria-label={unit.name} {...target}>
      <Head {...props} />
      <div className="prices">
        {PRICE_KINDS.map((kind) => (
          <Field
            key={kind}
            label={labels[kind]}
            prefix="₵"
            placeholder="0.00"
            value={unit[kind]}
            onText={(text) => rules.edit(() => rules.setPrice(unit, kind, text))}
          />
        ))}
        <MarginBadge of={unit} />
      </div>
      <div className="row channels">
        <span className="label">Sell on</span>
        <Chip on={unit.pos} onPress={() => set({ pos: !unit.pos })}>
          POS
        </Chip>
        <Chip on={unit.mkt} onPress={() => set({ mkt: !unit.mkt })}>
          Marketplace
        </Chip>
      </div>
      <div className="row">
        <span className="label">Min order</span>
        <Presets unit={unit} onPick={(moq) => set({ moq })} />
        <Input
          className="narrow"
          aria-label="Min order"
          inputMode="numeric"
          value={unit.moq}
          {...taken(rules, (moq) => set({ moq }))}
        />
        <Link onPress={() => set({ maxOn: !unit.maxOn, max: '' })}>{unit.maxOn ? '− max limit' : '+ max limit'}</Link>
        {unit.maxOn && (
          <Input
            className="narrow"
            aria-label="Max order"
            inputMode="numeric"
            placeholder="∞"
            value={unit.max}
            {...taken(rules, (max) => set({ max }))}
          />
        )}
      </div>
      <Volume unit={unit} rules={rules} />
      <Fold head={(isOpen) => `More options ${chevron(isOpen)}`}>
        {OPTIONS.slice(0, isBase(unit) ? 1 : undefined).map(([key, title, line]) => (
          <SwitchRow key={key} title={title} line={line} on={unit[key]} onPress={() => set({ [key]: !unit[key] })} />
        ))}
      </Fold>
    </section>
  );
}
