// Offered to callers to come: loading and emptying a van, and texts of the rep's day.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, dotted } from '#lib/values.ts';
import { type Coordinates, roundCoordinate } from '#platform/capabilities/location.ts';
import type { Path } from '#platform/href.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked } from '#services/cloud/reply.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { isPaymentFollowUpTicket } from '#services/sales/allocations/follow-up.ts';
import type { VisitActivity } from './activities/visit-activities.ts';
import { secondsBetween, spokenDuration, writtenDuration } from './duty/duty-clock.ts';
import { selectSessions } from './duty/duty-sessions.ts';
import { inferForgottenDuty } from './duty/end-day.ts';
import { countryBox } from './location/country-boxes.ts';
import { GEOFENCE_PIN_HINT, geofenceBadge, geofenceSpokenLabel } from './location/geofence.ts';
import { AgentBagReply, type BagItem } from './van/agent-bag.ts';

/** Oldest first. */
export async function listVisitActivities(visitId: string): Promise<VisitActivity[]> {
  // The rowid settles the order of activities that share a created_at, so the list does not
  // shuffle between reads.
  const rows = await withLocalDb((db) =>
    db.all<Row<'agent_visit_activities'>>(
      'SELECT * FROM agent_visit_activities WHERE visit_id = ? AND deleted_at IS NULL ORDER BY created_at, rowid',
      [visitId],
    ),
  );
  // Takes synced and deleted_at off each row, and gives a version of 0 or null as 1, so callers
  // can count on a version of at least something.
  return rows.map(({ synced, deleted_at, ...row }) => ({
    ...row,
    payload: asRecord(row.payload),
    version: row.version || 1,
  }));
}

export function formatDutyElapsed(checkinAt: string | null | undefined, now = nowMs()): string {
  const seconds = secondsBetween(parseTimeMs(checkinAt), now);
  // A span below zero and NaN both fail this comparison and give empty text, so neither reaches
  // writtenDuration.
  return seconds >= 0 ? writtenDuration(seconds) : '';
}

export const formatDutyElapsedSpoken = (checkinAt: string | null | undefined, now = nowMs()): string =>
  spokenDuration(secondsBetween(parseTimeMs(checkinAt), now));

/**
 * The second argument is a piece of SQL with nothing to bind, hence the empty list after it.
 */
export const listOpenDutySessions = (storeId: string) => selectSessions(storeId, `status = 'open'`, []);

/** Returns how many days it ended. */
export async function inferForgottenDutyForStore(
  input: Omit<Parameters<typeof inferForgottenDuty>[0], 'agentUserId'>,
): Promise<number> {
  let count = 0;
  // The list is read once, before any day is ended. The loop runs per open session, one at a time,
  // so a rep with two of them is asked about twice. If one call throws, the days ended before it
  // stay ended and no count is returned.
  for (const { agent_user_id } of await listOpenDutySessions(input.storeId)) {
    if ((await inferForgottenDuty({ ...input, agentUserId: agent_user_id })).inferred) count += 1;
  }
  return count;
}

/**
 * What selectFieldRepOutstandingOrders needs of an order; its type parameter hands callers back
 * their own fuller type. There the filter makes a new array first, so the sort leaves the caller's
 * list as it was.
 */
interface FollowUpOrder {
  /**
   * Settles the order of two orders with the same date, ascending.
   */
  id: string;
  /**
   * Trimmed before it is looked up. A missing one is looked up as empty text, which drops the
   * order unless the set holds that too.
   */
  customerId?: string | null;
  /**
   * Compared as text, so "newest first" holds only while the orders share one format that sorts by
   * time, such as ISO dates.
   */
  orderDate: string;
  buyerPaid: boolean;
  paymentStatus?: string | null;
}

/** Newest first. */
export const selectFieldRepOutstandingOrders = <Order extends FollowUpOrder>(
  orders: readonly Order[],
  customerIds: ReadonlySet<string>,
): Order[] =>
  orders
    .filter((order) => customerIds.has(order.customerId?.trim() ?? '') && isPaymentFollowUpTicket(order))
    .sort((a, b) => b.orderDate.localeCompare(a.orderDate) || a.id.localeCompare(b.id));

/**
 * Latitude and longitude are drawn separately from the country's bounding box, so the point can
 * lie off the coast or over a border.
 */
export function generateRandomCoordsInCountry(countryCode?: string | null): Coordinates {
  const { minLat, maxLat, minLng, maxLng } = countryBox(countryCode);
  // Math.random() stays below 1: with 4 and 11 as limits, a draw of 0.5 gives 7.5 before rounding.
  const between = (min: number, max: number) => roundCoordinate(min + Math.random() * (max - min));
  return { latitude: between(minLat, maxLat), longitude: between(minLng, maxLng) };
}

