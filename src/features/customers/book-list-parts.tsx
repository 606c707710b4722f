// What the managers' lists of books, covers and recommendations have in common.
import type { ReactNode } from 'react';
import { HelperText, MetaTitle, Row, Stack, Text } from '#ui/index.ts';

/** Above a list: how many there are, and what to do with them. */
export function BookListHeading({ count, hint }: { count: string; hint: string }) {
  return (
    <Row wrap gap="xs" align="baseline" justify="space-between">
      <MetaTitle>{count}</MetaTitle>
      <HelperText>{hint}</HelperText>
    </Row>
  );
}

/** A table's cell with a quieter line under it. */
export function TwoLines({ first, second, plain }: { first: ReactNode; second?: ReactNode; plain?: boolean }) {
  return (
    <Stack gap={0} style={{ minWidth: 0, whiteSpace: 'normal' }}>
      <Text weight={plain ? 'regular' : 'semiBold'} lines={2}>
        {first}
      </Text>
      {second && (
        <Text variant="sm" weight="regular" tone="muted" lines={1}>
          {second}
        </Text>
      )}
    </Stack>
  );
}
