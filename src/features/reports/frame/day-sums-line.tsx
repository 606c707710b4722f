import { dotted } from '#lib/values.ts';
import type { DaySums } from '#services/reports/commercial-book.ts';
import type { TicketSums } from '#services/reports/orders/ticket-money.ts';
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
    <SumsLine
      soldCents={soldCents}
      returnedCents={returnedCents}
      money={money}
      whose={whose}
      parts={[
        unpaidCents !== 0 && `nothing paid yet ${money(unpaidCents)}`,
        soldCents !== paidCents && `sales with a payment ${money(paidCents)}`,
      ]}
    />
  );
}

/** The same day by what came in for it. */
export function TicketSumsLine({ sums, money, whose }: Omit<DaySumsLineProps, 'sums'> & { sums: TicketSums }) {
  const { receivedCents, outstandingCents, byCreditCents } = sums;
  return (
    <SumsLine
      {...sums}
      money={money}
      whose={whose}
      parts={[
        receivedCents !== 0 && `received ${money(receivedCents)}`,
        outstandingCents !== 0 && `outstanding ${money(outstandingCents)}`,
        byCreditCents > 0 && `paid by store credit ${money(byCreditCents)}`,
        byCreditCents < 0 && `kept for customers ${money(-byCreditCents)}`,
      ]}
    />
  );
}

interface SumsLineProps extends Pick<DaySums, 'soldCents' | 'returnedCents'>, Omit<DaySumsLineProps, 'sums'> {
  /** What it comes to, after the returns. */
  parts?: readonly (string | false)[];
}

/** Begins with the same two sums on every page. */
export const SumsLine = ({ soldCents, returnedCents, money, whose, parts = [] }: SumsLineProps) => (
  <Text as="p" variant="sm" tone="muted" numeric>
    {dotted(
      whose,
      (soldCents !== 0 || returnedCents !== 0) && `Sold ${money(soldCents)}`,
      returnedCents !== 0 && `returned ${money(returnedCents)}`,
      ...parts,
    )}
  </Text>
);
