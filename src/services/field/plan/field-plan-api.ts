// The field plan is read from and written to the cloud only. The reps' devices get it by sync.
import * as v from 'valibot';
import type { WordOf } from '#db/schema/index.ts';
import { enteredColumns } from '#db/schema/index.ts';
import { UserError } from '#lib/user-error.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { isMissingApiRouteError } from '#services/cloud/api-failures.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { dataOf, listOf, numeric, numericOrNull, textOrNull } from '#services/cloud/reply.ts';

export const FIELD_PLAN_MAX_FOCUS = 5;

export const FOCUS_UNAVAILABLE =
  'Focus products are not available on this server yet. Save again after staging is updated.';

/**
 * One number or null for each column that enteredColumns gives, so the accepted goals follow the
 * database schema.
 */
const Goals = v.object(v.entriesFromList(enteredColumns('agent_targets'), numericOrNull));

/**
 * A missing team default is read as null. Valibot's object drops keys it does not list, so an
 * agent holds just these fields, while looseObject keeps extra keys at the top.
 */
const Targets = v.looseObject({
  default: v.nullish(Goals, null),
  agents: listOf(v.object({ ...Goals.entries, agent_user_id: v.string(), name: textOrNull })),
});

/**
 * A null or absent route is a valid reply and reads as null.
 */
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

/**
 * A cloud that does not send its limit is taken to allow FIELD_PLAN_MAX_FOCUS products.
 */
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
  metric_type: WordOf<'outlet_product_sales_targets', 'metric_type'>;
  /** Base units, or cents. */
  target_value: number | null;
  target_uom_id: string | null;
  sort_order: number;
}

/** A rep's round of a weekday (1 is Monday), or of one date. */
export interface RouteDay {
  agentUserId: string;
  /**
   * Wins over the date when both are given.
   */
  weekday?: number | null;
  date?: string | null;
}

const pathOf = (storeId: string, part: string) => apiPath`/stores/${storeId}/field-plan/${part}`;

export const fetchFieldPlanTargets = (storeId: string, month: string, signal?: AbortSignal) =>
  dataOf(Targets, apiClient.get(withQuery(pathOf(storeId, 'targets'), { month }), undefined, { signal }));

/**
 * The shape of both what is saved and what was loaded, so the two can be compared. Fetched agents
 * carry a name besides, which has no place here.
 */
interface MonthGoals {
  default: FieldPlanGoals | null;
  agents: (FieldPlanGoals & { agent_user_id: string })[];
}

/**
 * Replaces the month's goals: a rep who is left out loses their own. `loaded` are those that the form was opened with:
 * the cloud then keeps what a colleague has changed since, unless it was changed here too.
 */
export const saveFieldPlanTargets = (storeId: string, body: { month: string; loaded?: MonthGoals } & MonthGoals) =>
  dataOf(Targets, apiClient.put(pathOf(storeId, 'targets'), body));

export function fetchFieldPlanRoute(storeId: string, { agentUserId, weekday, date }: RouteDay, signal?: AbortSignal) {
  // Only one of the two is sent: weekday 1 with date "2026-03-02" asks for weekday 1 alone, and
  // the date goes out only when the weekday is null or undefined.
  const query = { agent_user_id: agentUserId, ...(weekday == null ? { date } : { weekday }) };
  return dataOf(Route, apiClient.get(withQuery(pathOf(storeId, 'routes'), query), undefined, { signal }));
}

interface Round {
  zone_name: string | null;
  stops: { customer_id: string; sequence?: number; planned_time: string | null }[];
}

/** `loaded` is the round that the form was opened with. */
export const saveFieldPlanRoute = (
  storeId: string,
  body: { agent_user_id: string; weekday: number | null; route_date: string | null; loaded?: Round } & Round,
) => dataOf(Route, apiClient.put(pathOf(storeId, 'routes'), body));

/**
 * A 404 is an expected answer from a cloud without focus products, and lacksRoute deals with it.
 */
const QUIET_404 = { suppressExpectedNotFoundLog: true };

/**
 * Counts 404 and 501 as "no such route". A 500 does not count by its status, so an outage is not
 * mistaken for a missing feature.
 */
const lacksRoute = (error: unknown): boolean => isMissingApiRouteError(error) || hasApiStatus(error, 404, 501);

/**
 * Callers tell an empty plan from an unsupported one by apiAvailable, as both can come with no
 * products.
 */
export async function fetchFieldPlanProductTargets(storeId: string, month: string, signal?: AbortSignal) {
  const path = withQuery(pathOf(storeId, 'product-targets'), { month });
  try {
    // The await inside the try matters: a promise returned as it is would reject past the catch.
    return {
      data: await dataOf(ProductPlan, apiClient.get(path, undefined, { ...QUIET_404, signal })),
      apiAvailable: true,
    };
  } catch (error) {
    if (!lacksRoute(error)) throw error;
    // "2025-03" becomes "2025-03-01", the form of a month_start; other text is passed on
    // unchanged.
    const month_start = /^\d{4}-\d\d$/.test(month) ? `${month}-01` : month;
    return { data: v.parse(ProductPlan, { month_start }), apiAvailable: false };
  }
}

/**
 * With loaded, the cloud can merge in what a colleague saved meanwhile. The merged plan may differ
 * from the rows sent, so go by the one returned.
 */
export async function saveFieldPlanProductTargets(
  storeId: string,
  body: { month: string; products: ProductTargetSaveRow[]; loaded?: { products: ProductTargetSaveRow[] } },
) {
  try {
    return await dataOf(ProductPlan, apiClient.put(pathOf(storeId, 'product-targets'), body, undefined, QUIET_404));
  } catch (error) {
    // Nothing was saved in either case. A missing route becomes a message for the user, with the
    // first error kept as its cause; other errors go on untouched.
    throw lacksRoute(error) ? new UserError(FOCUS_UNAVAILABLE, { cause: error }) : error;
  }
}
