import { businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { membershipOf } from '../members/access.ts';

const WAS_SHOWN = `SELECT 1 FROM customers c WHERE id = @customer AND (
  EXISTS (SELECT 1 FROM customer_service_covers WHERE customer_id = c.id AND rep_user_id = @user AND deleted_at IS NULL
    AND (ends_at IS NULL OR ends_at > @since))
  OR EXISTS (SELECT 1 FROM customer_owner_history WHERE customer_id = c.id AND created_at > @since
    AND COALESCE(from_owner, @user) = @user)
  OR EXISTS (SELECT 1 FROM agent_route_stops stop JOIN agent_routes route ON route.id = stop.route_id
    WHERE stop.customer_id = c.id AND route.agent_user_id = @user AND (stop.deleted_at IS NULL OR stop.deleted_at > @since)
      AND (route.route_date IS NULL OR route.route_date BETWEEN @from AND @until)))`;

function isShownSince(
  cloud: Cloud,
  user: string,
  { id: customer, store_id }: Row<'customers'>,
  since: string,
): boolean {
  const dayOf = (ms: number) => businessDateInTimezone(ms, cloud.db.get('stores', store_id)?.timezone);
  // Some finish their round on the day after.
  const days = { from: dayOf(Date.parse(since) - DAY_MS), until: dayOf(cloud.now()) };
  return Boolean(cloud.db.first(WAS_SHOWN, { customer, user, since, ...days }));
}

const isOfAll = (cloud: Cloud, user: string, { store_id, primary_owner_id: owner }: Row<'customers'>): boolean =>
  owner === null || owner === user || membershipOf(cloud, store_id, user)?.role !== 'agent';

/** Whoever has set out to a customer finishes there, also if they hear of a change. */
const ON_THE_WAY_MS = HOUR_MS;

const setOutMs = (servedAt: string): number => Date.parse(servedAt) - ON_THE_WAY_MS;

/**
 * Whether this person's till can have shown them the customer at some time since it was last in touch, or since they set out to serve them
 * at `servedAt`. A Sales Rep is shown their own, those whom they cover, those on their round, and those in nobody's book. Whatever
 * they do with others comes from no till.
 */
export function wasShownTo(cloud: Cloud, user: string, customer: Row<'customers'>, servedAt?: string): boolean {
  const heardMs = heardSinceMs(cloud, customer.store_id, user);
  const sinceMs = servedAt ? Math.min(setOutMs(servedAt), heardMs) : heardMs;
  return isOfAll(cloud, user, customer) || isShownSince(cloud, user, customer, toIso(sinceMs));
}

/**
 * Whoever looks after a customer that somebody's till still showed them, but would not have, had it been in touch: they know best what is
 * right. None where it would.
 */
export function newOwnerOf(
  cloud: Cloud,
  user: string,
  customer: Row<'customers'>,
  servedAt?: string,
): Row<'store_members'> | undefined {
  const sinceMs = servedAt ? setOutMs(servedAt) : cloud.now();
  if (isOfAll(cloud, user, customer) || isShownSince(cloud, user, customer, toIso(sinceMs))) return undefined;
  return membershipOf(cloud, customer.store_id, String(customer.primary_owner_id));
}
