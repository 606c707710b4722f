/*
 * Draws the bulk-discount part of a unit's card: a switch, the automatic discount setting, and a
 * table of price tiers. For each tier it works out what the customer saves against the unit's
 * selling price and what the store earns over its cost, each shown as money or percent. Changes to
 * the unit go through edit and set from the state module, and adding or deleting a tier also puts
 * the minimum quantities in order again.
 */
import { mdiTrashCanOutline } from '@mdi/js';
import type { ReactNode } from 'react';
import { Button, classes, Field, Group, Icon, Input, Link, SwitchRow } from '../shared/controls.tsx';
import { amount, cedis, computeMargin, money, whole } from '../shared/numbers.ts';
import { floorOf, newTier, normalizeMins, type Tier, tierPrice, tierValidity } from '../shared/tiers.ts';
import { DiscountModes, TierMap } from '../shared/unit-pieces.tsx';
import { appendTier, maximumOf, remove, switchVolume, type Unit } from '../shared/units.ts';
import { edit, set, state, stepper } from './state.ts';

type Metric = keyof typeof state.metricView;
/**
 * The tone serves as a class name on the figure's button, and a 'bad' margin also marks the whole
 * tier row.
 */
type Figure = [text: string, tone: 'good' | 'bad' | 'muted'];

const TITLES = { saving: 'Customer saving', margin: 'Store margin' };
const METRICS = ['saving', 'margin'] as const;

const inPercent = (metric: Metric) => state.metricView[metric] === 'percent';

/**
 * The sign is dropped because the callers put it in words, as '20.0% more' or a leading 'Loss'.
 */
const sizeOf = (metric: Metric, value: number, percent: number) =>
  inPercent(metric) ? `${Math.abs(percent).toFixed(1)}%` : cedis(Math.abs(value));

/**
 * Range problems come before any sum, so a tier that cannot apply shows the reason instead of a
 * saving. With a list price of 10, a tier at 9 gives 10.0% in good tone and one at 12 gives '20.0%
 * more' in bad tone.
 */
function savingOf(unit: Unit, { min, price }: Tier): Figure {
  const validity = tierValidity(min, unit.moq, maximumOf(unit));
  if (validity !== 'valid') return [validity === 'below' ? 'Below minimum' : 'Above max', 'bad'];
  const list = amount(unit.sell);
  // Without a list price there is nothing to compare with, and the percentage would divide by
  // zero.
  if (list <= 0) return ['—', 'muted'];
  const size = sizeOf('saving', list - price, ((list - price) / list) * 100);
  return price > list ? [`${size} more`, 'bad'] : [size, 'good'];
}

function storeMarginOf(unit: Unit, { price }: Tier): Figure {
  const margin = computeMargin(price, amount(unit.cost));
  // A dash means that no margin could be computed, which is kept apart from a loss.
  if (!margin) return ['—', 'muted'];
  const size = sizeOf('margin', margin.profit, margin.percent);
  return margin.profit < 0 ? [`Loss ${size}`, 'bad'] : [size, 'good'];
}

function MetricButton(props: { metric: Metric; tone: string; name?: string; children: ReactNode }) {
  const { metric, tone, name, children } = props;
  // The choice is held per metric in shared state, not per tier, so one press switches the column
  // heading and the figures of all rows together.
  const flip = () => Object.assign(state.metricView, { [metric]: inPercent(metric) ? 'value' : 'percent' });
  return (
    <Button className={classes('metric', metric, tone)} aria-label={name} onPress={flip}>
      {children}
    </Button>
  );
}

/**
 * The change has to run first, so that the minimums are put in order on the list as it then
 * stands. normalizeMins works on the tiers in place, and its result is not used.
 */
function retierAll(unit: Unit, change: () => void): void {
  edit(change);
  normalizeMins(unit.tiers, unit.moq);
}

/**
 * Replaces whatever tiers the unit has with up to two new ones. The second starts at twice the
 * first's minimum, and its price is lowered from the first's price, not from the selling price.
 * With a minimum order of 1 they start at 2 and 4; a maximum of 3 then drops the second.
 */
function suggestTiers(unit: Unit): void {
  const lower = (price: number) => tierPrice(price, unit.discMode, amount(unit.disc));
  const first = newTier(floorOf(unit.moq) + 1, lower(amount(unit.sell)));
  const tiers = [first, newTier(first.min * 2, lower(first.price))];
  // When there is no maximum, min is compared with itself, so both tiers stay.
  set(unit, { tiers: tiers.filter(({ min }) => min <= (maximumOf(unit) ?? min)) });
}

