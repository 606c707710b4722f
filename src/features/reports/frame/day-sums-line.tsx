import { dotted } from '#lib/values.ts';
import type { DaySums } from '#services/reports/commercial-book.ts';
import { Text } from '#ui/index.ts';

interface DaySumsLineProps {
  sums: DaySums;
  money(cents: number): string;
  /** Whose sales these are, where not all. */
  whose?: string;
}

/** Joins the sums that different pages lead with, so that nobody takes two of them for a fault. */
export function DaySumsLine({ sums, money, whose }: DaySumsLineProps) {
  const { soldCents, returnedCents, unpaidCents, paidCents } = sums;
  return (
    <Text as="p" variant="sm" tone="muted" numeric>
      {dotted(
        whose,
        (soldCents !== 0 || returnedCents !== 0) && `Sold ${money(soldCents)}`,
        returnedCents !== 0 && `returned ${money(returnedCents)}`,
        unpaidCents !== 0 && `nothing paid yet ${money(unpaidCents)}`,
        soldCents !== paidCents && `sales with a payment ${money(paidCents)}`,
      )}
    </Text>
  );
}
