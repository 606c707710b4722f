/*
 * Edits the volume tiers of one unit in either of two views. The simple one lists minimums and
 * works out prices from a discount; the other has typed ranges for each channel. In the simple
 * view changes pass through `hand`, which closes the ranges before they reach the caller, while
 * the range view reports straight to the caller. The tiers themselves live with the caller, and
 * only the view and the discount are state here.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { dollarsToCents, getCurrencySymbol } from '#lib/money.ts';
import { bulkMarginNoteText, tierSavingLabel, volumeNoteText } from '#services/catalog/units/tier-labels.ts';
import { parsePositiveNumber } from '#services/catalog/units/typed-amounts.ts';
import {
  buildVolumeTierDraft,
  calculateTierPrice,
  closeTierRanges,
  nextTierMinQuantity,
  type PriceTierDraft,
  suggestVolumeTiers,
  type TierDiscount,
} from '#services/catalog/units/volume-tiers.ts';
import { Button, Row, Segmented, Stack, Switch, Text } from '#ui/index.ts';
import { AmountField, MONEY_STEPS } from './amount-field.tsx';
import { TierMap } from './tier-map.tsx';
import { TierTable } from './tier-table.tsx';
import styles from './units.module.css';
import { VolumePricingAdvanced } from './volume-pricing-advanced.tsx';

interface VolumeDiscountsProps {
  enabled: boolean;
  uomId: string;
  /**
   * A decimal amount, whereas tiers hold cents; the two are converted where they meet, so 9.5 here
   * compares with 950 there.
   */
  listPrice: number;
  cost: number | null;
  minOrder: number;
  maxOrder: number | null;
  isFractional: boolean;
  tiers: readonly PriceTierDraft[];
  isReadonly?: boolean;
  onToggleVolume(enabled: boolean): void;
  onChangeUnitTiers(tiers: PriceTierDraft[]): void;
}

/**
 * The view is chosen once, when the section mounts: one tier for a single channel, or with an
 * upper end other than closeTierRanges would give it, is enough for ranges. Tiers that change
 * later do not switch it, and "Ranges by channel" goes one way only, as nothing here sets it back.
 */
export function VolumeDiscountsSection(props: VolumeDiscountsProps) {
  const { uomId, listPrice, cost, minOrder, maxOrder, tiers, isReadonly } = props;
  const symbol = getCurrencySymbol(useBusinessCurrency());
  const seesCost = useSeesCost();
  const [mode, setMode] = useState<TierDiscount['mode']>('percent');
  // Kept as text, so that half-typed input stays as it is; it is parsed afresh on each render.
  const [off, setOff] = useState('5');
  // Ranges that a list of minimums alone cannot hold are shown whole.
  const [byRange, setByRange] = useState(() =>
    closeTierRanges(tiers, props.isFractional).some(
      ({ channel, maxQuantity }, index) => channel !== 'both' || maxQuantity !== tiers[index]?.maxQuantity,
    ),
  );
  // Text that yields no number counts as a discount of 0.
  const discount = { mode, value: parsePositiveNumber(off) ?? 0 };
  // Worked out on each render, not on the press, because the button is disabled when the list
  // comes out empty.
  const suggested = suggestVolumeTiers(listPrice, discount, minOrder, maxOrder);

  // Takes the complete list, not one changed tier: an upper end depends on the tier that follows,
  // so adding or removing one can alter its neighbour.
  const hand = (list: readonly PriceTierDraft[]) => props.onChangeUnitTiers(closeTierRanges(list, props.isFractional));

  // Adds one tier after the last, discounted once more, so the steps build on each other.
  function add() {
    const last = tiers.at(-1);
    // With a last tier of 950 cents the discount is taken from 9.5, not from the list price. No
    // tier, or one whose price is 0 or NaN, falls back to the list price.
    const unitPrice = calculateTierPrice(last?.unitPriceCents ? last.unitPriceCents / 100 : listPrice, discount);
    const minQuantity = nextTierMinQuantity(
      tiers.map((tier) => tier.minQuantity),
      minOrder,
    );
    const tier = buildVolumeTierDraft({ uomId, minQuantity, unitPrice, displayOrder: tiers.length });
    // Without a list price the new tier gets NaN, which leaves it with no usable price instead of
    // one that reads as free.
    hand([...tiers, listPrice > 0 ? tier : { ...tier, unitPriceCents: Number.NaN }]);
  }

  // Switching off hides both views and tells the caller, but does not empty the tiers here. A
  // readonly form keeps the map and table and loses the controls that add or suggest.
  return (
    <Stack>
      <Switch
        label="Volume prices"
        hint="For larger orders. The till itself charges the usual price."
        checked={props.enabled}
        disabled={isReadonly}
        onChange={props.onToggleVolume}
      />
      {props.enabled && byRange && (
        <VolumePricingAdvanced
          uomId={uomId}
          minOrder={minOrder}
          tiers={tiers}
          listPriceCents={dollarsToCents(listPrice)}
          currencySymbol={symbol}
          disabled={isReadonly}
          onChange={props.onChangeUnitTiers}
        />
      )}
      {props.enabled && !byRange && (
        <>
          {!isReadonly && (
            <Row wrap>
              <AmountField
                label="Discount a tier"
                className={styles.short}
                steps={MONEY_STEPS}
                value={off}
                onChange={setOff}
              />
              <Segmented
                label="Discount in"
                options={[
                  { id: 'percent', label: '%' },
                  { id: 'fixed', label: symbol },
                ]}
                value={mode}
                onChange={(id) => setMode(id)}
              />
              <Button
                variant="secondary"
                title="Suggest tiers"
                disabled={listPrice <= 0 || suggested.length === 0}
                onPress={() =>
                  hand(suggested.map((tier, displayOrder) => buildVolumeTierDraft({ ...tier, uomId, displayOrder })))
                }
              />
            </Row>
          )}
          <Text
            as="p"
            variant="sm"
            tone="muted"
          >{`${volumeNoteText(minOrder, maxOrder)} ${seesCost ? bulkMarginNoteText(cost) : ''}`}</Text>
          <TierMap
            tiers={tiers}
            symbol={symbol}
            noteOf={(tier) => `(${tierSavingLabel(listPrice, tier.unitPriceCents / 100).text})`}
          />
          <TierTable
            tiers={tiers}
            listPrice={listPrice}
            cost={cost}
            minOrder={minOrder}
            maxOrder={maxOrder}
            isReadonly={isReadonly}
            onChange={hand}
          />
          {!isReadonly && (
            <Row>
              <Button variant="ghost" icon="add" title="Add tier" onPress={add} />
              <Button variant="ghost" title="Ranges by channel" onPress={() => setByRange(true)} />
            </Row>
          )}
        </>
      )}
    </Stack>
  );
}
