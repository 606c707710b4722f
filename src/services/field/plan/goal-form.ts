// A month's goals as they are typed, and back.
import * as v from 'valibot';
import type { FieldPlanGoals } from './field-plan-api.ts';
import { centsToMajorInput, parseGoalInput, parseMoneyGoalInput, parsePctGoalInput } from './goal-input.ts';

/** A typed text as `parse` reads it. */
export const typed = <Value>(parse: (text: string) => Value | 'invalid', message: string) =>
  v.pipe(
    v.string(),
    v.check((text) => parse(text) !== 'invalid', message),
    v.transform((text) => parse(text) as Exclude<Value, 'invalid'>),
  );

export const AMOUNT_HINT = 'Enter an amount, such as 1500.50';
export const COUNT_HINT = 'Enter a whole number';

/**
 * Null, an empty field, passes the check because only 'invalid' is refused. A goal can therefore
 * be left out without blocking the form.
 */
const count = typed(parseGoalInput, COUNT_HINT);
const percent = typed(parsePctGoalInput, 'From 0 to 100');

/**
 * Each field stays text on the way in and comes out as a number or null. Its check runs before its
 * transform, and a failed check stops the pipe there, so the cast in typed never sees 'invalid'.
 * The last step renames the fields to those of FieldPlanGoals.
 */
export const GoalForm = v.pipe(
  v.object({
    sales: typed(parseMoneyGoalInput, AMOUNT_HINT),
    visits: count,
    newShops: count,
    attendancePct: percent,
    visitsPct: percent,
    productivePct: percent,
  }),
  v.transform(
    (form): FieldPlanGoals => ({
      sales_cents: form.sales,
      visits: form.visits,
      new_customers: form.newShops,
      attendance_pct: form.attendancePct,
      visits_pct: form.visitsPct,
      productive_pct: form.productivePct,
    }),
  ),
);

/**
 * The input side of the schema, so every field is text, even while it holds something that cannot
 * be parsed.
 */
export type FieldPlanGoalForm = v.InferInput<typeof GoalForm>;

/**
 * Missing goals give a form of empty texts. A goal of 0 is kept as '0', since ?? replaces nothing
 * but null and undefined.
 */
export const goalsToForm = (goals?: FieldPlanGoals | null): FieldPlanGoalForm => ({
  sales: centsToMajorInput(goals?.sales_cents),
  visits: String(goals?.visits ?? ''),
  newShops: String(goals?.new_customers ?? ''),
  attendancePct: String(goals?.attendance_pct ?? ''),
  visitsPct: String(goals?.visits_pct ?? ''),
  productivePct: String(goals?.productive_pct ?? ''),
});

/**
 * Spaces count as empty, but a typed '0' does not, because it is tested as text.
 */
export const isGoalFormEmpty = (form: FieldPlanGoalForm): boolean => Object.values(form).every((text) => !text.trim());