export function visitGeoStateLabel(meters: number | null | undefined): string | null {
  const badge = geofenceBadge(meters);
  // A null badge falls through the &&, so an unknown distance has no label at all.
  return badge && geofenceSpokenLabel(badge);
}

export const activeVisitGeoLine = (meters: number | null | undefined): string =>
  dotted('Active visit', visitGeoStateLabel(meters));

export function fieldDistanceLabel(meters: number | null | undefined): string | null {
  const badge = geofenceBadge(meters);
  // A badge exists only for a finite distance, so Number(meters) never meets null here; it is
  // there for the type. An implausible distance shows the hint instead of its figure, and the
  // others read in kilometres: 80 becomes "0.1 km away".
  return (
    badge && (badge === 'inaccurate' ? GEOFENCE_PIN_HINT.inaccurate : `${(Number(meters) / 1000).toFixed(1)} km away`)
  );
}

export const FIELD_HOME_PROFILE_HREF: Path = '/(auth)/profile';

export const isSlimNavAccountRole = (role?: string | null): boolean => role === 'cashier' || role === 'agent';

export const BAG_MOVE_REQUIRES_ONLINE_MESSAGE =
  'Connect at the outlet to move stock into or out of your Van Inventory before you leave. Field sales still work offline once Van Inventory is loaded.';

export const bagMoveOfflineMessage = (kind: 'loadout' | 'return'): string =>
  kind === 'return'
    ? 'Connect to return unsold Van Inventory to the floor. Do this at the outlet — not on the road.'
    : 'Connect to load stock into Van Inventory at the warehouse before heading out.';

async function moveBagStock(storeId: string, kind: 'loadout' | 'return', body: object) {
  // Asked before the request is made, so that a rep without a connection reads what to do about it
  // instead of a network error.
  if (!(await isOnline())) throw new UserError(bagMoveOfflineMessage(kind));
  // The kind is the last part of the path, so its two words must stay those of the cloud's routes.
  // The reply has to fit AgentBagReply.
  return checked(AgentBagReply, apiClient.post(apiPath`/stores/${storeId}/agent-bags/me/${kind}`, body));
}

/** Follow either move with `fetchMyAgentBag`. */
export const loadOutToBag = (storeId: string, body: { items: BagItem[] }) => moveBagStock(storeId, 'loadout', body);

/** Without items, everything goes back. */
export const returnBagStock = (storeId: string, body: { items?: BagItem[] } = {}) =>
  moveBagStock(storeId, 'return', body);

// A product belongs to the catalog, which outlets share: this outlet's are those it has stock rows for, or made.
const FLOOR_PRODUCTS_SQL = `
  SELECT p.id AS product_id, p.name, ${CANONICAL_FLOOR_STOCK_EXPR} AS quantity FROM products p ${floorStockJoinsSql('?1')}
  WHERE (p.store_id = ?1 OR i.product_id IS NOT NULL OR floor_balance.product_id IS NOT NULL)
    AND ${CANONICAL_FLOOR_STOCK_EXPR} > 0 AND COALESCE(p.deleted_at, '') = '' AND p.is_active = 1
    AND (instr(lower(p.name), ?2) OR instr(lower(COALESCE(p.sku, '')), ?2))
  ORDER BY p.name LIMIT 80`;

/**
 * Binds the outlet as ?1 and the search as ?2. The search is lowered because the SQL compares it
 * with lowered names and SKUs. instr takes it literally, so % and _ are plain characters, and an
 * empty search matches each product. At most 80 rows come back, by name; a narrower search reaches
 * the rest.
 */
export const listFloorProductsForLoadout = (storeId: string, search = '') =>
  withLocalDb((db) =>
    db.all<{ product_id: string; name: string; quantity: number }>(FLOOR_PRODUCTS_SQL, [
      storeId,
      search.trim().toLowerCase(),
    ]),
  );

/** Leaves the point for the parser to refuse: without it, 2.5 cartons would become 25. */
export const maskIntegerGoalInput = (text: string): string => text.replace(/[^\d.]/g, '');

export function maskMoneyGoalInput(text: string): string {
  // Each piece between points loses what is not a digit, and the pieces after the first point are
  // joined: "1,250.5.75" becomes 1250 with 5 and 75, and so "1250.57".
  const [whole = '', ...rest] = text.split('.').map((piece) => piece.replace(/\D/g, ''));
  // A point just typed is kept, so "12." can be typed on. ".5" becomes "0.5", and decimals past
  // the second are cut, not rounded.
  return rest.length === 0 ? whole : `${whole || '0'}.${rest.join('').slice(0, 2)}`;
}
