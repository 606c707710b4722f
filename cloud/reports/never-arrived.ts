// Goods that were sent off, and that nobody has met since. Each place has what its record says, so none would miss them.

import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { countSentBySql } from '../members/members.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { beginOf, elsewhereAtCounts, type Leg, lookedAt, type Missing } from './elsewhere.ts';

/** Longer than goods take from one end of the country to the other. */
export const ARRIVED_BY = "strftime('%Y-%m-%dT%H:%M:%fZ', m.created_at, '+3 days')";

const IS_SENT = "m.reference_type = 'transfer'";

/** A count corrects itself under the same reason, and what is said to come with a return may have left again. */
const NOT_BY_HAND = wordGroup('count', ...OF_SALE.words);

const isFor = (m: string, reason: string) =>
  `coalesce(${m}.reason, '') GLOB '${reason} (*' AND NOT ${NOT_BY_HAND.sql(`${m}.reference_type`)}`;

const LEFT_FLOOR = 'Floor removal';

const placeTypeSql = (m: string) => `(SELECT location_type FROM inventory_locations WHERE id = ${m}.location_id)`;

/** Over a movement `m`: it takes goods from an outlet's floor into its isolation. */
export const leftForIsolationSql = (m: string) =>
  `(${isFor(m, LEFT_FLOOR)} AND coalesce(${placeTypeSql(m)}, 'floor') = 'floor')`;

/** With it they have come there. */
export const cameToIsolationSql = (m: string) =>
  `(${isFor(m, 'Isolated from floor')} AND ${placeTypeSql(m)} = 'isolation')`;

/** The same of a movement's reason. */
export const leftForIsolation = (reason: unknown): boolean => String(reason).startsWith(`${LEFT_FLOOR} (`);

/** Into an outlet's isolation, or from there back to its floor. */
const IS_SET_ASIDE = `(m.reference_type IS 'isolation_release' OR ${leftForIsolationSql('m')})`;

export const neverArrivedSql = (cloud: Cloud) => `${IS_SENT} AND ${ARRIVED_BY} < '${cloud.nowIso()}'
  AND EXISTS (SELECT 1 FROM transfers sent WHERE sent.id = m.reference_id AND sent.status = 'shipped')`;

/** Some count a depot once a quarter. */
const OLDEST_MS = 365 * DAY_MS;
const LOST_AFTER_MS = 14 * DAY_MS;
/** A van that has sold nothing for so long is a shelf like any other. */
const ON_TOUR_MS = 35 * DAY_MS;

interface Movement {
  id: string;
  product_id: string;
  store_id: string;
  place: string;
  quantity_change: number;
  quantity_after: number;
  reference_type: string | null;
  reference_id: string | null;
  adjusted_by: string | null;
  /** Of a count. */
  sent_by: string | null;
  created_at: string;
  heard: number;
  open_since: string | null;
  is_set_aside: number;
  is_isolated: number;
  at: number;
  openMs: number;
}

const MOVED = `SELECT DISTINCT m.product_id FROM inventory_adjustments m JOIN json_each(@stores) store ON store.value = m.store_id
  WHERE m.created_at > @since AND m.quantity_change < 0 AND (${IS_SENT} OR ${IS_SET_ASIDE})`;

const ROWS = `SELECT m.id, m.product_id, m.store_id, m.quantity_change, m.quantity_after, m.reference_type, m.reference_id, m.adjusted_by, m.created_at,
    iif(m.reference_type = 'count', ${countSentBySql}, NULL) AS sent_by,
    m.rowid AS heard, untyped.since AS open_since, ${IS_SET_ASIDE} AS is_set_aside, ${cameToIsolationSql('m')} AS is_isolated,
    coalesce(m.location_id, (SELECT id FROM inventory_locations WHERE store_id = m.store_id AND location_type = 'floor'), m.id) AS place
  FROM inventory_adjustments m LEFT JOIN untyped_counts untyped ON untyped.movement_id = m.id`;

