/*
 * Offers the optional shelf label of a product, with a link to the page where shelves are set up
 * for those who may open it. The component keeps no state of its own: the current label comes in
 * through `value`, and a choice goes out as a complete new `value` through `onChange`. In between,
 * a missing label is turned into an option id for the select and back into null.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { router } from '#platform/navigation.ts';
import type { ProductTaxonomyValue } from '#services/catalog/taxonomy/spec-values.ts';
import { LinkButton, Row, SelectField, Stack, Text } from '#ui/index.ts';

interface ProductTaxonomyFieldsProps {
  shelfLabels: readonly { id: string; name: string }[];
  value: ProductTaxonomyValue;
  onChange(value: ProductTaxonomyValue): void;
  disabled?: boolean;
  hideHeading?: boolean;
}

/**
 * Stands for "no label" in the select and must differ from every real shelf label id, because
 * choosing it sends null to `onChange`.
 */
const NONE = 'none';

/** Picks the shelf label; the rest of `value` passes through. */
export function ProductTaxonomyFields(props: ProductTaxonomyFieldsProps) {
  const { shelfLabels, value, onChange, disabled, hideHeading } = props;
  const { can } = usePermission();
  // Labels with an empty name are dropped, since they would show up as blank options.
  const options = shelfLabels.filter(({ name }) => name).map(({ id, name }) => ({ id, label: name }));
  return (
    <Stack gap="xs">
      <Row justify={hideHeading ? 'flex-end' : 'space-between'} wrap>
        {!hideHeading && (
          <Text variant="sm" weight="semiBold">
            Where on your shelf?{' '}
            <Text tone="muted" weight="regular">
              optional
            </Text>
          </Text>
        )}
        {mayOpen('/categories', can) && (
          <Text variant="sm">
            <LinkButton onPress={() => router.push('/categories')}>Set up shelves</LinkButton>
          </Text>
        )}
      </Row>
      <SelectField
        label="Shelf label"
        labelAt="hidden"
        hint="For you and your staff only. Customers do not see this online."
        options={[{ id: NONE, label: 'None' }, ...options]}
        value={value.shelfLabelId ?? NONE}
        disabled={disabled}
        onChange={(id) => onChange({ ...value, shelfLabelId: id === NONE ? null : id })}
      />
    </Stack>
  );
}
