/*
 * Draws a foldable card for one unit, base or pack, with its size, its prices and four rows of
 * finer settings. Which cards and rows are open is kept in state.open rather than in the
 * components, so code elsewhere can open them too. Fields pass their changes to set or edit, which
 * refill the automatic prices, and the shared controls then redraw the page. The base unit uses
 * the same card, but its size is locked and it has no delete link.
 */
import {
  mdiDragVertical,
  mdiLinkVariant,
  mdiLockOutline,
  mdiStorefrontOutline,
  mdiTrashCanOutline,
  mdiWeb,
} from '@mdi/js';
import type { ReactNode } from 'react';
import { Button, chevron, classes, Field, Icon, Input, Link, SwitchRow } from '../shared/controls.tsx';
import { amount, cedis, plural, signedPercent } from '../shared/numbers.ts';
import { floorOf, tierCount } from '../shared/tiers.ts';
import { marginOf, Presets, reorder } from '../shared/unit-pieces.tsx';
import { isBase, PRICE_KINDS, remove, typePrice, type Unit } from '../shared/units.ts';
import { BulkDiscounts } from './bulk-discounts.tsx';
import { base, edit, set, state, stepper, toggleOpen, units } from './state.ts';

interface Props {
  unit: Unit;
}

/**
 * A foldable line whose head shows the present value, muted when it equals the usual one. The two
 * are compared as text, so a caller must word them exactly alike. The children are mounted only
 * while the row is open.
 */
function Row(props: Props & { row: string; title: string; value: string; usual: string; children: ReactNode }) {
  const { unit, row, title, value, usual, children } = props;
  // save builds this same key with 'bulk' to reveal a faulty row, so the format and that row name
  // must agree with state.ts.
  const key = `${unit.id}:${row}`;
  // Closing a card leaves the keys of its rows in the set, so they are found as they were when the
  // card opens again.
  const isOpen = state.open.has(key);
  return (
    <div className="fold">
      <Button className="fold-head" aria-expanded={isOpen} onPress={() => toggleOpen(key)}>
        {title}
        <span className={classes('push', value === usual && 'muted')}>{value}</span>
        {chevron(isOpen)}
      </Button>
      {isOpen && <div className="stack fold-body">{children}</div>}
    </div>
  );
}

/**
 * The const assertion keeps each key as a literal, 'pos' or 'mkt', so that unit[key] has the type
 * of that field.
 */
const CHANNELS = [
  { key: 'pos', title: 'POS', line: 'Sell in store', icon: mdiStorefrontOutline },
  { key: 'mkt', title: 'Online store', line: 'Sell on Marketplace', icon: mdiWeb },
] as const;

function Channels({ unit }: Props) {
  // Two flags give four texts; with pos off and mkt on it reads 'Online only'. The text for both
  // on must stay equal to the usual value below, or the default would no longer look muted.
  const value = unit.pos ? (unit.mkt ? 'POS & online' : 'POS only') : unit.mkt ? 'Online only' : 'Nowhere';
  return (
    <Row unit={unit} row="channels" title="Where customers buy it" value={value} usual="POS & online">
      <small>Show this unit on POS, online, or both.</small>
      <div className="pair">
        {CHANNELS.map(({ key, icon, ...words }) => (
          <div key={key} className={classes('card row nowrap tile', unit[key] && 'on')}>
            <Icon path={icon} />
            <SwitchRow {...words} on={unit[key]} onPress={() => set(unit, { [key]: !unit[key] })} />
          </div>
        ))}
      </div>
    </Row>
  );
}

function Limits({ unit }: Props) {
  // The head shows the number that floorOf makes of the minimum, while the input keeps the raw
  // text. A blank maximum is an empty string here and adds nothing to the head.
  const [minimum, max] = [floorOf(unit.moq), unit.max.trim()];
  // Switching the limit on proposes twenty times the minimum, so a minimum of 3 gives '60';
  // switching it off clears the text as well. The flag is separate from the text so that the input
  // stays in place while it is being emptied; leaving it blank then turns the flag off.
  const toggleMax = () => set(unit, { maxOn: !unit.maxOn, max: unit.maxOn ? '' : String(minimum * 20) });
  return (
    <Row unit={unit} row="limits" title="Order limits" value={`Min ${minimum}${max && ` · Max ${max}`}`} usual="Min 1">
      <small>Smallest quantity a customer can buy in this unit.</small>
      <div className="row">
        <Presets unit={unit} onPick={(moq) => set(unit, { moq })} />
        <Input
          className="narrow"
          aria-label="Custom minimum order"
          inputMode="numeric"
          step={stepper(1)}
          value={unit.moq}
          onText={(moq) => set(unit, { moq })}
        />
        {/* Leaving an emptied maximum removes it; the press that left it must not add another. */}
        <Link key={String(unit.maxOn)} onPress={toggleMax}>
          {unit.maxOn ? 'Remove max limit' : 'Add max limit'}
        </Link>
        {unit.maxOn && (
          <Input
            className="narrow"
            aria-label="Maximum order"
            placeholder="No limit"
            inputMode="numeric"
            step={stepper(0)}
            value={unit.max}
            onText={(text) => set(unit, { max: text })}
            onLeave={(text) => set(unit, { maxOn: text.trim() !== '' })}
          />
        )}
      </div>
    </Row>
  );
}

/**
 * Selling and buying can be switched off for packs only; the base unit gets just the switch for
 * fractions.
 */