const MOVEMENTS = `${ROWS} WHERE m.product_id = ? AND m.created_at > ? ORDER BY m.created_at, m.rowid`;

const ASIDE = `${ROWS} JOIN inventory_balances held
    ON held.product_id = m.product_id AND held.store_id = m.store_id AND held.location_id = m.location_id
  WHERE held.quantity_base > 0 AND held.location_id IN (SELECT id FROM inventory_locations
    WHERE location_type = 'isolation' AND store_id IN (SELECT value FROM json_each(?))) ORDER BY m.created_at, m.rowid`;

/** Of the outlet's business. */
const LEADERS = `SELECT user_id FROM store_members WHERE role IN ${RUNS_OUTLET.list}
  AND store_id IN (SELECT id FROM stores WHERE merchant_id = (SELECT merchant_id FROM stores WHERE id = ?))`;

/** Vans that sell: their drivers know what is in them, and they are out at most counts. */
const ON_TOUR = `SELECT id FROM inventory_locations van WHERE location_type = 'agent_bag' AND EXISTS (SELECT 1
  FROM inventory_adjustments WHERE location_id = van.id AND created_at > ? AND reference_type = 'sale')`;

const ASKED_FOR_ANYWAY = "SELECT id FROM inventory_locations WHERE location_type IN ('agent_bag', 'isolation')";

const dayOf = (at: number): number => Math.floor(at / DAY_MS);

/**
 * A count that is typed anew is one change: what it had missed for a moment was there. So is an order with what came back of it,
 * which has needed no more than the rest.
 */
function asOneChange({ id, reference_type, reference_id, adjusted_by }: Movement): string {
  if (reference_type === 'count') return JSON.stringify([reference_id, adjusted_by]);
  return JSON.stringify(OF_SALE.includes(reference_type) ? [reference_id] : id);
}

const joined = (rows: Movement[]): Movement[] =>
  [...Map.groupBy(rows, asOneChange).values()].flatMap((same) =>
    same.slice(0, 1).map((first) => ({ ...first, quantity_change: sumBy(same, (row) => row.quantity_change) })),
  );

/** What a place held after each movement, by all that is known now. */
function levelsOf(rows: Movement[]): (Movement & { left: number })[] {
  const last = rows.reduce((newest, row) => (row.heard > newest.heard ? row : newest));
  let left = last.quantity_after - sumBy(rows, ({ quantity_change }) => quantity_change);
  return joined(rows).map((row) => {
    left += row.quantity_change;
    return { ...row, left };
  });
}

/** What each transfer has sent of a product, and what was isolated or released: the id is that of its first movement. */
function legsOf(movements: Movement[]): Leg[] {
  const legOf = (first: Movement, quantity: number, came: Movement | undefined): Leg => {
    const { id, adjusted_by: sender, place: source, at: leftAt } = first;
    return { id, quantity, sender, source, leftAt, place: came?.place ?? null, cameAt: came?.at ?? Infinity };
  };
  const byReference = Map.groupBy(movements, ({ reference_id }) => reference_id ?? '');
  const sent = [...byReference.values()].flatMap((rows) => {
    const lines = rows.filter(({ reference_type }) => reference_type === 'transfer');
    const left = lines.filter((line) => line.quantity_change < 0);
    const came = lines.find((line) => line.quantity_change > 0);
    return left.slice(0, 1).map((first) => legOf(first, -sumBy(left, (line) => line.quantity_change), came));
  });
  const alike = ({ store_id, adjusted_by, at }: Movement, quantity: number) =>
    [store_id, adjusted_by, dayOf(at), quantity].join();
  const isolated = Map.groupBy(
    movements.filter(({ is_isolated }) => is_isolated),
    (came) => alike(came, came.quantity_change),
  );
  const setAside = movements.flatMap((left) => {
    if (!left.is_set_aside || left.quantity_change >= 0) return [];
    const came =
      left.reference_type === 'isolation_release'
        ? byReference.get(left.id)?.find(({ reference_type }) => reference_type === left.reference_type)
        : isolated.get(alike(left, -left.quantity_change))?.shift();
    return came ? [legOf(left, -left.quantity_change, came)] : [];
  });
  return [...sent, ...setAside].sort((a, b) => a.leftAt - b.leftAt);
}

