/*
 * Draws a rep's own fieldwork figures as a card, or an empty state when there is no report. The
 * figures arrive from summary-cells.ts with text and tone already settled, so the layout only
 * places them: score and duty cells in the body, money cells in the footer. The caller supplies
 * the formatter that turns cents into text.
 */
import type { FieldOwnReport } from '#services/field/reports/own-report.ts';
import { EmptyState, FitText, ResponsiveInsetCard, Row, StatusBadge, Text } from '#ui/index.ts';
import styles from './own-reports.module.css';
import {
  ownFieldworkDutyCells,
  ownFieldworkMoneyCells,
  ownFieldworkScoreCells,
  type SummaryCell,
} from './summary-cells.ts';

/**
 * The label is the React key, so labels within one list must differ. Tone colours only the badge,
 * so it has no visible effect on a cell without a goal label.
 */
const Cells = ({ cells }: { cells: SummaryCell[] }) => (
  <ul className={styles.cells}>
    {cells.map(({ label, value, goalLabel, tone }) => (
      <li key={label} aria-label={`${label} ${value}`}>
        <Text variant="sm" weight="semiBold" tone="muted" lines={1}>
          {label}
        </Text>
        <Text as="div" variant="lg" weight="bold" numeric>
          <FitText minScale={0.4}>{value}</FitText>
        </Text>
        {goalLabel && <StatusBadge label={goalLabel} tone={tone} />}
      </li>
    ))}
  </ul>
);

interface SummaryCardProps {
  report?: FieldOwnReport | null;
  money(cents: number): string;
}

export function OwnFieldworkSummaryCard({ report, money }: SummaryCardProps) {
  // Past this check the cell builders can read the report's fields without null tests.
  if (!report) {
    return (
      <ResponsiveInsetCard>
        <EmptyState icon="flag-outline" title="No own fieldwork yet">
          <Text tone="muted">Begin a visit and Start day to see your pack.</Text>
        </EmptyState>
      </ResponsiveInsetCard>
    );
  }
  return (
    <ResponsiveInsetCard
      split
      padded
      header={
        <Row grow justify="space-between">
          <Text as="h2" weight="bold">
            Own fieldwork
          </Text>
          <StatusBadge label="You only" tone="primary" showDot />
        </Row>
      }
      footer={<Cells cells={ownFieldworkMoneyCells(report, money)} />}
    >
      <Cells cells={ownFieldworkScoreCells(report)} />
      <Cells cells={ownFieldworkDutyCells(report)} />
    </ResponsiveInsetCard>
  );
}
