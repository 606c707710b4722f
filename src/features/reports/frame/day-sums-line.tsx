import { dotted } from '#lib/values.ts';
import type { DaySums } from '#services/reports/commercial-book.ts';
import { receivedLines, type TicketSums } from '#services/reports/orders/ticket-money.ts';
import { dayLines, type SumLine, soldLines, sumText } from '#services/reports/sum-lines.ts';
import { Text } from '#ui/index.ts';

interface SumsLineProps {
  lines: readonly SumLine[];
  money(cents: number): string;
  /** Whose sales these are, where not all. */
  whose?: string;
}

/** Joins the sums that different pages lead with, so that nobody takes two of them for a fault. */
export function SumsLine({ lines, money, whose }: SumsLineProps) {
  const text = dotted(whose, sumText(lines, money));
  return (
    text && (
      <Text as="p" variant="sm" tone="muted" numeric>
        {text}
      </Text>
    )
  );
}

type Of<Sums> = Omit<SumsLineProps, 'lines'> & { sums: Sums };

export const DaySumsLine = ({ sums, ...rest }: Of<DaySums>) => <SumsLine {...rest} lines={dayLines(sums)} />;

/** The same day by what came in for it. */
export const TicketSumsLine = ({ sums, ...rest }: Of<TicketSums>) => (
  <SumsLine {...rest} lines={[...soldLines(sums), ...receivedLines(sums)]} />
);