const ONE_TRIP_MS = HOUR_MS / 4;

/** Whoever carries the same goods in many parts, before anybody has counted, has gone once. */
function asOneTrip(legs: Leg[], counts: Movement[]): Leg[] {
  const all: Leg[] = [];
  const trips = new Map<string, { index: number; countedAt: number }>();
  let next = 0;
  for (const leg of legs) {
    while ((counts[next]?.at ?? Infinity) < leg.leftAt) next++;
    const way = [leg.source, leg.place, leg.sender].join();
    const trip = trips.get(way);
    const first = trip && all[trip.index];
    const [isOnRoad, sinceFirst] = [leg.place === null, leg.leftAt - (first?.leftAt ?? 0)];
    const isTogether = isOnRoad || Math.abs(leg.cameAt - (first?.cameAt ?? 0)) < ONE_TRIP_MS;
    const isUnseen = trip !== undefined && (isOnRoad ? leg.leftAt : leg.cameAt) < trip.countedAt;
    if (first && isTogether && isUnseen && sinceFirst < ONE_TRIP_MS) {
      const cameAt = Math.max(first.cameAt, leg.cameAt);
      all[trip.index] = { ...leg, leftAt: first.leftAt, cameAt, quantity: first.quantity + leg.quantity };
    } else {
      trips.set(way, { index: all.length, countedAt: counts[next]?.at ?? Infinity });
      all.push(leg);
    }
  }
  return all;
}

/** What comes back within the hour, before anybody has counted, has not been away. */
function withoutReturned(legs: Leg[], counts: Movement[]): Leg[] {
  const left = new Map(legs.map((leg) => [leg, leg.quantity]));
  for (const leg of legs) {
    const countedAt = counts[beginOf(counts, ({ at }) => at > leg.leftAt)]?.at ?? Infinity;
    const until = Math.min(countedAt, leg.leftAt + HOUR_MS);
    const [from, to] = [leg.leftAt, until].map((time) => beginOf(legs, ({ leftAt }) => leftAt > time));
    for (const back of legs.slice(from, to)) {
      if (back.source !== leg.place || back.place !== leg.source || back.cameAt > until) continue;
      const returned = Math.min(left.get(leg) ?? 0, left.get(back) ?? 0);
      for (const each of [leg, back]) left.set(each, (left.get(each) ?? 0) - returned);
    }
  }
  return legs.flatMap((leg) => {
    const quantity = left.get(leg) ?? 0;
    return quantity > TOLERANCE ? [{ ...leg, quantity }] : [];
  });
}

/** Of what several people have moved the same way. Those are asked first who have moved about as many as are missing. */
function sharedOut({ quantity, at }: Missing, moved: readonly Pick<Missing, 'id' | 'quantity'>[]): Missing[] {
  let left = quantity;
  const nearestFirst = moved.toSorted((a, b) => Math.abs(a.quantity - quantity) - Math.abs(b.quantity - quantity));
  return nearestFirst.flatMap(({ id, quantity: most }, index) => {
    const own = index === nearestFirst.length - 1 ? left : Math.min(left, most);
    left -= own;
    return own > TOLERANCE ? [{ id, quantity: own, at }] : [];
  });
}

/**
 * Takes from each row what others of the same person make good: each of `after` that of their first `before`, as long as that is no
 * older than this.
 */