/**
 * A typed minimum of zero or less is ignored and the old one stays. Other minimums are stored as
 * typed, without reordering, and an out-of-range one is flagged on the row.
 */
function TierRow({ unit, tier, number }: { unit: Unit; tier: Tier; number: number }) {
  const figures = { saving: savingOf(unit, tier), margin: storeMarginOf(unit, tier) };
  // A price above the list price does not mark the row by itself; only a minimum out of range or a
  // loss does.
  const isWrong = tierValidity(tier.min, unit.moq, maximumOf(unit)) !== 'valid' || figures.margin[1] === 'bad';
  return (
    <div className={classes('tier', isWrong && 'invalid')}>
      <Input
        aria-label={`Tier ${number} minimum quantity`}
        inputMode="numeric"
        step={stepper(0)}
        value={String(tier.min)}
        onText={(text) => edit(() => whole(text) > 0 && Object.assign(tier, { min: whole(text) }))}
      />
      <Input
        aria-label={`Tier ${number} price`}
        prefix="GH₵"
        step={stepper(0, 2)}
        value={money(tier.price)}
        onText={(text) => edit(() => Object.assign(tier, { price: amount(text) }))}
      />
      {METRICS.map((metric) => {
        const [text, tone] = figures[metric];
        // The button shows just the figure, so its accessible name adds which metric it is and
        // what a press will switch it to.
        const name = `${TITLES[metric]} ${text}. Show as ${inPercent(metric) ? 'amount' : 'percentage'}`;
        return (
          <MetricButton key={metric} metric={metric} tone={tone} name={name}>
            {text}
          </MetricButton>
        );
      })}
      <Link aria-label={`Delete tier ${number}`} onPress={() => retierAll(unit, () => remove(unit.tiers, tier))}>
        <Icon path={mdiTrashCanOutline} />
      </Link>
    </div>
  );
}

/**
 * The cap is mentioned only when the unit has a maximum; null means that there is none.
 */
function volumeNoteText(unit: Unit): string {
  const max = maximumOf(unit);
  return `Bulk prices apply above the minimum order (${floorOf(unit.moq)})${max === null ? '' : ` and are capped at ${max}`}.`;
}

/**
 * The settings and tiers appear only while the unit's vol flag is on. Suggest tiers rewrites the
 * whole list, while the link at the end adds one tier to it. The heading buttons pass no name,
 * since their visible title already says what they are.
 */
export const BulkDiscounts = ({ unit }: { unit: Unit }) => (
  <>
    <SwitchRow
      title="Offer bulk discounts"
      line="Lower the price when customers buy more."
      on={unit.vol}
      onPress={() => edit(() => switchVolume(unit))}
    />
    {unit.vol && (
      <>
        <div className="row toolbar">
          <Group label="Discount for the next tier">
            <DiscountModes mode={unit.discMode} onPick={(discMode) => set(unit, { discMode })} />
          </Group>
          <Field
            label="Amount"
            aria-label="Automatic tier discount"
            className="narrow"
            prefix={unit.discMode === 'percent' ? '%' : 'GH₵'}
            step={stepper(0, 2)}
            value={unit.disc}
            onText={(disc) => set(unit, { disc })}
          />
          <Button onPress={() => suggestTiers(unit)}>Suggest tiers</Button>
        </div>
        <small>
          {volumeNoteText(unit)}{' '}
          {amount(unit.cost) > 0 ? 'Margin uses this unit’s cost price.' : 'Add a cost price to see margin.'}
        </small>
        <TierMap tiers={unit.tiers} />
        <div className="tier">
          <small>Min qty</small>
          <small>Price</small>
          {METRICS.map((metric) => (
            <MetricButton key={metric} metric={metric} tone="muted">
              {TITLES[metric]} <span className="badge">{inPercent(metric) ? '%' : 'GH₵'}</span>
            </MetricButton>
          ))}
        </div>
        {unit.tiers.map((tier, index) => (
          <TierRow key={tier.id} unit={unit} tier={tier} number={index + 1} />
        ))}
        <Link onPress={() => retierAll(unit, () => appendTier(unit))}>Add another tier</Link>
      </>
    )}
  </>
);
