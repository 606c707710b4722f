import { storeAudiencePlainLabel } from '#lib/trade/people/store-targets.ts';
import { MoneyField, moneyAsText, Row, StatusBadge, Text, type TextFieldProps } from '#ui/index.ts';

export const BranchName = ({ branch }: { branch: { store_name: string | null; store_target: unknown } }) => (
  <Row wrap grow style={{ minWidth: 0 }}>
    <Text weight="semiBold">{branch.store_name}</Text>
    <StatusBadge label={storeAudiencePlainLabel(branch.store_target)} />
  </Row>
);

export const BranchPriceField = ({ value, onChange, ...field }: TextFieldProps) => (
  <MoneyField prefix={undefined} align="start" {...field} {...moneyAsText(value, onChange)} />
);