function madeGood(
  rows: readonly Movement[],
  isBefore: (row: Movement) => boolean,
  isAfter: (row: Movement) => boolean,
  longestMs: number,
): Movement[] {
  const all = rows.map((row) => ({ ...row }));
  const open = new Map<string | null, { own: Movement[]; next: number }>();
  for (const row of all) {
    const known = open.get(row.adjusted_by) ?? { own: [], next: 0 };
    open.set(row.adjusted_by, known);
    if (isBefore(row)) known.own.push(row);
    while (isAfter(row) && Math.abs(row.quantity_change) > TOLERANCE) {
      const first = known.own[known.next];
      if (!first) break;
      if (row.at - first.at <= longestMs) {
        const good = Math.min(Math.abs(first.quantity_change), Math.abs(row.quantity_change));
        first.quantity_change -= Math.sign(first.quantity_change) * good;
        row.quantity_change -= Math.sign(row.quantity_change) * good;
        if (Math.abs(first.quantity_change) > TOLERANCE) break;
      }
      known.next += 1;
    }
  }
  return all;
}

const isPutBack = ({ reference_type, quantity_change }: Movement): boolean =>
  reference_type === 'isolation_release' && quantity_change < 0;

const isWrittenOff = ({ reference_type }: Movement): boolean => reference_type === 'isolation_write_off';

const isPutAside = ({ is_isolated, quantity_change }: Movement): boolean => is_isolated === 1 && quantity_change > 0;

/**
 * Whoever puts back or writes off what they had set aside answers for nothing that others have set aside meanwhile. What they put
 * back, and set aside anew by the next day, has not been away.
 */
const withoutOwnTakenOut = (rows: readonly Movement[]): Movement[] =>
  madeGood(
    madeGood(rows, isPutBack, isPutAside, DAY_MS),
    isPutAside,
    (row) => isPutBack(row) || isWrittenOff(row),
    Infinity,
  );

/** As long as nobody takes to see whether isolated goods are still good. */
const DAYS_ASIDE = 34;

/**
 * What has lain in isolation day after day. Where it was elsewhere for some hours, or others came and went, it is no newer for that.
 * Whoever writes goods off, or puts them back, takes those first that came first.
 */
function leftAsideOf(movements: Movement[], now: number): Missing[] {
  const moved = levelsOf(withoutOwnTakenOut(movements));
  const [first, today] = [dayOf(moved[0]?.at ?? now), dayOf(now)];
  const takenOut = ({ reference_type, quantity_change }: Movement) =>
    ['isolation_write_off', 'isolation_release'].includes(String(reference_type)) ? -quantity_change : 0;
  const most: number[] = [];
  let [index, left, toBeTakenOut] = [0, 0, sumBy(moved, takenOut)];
  for (let day = first; day <= today; day++) {
    let highest = left;
    for (let row = moved[index]; row && dayOf(row.at) <= day; row = moved[++index]) {
      toBeTakenOut -= takenOut(row);
      left = Math.max(0, row.left - toBeTakenOut);
      highest = Math.max(highest, left);
    }
    most.push(highest);
  }
  const missing: Missing[] = [];
  let still = left;
  for (let day = most.length - 1; day >= DAYS_ASIDE && still > TOLERANCE; day--) {
    still = Math.min(still, ...most.slice(day - DAYS_ASIDE, day + 1));
    const before = day > DAYS_ASIDE ? Math.min(still, ...most.slice(day - 1 - DAYS_ASIDE, day)) : 0;
    const came = moved.filter((row) => row.quantity_change > 0 && dayOf(row.at) <= first + day - DAYS_ASIDE);
    const last = came.at(-1);
    if (!last || still - before <= TOLERANCE) continue;
    const ofDay = came.filter((row) => dayOf(row.at) === dayOf(last.at));
    const lost = { id: last.id, quantity: still - before, at: (first + day) * DAY_MS };
    // What one person has put there on one day is one loss, however many parts it came in.
    const byPerson = [...Map.groupBy(ofDay, ({ adjusted_by }) => adjusted_by).values()].flatMap((own) => {
      const quantity = sumBy(own, ({ quantity_change }) => quantity_change);
      return own.slice(-1).map(({ id }) => ({ id, quantity }));
    });
    missing.push(...sharedOut(lost, byPerson));
  }
  return missing;
}

