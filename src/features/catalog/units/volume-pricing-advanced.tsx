/*
 * Edits tiers as a table of typed from, to and price, one channel at a time, while handing the
 * caller the list for all channels. Rows are matched by object identity: the shown tiers are the
 * very objects in `tiers`, so a copy made in between would break editing and deleting. Ranges go
 * up as typed, without being closed or checked for overlap.
 */
import { useState } from 'react';
import {
  buildVolumeTierDraft,
  nextTierMinQuantity,
  type PriceTierDraft,
} from '#services/catalog/units/volume-tiers.ts';
import { Button, IconButton, Row, Segmented, Stack, Text } from '#ui/index.ts';
import { TierPriceField, TierQuantityField } from './tier-fields.tsx';
import { TierMap } from './tier-map.tsx';
import styles from './units.module.css';

/**
 * The `as const` keeps the ids as literal types, so the chosen id fits the channel state.
 */
const CHANNELS = [
  { id: 'both', label: 'Both' },
  { id: 'b2b', label: 'B2B' },
  { id: 'b2c', label: 'B2C' },
] as const;

interface VolumePricingAdvancedProps {
  uomId: string;
  /** 0 for none. */
  listPriceCents: number;
  /**
   * The floor from which nextTierMinQuantity works when the range before gives no upper end to
   * continue from.
   */
  minOrder: number;
  /** Those of this unit. */
  tiers: readonly PriceTierDraft[];
  onChange(tiers: PriceTierDraft[]): void;
  currencySymbol: string;
  disabled?: boolean;
}

/** Volume prices with both ends of each range typed, for one channel at a time. Check them before saving. */
export function VolumePricingAdvanced(props: VolumePricingAdvancedProps) {
  const { uomId, listPriceCents, minOrder, tiers, onChange, currencySymbol, disabled } = props;
  // Opens on the first tier's channel, so a list kept for one channel does not look empty. It is
  // read at mount only.
  const [channel, setChannel] = useState(tiers[0]?.channel ?? 'both');
  const shown = tiers.filter((tier) => tier.channel === channel);
  // Gives a new list in the same order, with the target replaced by a changed copy. An undefined
  // target matches no tier, which `add` relies on for the first range of a channel.
  const changed = (target: PriceTierDraft | undefined, changes: Partial<PriceTierDraft>) =>
    tiers.map((tier) => (tier === target ? { ...tier, ...changes } : tier));

  // Adds a range after the last one of the shown channel and ends that last one just below it, in
  // a single onChange. Two calls would both start from the same `tiers`, and the second would undo
  // the first.
  function add() {
    const last = shown.at(-1);
    const mins = shown.map((tier) => tier.minQuantity);
    // A last range of 10 to 49 makes the new one start at 50. If its end is open, the start comes
    // from the minimums of this channel alone.
    const minQuantity = last?.maxQuantity ? last.maxQuantity + 1 : nextTierMinQuantity(mins, minOrder);
    // Repeats the last range's price as a starting point, even a NaN still to be filled in. The
    // first range takes the list price, where 0 means none and becomes NaN.
    const unitPriceCents = last?.unitPriceCents ?? (listPriceCents || Number.NaN);
    // The price of 0 only satisfies the builder and is replaced by the cents on the next line. The
    // display order counts the tiers of all channels, not just those shown.
    const tier = buildVolumeTierDraft({ uomId, minQuantity, unitPrice: 0, channel, displayOrder: tiers.length });
    // An open last range from 10, followed by a start of 20, becomes 10 to 19. One that already
    // ended at 49 keeps 49, as the new start is 50.
    onChange([...changed(last, { maxQuantity: minQuantity - 1 }), { ...tier, unitPriceCents }]);
  }

  // A minimum of 0 is shown as an empty field, and an emptied field is stored as 0. An empty upper
  // end stays null, for no limit. Row numbers count within the shown channel.
  const row = (tier: PriceTierDraft, index: number) => (
    <tr key={index}>
      <td>
        <TierQuantityField
          label={`Range ${index + 1} from`}
          value={tier.minQuantity || null}
          disabled={disabled}
          onChange={(from) => onChange(changed(tier, { minQuantity: from ?? 0 }))}
        />
      </td>
      <td>
        <TierQuantityField
          label={`Range ${index + 1} to`}
          placeholder="Any"
          value={tier.maxQuantity}
          disabled={disabled}
          onChange={(maxQuantity) => onChange(changed(tier, { maxQuantity }))}
        />
      </td>
      <td>
        <TierPriceField
          label={`Range ${index + 1} price`}
          prefix={currencySymbol}
          value={tier.unitPriceCents}
          disabled={disabled}
          onChange={(unitPriceCents) => onChange(changed(tier, { unitPriceCents }))}
        />
      </td>
      <td>
        <IconButton
          icon="trash-outline"
          label={`Delete range ${index + 1}`}
          disabled={disabled}
          onPress={() => onChange(tiers.filter((other) => other !== tier))}
        />
      </td>
    </tr>
  );

  // "Clear ranges" removes the shown channel's tiers and leaves those of the others in the list.
  return (
    <Stack>
      <Segmented label="Channel" options={CHANNELS} value={channel} onChange={(id) => setChannel(id)} />
      <TierMap tiers={shown} symbol={currencySymbol} />
      {shown.length > 0 && (
        <table className={styles.tiers}>
          <thead>
            <tr>
              <th>From</th>
              <th>To</th>
              <th className={styles.each}>Price each</th>
              <th className={styles.last}>
                <span className="sr">Delete</span>
              </th>
            </tr>
          </thead>
          <tbody>{shown.map(row)}</tbody>
        </table>
      )}
      {!disabled && (
        <Row>
          <Button variant="ghost" icon="add" title="Add range" onPress={add} />
          {shown.length > 0 && (
            <Button
              variant="ghost"
              title="Clear ranges"
              onPress={() => onChange(tiers.filter((tier) => !shown.includes(tier)))}
            />
          )}
        </Row>
      )}
      <Text as="p" variant="sm" tone="muted">
        Leave the last “To” empty for no upper end. Ranges must not overlap.
      </Text>
    </Stack>
  );
}
