/*
 * Offers the optional kind of shelf life as chips and its date in a picker. Both values live with
 * the caller and are reported separately, so choosing or clearing a kind doesn't touch the date.
 */
import { EXPIRY_KIND_LABELS, EXPIRY_KINDS, type ExpiryKind } from '#services/catalog/products/expiry.ts';
import { DatePickerField, FilterChip, Row, Stack, Text } from '#ui/index.ts';

interface ProductExpiryFieldsProps {
  kind: ExpiryKind | null;
  /** YYYY-MM-DD, or empty. */
  expiresOn: string;
  /**
   * Gets null when the selected chip is pressed again, which is how a kind is removed; pressing a
   * different chip gives that kind directly, so at most one is selected.
   */
  onKindChange(kind: ExpiryKind | null): void;
  onExpiresOnChange(day: string): void;
  disabled?: boolean;
}

export function ProductExpiryFields(props: ProductExpiryFieldsProps) {
  const { kind, expiresOn, onKindChange, onExpiresOnChange, disabled } = props;
  return (
    <Stack gap="sm" role="group" aria-label="Shelf life">
      <Text variant="sm" weight="semiBold">
        Shelf life (optional)
      </Text>
      <Row wrap>
        {EXPIRY_KINDS.map((each) => (
          <FilterChip
            key={each}
            label={EXPIRY_KIND_LABELS[each]}
            selected={each === kind}
            disabled={disabled}
            onPress={() => onKindChange(each === kind ? null : each)}
          />
        ))}
      </Row>
      <DatePickerField
        label="Shelf-life date"
        labelAt="hidden"
        hint="Leave blank if this product has no sell-by, best-before, expiry, or use-by date."
        value={expiresOn}
        disabled={disabled}
        onChange={onExpiresOnChange}
      />
    </Stack>
  );
}