/** What the ledger had before a movement has happened before that was heard. Among so many, one was new as it came. */
const HEARD_AFTER = `SELECT max(created_at) FROM (SELECT created_at FROM inventory_adjustments
  WHERE rowid < (SELECT rowid FROM inventory_adjustments WHERE id = ?) ORDER BY rowid DESC LIMIT 1000)`;

/** A phone may say so weeks later. Nobody reads again of the month in which that would have been. */
function noEarlierThanHeard(cloud: Cloud, { at, ...lost }: Missing): Missing {
  const [heard] = cloud.db.column<string | null>(HEARD_AFTER, lost.id);
  return { ...lost, at: Math.max(at, Date.parse(heard ?? '') || 0) };
}

/** Nobody meets goods that go on as soon as they have come. */
const HARDLY_THERE_MS = 6 * HOUR_MS;

/** What has been on the road for two weeks, from one place to the next. */
function onRoadFor(legs: Leg[], counts: Movement[], now: number): Missing[] {
  const countsAt = Map.groupBy(counts, ({ place }) => place);
  /** What has come to a place later than that has not been met there. */
  const metUntil = (place: string | null, until: number): number => {
    const own = countsAt.get(place ?? '') ?? [];
    return Math.max(until - HARDLY_THERE_MS, own[beginOf(own, ({ at }) => at > until) - 1]?.at ?? 0);
  };
  const ways = new Map<Leg, { began: number; quantity: number }>();
  const unmet = new Map(
    [...new Set(legs.map(({ place }) => place))].map((place): [string | null, Leg[]] => [place, []]),
  );
  let next = 0;
  for (const leg of legs) {
    const { source, leftAt } = leg;
    for (let other = legs[next]; other && other.leftAt < leftAt; other = legs[++next])
      unmet.get(other.place)?.push(other);
    const since = metUntil(source, leftAt);
    const before = (unmet.get(source) ?? []).filter(({ cameAt }) => cameAt > since);
    unmet.set(source, before);
    const [longest] = before.flatMap((other) => ways.get(other) ?? []).sort((a, b) => a.began - b.began);
    const { began, quantity } = longest ?? { began: leftAt, quantity: Infinity };
    ways.set(leg, { began, quantity: Math.min(quantity, leg.quantity) });
  }
  return legs.slice(-1).flatMap((leg) => {
    const { began = now, quantity = 0 } = ways.get(leg) ?? {};
    const isStill = began < leg.leftAt && now - began > LOST_AFTER_MS && leg.cameAt > metUntil(leg.place, now);
    return isStill ? [{ id: leg.id, quantity, at: began + LOST_AFTER_MS }] : [];
  });
}

/** What came to the same place with them, since anybody has counted there. */
function cameWith(
  lost: Missing,
  legs: readonly Leg[],
  counts: readonly Movement[],
): Pick<Missing, 'id' | 'quantity'>[] {
  const last = legs.find(({ id }) => id === lost.id);
  if (!last) return [lost];
  const countedAt = counts.findLast(({ place, at }) => place === last.place && at <= last.cameAt)?.at ?? 0;
  return legs.filter(({ place, cameAt }) => place === last.place && cameAt >= countedAt && cameAt <= last.cameAt);
}

