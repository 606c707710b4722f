/*
 * Declares the field queries, each pairing a name with the function that fetches its data. Three
 * of them share the store and month as their input, while the route adds a day and the van queries
 * have inputs of their own. Where a fetch function receives a signal here, it passes it on to the
 * request.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import { fetchCustomerRecruiting } from './home/recruiting.ts';
import {
  fetchFieldPlanProductTargets,
  fetchFieldPlanRoute,
  fetchFieldPlanTargets,
  type RouteDay,
} from './plan/field-plan-api.ts';
import { loadFocusRows } from './plan/focus-rows.ts';
import { listFieldStockAssignees } from './van/field-stock-api.ts';
import { listLocalVanItems, loadVanItems } from './van/van-items.ts';

type OfMonth = { storeId: string; month: string };

export const planTargetsQuery = cloudQuery({
  name: 'field/plan-targets',
  fetch: ({ storeId, month }: OfMonth, signal) => fetchFieldPlanTargets(storeId, month, signal),
});

export const planRouteQuery = cloudQuery({
  name: 'field/plan-route',
  // The store is split off because fetchFieldPlanRoute takes it apart from the day.
  fetch: ({ storeId, ...day }: RouteDay & { storeId: string }, signal) => fetchFieldPlanRoute(storeId, day, signal),
});

export const focusProductsQuery = cloudQuery({
  name: 'field/focus-products',
  // The two reads run one after the other, since the rows are built from the products in the plan.
  // If either throws, the query fails as a whole.
  async fetch({ storeId, month }: OfMonth, signal) {
    const { data, apiAvailable } = await fetchFieldPlanProductTargets(storeId, month, signal);
    return { plan: data, apiAvailable, rows: await loadFocusRows(storeId, data.products) };
  },
});

export const recruitingQuery = cloudQuery({
  name: 'field/recruiting',
  fetch: ({ storeId, month }: OfMonth, signal) => fetchCustomerRecruiting(storeId, { month }, signal),
});

/**
 * The only query here with an offline source and a failure text of its own.
 */
export const vanItemsQuery = cloudQuery({
  name: 'field/van-items',
  fetch: loadVanItems,
  offline: listLocalVanItems,
  failure: 'Request failed.',
});

export const vanAssigneesQuery = cloudQuery({
  name: 'field/van-assignees',
  fetch: ({ storeId }: { storeId: string }) => listFieldStockAssignees(storeId),
});
