/*
 * Draws a unit's less used settings as a row of buttons, each with a summary of its present value,
 * and the body of the open one below. A list built on each render ties a title to its summary, its
 * muted look and its body component. The bodies take the card's full props, which lets one line
 * draw whichever is open, and they report edits through the card's callbacks. State kept here
 * covers only what is unfolded and whether the maximum field shows. The idle-tier note stands
 * outside the folds, so it can appear with all of them closed.
 */
import { useState } from 'react';
import { dollarsToCents } from '#lib/money.ts';
import { parsePositiveNumber, unitCostFromCardInput } from '#services/catalog/units/typed-amounts.ts';
import {
  channelSummary,
  fractionGuidance,
  isDefaultChannelSummary,
  isDefaultLimitSummary,
  moreOptionsSummary,
  orderLimitSummary,
  volumeSummary,
} from '#services/catalog/units/unit-labels.ts';
import { idleTiersNote, type PriceTierDraft } from '#services/catalog/units/volume-tiers.ts';
import {
  Banner,
  FilterChip,
  Grid,
  Icon,
  type IconName,
  LinkButton,
  Pressable,
  Row,
  reveal,
  Stack,
  Switch,
  Text,
  useMinWidth,
} from '#ui/index.ts';
import { AmountField } from './amount-field.tsx';
import { UOM_CHANNEL_STACK_MAX } from './layout.ts';
import type { UnitPricingCardProps } from './unit-pricing-card.tsx';
import styles from './units.module.css';
import { VolumeDiscountsSection } from './volume-discounts-section.tsx';

/**
 * Minimums offered as one-press chips. Selling in fractions takes precedence over the kind, so a
 * base unit and a pack sold that way both offer 0.25, 0.5 and 1.
 */
const MINIMUM_CHOICES = { fractional: [0.25, 0.5, 1], base: [1, 5, 10], bundle: [1, 5, 20] };

function Channels({ channels, isReadonly, onToggleChannel }: UnitPricingCardProps) {
  // `UOM_CHANNEL_STACK_MAX` is the last width that counts as narrow, so wide begins one above it.
  // When narrow, the same number becomes the grid's `min`.
  const isWide = useMinWidth(UOM_CHANNEL_STACK_MAX + 1);
  // The switch's new state is not passed on. `onToggleChannel` gets only the channel, and the
  // parent works out the new state from the one it holds.
  const option = (channel: 'pos' | 'marketplace', on: boolean, icon: IconName, title: string, hint: string) => (
    <Row gap="md">
      <Icon name={icon} color={on ? 'var(--success)' : 'var(--neutral-subtle)'} />
      <Switch
        className={styles.grow}
        label={title}
        hint={hint}
        aria-label={`${title}. ${hint}`}
        checked={on}
        disabled={isReadonly}
        onChange={() => onToggleChannel(channel)}
      />
    </Row>
  );
  return (
    <Grid gap="group" min={isWide ? undefined : UOM_CHANNEL_STACK_MAX}>
      {option('pos', channels.posEnabled, 'storefront-outline', 'POS', 'Sold at the till')}
      {option('marketplace', channels.marketplaceEnabled, 'globe-outline', 'Online', 'Sold on the marketplace')}
    </Grid>
  );
}

function OrderLimits({ kind, more, moq, maxSell, isReadonly, onChangeMoq, onChangeMaxSell }: UnitPricingCardProps) {
  // `maxSell` is read only when this panel mounts. After that the field's presence is separate
  // from its text, so clearing the text to type another number does not make the field vanish.
  const [hasMax, setHasMax] = useState(maxSell !== '');
  // Common to the minimum and maximum fields. Fractional units start at 0.25 and move by 0.25,
  // while the others keep the field's own steps.
  const field = {
    className: styles.short,
    disabled: isReadonly,
    steps: more.isFractional ? { min: 0.25, step: 0.25, integer: false } : {},
  };
  function toggleMax() {
    // Hiding the field alone would leave the old maximum in the card's data with nothing on screen
    // to show it.
    if (hasMax) onChangeMaxSell('');
    setHasMax(!hasMax);
  }
  return (
    <Row wrap justify="space-between" gap="md">
      <Row wrap>
        <AmountField {...field} label="Minimum order" value={moq} onChange={onChangeMoq} />
        {MINIMUM_CHOICES[more.isFractional ? 'fractional' : kind].map((choice) => (
          <FilterChip
            key={choice}
            label={String(choice)}
            aria-label={`Minimum order ${choice}`}
            selected={parsePositiveNumber(moq) === choice}
            disabled={isReadonly}
            onPress={() => onChangeMoq(String(choice))}
          />
        ))}
      </Row>
      <Row wrap gap="md">
        {hasMax && <AmountField {...field} label="Maximum order" value={maxSell} onChange={onChangeMaxSell} />}
        {!isReadonly && <LinkButton onPress={toggleMax}>{hasMax ? 'Remove max limit' : 'Add max limit'}</LinkButton>}
      </Row>
    </Row>
  );
}

/**
 * The buy and sell switches and the warning about removal all depend on `showBuySell`, so a unit
 * without those switches gets no warning about them.
 */
