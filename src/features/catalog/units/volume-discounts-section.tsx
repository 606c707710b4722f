import { useRef, useState } from 'react';
import { dollarsToCents } from '#lib/money.ts';
import {
  bulkMarginNoteText,
  computeTierEconomics,
  type TierDisplayMode,
  tierSavingLabel,
  volumeNoteText,
} from '#services/catalog/units/tier-labels.ts';
import { parsePositiveNumber } from '#services/catalog/units/typed-amounts.ts';
import { CEDI } from '#services/catalog/units/unit-labels.ts';
import {
  buildVolumeTierDraft,
  calculateTierPrice,
  checkTierMinValidity,
  closeTierRanges,
  nextTierMinQuantity,
  normalizeTierMins,
  type PriceTierDraft,
  suggestVolumeTiers,
  type TierDiscount,
} from '#services/catalog/units/volume-tiers.ts';
import { Button, cx, Icon, IconButton, Pressable, Row, Segmented, Stack, Switch, Text } from '#ui/index.ts';
import { AmountField, MONEY_STEPS } from './amount-field.tsx';
import { TierPriceField, TierQuantityField } from './tier-fields.tsx';
import { TierMap } from './tier-map.tsx';
import styles from './units.module.css';
import { VolumePricingAdvanced } from './volume-pricing-advanced.tsx';

const DISCOUNT_MODES = [
  { id: 'percent', label: '%' },
  { id: 'fixed', label: CEDI },
] as const;

const SAVING_TONES = { save: 'success', premium: 'warning', invalid: 'danger', flat: 'muted', empty: 'muted' } as const;

interface VolumeDiscountsProps {
  enabled: boolean;
  uomId: string;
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

export function VolumeDiscountsSection(props: VolumeDiscountsProps) {
  const { uomId, listPrice, cost, minOrder, maxOrder, tiers, isReadonly } = props;
  const [mode, setMode] = useState<TierDiscount['mode']>('percent');
  const [off, setOff] = useState('5');
  const [shown, setShown] = useState<Record<'saving' | 'margin', TierDisplayMode>>({
    saving: 'percent',
    margin: 'percent',
  });
  // Ranges that a list of minimums alone cannot hold are shown whole.
  const [byRange, setByRange] = useState(() =>
    closeTierRanges(tiers, props.isFractional).some(
      ({ channel, maxQuantity }, index) => channel !== 'both' || maxQuantity !== tiers[index]?.maxQuantity,
    ),
  );
  const minsWereTyped = useRef(false);
  const discount = { mode, value: parsePositiveNumber(off) ?? 0 };
  const suggested = suggestVolumeTiers(listPrice, discount, minOrder, maxOrder);

  const hand = (list: readonly PriceTierDraft[]) => props.onChangeUnitTiers(closeTierRanges(list, props.isFractional));
  const change = (at: number, changes: Partial<PriceTierDraft>) =>
    hand(tiers.map((tier, index) => (index === at ? { ...tier, ...changes } : tier)));
  const minsOf = (list: readonly PriceTierDraft[]) => list.map((tier) => tier.minQuantity);

  function add() {
    const last = tiers.at(-1);
    const unitPrice = calculateTierPrice(last?.unitPriceCents ? last.unitPriceCents / 100 : listPrice, discount);
    const minQuantity = nextTierMinQuantity(minsOf(tiers), minOrder);
    const tier = buildVolumeTierDraft({ uomId, minQuantity, unitPrice, displayOrder: tiers.length });
    hand([...tiers, listPrice > 0 ? tier : { ...tier, unitPriceCents: Number.NaN }]);
  }

  function putInOrder() {
    // Tabbing through the table must not move a stored tier.
    if (!minsWereTyped.current) return;
    minsWereTyped.current = false;
    hand(
      tiers.map((tier) => {
        const ladder = tiers.filter(({ channel }) => channel === tier.channel);
        return {
          ...tier,
          minQuantity: normalizeTierMins(minsOf(ladder), minOrder)[ladder.indexOf(tier)] ?? tier.minQuantity,
        };
      }),
    );
  }

  const switchingHead = (column: keyof typeof shown, title: string) => (
    <th>
      <Pressable
        className={styles.switchingHead}
        aria-label={`${title}: show ${shown[column] === 'value' ? 'percentages' : 'amounts'}`}
        onPress={() => setShown({ ...shown, [column]: shown[column] === 'value' ? 'percent' : 'value' })}
      >
        {title}
        <Icon name="swap-horizontal" size={14} />
      </Pressable>
    </th>
  );

  function row(tier: PriceTierDraft, index: number) {
    const validity = checkTierMinValidity(tier.minQuantity, minOrder, maxOrder);
    const { saving, margin } = computeTierEconomics(listPrice, tier.unitPriceCents / 100, cost, shown, validity);
    const name = `Tier ${index + 1}`;
    return (
      <tr key={index} className={cx(validity !== 'ok' && styles.invalid)}>
        <td>
          <TierQuantityField
            label={`${name} from`}
            value={tier.minQuantity || null}
            disabled={isReadonly}
            onBlur={putInOrder}
            onChange={(minQuantity) => {
              minsWereTyped.current = true;
              change(index, { minQuantity: minQuantity ?? 0 });
            }}
          />
          {tier.channel !== 'both' && <Text variant="xs" tone="muted">{`${tier.channel.toUpperCase()} only`}</Text>}
        </td>
        <td>
          <TierPriceField
            label={`${name} price`}
            value={tier.unitPriceCents}
            disabled={isReadonly}
            onChange={(unitPriceCents) => change(index, { unitPriceCents })}
          />
        </td>
        <td>
          <Text numeric weight="semiBold" tone={SAVING_TONES[saving.kind]}>
            {saving.text}
          </Text>
        </td>
        <td>
          <Text numeric tone={margin.isLoss ? 'danger' : undefined}>
            {margin.text}
          </Text>
        </td>
        <td>
          {!isReadonly && (
            <IconButton
              icon="trash-outline"
              label={`Delete tier ${index + 1}`}
              onPress={() => hand(tiers.toSpliced(index, 1))}
            />
          )}
        </td>
      </tr>
    );
  }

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
          {...{ uomId, minOrder, tiers }}
          listPriceCents={dollarsToCents(listPrice)}
          currencySymbol={CEDI}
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
              <Segmented label="Discount in" options={DISCOUNT_MODES} value={mode} onChange={(id) => setMode(id)} />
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
          >{`${volumeNoteText(minOrder, maxOrder)} ${bulkMarginNoteText(cost)}`}</Text>
          <TierMap
            tiers={tiers}
            symbol={CEDI}
            noteOf={(tier) => `(${tierSavingLabel(listPrice, tier.unitPriceCents / 100).text})`}
          />
          {tiers.length > 0 && (
            <table className={styles.tiers}>
              <thead>
                <tr>
                  <th className={styles.from}>From</th>
                  <th className={styles.each}>Price each</th>
                  {switchingHead('saving', 'Saving')}
                  {switchingHead('margin', 'Margin')}
                  <th className={styles.last}>
                    <span className="sr">Delete</span>
                  </th>
                </tr>
              </thead>
              <tbody>{tiers.map(row)}</tbody>
            </table>
          )}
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
