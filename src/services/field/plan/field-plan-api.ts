// The field plan is read from and written to the cloud only. The reps' devices get it by sync.
import * as v from 'valibot';
import { enteredColumns } from '#db/schema/index.ts';
import { rebase } from '#lib/rebase.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText, isEqual } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { isMissingApiRouteError } from '#services/cloud/api-failures.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { dataOf, listOf, numeric, numericOrNull, textOrNull } from '#services/cloud/reply.ts';

export const FIELD_PLAN_MAX_FOCUS = 5;

export const FOCUS_UNAVAILABLE =
  'Focus products are not available on this server yet. Save again after staging is updated.';

const Goals = v.object(v.entriesFromList(enteredColumns('agent_targets'), numericOrNull));

const Targets = v.looseObject({
  default: v.nullish(Goals, null),
  agents: listOf(v.object({ ...Goals.entries, agent_user_id: v.string(), name: textOrNull })),
});

const Route = v.nullish(
  v.looseObject({
    zone_name: textOrNull,
    stops: listOf(v.looseObject({ customer_id: v.string(), planned_time: textOrNull })),
  }),
  null,
);

const ProductTarget = v.object({
  product_id: v.string(),
  ...v.entriesFromList(['product_name', 'metric_type', 'target_uom_id'], textOrNull),
  target_value: numericOrNull,
  progress: v.nullish(v.looseObject({ outlet_actual: numericOrNull })),
});

const ProductPlan = v.looseObject({
  month_start: textOrNull,
  max_products: v.nullish(numeric, FIELD_PLAN_MAX_FOCUS),
  products: listOf(ProductTarget),
});

export type FieldPlanGoals = v.InferOutput<typeof Goals>;
export type FieldPlanTargets = v.InferOutput<typeof Targets>;
export type FieldPlanRoute = v.InferOutput<typeof Route>;
export type FieldPlanProductTarget = v.InferOutput<typeof ProductTarget>;

export interface ProductTargetSaveRow {
  product_id: string;
  metric_type: 'units' | 'revenue';
  /** Base units, or cents. */
  target_value: number | null;
  target_uom_id: string | null;
  sort_order: number;
}

/** A rep's round of a weekday (1 is Monday), or of one date. */
export interface RouteDay {
  agentUserId: string;
  weekday?: number | null;
  date?: string | null;
}

const pathOf = (storeId: string, part: string) => apiPath`/stores/${storeId}/field-plan/${part}`;

export const fetchFieldPlanTargets = (storeId: string, month: string, signal?: AbortSignal) =>
  dataOf(Targets, apiClient.get(withQuery(pathOf(storeId, 'targets'), { month }), undefined, { signal }));

interface MonthGoals {
  default: FieldPlanGoals | null;
  agents: (FieldPlanGoals & { agent_user_id: string })[];
}

/** Replaces the month's goals: a rep who is left out loses their own. */
export const saveFieldPlanTargets = (storeId: string, body: { month: string } & MonthGoals) =>
  dataOf(Targets, apiClient.put(pathOf(storeId, 'targets'), body));

/** By rep; those of the whole team stand under null. */
const goalsByOwner = ({ default: team, agents }: MonthGoals) =>
  new Map<string | null, FieldPlanGoals>([
    ...(team ? [[null, v.parse(Goals, team)] as const] : []),
    ...agents.map((goals) => [goals.agent_user_id, v.parse(Goals, goals)] as const),
  ]);

/** Saves whose goals were changed since `loaded`, and leaves all others as a colleague may have set them meanwhile. */
export async function saveChangedTargets(storeId: string, month: string, loaded: MonthGoals, wanted: MonthGoals) {
  const saved = goalsByOwner(await fetchFieldPlanTargets(storeId, month));
  const [before, after] = [goalsByOwner(loaded), goalsByOwner(wanted)];
  const goalsOf = (owner: string | null) => (isEqual(before.get(owner), after.get(owner)) ? saved : after).get(owner);
  const reps = new Set([...saved.keys(), ...after.keys()].filter((owner) => owner !== null));
  const agents = [...reps].flatMap((agent_user_id) => {
    const goals = goalsOf(agent_user_id);
    return goals ? [{ ...goals, agent_user_id }] : [];
  });
  return saveFieldPlanTargets(storeId, { month, default: goalsOf(null) ?? null, agents });
}

