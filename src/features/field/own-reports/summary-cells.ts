/*
 * Turns a report into label and value cells for the summary card, in three groups. They all go
 * through one helper, which formats the goal and derives the tone from percentage and goal, so a
 * cell given neither stays neutral.
 */
import {
  type FieldOwnReport,
  formatOwnFieldworkGoal,
  formatOwnFieldworkPct,
} from '#services/field/reports/own-report.ts';

export interface SummaryCell {
  label: string;
  value: string;
  goalLabel: string | null;
  tone: 'neutral' | 'success' | 'warning';
}

/**
 * Meeting the goal exactly counts as success: with a goal of 80, 80 is success and 79 is warning.
 */
function ownFieldworkGoalTone(pct: number | null, goal: number | null): SummaryCell['tone'] {
  if (pct === null || goal === null) return 'neutral';
  return pct >= goal ? 'success' : 'warning';
}

const cell = (label: string, value: string, pct: number | null = null, goal: number | null = null): SummaryCell => ({
  label,
  value,
  goalLabel: formatOwnFieldworkGoal(goal),
  tone: ownFieldworkGoalTone(pct, goal),
});

/** On a day that is no workday there is nothing to attend. */
const attendanceOf = ({ attendancePct, workdayCount }: FieldOwnReport) => (workdayCount > 0 ? attendancePct : null);

/**
 * Productive displays counts, such as "3 / 4", but is judged by its percentage. Attendance uses
 * attendanceOf for both text and tone, so the two agree when there are no workdays.
 */
export const ownFieldworkScoreCells = (report: FieldOwnReport): SummaryCell[] => [
  cell('Stops', String(report.stops)),
  cell('Productive', `${report.productiveStops} / ${report.stops}`, report.productivePct, report.productiveGoalPct),
  cell('Attendance', formatOwnFieldworkPct(attendanceOf(report)), attendanceOf(report), report.attendanceGoalPct),
];

export const ownFieldworkDutyCells = (report: FieldOwnReport): SummaryCell[] => [
  cell('Visits %', formatOwnFieldworkPct(report.visitsPct), report.visitsPct, report.visitsGoalPct),
  cell('Start days', report.workdayCount > 0 ? `${report.startDayCount} / ${report.workdayCount}` : '—'),
];

/**
 * Returned is left out at 0, so the list has three or four cells.
 */
export const ownFieldworkMoneyCells = (report: FieldOwnReport, money: (cents: number) => string): SummaryCell[] => [
  cell('Van', money(report.vanSaleCents)),
  ...(report.returnedCents !== 0 ? [cell('Returned', money(report.returnedCents))] : []),
  cell('Booked', money(report.bookedCents)),
  cell('Collected', money(report.collectedCents)),
];
