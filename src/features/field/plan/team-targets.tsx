/*
 * Edits a month's goals: one set for the whole team and an override for each rep. Saved targets
 * become a form record keyed by owner, either `TEAM` or a rep's user id, and each owner is drawn
 * as a card of text boxes. On save the record is split again into the team default and the reps'
 * overrides, without the empty ones. The form is keyed on the month and the saved targets, which
 * are held still while there are unsaved changes.
 */
import * as v from 'valibot';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatBusinessMonth } from '#lib/calendar/index.ts';
import { goalsAreEmpty } from '#lib/trade/field/goals.ts';
import { type FieldPlanTargets, saveFieldPlanTargets } from '#services/field/plan/field-plan-api.ts';
import { type FieldPlanGoalForm, GoalForm, goalsToForm, isGoalFormEmpty } from '#services/field/plan/goal-form.ts';
import { planTargetsQuery } from '#services/field/queries.ts';
import {
  Card,
  LoadState,
  MoneyField,
  moneyAsText,
  NumberField,
  numberAsText,
  Row,
  Stack,
  StatusBadge,
  showSuccessToast,
  Text,
  useForm,
} from '#ui/index.ts';
import styles from './plan.module.css';
import { type EditorProps, type MonthProps, MonthStepper, PlanForm, useSteadyAnswer } from './plan-parts.tsx';
import { useSalesReps } from './use-sales-reps.ts';

/**
 * `key` names the goal in the form record and in the error path, and the cards show the boxes in
 * this order. `example` is only a placeholder, such as "e.g. 120" for visits, and is never saved.
 */
const FIELDS = [
  { key: 'sales', label: 'Sales', example: 50000, spoken: 'sales' },
  { key: 'visits', label: 'Visits', example: 120, spoken: 'visits' },
  { key: 'newShops', label: 'New shops', example: 8, spoken: 'new shops' },
  { key: 'attendancePct', label: 'Attendance %', example: 90, spoken: 'attendance percent' },
  { key: 'visitsPct', label: 'Visits %', example: 80, spoken: 'visits percent' },
  { key: 'productivePct', label: 'Productive %', example: 70, spoken: 'productive percent' },
] as const;

/** Stands among the reps' ids for the goals that all share. */
const TEAM = 'team';

const Forms = v.record(v.string(), GoalForm);

type Owner = { id: string; label: string };

/**
 * Draws cards for the current reps and for former ones who still have goals in this month.
 */
function TargetsForm(props: EditorProps & { month: string; targets: FieldPlanTargets; reps: readonly Owner[] }) {
  const { storeId, month, targets } = props;
  // Also those who are no Sales Rep any more: left out of the save, they would lose their goals unseen.
  const former = targets.agents
    .filter(({ agent_user_id }) => !props.reps.some(({ id }) => id === agent_user_id))
    .map(({ agent_user_id, name }) => ({ id: agent_user_id, label: name ?? 'Sales Rep' }));

  // Only owners with saved targets get an entry at the start, besides the team. A rep without one
  // gets blank goals in `block`, and an entry here at the first typed character.
  const form = useForm({
    initial: Object.fromEntries([
      [TEAM, goalsToForm(targets.default)],
      ...targets.agents.map((goals) => [goals.agent_user_id, goalsToForm(goals)]),
    ]) as Record<string, FieldPlanGoalForm>,
    schema: Forms,
    // Takes the team's entry out, so that `own` holds nothing but reps. A rep whose boxes are all
    // empty is dropped from `agents`: with goals for A and none for B, only A is sent. Clearing
    // every box is therefore how an override is removed.
    async onSubmit({ [TEAM]: team, ...own }) {
      const agents = Object.entries(own).flatMap(([agent_user_id, goals]) =>
        goalsAreEmpty(goals) ? [] : [{ ...goals, agent_user_id }],
      );
      // An empty team default is sent as null. `loaded` repeats the targets this form started
      // from, without the names, which serve only for display.
      await saveFieldPlanTargets(storeId, {
        month,
        default: team && !goalsAreEmpty(team) ? team : null,
        agents,
        loaded: { default: targets.default, agents: targets.agents.map(({ name: _, ...goals }) => goals) },
      });
      showSuccessToast(`Targets saved for ${formatBusinessMonth(month)}`);
      await refreshQueries(planTargetsQuery);
    },
  });

  function block({ id, label: name }: Owner) {
    const goals = form.values[id] ?? goalsToForm();
    // Judged by the text in the boxes, not by what is saved, so the badge changes while somebody
    // types.
    const badge = isGoalFormEmpty(goals) ? (
      <StatusBadge label="Team default" />
    ) : (
      <StatusBadge label="Override" tone="primary" />
    );
    return (
      <Card key={id}>
        <Stack gap="md">
          <Row gap="sm" justify="space-between">
            <Text as="h3" variant="md" weight="bold" lines={1}>
              {name}
            </Text>
            {id !== TEAM && badge}
          </Row>
          <div className={styles.goals}>
            {FIELDS.map(({ key, label, example, spoken }) => {
              const look = {
                label,
                'aria-label': `${name} ${spoken} goal`,
                placeholder: `e.g. ${example}`,
                ...form.errorAt(`${id}.${key}`),
              };
              // Replaces the owner's whole entry, with the other boxes copied over; without that
              // copy, typing in one box would wipe the rest.
              const type = (text: string) => form.set({ [id]: { ...goals, [key]: text } });
              return key === 'sales' ? (
                <MoneyField key={key} prefix={undefined} align="start" {...look} {...moneyAsText(goals[key], type)} />
              ) : (
                <NumberField key={key} {...look} {...numberAsText(goals[key], type)} />
              );
            })}
          </div>
          <Text as="p" variant="sm" tone="muted">
            {id === TEAM ? 'What each Sales Rep aims for in the month.' : 'Empty boxes use the team default.'}
          </Text>
        </Stack>
      </Card>
    );
  }

  return (
    <PlanForm form={form} unsaved={props.unsaved} saveTitle="Save targets" month={month}>
      {[{ id: TEAM, label: 'Team default' }, ...props.reps, ...former].map(block)}
    </PlanForm>
  );
}

/**
 * Until the reps are loaded the list is empty, and everyone with saved goals is drawn as a former
 * rep. The reps are not part of the form's key, so their arrival does not discard typed text.
 */
export function TeamTargets({ month, onMonth, ...editor }: EditorProps & MonthProps) {
  const saved = useCloudQuery(planTargetsQuery, { storeId: editor.storeId, month });
  const targets = useSteadyAnswer(saved, month, editor.unsaved.dirty);
  const reps = useSalesReps(editor.storeId).data ?? [];
  return (
    <>
      <MonthStepper month={month} onMonth={onMonth} />
      <LoadState shape="form" of={targets}>
        {(targets) => (
          <TargetsForm key={month + JSON.stringify(targets)} {...editor} month={month} targets={targets} reps={reps} />
        )}
      </LoadState>
    </>
  );
}