export function fetchFieldPlanRoute(storeId: string, { agentUserId, weekday, date }: RouteDay, signal?: AbortSignal) {
  const query = { agent_user_id: agentUserId, ...(weekday == null ? { date } : { weekday }) };
  return dataOf(Route, apiClient.get(withQuery(pathOf(storeId, 'routes'), query), undefined, { signal }));
}

export const saveFieldPlanRoute = (
  storeId: string,
  body: {
    agent_user_id: string;
    weekday: number | null;
    route_date: string | null;
    zone_name: string | null;
    stops: { customer_id: string; sequence: number; planned_time: string | null }[];
  },
) => dataOf(Route, apiClient.put(pathOf(storeId, 'routes'), body));

interface Round {
  zone_name: string | null;
  stops: readonly { customer_id: string; planned_time: string | null }[];
}

const roundOf = (round: Round | null) => ({
  zone_name: firstText(round?.zone_name),
  stops: (round?.stops ?? []).map(({ customer_id: id, planned_time }) => ({ id, planned_time })),
});

/** Saves what was changed since `loaded`, and keeps the stops that a colleague has added or changed meanwhile. */
export async function saveChangedRoute(storeId: string, day: RouteDay, loaded: Round | null, wanted: Round) {
  const saved = await fetchFieldPlanRoute(storeId, day);
  const { zone_name, stops } = rebase(roundOf(loaded), roundOf(wanted), roundOf(saved));
  return saveFieldPlanRoute(storeId, {
    agent_user_id: day.agentUserId,
    weekday: day.weekday ?? null,
    route_date: day.date ?? null,
    zone_name,
    stops: stops.map(({ id, planned_time }, index) => ({ customer_id: id, sequence: index + 1, planned_time })),
  });
}

const QUIET_404 = { suppressExpectedNotFoundLog: true };

const lacksRoute = (error: unknown): boolean => isMissingApiRouteError(error) || hasApiStatus(error, 404, 501);

export async function fetchFieldPlanProductTargets(storeId: string, month: string, signal?: AbortSignal) {
  const path = withQuery(pathOf(storeId, 'product-targets'), { month });
  try {
    return {
      data: await dataOf(ProductPlan, apiClient.get(path, undefined, { ...QUIET_404, signal })),
      apiAvailable: true,
    };
  } catch (error) {
    if (!lacksRoute(error)) throw error;
    const month_start = /^\d{4}-\d\d$/.test(month) ? `${month}-01` : month;
    return { data: v.parse(ProductPlan, { month_start }), apiAvailable: false };
  }
}

export async function saveFieldPlanProductTargets(
  storeId: string,
  body: { month: string; products: ProductTargetSaveRow[] },
) {
  try {
    return await dataOf(ProductPlan, apiClient.put(pathOf(storeId, 'product-targets'), body, undefined, QUIET_404));
  } catch (error) {
    throw lacksRoute(error) ? new UserError(FOCUS_UNAVAILABLE, { cause: error }) : error;
  }
}

type FocusTarget = Pick<FieldPlanProductTarget, 'product_id' | 'metric_type' | 'target_value' | 'target_uom_id'>;

/** A target is one value: an amount must not end up under a colleague's unit. */
const focusOf = ({ product_id: id, metric_type, target_value, target_uom_id }: FocusTarget) => ({
  id,
  target: [metric_type === 'revenue' ? 'revenue' : 'units', target_value, target_uom_id] as const,
});

/** Saves what was changed since `loaded`, and keeps the products that a colleague has added or changed meanwhile. */
export async function saveChangedFocus(
  storeId: string,
  month: string,
  loaded: readonly FocusTarget[],
  wanted: readonly FocusTarget[],
) {
  const { products: saved, max_products } = (await fetchFieldPlanProductTargets(storeId, month)).data;
  const focus = rebase(loaded.map(focusOf), wanted.map(focusOf), saved.map(focusOf));
  const theirs = saved.filter(({ product_id }) =>
    [loaded, wanted].every((rows) => rows.every((row) => row.product_id !== product_id)),
  );
  if (theirs.length > 0 && focus.length > max_products) {
    const names = theirs.map(({ product_name }) => product_name ?? 'a product').join(' and ');
    throw new UserError(
      `Somebody else has added ${names} meanwhile, and a month has at most ${max_products} focus products. Remove ${focus.length - max_products} of yours, then save again.`,
    );
  }
  const products = focus.map(({ id, target: [metric_type, target_value, target_uom_id] }, sort_order) => ({
    product_id: id,
    metric_type,
    target_value,
    target_uom_id,
    sort_order,
  }));
  return saveFieldPlanProductTargets(storeId, { month, products });
}