/** By the movements with which they were last sent on. */
export function missingOnTheMove(
  cloud: Cloud,
  storeIds: string[],
  { isAsideOnly = false } = {},
): Map<string, { quantity: number; at: string }> {
  const { db } = cloud;
  const [now, since] = [cloud.now(), toIso(cloud.now() - OLDEST_MS)];
  const withTimes = (rows: Movement[]) => {
    let [last, turn] = ['', 0];
    return rows.map((row) => {
      const { created_at, open_since } = row;
      // What bears the same millisecond happened as it was heard.
      turn = created_at === last ? Math.min(turn + 1, 999) : 0;
      last = created_at;
      const ms = Date.parse(created_at);
      return { ...row, at: ms + turn / 1000, openMs: ms - Date.parse(open_since ?? created_at) };
    });
  };
  const isolated = Map.groupBy(withTimes(db.all<Movement>(ASIDE, JSON.stringify(storeIds))), (row) =>
    [row.product_id, row.place].join(),
  );
  const aside = [...isolated.values()].flatMap((rows) => leftAsideOf(rows, now));

  const onTour = new Set(db.column<string>(ON_TOUR, toIso(now - ON_TOUR_MS)));
  const askedFor = new Set(db.column<string>(ASKED_FOR_ANYWAY));
  const leaders = db.column<string>(LEADERS, storeIds[0] ?? '');
  const products = isAsideOnly ? [] : db.column<string>(MOVED, { stores: JSON.stringify(storeIds), since });
  const missing = products.flatMap((id) => {
    const all = withTimes(db.all<Movement>(MOVEMENTS, id, since));
    const movements = all.filter(({ place }) => !onTour.has(place));
    const counts = movements.filter(({ reference_type }) => reference_type === 'count');
    const sent = legsOf(all).filter(({ source, place }) => !onTour.has(source) && !onTour.has(place ?? ''));
    const senders = new Set(sent.map(({ sender }) => sender));
    // Who has counted is the word of a device: whoever has sent that must be such a person, too.
    const countersOf = ({ adjusted_by, sent_by }: Movement) => [adjusted_by, sent_by ?? adjusted_by];
    const isByAnother = (count: Movement) => !countersOf(count).some((id) => senders.has(id));
    // Two friends could count for each other what neither has.
    const isByLeader = (count: Movement) => countersOf(count).every((id) => leaders.includes(id ?? ''));
    const [byOthers, byLeaders] = [counts.filter(isByAnother), counts.filter(isByLeader)];
    const legs = asOneTrip(
      sent,
      counts.filter((count) => isByAnother(count) || isByLeader(count)),
    );
    const levels = new Map(
      [...Map.groupBy(movements, ({ place }) => place)].map(([place, rows]) => {
        const moved = levelsOf(rows);
        const before = sumBy(moved.slice(0, 1), ({ left, quantity_change }) => left - quantity_change);
        return [place, [{ at: 0, left: before }, ...moved]];
      }),
    );
    const course = {
      legs: withoutReturned(legs, lookedAt(legs, counts)),
      levels,
      isAskedFor: (place: string) => askedFor.has(place),
    };
    const found = [
      ...[byOthers, byLeaders].map((believed) => elsewhereAtCounts({ ...course, counts: believed }, now)),
      onRoadFor(legs, lookedAt(legs, byOthers), now),
    ];
    const inAll = (lost: Missing[]) => sumBy(lost, ({ quantity }) => quantity);
    const beganAt = (lost: Missing[]) => Math.min(...lost.map(({ at }) => at));
    const [most = []] = found.toSorted((a, b) => inAll(b) - inAll(a) || beganAt(a) - beganAt(b));
    return most.flatMap((lost) => sharedOut(lost, cameWith(lost, course.legs, counts)));
  });
  const all = [...aside, ...missing].map((lost) => noEarlierThanHeard(cloud, lost));
  return new Map(
    [...Map.groupBy(all, ({ id }) => id)].map(([id, same]) => {
      const at = toIso(Math.min(...same.map((lost) => lost.at)));
      return [id, { quantity: sumBy(same, ({ quantity }) => quantity), at }];
    }),
  );
}