function Options({ unit }: Props) {
  // Lists departures from the defaults, which are fractions off, buying on and selling on. With no
  // departure the joined text is empty and the head falls back to 'Defaults'.
  const chosen = [unit.frac && 'Fractions', !unit.buy && 'No buying', !unit.sellOn && 'Not sold'].filter(Boolean);
  // Ties one switch to one flag of the unit. The narrow key type keeps text fields, such as the
  // maximum, from being toggled by mistake.
  const option = (key: 'frac' | 'buy' | 'sellOn') => ({
    on: unit[key],
    onPress: () => set(unit, { [key]: !unit[key] }),
  });
  return (
    <Row unit={unit} row="more" title="More options" value={chosen.join(' · ') || 'Defaults'} usual="Defaults">
      <SwitchRow
        title="Allow fractions"
        line={`Turn this on if you sell half or a quarter of a ${unit.name.toLowerCase()}.`}
        {...option('frac')}
      />
      {!isBase(unit) && (
        <>
          <SwitchRow
            title="Buy / receive in this unit"
            line="Use when receiving stock from suppliers."
            {...option('buy')}
          />
          <SwitchRow title="Sell in this unit" line="Show this unit on POS or online." {...option('sellOn')} />
        </>
      )}
    </Row>
  );
}

/**
 * A pack's size is the number of base units in it. The arrow keys use stepper(2), which stops at 2
 * and rounds to whole numbers, so 2.5 goes up to 3.5 and becomes '4'; typed text isn't held to
 * that floor. The base unit has nothing to edit here, as its name is chosen in the pickers of
 * steps.tsx.
 */
const Factor = ({ unit }: Props) =>
  isBase(unit) ? (
    <div className="row">
      <span className="badge">
        <Icon path={mdiLockOutline} /> Factor = 1
      </span>
      <small>Smallest unit you sell. Everything else is built from it.</small>
    </div>
  ) : (
    <div className="pair">
      <span className="row nowrap">
        <Icon path={mdiLinkVariant} />
        <Input
          className="narrow"
          aria-label={`${unit.name} conversion factor`}
          inputMode="decimal"
          step={stepper(2)}
          value={unit.qty}
          onText={(qty) => set(unit, { qty })}
        />
        × {plural(base.name)}
      </span>
      <Input aria-label="Unit name" value={unit.name} onText={(name) => set(unit, { name })} />
    </div>
  );

/**
 * typePrice runs inside edit, ahead of the refill of automatic prices. The order matters for a
 * pack: recalcAuto replaces its typed price unless the matching Manual flag is set by then.
 */
function Prices({ unit }: Props) {
  const margin = marginOf(unit);
  // The base has no other unit to derive a cost from, so its label doesn't say 'auto'. Because the
  // cards share these labels, each field also gets an aria-label with the unit's name, which
  // overrides the one that Field sets.
  const labels = { cost: isBase(unit) || unit.costManual ? 'Cost' : 'Cost (auto)', sell: 'Selling price' };
  return (
    <div className="prices">
      {PRICE_KINDS.map((kind) => (
        <Field
          key={kind}
          label={labels[kind]}
          aria-label={`${unit.name} ${kind === 'cost' ? 'cost' : 'selling price'}`}
          prefix="GH₵"
          placeholder="0.00"
          step={stepper(0, 2)}
          value={unit[kind]}
          onText={(text) => edit(() => typePrice(unit, kind, text))}
        />
      ))}
      <span className={classes('badge', margin !== null && (margin.profit < 0 ? 'bad' : 'good'))}>
        {margin ? signedPercent(margin.percent) : 'Not set'}
      </span>
    </div>
  );
}

/**
 * Stands in the head of a closed card, in place of the fields. A missing price is put into words,
 * while a margin of null is left out.
 */
function Summary({ unit }: Props) {
  const margin = marginOf(unit);
  return (
    <span className="row summary">
      {!isBase(unit) && (
        <small>
          {unit.qty} × {plural(base.name)}
        </small>
      )}
      {amount(unit.sell) > 0 ? cedis(amount(unit.sell)) : <small>no price</small>}
      {margin && <small>{Math.round(margin.percent)}%</small>}
    </span>
  );
}

/**
 * The delete link sits beside the head button because HTML doesn't allow a button inside a button.
 * Reordering and deleting both receive the shared units array along with edit, so that they act on
 * the list the other screens read. A unit neither bought nor sold stays editable but gets the
 * 'unused' class.
 */
export function UnitCard({ unit }: Props) {
  const isOpen = state.open.has(unit.id);
  const isPack = !isBase(unit);
  return (
    <section className={classes('card stack', !unit.buy && !unit.sellOn && 'unused')} aria-label={unit.name}>
      <div className="row nowrap" {...reorder(units, unit, edit, { atOnce: true })}>
        <Button className="fold-head" aria-expanded={isOpen} onPress={() => toggleOpen(unit.id)}>
          <span title={isPack ? 'Drag to reorder' : 'Base unit is locked'}>
            <Icon path={isPack ? mdiDragVertical : mdiLockOutline} />
          </span>
          {unit.name}
          <span className="badge kind">{isPack ? 'Bundle' : 'Base'}</span>
          {!isOpen && <Summary unit={unit} />}
          {chevron(isOpen)}
        </Button>
        {isPack && (
          <Link aria-label={`Delete ${unit.name}`} onPress={() => edit(() => remove(units, unit))}>
            <Icon path={mdiTrashCanOutline} />
          </Link>
        )}
      </div>
      {isOpen && (
        <>
          <Factor unit={unit} />
          <Prices unit={unit} />
          <div>
            <Channels unit={unit} />
            <Limits unit={unit} />
            <Row
              unit={unit}
              row="bulk"
              title="Bulk discounts"
              value={unit.tiers.length > 0 ? tierCount(unit.tiers.length) : 'None'}
              usual="None"
            >
              <BulkDiscounts unit={unit} />
            </Row>
            <Options unit={unit} />
          </div>
        </>
      )}
    </section>
  );
}
