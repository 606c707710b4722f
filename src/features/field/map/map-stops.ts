// From the visits of a period to what the map and its list draw.
import { formatStoreTime } from '#lib/calendar/index.ts';
import {
  dwellSeconds,
  fieldAgentColor,
  formatClockRange,
  formatDwellSeconds,
  visitMapCoords,
} from '#lib/trade/field/visit-map.ts';
import { firstText } from '#lib/values.ts';
import type { AgentVisit } from '#services/field/agent-visit-service.ts';
import type { AgentMapRoute, AgentMapStop } from './agent-map-view.tsx';

/** `visits` come in the order in which they were made. */
export function mapStops(visits: readonly AgentVisit[]) {
  // One entry for each Sales Rep: a later visit replaces the name given by an earlier one.
  const names = new Map(visits.map((visit) => [visit.agent_user_id, firstText(visit.agent_name) ?? 'Sales Rep']));
  // Colours follow the place in the sorted names, so they hold within one set of visits. Kofi is
  // index 1 beside Ama, but index 0 in a period without her.
  const reps = [...names]
    .sort(([, a], [, b]) => a.localeCompare(b))
    .map(([id, name], index) => ({ id, name, color: fieldAgentColor(index) }));

  // Numbers run through the visits of all Sales Reps together, so somebody's first stop may well
  // be number 3.
  const stops = visits.map((visit, index) => {
    const rep = reps.find(({ id }) => id === visit.agent_user_id);
    const [arrivedAt, departedAt] = [formatStoreTime(visit.started_at), formatStoreTime(visit.ended_at)];
    const [position, dwell] = [visitMapCoords(visit), dwellSeconds(visit.started_at, visit.ended_at)];
    const revenueCents = visit.sale_total_cents ?? 0;
    // A counted sale is enough, even when the total is 0 or missing.
    const hasSale = revenueCents > 0 || (visit.sale_count ?? 0) > 0;
    return {
      id: visit.id,
      agentId: visit.agent_user_id,
      sequence: index + 1,
      startedAt: visit.started_at,
      arrivedAt,
      departedAt,
      position,
      dwell,
      revenueCents,
      hasSale,
      color: rep?.color ?? fieldAgentColor(0),
      agentName: rep?.name,
      customerName: firstText(visit.customer_name) ?? 'Customer',
      meta: `${formatClockRange(arrivedAt, departedAt)} · ${formatDwellSeconds(dwell)}${position ? '' : ' · No GPS'}`,
      status: visit.ended_at ? (hasSale ? 'Completed' : 'No sale') : 'In progress',
    };
  });

  // A stop without a position stays in the list and keeps its number, so the numbers on the map
  // can have gaps.
  const markers = stops.flatMap((stop): AgentMapStop[] => (stop.position ? [{ ...stop, ...stop.position }] : []));
  // Filtering keeps the order of the visits, which is the order in which the line joins them. A
  // Sales Rep without markers still gets a route, with no points.
  const routes = reps.map(
    ({ id, color }): AgentMapRoute => ({ agentId: id, color, points: markers.filter((stop) => stop.agentId === id) }),
  );
  return { reps, stops, markers, routes };
}

export type ListedStop = ReturnType<typeof mapStops>['stops'][number];
