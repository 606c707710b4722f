/*
 * Shows price tiers as a table that can be edited unless `isReadonly` is set. The parent owns the
 * tiers: an edit, a deletion or a reordering hands a new array to `onChange`. Minimums go up as
 * typed and are normalised when the field loses focus. Local state covers only how the saving and
 * margin columns are displayed, and a ref remembers whether a minimum was typed.
 */
import { useRef, useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { getCurrencySymbol, withShortSign } from '#lib/money.ts';
import { computeTierEconomics, type TierDisplayMode } from '#services/catalog/units/tier-labels.ts';
import { checkTierMinValidity, normalizeTierMins, type PriceTierDraft } from '#services/catalog/units/volume-tiers.ts';
import { cx, Icon, IconButton, Pressable, Text } from '#ui/index.ts';
import { TierPriceField, TierQuantityField } from './tier-fields.tsx';
import styles from './units.module.css';

const SAVING_TONES = { save: 'success', premium: 'warning', invalid: 'danger', flat: 'muted', empty: 'muted' } as const;

interface TierTableProps {
  tiers: readonly PriceTierDraft[];
  listPrice: number;
  cost: number | null;
  minOrder: number;
  maxOrder: number | null;
  isReadonly?: boolean;
  onChange(tiers: PriceTierDraft[]): void;
}

/** Each tier from the quantity at which it begins, with what it saves the buyer and leaves the shop. */
export function TierTable({ tiers, listPrice, cost, minOrder, maxOrder, isReadonly, onChange }: TierTableProps) {
  const currency = useBusinessCurrency();
  const [shown, setShown] = useState<Record<'saving' | 'margin', TierDisplayMode>>({
    saving: 'percent',
    margin: 'percent',
  });
  const seesCost = useSeesCost();
  // A ref suits this because nothing drawn depends on it, and the blur handler must see what the
  // last keystroke set.
  const minsWereTyped = useRef(false);
  // A tier is addressed by its position in `tiers`. The one at `at` is replaced by a copy and the
  // rest keep their identity.
  const change = (at: number, changes: Partial<PriceTierDraft>) =>
    onChange(tiers.map((tier, index) => (index === at ? { ...tier, ...changes } : tier)));

  // Runs on blur rather than on each keystroke, because a number may be half typed, such as the 1
  // of 12.
  function putInOrder() {
    // Tabbing through the table must not move a stored tier.
    if (!minsWereTyped.current) return;
    // Cleared at once, so that a later blur without typing leaves the tiers alone.
    minsWereTyped.current = false;
    onChange(
      tiers.map((tier) => {
        // Minimums are normalised only among tiers of the same channel, and those for `both` form
        // a group of their own. The result is read back by the tier's place in that group, so
        // `normalizeTierMins` must answer in the order it was given. If it has no entry for that
        // place, the old minimum stays.
        const ladder = tiers.filter(({ channel }) => channel === tier.channel);
        const mins = ladder.map(({ minQuantity }) => minQuantity);
        return {
          ...tier,
          minQuantity: normalizeTierMins(mins, minOrder)[ladder.indexOf(tier)] ?? tier.minQuantity,
        };
      }),
    );
  }

  // The accessible label names what a press will show, not what the column shows now. Each column
  // switches without touching the other.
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

  // Rows are keyed by position, so changing a tier's quantity or price does not remount the field
  // being typed in.
  function row(tier: PriceTierDraft, index: number) {
    // Worked out first because the economics take it as input, and it also marks the whole row
    // when the minimum is not valid.
    const validity = checkTierMinValidity(tier.minQuantity, minOrder, maxOrder);
    // The tier's price is in cents while `listPrice` is in whole currency units, so 250 goes in as
    // 2.5. An empty price is NaN and stays NaN after the division.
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
              // An emptied field is stored as 0, and `value` above turns 0 back into an empty
              // field.
              change(index, { minQuantity: minQuantity ?? 0 });
            }}
          />
          {tier.channel !== 'both' && <Text variant="xs" tone="muted">{`${tier.channel.toUpperCase()} only`}</Text>}
        </td>
        <td>
          <TierPriceField
            label={`${name} price`}
            prefix={getCurrencySymbol(currency)}
            value={tier.unitPriceCents}
            disabled={isReadonly}
            onChange={(unitPriceCents) => change(index, { unitPriceCents })}
          />
        </td>
        <td>
          <Text numeric weight="semiBold" tone={SAVING_TONES[saving.kind]}>
            {withShortSign(saving.text, currency)}
          </Text>
        </td>
        {seesCost && (
          <td>
            <Text numeric tone={margin.isLoss ? 'danger' : undefined}>
              {withShortSign(margin.text, currency)}
            </Text>
          </td>
        )}
        <td>
          {!isReadonly && (
            <IconButton
              icon="trash-outline"
              label={`Delete tier ${index + 1}`}
              onPress={() => onChange(tiers.toSpliced(index, 1))}
            />
          )}
        </td>
      </tr>
    );
  }

  if (tiers.length === 0) return null;
  return (
    <table className={styles.tiers}>
      <thead>
        <tr>
          <th className={styles.from}>From</th>
          <th className={styles.each}>Price each</th>
          {switchingHead('saving', 'Saving')}
          {seesCost && switchingHead('margin', 'Margin')}
          <th className={styles.last}>
            <span className="sr">Delete</span>
          </th>
        </tr>
      </thead>
      <tbody>{tiers.map(row)}</tbody>
    </table>
  );
}
