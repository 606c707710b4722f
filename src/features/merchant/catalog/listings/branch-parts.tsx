/*
 * Holds the two pieces that the listing editors show per branch: a name with its audience badge,
 * and a price field that can carry a note about volume prices.
 */
import { storeAudiencePlainLabel } from '#lib/trade/people/store-targets.ts';
import { readMoney } from '#lib/typed-number.ts';
import { idleTiersNote, type TierPrice } from '#services/catalog/units/volume-tiers.ts';
import { MoneyField, moneyAsText, Row, StatusBadge, Text, type TextFieldProps } from '#ui/index.ts';

export const BranchName = ({ branch }: { branch: { store_name: string | null; store_target: unknown } }) => (
  <Row wrap grow style={{ minWidth: 0 }}>
    <Text weight="semiBold">{branch.store_name}</Text>
    <StatusBadge label={storeAudiencePlainLabel(branch.store_target)} />
  </Row>
);

interface BranchPriceProps extends TextFieldProps {
  /** Of the unit, which hold at this outlet too. */
  volumePrices?: readonly TierPrice[];
}

/**
 * The note is worked out from the text as typed, so it follows the input. The money props are
 * spread last and win over anything in field.
 */
export const BranchPriceField = ({ value, onChange, volumePrices = [], ...field }: BranchPriceProps) => (
  <MoneyField
    prefix={undefined}
    align="start"
    hint={idleTiersNote(volumePrices, readMoney(value).value, true) ?? undefined}
    {...field}
    {...moneyAsText(value, onChange)}
  />
);
