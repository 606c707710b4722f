/*
 * Draws the two audiences as cards, with the current one marked and locked. It has no handler and
 * no state; `value` alone decides which card is marked.
 */
import type { StoreTarget } from '#lib/trade/people/store-targets.ts';
import { Card, Grid, Icon, Row, Stack, Text } from '#ui/index.ts';
import { Hint } from '../pieces.tsx';

const DEFAULT_STORE_AUDIENCE_OPTIONS = [
  {
    id: 'b2c',
    title: 'Individuals (B2C)',
    description: 'Shoppers, walk-ins, and retail customers on the consumer marketplace.',
    icon: 'person-outline',
  },
  {
    id: 'b2b',
    title: 'Institutions (B2B)',
    description: 'Companies, schools, hotels, and corporate accounts — available via support.',
    icon: 'business-outline',
  },
] as const;

const ABOUT = 'This branch sells to individuals (B2C). Contact Support Desk to turn on Wholesale (B2B).';

/** Only shows the audience: support changes it. */
export function StoreAudiencePicker(props: { value?: StoreTarget; compact?: boolean; description?: string }) {
  // Defaults apply to undefined only, so an empty `description` removes the hint instead of
  // bringing back `ABOUT`.
  const { value = 'b2c', compact, description = ABOUT } = props;
  return (
    <Stack gap="sm">
      {description && <Hint>{description}</Hint>}
      <Grid gap="sm">
        {DEFAULT_STORE_AUDIENCE_OPTIONS.map((option) => {
          const selected = option.id === value;
          // Completes the label of the row, which has the role of an image and is therefore read
          // as one sentence instead of its parts. With `b2c` the first card reads "Individuals
          // (B2C), selected and locked. Contact Support Desk to change." and the second says it is
          // unavailable.
          const standing = selected
            ? 'selected and locked. Contact Support Desk to change.'
            : 'unavailable. Contact Support Desk to turn it on.';
          return (
            <Card key={option.id} selected={selected}>
              <Row gap={compact ? 'sm' : 'md'} role="img" aria-label={`${option.title}, ${standing}`}>
                <Icon name={option.icon} size={compact ? 16 : 22} />
                <Stack grow gap={0}>
                  <Text weight="semiBold" tone={selected ? 'strong' : 'muted'}>
                    {option.title}
                  </Text>
                  {!compact && <Hint>{option.description}</Hint>}
                </Stack>
                {selected && <Icon name="lock-closed" size={16} />}
              </Row>
            </Card>
          );
        })}
      </Grid>
    </Stack>
  );
}
