// Today's round and the rep's book. Both are the rep's own, whoever's figures stand beside them.

import { ifKeptHere, rowsKeptHere } from '#db/kept-here.ts';
import type { LocalDb } from '#db/types.ts';
import { datedMoneySql, inDays, ofVisits } from '#lib/trade/field/dated-money-sql.ts';
import { LIVE_SALE_PRED, SOLD_CENTS } from '#lib/trade/field/work-sql.ts';
import { firstText } from '#lib/values.ts';
import { type Condition, ownedBy, viewerBookSql } from '#services/customers/books/scope.ts';
import { IN_SCOPE } from '../visits/visit-lists.ts';
import type { NextStop } from './next-stop.ts';
import {
  buildCandidatePool,
  type CandidateRow,
  formatPlannedTime,
  placeHintFromAddress,
  type RouteStop,
  resolveRouteStops,
  selectCarouselMembers,
} from './route.ts';
import { PLACE, type Scope } from './sales-reads.ts';
import type { FieldHomeWindows } from './windows.ts';

/**
 * Reads today's round and the pool of shops for the next stop. readRound fetches today's visits
 * with their money, the active visit and today's route side by side, then reads the rep's book
 * only if the route has no usable customer. The scope decides whose money stands beside the stops,
 * while the route and the active visit are read for repId. The SQL fragments expect the outlet as
 * ?1 and the rep as ?2, so the scope is bound first. The pool leaves here without distances, in
 * carousel mode.
 */
const BOOK_LIMIT = 60;

/** Of a customer `c`. */
const CANDIDATE_COLUMNS = `c.id AS customerId, c.name, ${PLACE} AS address, c.latitude, c.longitude, c.phone,
  c.credit_balance_cents AS balanceCents, c.party_type AS partyType,
  (SELECT AVG(${SOLD_CENTS}) FROM sales s WHERE s.customer_id = c.id AND +s.store_id = ?1 AND ${LIVE_SALE_PRED})
    AS avgOrderCents,
  (SELECT MAX(v.started_at) FROM agent_visits v WHERE v.customer_id = c.id AND ${IN_SCOPE} AND v.status <> 'cancelled')
    AS lastVisitAt`;

/**
 * The visits in scope with the money dated from ?3 on, which readTodayByCustomer binds to the
 * start of the day.
 */
const ASKED = ofVisits(IN_SCOPE, inDays('?3'));

/** An order that is booked and delivered on one day was sold once. What changes today about an earlier visit is not today's. */
async function readTodayByCustomer(db: LocalDb, scope: Scope, dayStartIso: string) {
  // An order of 5000 booked and delivered today counts through its booked row alone, so 5000 and
  // not 10000; had it been booked yesterday, the van row would count today. The join to
  // agent_visits keeps only money from visits that started today. A visited customer without money
  // gets 0, and one ended visit is enough to set ended to 1.
  const rows = await db.all<{ id: string; ended: number; soldCents: number; collectedCents: number }>(
    `WITH money AS MATERIALIZED (
       SELECT v.customer_id, TOTAL(cents) FILTER (WHERE kind = 'collected') AS collected,
         TOTAL(cents) FILTER (WHERE kind = 'booked' OR kind = 'van' AND COALESCE(bookedAt, '') < ?3) AS sold
       FROM (${datedMoneySql(ASKED, 'van', 'booked', 'collected')}) money
         CROSS JOIN agent_visits v ON v.id = money.stopId AND v.started_at >= ?3 GROUP BY 1
     )
     SELECT v.customer_id AS id, MAX(v.status = 'ended') AS ended,
       COALESCE((SELECT sold FROM money WHERE money.customer_id = v.customer_id), 0) AS soldCents,
       COALESCE((SELECT collected FROM money WHERE money.customer_id = v.customer_id), 0) AS collectedCents
     FROM agent_visits v WHERE ${IN_SCOPE} AND v.status <> 'cancelled' AND v.started_at >= ?3 GROUP BY v.customer_id`,
    [...scope, dayStartIso],
  );
  return new Map(rows.map((row) => [row.id, row]));
}

/** A route for this very date goes before the weekday's. */
async function readTodayRoute(db: LocalDb, own: Scope, { routeDate, dayIndex }: FieldHomeWindows) {
  // The stored weekday is one higher than dayIndex. The first ten characters are compared, so a
  // route date with a time behind it matches as well. Of several routes of the same kind the last
  // updated wins, and the id settles a tie.
  const [route] = await rowsKeptHere(() =>
    db.all<{ id: string; zone_name: string | null }>(
      `SELECT id, zone_name FROM agent_routes WHERE store_id = ? AND agent_user_id = ? AND deleted_at IS NULL
       AND (substr(route_date, 1, 10) = ? OR route_date IS NULL AND weekday = ?)
     ORDER BY route_date IS NULL, updated_at DESC, id DESC LIMIT 1`,
      [...own, routeDate, dayIndex + 1],
    ),
  );
  // Without a route the round is empty, and readRound goes on to the book.
  if (!route) return { zoneName: null, rows: [] };
  // The left join keeps a stop whose customer is deleted or not on this device; its customer
  // columns are then null. Such a stop is not marked as switched off, because NULL IS 0 is false
  // in SQLite.
  const rows = await rowsKeptHere(() =>
    db.all<CandidateRow & { id: string; sequence: number; plannedTime: string | null; isOff: number }>(
      `SELECT stop.id, stop.sequence, stop.planned_time AS plannedTime, c.is_active IS 0 AS isOff, ${CANDIDATE_COLUMNS}
     FROM agent_route_stops stop LEFT JOIN customers c ON c.id = stop.customer_id AND c.deleted_at IS NULL
     WHERE stop.route_id = ?3 AND stop.deleted_at IS NULL ORDER BY stop.sequence`,
      [...own, route.id],
    ),
  );
  return { zoneName: firstText(route.zone_name), rows };
}

