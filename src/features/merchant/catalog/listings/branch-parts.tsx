import { storeAudiencePlainLabel } from '#lib/trade/store-targets.ts';
import { formatCents, moneyReading, parseMoneyToCents } from '#services/catalog/money-cells.ts';
import { Row, StatusBadge, Text, TextField, type TextFieldProps } from '#ui/index.ts';

export const withCode = (cents: number | null, currency: string): string =>
  cents === null ? '—' : `${currency} ${formatCents(cents)}`;

export const BranchName = ({ branch }: { branch: { store_name: string | null; store_target: unknown } }) => (
  <Row wrap grow style={{ minWidth: 0 }}>
    <Text weight="semiBold">{branch.store_name}</Text>
    <StatusBadge label={storeAudiencePlainLabel(branch.store_target)} />
  </Row>
);

/** Says how the text was read, since what is no price saves as the catalog's. */
export function BranchPriceField(props: TextFieldProps) {
  const reading = moneyReading(props.value);
  const isUnread = reading && parseMoneyToCents(props.value) === null;
  return (
    <TextField inputMode="decimal" hint={isUnread ? `${reading}: the catalog price will apply` : reading} {...props} />
  );
}
