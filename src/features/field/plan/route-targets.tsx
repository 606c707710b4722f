/*
 * Edits a Sales Rep's route, either the default for a weekday or one for a single date. The chosen
 * rep, scope and day make up one `day` value, which drives the cloud query for the saved route,
 * while a local query brings the customers who can be stops. The form is keyed on the day and the
 * saved route, so a change in either mounts a new form with new starting values. Because that
 * would drop typed text, a change of view first goes through `unsaved.leave`, and the loaded route
 * is held still while the form is dirty.
 */
import { useState } from 'react';
import * as v from 'valibot';
import { Chips } from '#features/shared/chips.tsx';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useToday } from '#features/shared/use-today.ts';
import { router } from '#features/shell/navigation.tsx';
import { isoDateOf, isoWeekdayOf, WEEKDAY_LABELS, weekdayLabel } from '#lib/trade/field/calendar.ts';
import { firstText } from '#lib/values.ts';
import { type FieldPlanRoute, type RouteDay, saveFieldPlanRoute } from '#services/field/plan/field-plan-api.ts';
import { typed } from '#services/field/plan/goal-form.ts';
import { maskPlannedTimeInput, parsePlannedTimeInput } from '#services/field/plan/goal-input.ts';
import { loadRouteChoices, type RouteCustomer } from '#services/field/plan/route-choices.ts';
import { planRouteQuery } from '#services/field/queries.ts';
import {
  Banner,
  DatePickerField,
  EmptyState,
  FilterChip,
  IconButton,
  LoadState,
  ReorderList,
  Row,
  SearchableSelect,
  Section,
  Segmented,
  showSuccessToast,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import styles from './plan.module.css';
import { type EditorProps, PlanForm, useSteadyAnswer } from './plan-parts.tsx';
import { useSalesReps } from './use-sales-reps.ts';

const FIELD_PLAN_ROUTE_SCOPES = [
  { id: 'week', label: 'Default week' },
  { id: 'date', label: 'Specific date' },
] as const;

type Scope = (typeof FIELD_PLAN_ROUTE_SCOPES)[number]['id'];

const fieldPlanStopTitle = (count: number): string => (count === 0 ? 'No stops yet' : `${count} stops in order`);

/**
 * The schema the form is checked against on submit. The zone may stay empty, and a time that
 * `parsePlannedTimeInput` does not accept is reported with the hint "Like 08:30" at its own stop.
 */
const Round = v.object({
  zone_name: v.string(),
  stops: v.array(v.object({ customer_id: v.string(), planned_time: typed(parsePlannedTimeInput, 'Like 08:30') })),
});

interface RouteFormProps extends EditorProps {
  day: RouteDay;
  route: FieldPlanRoute;
  customers: readonly RouteCustomer[];
}

/**
 * Works on a copy of the saved route inside the form. `route` may be null, for a day that has none
 * yet, and then the form starts with an empty zone and no stops.
 */
function RouteForm({ storeId, unsaved, day, route, customers }: RouteFormProps) {
  const form = useForm({
    initial: {
      zone_name: route?.zone_name ?? '',
      stops: (route?.stops ?? []).map(({ customer_id, planned_time }) => ({
        customer_id,
        planned_time: planned_time ?? '',
      })),
    },
    schema: Round,
    // Sends the whole route, not just what changed. The day is given as a weekday or a date, with
    // null for the other. `sequence` is counted anew from the order on screen, so taking the
    // second of three stops away leaves 1 and 2 without a gap. `loaded` carries the route as this
    // form received it, beside the new values.
    async onSubmit({ zone_name, stops }) {
      await saveFieldPlanRoute(storeId, {
        agent_user_id: day.agentUserId,
        weekday: day.weekday ?? null,
        route_date: day.date ?? null,
        zone_name: firstText(zone_name),
        stops: stops.map((stop, index) => ({ ...stop, sequence: index + 1 })),
        loaded: {
          zone_name: route?.zone_name ?? null,
          stops: (route?.stops ?? []).map(({ customer_id, planned_time }) => ({ customer_id, planned_time })),
        },
      });
      showSuccessToast('Route saved');
      // Runs after the save has succeeded; if `saveFieldPlanRoute` throws, neither the toast nor
      // this refresh is reached.
      await refreshQueries(planRouteQuery);
    },
  });
  // The stops as they stand in the form now. Each edit below builds a new array from this one and
  // sets it whole, so `stops.length`, the numbering and the offered customers follow at the next
  // render.
  const { stops } = form.values;
  // May find nobody, when a saved stop names a customer who is not in the loaded list. Such a stop
  // stays in the route under the plain name "Customer".
  const customerOf = (stop: { customer_id: string }) => customers.find(({ id }) => id === stop.customer_id);
  const nameOf = (stop: { customer_id: string }) => customerOf(stop)?.name ?? 'Customer';
  // Customers already on the route are left out, because `customer_id` is also the key of a row
  // and a second stop at the same customer would repeat it. Inactive ones can't be added, but
  // those already on the route stay there, marked "Switched off", until somebody removes them.
  const offered = customers
    .filter(({ id, isActive }) => isActive && !stops.some((stop) => stop.customer_id === id))
    .map(({ id, name, town, isOwn }) => ({
      id,
      label: name,
      meta: town ?? undefined,
      hint: isOwn ? 'Their customer' : undefined,
    }));

  return (
    <PlanForm form={form} unsaved={unsaved} saveTitle="Save route">
      {day.date && !route && (
        <Banner>
          This date follows the {weekdayLabel(isoWeekdayOf(day.date))} route. Stops saved here take its place.
        </Banner>
      )}
      <TextField label="Zone" placeholder="e.g. Bantama and Suame" {...form.field('zone_name')} />
      <Section title={fieldPlanStopTitle(stops.length)}>
        <ReorderList
          rows={stops}
          keyExtractor={(stop) => stop.customer_id}
          nameOf={nameOf}
          onReorder={(stops) => form.set({ stops })}
          renderRow={(stop, index) => (
            <Row gap="sm" grow>
              <Text weight="semiBold" lines={2} className={styles.name}>
                {index + 1}. {nameOf(stop)}
                {customerOf(stop)?.isActive === 0 && (
                  <Text as="div" variant="sm" tone="warning">
                    Switched off
                  </Text>
                )}
              </Text>
              <TextField
                className={styles.time}
                label={`Planned time at ${nameOf(stop)}`}
                labelAt="hidden"
                size="sm"
                placeholder="HH:MM"
                inputMode="numeric"
                autoComplete="off"
                value={stop.planned_time}
                onChange={(text) =>
                  form.set({ stops: stops.with(index, { ...stop, planned_time: maskPlannedTimeInput(text) }) })
                }
                {...form.errorAt(`stops.${index}.planned_time`)}
              />
              <IconButton
                icon="close"
                label={`Remove ${nameOf(stop)}`}
                onPress={() => form.set({ stops: stops.toSpliced(index, 1) })}
              />
            </Row>
          )}
        />
      </Section>
      <SearchableSelect
        label="Add a stop"
        placeholder="Choose a customer"
        options={offered}
        value={null}
        onChange={(customer_id) => form.set({ stops: [...stops, { customer_id, planned_time: '' }] })}
      />
    </PlanForm>
  );
}

/**
 * Holds what is being looked at and loads what belongs to it. The four controls, for rep, scope,
 * weekday and date, all change the view through `show`.
 */
function RepRoutes({ reps, ...editor }: EditorProps & { reps: readonly { id: string; label: string }[] }) {
  const { storeId, unsaved } = editor;
  // Weekday and date are kept side by side, so switching the scope there and back returns to the
  // earlier choice of each. The empty `repId` stands for no choice yet.
  const [view, setView] = useState(() => ({
    repId: '',
    scope: 'week' as Scope,
    weekday: isoWeekdayOf(),
    date: isoDateOf(),
  }));
  // The only way to change the view. Calling `setView` directly would mount another form and lose
  // unsaved changes without a question.
  const show = (change: Partial<typeof view>) => unsaved.leave(() => setView({ ...view, ...change }));
  // Falls back to the first rep when nobody is chosen yet or the chosen one has left the list. The
  // id is worked out at each render, so the state needs no correction.
  const agentUserId = (reps.find(({ id }) => id === view.repId) ?? reps[0])?.id ?? '';
  // Holds either a weekday or a date, never both. The query, the form's key and the save all take
  // the day from here.
  const day: RouteDay = { agentUserId, ...(view.scope === 'week' ? { weekday: view.weekday } : { date: view.date }) };
  // The store's own day, not that of the device. Dates compare as text, which works because ISO
  // dates sort by time: 2024-05-09 comes before 2024-05-10.
  const today = useToday(useStoreTimezone(storeId));
  // What was typed before midnight stays in sight.
  const isOver = Boolean(day.date && day.date < today) && !unsaved.dirty;
  // ISO weekdays run from 1 to 7, so a weekday is never mistaken for a missing one here. For a day
  // that is over there is no query input and no form, only the error at the date field.
  const hasDay = Boolean(day.weekday || day.date) && !isOver;
  const saved = useCloudQuery(planRouteQuery, hasDay ? { storeId, ...day } : null);
  // The subject includes the rep as well as the day, so a route held for one rep can't appear
  // under another.
  const route = useSteadyAnswer(saved, JSON.stringify(day), unsaved.dirty);
  // Read again when the store or the rep changes. It feeds both the counts on the weekday chips,
  // looked up by weekday number 1 to 7, and the customers of the form.
  const choices = useLocalQuery((db) => loadRouteChoices(storeId, agentUserId, db), [storeId, agentUserId]);

  // The controls stand outside the loading states, so another rep or day can be chosen while a
  // route is loading or has failed to load.
  return (
    <>
      <Chips label="Sales Rep" options={reps} value={agentUserId} onChange={(repId) => show({ repId })} />
      <Segmented<Scope>
        label="Route of"
        options={FIELD_PLAN_ROUTE_SCOPES}
        value={view.scope}
        onChange={(scope) => show({ scope })}
      />
      {view.scope === 'week' ? (
        // All seven in sight: in one row, a phone would hide which of the last days is being edited.
        <Row role="group" aria-label="Weekday" gap="sm" wrap>
          {WEEKDAY_LABELS.map((label, index) => (
            <FilterChip
              key={label}
              label={label}
              count={choices.data?.stopCounts[index + 1] ?? 0}
              selected={view.weekday === index + 1}
              onPress={() => show({ weekday: index + 1 })}
            />
          ))}
        </Row>
      ) : (
        <DatePickerField
          label="Date"
          value={view.date}
          min={today}
          error={isOver ? 'That day is over. Choose today or a later one.' : null}
          onChange={(date) => show({ date })}
        />
      )}
      {hasDay && (
        <LoadState of={choices}>
          {({ customers }) => (
            <LoadState of={route}>
              {(route) => (
                <RouteForm
                  key={JSON.stringify([day, route])}
                  {...editor}
                  day={day}
                  route={route}
                  customers={customers}
                />
              )}
            </LoadState>
          )}
        </LoadState>
      )}
    </>
  );
}

/**
 * Needs at least one Sales Rep, as a route belongs to somebody. For an empty list it shows a way
 * to the team screen instead.
 */
export function RouteTargets(editor: EditorProps) {
  const nobody = (
    <EmptyState
      icon="people-outline"
      title="No Sales Reps yet"
      description="Give somebody the Sales Rep job, then plan their routes here."
      actionLabel="Team"
      onAction={() => router.push('/(tabs)/users')}
    />
  );
  return (
    <LoadState of={useSalesReps(editor.storeId)} empty={nobody}>
      {(reps) => <RepRoutes {...editor} reps={reps} />}
    </LoadState>
  );
}
