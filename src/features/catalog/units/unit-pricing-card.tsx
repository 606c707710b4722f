/*
 * Draws the card of one unit, base or pack, with a header that folds it open to amount fields, a
 * margin and further settings. The parent holds the texts, the options and the open state, and
 * edits leave through callbacks. One margin calculation serves both the folded header and the open
 * body. The same props are handed whole to the settings below the prices, so a change to them
 * affects both.
 */
import type { ReactNode } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { getCurrencySymbol, withShortSign } from '#lib/money.ts';
import { unitCostFromCardInput } from '#services/catalog/units/typed-amounts.ts';
import { isMeasure } from '#services/catalog/units/unit-catalog.ts';
import { computeUnitMargin } from '#services/catalog/units/unit-economics.ts';
import {
  cardPeekParts,
  collapsedPeekFigures,
  formatMoneyAmount,
  pluralUnitLabel,
} from '#services/catalog/units/unit-labels.ts';
import type { PriceTierDraft } from '#services/catalog/units/volume-tiers.ts';
import { Icon, Pressable, Stack, Text, useReveal } from '#ui/index.ts';
import { AmountField, MONEY_STEPS } from './amount-field.tsx';
import { useNarrowUnits } from './layout.ts';
import { UnitSettings } from './unit-settings.tsx';
import styles from './units.module.css';
import { Figure } from './units-chain-strip.tsx';

/**
 * The switches that can be changed. `more` adds `showBuySell` to them, which `onChangeMore` has no
 * way to alter.
 */
type Options = Record<'isFractional' | 'allowBuying' | 'allowSelling', boolean>;

/**
 * Typed amounts are kept as text, so an empty or half-typed field survives a render. `autoCost`
 * and `unitListPrice` arrive as numbers already worked out.
 */
export interface UnitPricingCardProps {
  kind: 'base' | 'bundle';
  name: string;
  baseUnitLabel: string;
  qty: string;
  cost: string;
  /**
   * When true, the margin uses `autoCost` and ignores the text in `cost`, though the field still
   * shows that text.
   */
  costIsAuto: boolean;
  /** The size times the base unit's cost. */
  autoCost?: number | null;
  /**
   * Empty when no price was typed. `unitListPrice` then appears as the placeholder if it is above
   * 0.
   */
  sellPrice: string;
  /** What it sells for, typed or automatic. */
  unitListPrice: number;
  channels: { posEnabled: boolean; marketplaceEnabled: boolean };
  moq: string;
  /**
   * Empty means that there is no maximum.
   */
  maxSell: string;
  more: Options & { showBuySell: boolean };
  volumeEnabled: boolean;
  volumeUomId: string;
  /** Null when they could not be read. */
  tiers: readonly PriceTierDraft[] | null;
  isReadonly?: boolean;
  expanded: boolean;
  leadingAccessory?: ReactNode;
  trailingAccessory?: ReactNode;
  /**
   * Receives the state wanted, which is the opposite of the present one.
   */
  onToggleExpanded(expanded: boolean): void;
  onChangeQty(text: string): void;
  onChangeCost(text: string): void;
  onChangeSellPrice(text: string): void;
  onToggleChannel(channel: 'pos' | 'marketplace'): void;
  onChangeMoq(text: string): void;
  onChangeMaxSell(text: string): void;
  /**
   * Receives only the options that changed, so the parent must merge them with the rest.
   */
  onChangeMore(changes: Partial<Options>): void;
  onToggleVolume(enabled: boolean): void;
  onChangeUnitTiers(tiers: PriceTierDraft[]): void;
}

export function UnitPricingCard(card: UnitPricingCardProps) {
  const currency = useBusinessCurrency();
  const { name, baseUnitLabel, expanded, isReadonly, autoCost, unitListPrice: sellAmount } = card;
  const isBase = card.kind === 'base';
  const section = useReveal<HTMLElement>(expanded);
  const seesCost = useSeesCost();
  // An automatic cost that is not there goes in as null rather than 0, so that it is not taken for
  // a free item. Without a margin, the header leaves the figure out and the body shows a dash.
  const margin = computeUnitMargin(sellAmount, card.costIsAuto ? (autoCost ?? null) : unitCostFromCardInput(card.cost));
  // These labels serve both states: the size under the name, the figures of the folded header and
  // the margin beside the open fields. Where the figures are chosen, `useNarrowUnits()` must stay
  // first in its `&&` chain. Behind `seesCost` it would be skipped on some renders, and React
  // needs hooks to run in the same order each time.
  const peek = cardPeekParts({
    isBase,
    factor: card.qty,
    baseUnitLabel,
    sellAmount,
    marginPct: margin?.marginPct ?? null,
  });
  // The size stands under the name already.
  const figures = collapsedPeekFigures(peek, { showSecond: !useNarrowUnits() && seesCost && margin !== null });
  // Shared by the cost and sell price fields, so that both have the same currency sign and
  // arrow-key steps.
  const money = { prefix: getCurrencySymbol(currency), steps: MONEY_STEPS };
  // With no text and a list price of 24, the label says "(auto)" and 24 is the placeholder. With a
  // list price of 0, the label is plain and the field empty. A typed "0" is text, so it counts as
  // a price of its own.
  const isAutoPrice = !card.sellPrice && sellAmount > 0;

  return (
    <section ref={section} aria-label={name || 'Base unit'} className={styles.card}>
      <div className={styles.head}>
        {card.leadingAccessory}
        <Pressable className={styles.title} aria-expanded={expanded} onPress={() => card.onToggleExpanded(!expanded)}>
          <span className={styles.name}>
            <Text variant="lg" weight="bold" lines={1}>
              {name || 'One item'}
            </Text>
            <Text variant="sm" tone="muted" lines={1}>
              {peek.factorLabel ?? 'Base unit'}
            </Text>
          </span>
          {!expanded && (
            <Figure
              align="right"
              value={withShortSign(figures.priceLabel, currency)}
              caption={figures.secondLabel && `${figures.secondLabel} margin`}
            />
          )}
          <Icon name={expanded ? 'chevron-up' : 'chevron-down'} size={18} />
        </Pressable>
        {card.trailingAccessory}
      </div>
      {expanded && (
        <Stack className={styles.body}>
          <div className={styles.prices}>
            {!isBase && (
              <AmountField
                label={`${pluralUnitLabel(baseUnitLabel)} inside`}
                autoFocus={!card.qty}
                steps={{ min: 2, integer: false }}
                whole={!isMeasure(baseUnitLabel)}
                value={card.qty}
                disabled={isReadonly}
                onChange={card.onChangeQty}
              />
            )}
            {seesCost && (
              <AmountField
                {...money}
                label={autoCost && card.costIsAuto ? 'Cost (auto)' : 'Cost'}
                placeholder={autoCost ? formatMoneyAmount(autoCost) : ''}
                value={card.cost}
                disabled={isReadonly}
                onChange={card.onChangeCost}
              />
            )}
            <AmountField
              {...money}
              className={styles.sell}
              label={isAutoPrice ? 'Sell price (auto)' : 'Sell price'}
              placeholder={isAutoPrice ? formatMoneyAmount(sellAmount) : ''}
              value={card.sellPrice}
              disabled={isReadonly || !card.more.allowSelling}
              onChange={card.onChangeSellPrice}
            />
            {seesCost && (
              <Figure
                align="right"
                value={peek.marginLabel ?? '—'}
                caption="margin"
                tone={margin && margin.profit < 0 ? 'danger' : undefined}
              />
            )}
          </div>
          <UnitSettings {...card} />
        </Stack>
      )}
    </section>
  );
}