function Options({ name, more, isReadonly, onChangeMore }: UnitPricingCardProps) {
  // Each switch reports its own key alone, for example `{ allowSelling: false }`, and leaves the
  // other options out.
  const option = (key: 'isFractional' | 'allowBuying' | 'allowSelling', label: string, hint: string) => (
    <Switch
      label={label}
      hint={hint}
      checked={more[key]}
      disabled={isReadonly}
      onChange={(on) => onChangeMore({ [key]: on })}
    />
  );
  return (
    <Stack>
      {option('isFractional', 'Sell in fractions', fractionGuidance(name))}
      {more.showBuySell && option('allowBuying', 'Buy in this unit', 'Offered when stock is received.')}
      {more.showBuySell && option('allowSelling', 'Sell in this unit', 'Offered to customers.')}
      {more.showBuySell && !more.allowBuying && !more.allowSelling && (
        <Banner tone="warning">A pack that is neither bought nor sold is removed when you save.</Banner>
      )}
    </Stack>
  );
}

/**
 * Turns the card's texts into the numbers that the volume section takes. The spread must come
 * first, because `cost` exists in the card as text and is replaced by a number further down. A
 * minimum order that gives no number counts as 1, while the maximum has no such default.
 */
function Volume(card: UnitPricingCardProps) {
  // Only null stops here. An empty list is truthy and goes on to the section.
  if (!card.tiers)
    return <Banner tone="warning">Volume prices could not be loaded. They stay as they are when you save.</Banner>;
  return (
    <VolumeDiscountsSection
      {...card}
      tiers={card.tiers}
      enabled={card.volumeEnabled}
      uomId={card.volumeUomId}
      listPrice={card.unitListPrice}
      cost={card.costIsAuto ? (card.autoCost ?? null) : unitCostFromCardInput(card.cost)}
      minOrder={parsePositiveNumber(card.moq) ?? 1}
      maxOrder={parsePositiveNumber(card.maxSell)}
      isFractional={card.more.isFractional}
    />
  );
}

/** Whoever lowers a price may not have the volume prices open. */
export function IdleTiers({ tiers, priceCents }: { tiers: readonly PriceTierDraft[]; priceCents: number }) {
  // The price must be in cents, so the caller converts the card's list price first: 2.5 goes in as
  // 250.
  const note = idleTiersNote(tiers, priceCents);
  return (
    note && (
      <Text as="p" variant="sm" tone="warning" role="status">
        {note}
      </Text>
    )
  );
}

/** What few units need, folded away behind what it comes to. One stands open at a time. */
export function UnitSettings(card: UnitPricingCardProps) {
  // Holding one title rather than a flag for each setting is what keeps a single panel open. Null
  // means that all are closed.
  const [openTitle, setOpenTitle] = useState<string | null>(null);
  // `as const` makes this a tuple, which TypeScript needs for spreading it into fixed parameters.
  // The summary and its test for defaults then get the same arguments.
  const channels = [card.channels.posEnabled, card.channels.marketplaceEnabled] as const;
  const limits = [card.moq, card.maxSell, card.more.isFractional] as const;
  // The muted look is decided by comparing this text with 'Defaults', so the wording returned by
  // `moreOptionsSummary` must stay in step with that comparison.
  const options = moreOptionsSummary({ ...card.more, isBase: card.kind === 'base' });
  // Tiers that are held while volume prices are off count as 0, so the summary reflects what is in
  // use. Unread tiers count as 0 too, but their summary says "Not loaded".
  const tierCount = card.volumeEnabled ? (card.tiers?.length ?? 0) : 0;
  const settings = [
    {
      title: 'Channels',
      value: channelSummary(...channels),
      muted: isDefaultChannelSummary(...channels),
      Body: Channels,
    },
    {
      title: 'Order limits',
      value: orderLimitSummary(...limits),
      muted: isDefaultLimitSummary(...limits),
      Body: OrderLimits,
    },
    { title: 'Options', value: options, muted: options === 'Defaults', Body: Options },
    {
      title: 'Volume prices',
      value: card.tiers ? volumeSummary(tierCount) : 'Not loaded',
      muted: tierCount === 0,
      Body: Volume,
    },
  ];
  // Looked up on each render, so the open body belongs to the current list. The panel is keyed by
  // title, so switching from one setting to another mounts a new element, and the `reveal` ref
  // runs for it again.
  const open = settings.find(({ title }) => title === openTitle);
  return (
    <>
      <div className={styles.settings}>
        {settings.map(({ title, value, muted }) => (
          <Pressable
            key={title}
            className={styles.setting}
            aria-label={`${title}, ${value}`}
            aria-expanded={title === openTitle}
            onPress={() => setOpenTitle(title === openTitle ? null : title)}
          >
            <span className={styles.figure}>
              <Text variant="sm" weight="semiBold">
                {title}
              </Text>
              <Text variant="sm" lines={1} tone={muted ? 'muted' : 'strong'}>
                {value}
              </Text>
            </span>
            <Icon name={title === openTitle ? 'chevron-up' : 'chevron-down'} size={16} />
          </Pressable>
        ))}
      </div>
      {card.volumeEnabled && <IdleTiers tiers={card.tiers ?? []} priceCents={dollarsToCents(card.unitListPrice)} />}
      {open && (
        <Stack key={open.title} ref={reveal}>
          <open.Body {...card} />
        </Stack>
      )}
    </>
  );
}
