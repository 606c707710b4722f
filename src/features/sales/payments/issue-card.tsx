/*
 * Lays out a payment issue as a card, with its title, order and details on the left, the amount on
 * the right, and whatever the caller adds below.
 */
import type { ReactNode } from 'react';
import { SaleNumber } from '#features/shell/sale-number.tsx';
import { formatCurrency } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { Card, Row, Stack, Text } from '#ui/index.ts';

interface IssueCardProps {
  title: string;
  /** Its number. */
  order: string | null;
  /**
   * Nulls are allowed; the dot after the order number is drawn only if at least one entry has
   * text.
   */
  about: readonly (string | null)[];
  /**
   * Null leaves the amount out, while zero is still drawn as an amount.
   */
  cents: number | null;
  currency: string;
  children?: ReactNode;
}

export const IssueCard = ({ title, order, about, cents, currency, children }: IssueCardProps) => (
  <Card>
    <Stack>
      <Row align="start">
        <Stack gap={2} grow>
          <Text weight="semiBold">{title}</Text>
          <Text variant="sm" tone="muted">
            {order && (
              <>
                {'Order '}
                <SaleNumber of={order} />
                {about.some(Boolean) && ' · '}
              </>
            )}
            {dotted(...about)}
          </Text>
        </Stack>
        <Text weight="bold" numeric>
          {cents !== null && formatCurrency(cents, currency)}
        </Text>
      </Row>
      {children}
    </Stack>
  </Card>
);