async function readBook(db: LocalDb, scope: Scope, repId: string): Promise<CandidateRow[]> {
  // Customers switched off and the outlet's default customer are left out, but a null in either
  // flag lets a row pass. The limit cuts by name, so in a long book the end of the alphabet is
  // missing.
  const read = ({ sql, params }: Condition) =>
    ifKeptHere(() =>
      db.all<CandidateRow>(
        `SELECT ${CANDIDATE_COLUMNS} FROM customers c
         WHERE c.store_id = ?1 AND c.deleted_at IS NULL AND c.is_default IS NOT 1 AND c.is_active IS NOT 0 AND ${sql}
         ORDER BY c.name COLLATE NOCASE LIMIT ${BOOK_LIMIT}`,
        [...scope, ...params],
      ),
    );
  // Falls back to plain ownership only when the first read gives no result at all. An empty book
  // is a result and stays empty.
  return (await read(viewerBookSql({ ownerBook: 'book', viewerUserId: repId }))) ?? (await read(ownedBy(repId))) ?? [];
}

/** Where the rep is now stays in view, also after the round was changed or in a long book. */
async function withVisited(db: LocalDb, scope: Scope, members: CandidateRow[], visitedId: string | null) {
  // The known shop is put first and also stays in its old place. buildCandidatePool keeps the
  // first of each customer, so the repeat falls away there, and being first saves the shop from
  // that function's limit.
  const known = members.find(({ customerId }) => customerId === visitedId);
  if (known || !visitedId) return known ? [known, ...members] : members;
  // Does not ask whether the customer is active, so the shop with the open visit shows even when
  // it is switched off. If the customer is not found, the members stay as they are.
  const sql = `SELECT ${CANDIDATE_COLUMNS} FROM customers c WHERE c.id = ?3 AND c.deleted_at IS NULL`;
  return [...(await db.all<CandidateRow>(sql, [...scope, visitedId])), ...members];
}

export interface Round {
  route: { stops: RouteStop[]; zoneName: string | null };
  nextStop: NextStop;
}

export async function readRound(db: LocalDb, scope: Scope, repId: string, windows: FieldHomeWindows): Promise<Round> {
  // The scope may stand for the whole outlet with a null rep; the route and the active visit still
  // have to be this rep's.
  const own: Scope = [scope[0], repId];
  const [today, active, { zoneName, rows }] = await Promise.all([
    readTodayByCustomer(db, scope, windows.dayStartIso),
    db.first<{ customer_id: string | null }>(
      `SELECT v.customer_id FROM agent_visits v WHERE ${IN_SCOPE} AND v.status = 'active'
       ORDER BY v.started_at DESC, v.id DESC LIMIT 1`,
      own,
    ),
    readTodayRoute(db, own, windows),
  ]);
  const planned = rows.map(({ id, customerId, sequence, plannedTime, name, address, isOff }) => {
    // Undefined for a stop without a customer and for one not visited today. That keeps soldCents
    // null there, while a visit without a sale gives 0.
    const visited = customerId ? today.get(customerId) : undefined;
    return {
      id,
      customerId,
      sequence,
      plannedTime,
      name: firstText(name) ?? 'Shop not on this device',
      placeHint: isOff ? 'Switched off' : placeHintFromAddress(address),
      visitedToday: visited?.ended === 1,
      soldCents: visited?.soldCents ?? null,
      collectedCents: visited?.collectedCents ?? 0,
    };
  });

  // Stops without a customer on this device and those switched off remain in the route shown, but
  // cannot be proposed as the next stop.
  const onDevice = rows.filter((row) => row.customerId && !row.isOff);
  // Should a customer have two stops, the later one's sequence and time stand, as a Map keeps the
  // last value for a key.
  const entries = new Map(
    onDevice.map((row) => [row.customerId, { sequence: row.sequence, timeLabel: formatPlannedTime(row.plannedTime) }]),
  );
  const book = onDevice.length > 0 ? [] : await readBook(db, scope, repId);
  const { source, members } = selectCarouselMembers<CandidateRow>(onDevice, book);
  // The same id marks the current stop in the route and heads the pool, so the two agree on where
  // the rep is.
  const visitedId = firstText(active?.customer_id);
  const shops = await withVisited(db, own, members, visitedId);
  return {
    route: { stops: resolveRouteStops(planned, visitedId), zoneName },
    nextStop: { mode: 'carousel', source, shops: buildCandidatePool(shops, entries, windows.nowMs) },
  };
}
