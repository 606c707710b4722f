// Goods that were sent off, and that nobody has met since. Each place has what its record says, so none would miss them.

import { DAY_MS, toIso } from '#lib/time.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { TOLERANCE } from '../sales/returns.ts';

/** Longer than goods take from one end of the country to the other. */
export const ARRIVED_BY = "strftime('%Y-%m-%dT%H:%M:%fZ', m.created_at, '+3 days')";

const IS_SENT = "m.reference_type = 'transfer'";

/** A count corrects itself under the same reason. */
export const isFor = (m: string, reason: string) =>
  `coalesce(${m}.reason, '') LIKE '${reason} (%' AND ${m}.reference_type IS NOT 'count'`;

/** Into an outlet's isolation, or from there back to its floor. */
const IS_SET_ASIDE = `(m.reference_type IS 'isolation_release' OR ${isFor('m', 'Floor removal')})`;

export const neverArrivedSql = (cloud: Cloud) => `${IS_SENT} AND ${ARRIVED_BY} < '${cloud.nowIso()}'
  AND EXISTS (SELECT 1 FROM transfers sent WHERE sent.id = m.reference_id AND sent.status = 'shipped')`;

/** Many outlets count once a month, and some goods are elsewhere by then. */
const OLDEST_MS = 100 * DAY_MS;
/** Others count a depot once a quarter. */
const SELDOM_COUNTED_MS = 200 * DAY_MS;
/** Somebody works where goods lie for days. */
const SEEN_AFTER_MS = 3 * DAY_MS;
const LOST_AFTER_MS = 14 * DAY_MS;
/**
 * What a count says of goods that were elsewhere, and what it takes to be sure of them: honest ones are, too, by chance. Where
 * some were sold meanwhile, each says less.
 */
const AWAY = { inVan: 4, unsold: 3, sold: 2.5, sure: 15 };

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
  created_at: string;
  heard: number;
  is_set_aside: number;
  is_isolated: number;
  at: number;
}

const MOVED = `SELECT DISTINCT m.product_id FROM inventory_adjustments m JOIN json_each(@stores) store ON store.value = m.store_id
  WHERE m.created_at > @since AND m.quantity_change < 0 AND (${IS_SENT} OR ${IS_SET_ASIDE})`;

const ROWS = `SELECT m.id, m.product_id, m.store_id, m.quantity_change, m.quantity_after, m.reference_type, m.reference_id, m.adjusted_by, m.created_at,
    m.rowid AS heard, ${IS_SET_ASIDE} AS is_set_aside, ${isFor('m', 'Isolated from floor')} AS is_isolated,
    coalesce(m.location_id, (SELECT id FROM inventory_locations WHERE store_id = m.store_id AND location_type = 'floor'), m.id) AS place
  FROM inventory_adjustments m`;

const MOVEMENTS = `${ROWS} WHERE m.product_id = ? AND m.created_at > ? ORDER BY m.created_at, m.rowid`;

const ASIDE = `${ROWS} JOIN inventory_balances held
    ON held.product_id = m.product_id AND held.store_id = m.store_id AND held.location_id = m.location_id
  WHERE held.quantity_base > 0 AND held.location_id IN (SELECT id FROM inventory_locations
    WHERE location_type = 'isolation' AND store_id IN (SELECT value FROM json_each(?))) ORDER BY m.created_at, m.rowid`;

/** Of the outlet's business. */
const LEADERS = `SELECT user_id FROM store_members WHERE role IN ${RUNS_OUTLET.list}
  AND store_id IN (SELECT id FROM stores WHERE merchant_id = (SELECT merchant_id FROM stores WHERE id = ?))`;

const dayOf = (at: number): number => Math.floor(at / DAY_MS);

/** The days on which each has sold something. */
type Vans = Map<string, number[]>;

const VANS = `SELECT id, (SELECT json_group_array(DISTINCT floor(unixepoch(created_at) / 86400)) FROM inventory_adjustments
    WHERE location_id = van.id AND created_at > ? AND reference_type = 'sale') AS days
  FROM inventory_locations van WHERE location_type = 'agent_bag'`;

/** What happened at a place, with what it held after each movement by all that is known now. */
interface Place {
  moved: (Movement & { left: number })[];
  counts: Movement[];
  /** The days on which somebody counted there, and on which transfers came. */
  countedOn: Set<number>;
  loadedOn: Set<number>;
}

/**
 * A count that is typed anew is one change: what it had missed for a moment was there. So is an order with what came back of it,
 * which has needed no more than the rest.
 */
function asOneChange({ id, reference_type, reference_id, adjusted_by }: Movement): string {
  if (reference_type === 'count') return [reference_id, adjusted_by].join();
  return OF_SALE.includes(reference_type) ? String(reference_id) : id;
}

const joined = (rows: Movement[]): Movement[] =>
  [...Map.groupBy(rows, asOneChange).values()].flatMap((same) =>
    same.slice(0, 1).map((first) => ({ ...first, quantity_change: sumBy(same, (row) => row.quantity_change) })),
  );

function placeOf(rows: Movement[]): Place {
  const last = rows.reduce((newest, row) => (row.heard > newest.heard ? row : newest));
  let left = last.quantity_after - sumBy(rows, ({ quantity_change }) => quantity_change);
  const daysOf = (moves: Movement[]) => new Set(moves.map(({ at }) => dayOf(at)));
  const counts = rows.filter(({ reference_type }) => reference_type === 'count');
  return {
    moved: joined(rows).map((row) => {
      left += row.quantity_change;
      return { ...row, left };
    }),
    counts,
    countedOn: daysOf(counts),
    loadedOn: daysOf(rows.filter((row) => row.reference_type === 'transfer' && row.quantity_change > 0)),
  };
}

/** How goods may have come to a place though nobody has met them on their way. */
interface Way {
  quantity: number;
  /** Since the last of those counts, or the beginning. */
  from: string;
  began: number;
  /** Somebody should have seen them. */
  wereSeen: boolean;
  /** What the counts say at which they were elsewhere. */
  away: number;
  /** At the last that it took to be sure. */
  lostAt: number | null;
}

/** What one transfer has sent of a product, or what was isolated or released: the id is that of its first movement. */
interface Leg {
  id: string;
  quantity: number;
  sender: string | null;
  source: string;
  leftAt: number;
  /** Missing until they arrive. */
  came: Movement | undefined;
  ways: Map<string, Way>;
}

interface Stay {
  lowest: number;
  sold: number;
}

/** Goods that nobody would ever miss. */
interface Missing {
  id: string;
  quantity: number;
  at: number;
  /** On record. */
  place?: string | undefined;
}

const mostFirst = (a: Missing, b: Missing): number => b.quantity - a.quantity || a.at - b.at;

/** What goes the same way in several parts, before any of it goes on, is one: each part alone would be worth little. */
function inOne(legs: Leg[]): Leg[] {
  const joined: Leg[] = [];
  const open = new Map<string, Leg>();
  for (const leg of legs) {
    const [way, to] = [[leg.source, leg.came?.place].join(), leg.source];
    for (const [other, { came }] of open) if (came?.place === to) open.delete(other);
    const first = open.get(way);
    if (first && leg.came && leg.leftAt - first.leftAt < SEEN_AFTER_MS) {
      first.quantity += leg.quantity;
      first.came = leg.came;
    } else {
      joined.push(leg);
      if (leg.came) open.set(way, leg);
    }
  }
  return joined;
}

function legsOf(movements: Movement[]): Leg[] {
  const legOf = (first: Movement, quantity: number, came: Movement | undefined): Leg => {
    const { id, adjusted_by: sender, place: source, at: leftAt } = first;
    return { id, quantity, sender, source, leftAt, came, ways: new Map() };
  };
  const byReference = Map.groupBy(movements, ({ reference_id }) => reference_id ?? '');
  const sent = [...byReference.values()].flatMap((rows) => {
    const lines = rows.filter(({ reference_type }) => reference_type === 'transfer');
    const left = lines.filter((line) => line.quantity_change < 0);
    const came = lines.find((line) => line.quantity_change > 0);
    return left.slice(0, 1).map((first) => legOf(first, -sumBy(left, (line) => line.quantity_change), came));
  });
  const isolated = new Set(movements.filter(({ is_isolated }) => is_isolated));
  const setAside = movements.flatMap((left) => {
    if (!left.is_set_aside || left.quantity_change >= 0) return [];
    const isRelease = left.reference_type === 'isolation_release';
    const came = (isRelease ? (byReference.get(left.id) ?? []) : [...isolated]).find(
      ({ store_id, quantity_change, at }) =>
        store_id === left.store_id &&
        quantity_change === -left.quantity_change &&
        (isRelease || dayOf(at) === dayOf(left.at)),
    );
    if (!came) return [];
    isolated.delete(came);
    return [legOf(left, -left.quantity_change, came)];
  });
  return inOne([...sent, ...setAside].sort((a, b) => a.leftAt - b.leftAt));
}

/** The most goods count, and of as many those that were missed first. */
function addWay({ ways }: Leg, way: Way): void {
  const key = [way.from, way.wereSeen, way.away, way.lostAt !== null].join();
  const known = ways.get(key);
  const isMore = !known || way.quantity > known.quantity;
  const isEarlier = way.quantity === known?.quantity && (way.lostAt ?? way.began) < (known.lostAt ?? known.began);
  if (isMore || isEarlier) ways.set(key, way);
}

/**
 * Of a product: what could be gone, though each count has found what was on record. Nobody has counted it where it was, no sale
 * has needed it, and it was elsewhere at one count after the other, or on the road for two weeks.
 */
function missingOf(movements: Movement[], vans: Vans, now: number, isOfLeaders = false): Missing[] {
  const places = new Map([...Map.groupBy(movements, ({ place }) => place)].map(([id, rows]) => [id, placeOf(rows)]));
  const legs = legsOf(movements);
  const leaving = Map.groupBy(legs, ({ source }) => source);
  const countedAt = (place: string | undefined, { sender }: Leg, from: number, until: number) =>
    places.get(place ?? '')?.counts.find(({ at, adjusted_by }) => at > from && at < until && adjusted_by !== sender)
      ?.at;

  /** Whoever sells from a van for days knows what is in it, and one that is loaded each morning is out at most counts. */
  function isOnTour({ source, came }: Leg, until: number): boolean {
    const [days, van] = [vans.get(came?.place ?? ''), places.get(came?.place ?? '')];
    if (!days || !van || !came) return false;
    return (
      van.loadedOn.size > 2 * (places.get(source)?.countedOn.size ?? 0) ||
      days.filter((day) => day >= dayOf(came.at) && day <= dayOf(until)).length > 2
    );
  }

  /** Since they came to where the leg ends: no more than `lowest` has lain there all the time, and so many were `sold`. */
  function waysOn(leg: Leg, { lowest, sold }: Stay, until: number): Way[] {
    const { source, leftAt, came, quantity: most } = leg;
    const isVan = vans.has(came?.place ?? '');
    const wereSeen = came !== undefined && (until - came.at >= SEEN_AFTER_MS || isVan);
    const isUnsold = most > 5 * sold;
    const weight = isUnsold ? (isVan ? AWAY.inVan : AWAY.unsold) : AWAY.sold;
    const proves = !isVan || (isUnsold && !isOnTour(leg, until));
    const missedOnWay = countedAt(came?.place, leg, leftAt, came?.at ?? until);
    return [...leg.ways.values()].flatMap((way) => {
      const quantity = Math.min(way.quantity, lowest);
      if (quantity <= TOLERANCE) return [];
      // They may have come by way of another place.
      const before =
        way.from === came?.place || vans.has(way.from) ? undefined : countedAt(way.from, leg, leftAt, until);
      const missedAt = [
        (vans.has(source) ? undefined : countedAt(source, leg, leftAt, until)) ?? before,
        missedOnWay,
      ].flatMap((at) => (at && proves ? [at] : []));
      const away = Math.min(AWAY.sure, way.away + weight * missedAt.length);
      const lostAt = way.lostAt ?? (away === AWAY.sure ? Math.max(...missedAt) : null);
      return [
        {
          ...way,
          quantity,
          from: missedAt.length > 0 ? '' : way.from,
          wereSeen: way.wereSeen || wereSeen,
          away,
          lostAt,
        },
      ];
    });
  }

  return legs.flatMap((leg): Missing[] => {
    const { id, leftAt, came, quantity } = leg;
    addWay(leg, { quantity, from: leg.source, began: leftAt, wereSeen: false, away: 0, lostAt: null });
    const there = places.get(came?.place ?? '')?.moved ?? [];
    const metAt = came ? (countedAt(came.place, leg, came.at, Infinity) ?? Infinity) : leftAt + SEEN_AFTER_MS;
    let index = came ? there.findIndex((row) => row.id === came.id) : there.length;
    const stay = { lowest: Infinity, sold: 0 };
    const stayUntil = (until: number): Stay => {
      for (let row = there[index]; row && row.at < until; row = there[++index]) {
        stay.lowest = Math.min(stay.lowest, row.left);
        if (row.reference_type === 'sale') stay.sold -= row.quantity_change;
      }
      return stay;
    };
    const next = (leaving.get(came?.place ?? '') ?? []).filter((other) => other.leftAt > leftAt);
    for (const other of next) {
      if (other.leftAt >= metAt) return [];
      for (const way of waysOn(leg, stayUntil(other.leftAt), other.leftAt))
        addWay(other, {
          ...way,
          from: way.from || other.source,
          quantity: Math.min(way.quantity, other.quantity),
        });
    }
    if (metAt <= now) return [];
    const [lost] = waysOn(leg, stayUntil(now + 1), now)
      .filter((way) => !next.some((other) => other.quantity >= way.quantity))
      .flatMap((way) => {
        const isOnRoad = !isOfLeaders && !way.wereSeen && now - way.began > LOST_AFTER_MS;
        const at = way.lostAt ?? (isOnRoad ? way.began + LOST_AFTER_MS : null);
        return at === null ? [] : { id, quantity: way.quantity, at, place: came?.place };
      })
      .sort(mostFirst);
    return lost ? [lost] : [];
  });
}

/** As long as nobody takes to see whether isolated goods are still good. */
const WEEKS_ASIDE = 5;

/**
 * What has lain in isolation week after week. Where it was elsewhere for some days of a week, or others came and went, it is no
 * newer for that.
 */
function leftAsideOf(movements: Movement[], now: number): Missing[] {
  const { moved } = placeOf(movements);
  const weekOf = (at: number) => Math.floor(at / (7 * DAY_MS));
  const [first, thisWeek] = [weekOf(moved[0]?.at ?? now), weekOf(now)];
  const most: number[] = [];
  let [index, left] = [0, 0];
  for (let week = first; week <= thisWeek; week++) {
    let [highest, written] = [left, Infinity];
    for (let row = moved[index]; row && weekOf(row.at) <= week; row = moved[++index]) {
      left = row.left;
      highest = Math.max(highest, left);
      // Those are lost already, and what comes after them is new.
      if (row.reference_type === 'isolation_write_off') written = Math.min(written, left);
    }
    most.push(Math.min(highest, written));
  }
  const missing: Missing[] = [];
  let still = left;
  for (let week = most.length - 1; week >= WEEKS_ASIDE && still > TOLERANCE; week--) {
    still = Math.min(still, ...most.slice(week - WEEKS_ASIDE, week + 1));
    const before = week > WEEKS_ASIDE ? Math.min(still, ...most.slice(week - 1 - WEEKS_ASIDE, week)) : 0;
    const at = (first + week) * 7 * DAY_MS;
    const came = moved.findLast((row) => row.quantity_change > 0 && weekOf(row.at) <= first + week - WEEKS_ASIDE);
    if (came && still - before > TOLERANCE) missing.push({ id: came.id, quantity: still - before, at });
  }
  return missing;
}

/** Goods often leave a depot in the week before its count, but hardly ever come back in the week after. */
const AROUND_COUNT_MS = 7 * DAY_MS;
/** Of what is isolated hardly anything does. */
const ASIDE_AROUND_MS = 28 * DAY_MS;

const isAround = ({ came }: Leg, ms: number): boolean =>
  ms > 0 &&
  ms < (came?.is_isolated || came?.reference_type === 'isolation_release' ? ASIDE_AROUND_MS : AROUND_COUNT_MS);

/**
 * Goods that are elsewhere when somebody counts their place, and back soon after, the last two times. Some are there by day and
 * locked away at night: what was counted where they go is not missing.
 */
function awayAtCountsOf(movements: Movement[], vans: Vans): Missing[] {
  const legs = legsOf(movements).filter(({ source, came }) => came && !vans.has(source) && !vans.has(came.place));
  const counts = movements.filter(({ reference_type }) => reference_type === 'count');
  const quantityOf = (moved: Leg[]) => sumBy(moved, ({ quantity }) => quantity);
  const wereMet = ({ came, source, sender }: Leg): boolean => {
    const goneAt = legs.find((leg) => leg.source === came?.place && leg.came?.place === source && leg.leftAt > came.at);
    return counts.some(
      ({ place, at, adjusted_by }) =>
        place === came?.place && at > came.at && at < (goneAt?.leftAt ?? Infinity) && adjusted_by !== sender,
    );
  };
  const ways = Map.groupBy(legs, ({ source, came }) => [source, came?.place].join());
  return [...ways.values()].flatMap((there) => {
    const [place, other] = [there[0]?.source, there[0]?.came?.place];
    const back = legs.filter((leg) => leg.source === other && leg.came?.place === place);
    const counted = counts.filter((count) => count.place === place);
    const last = counted.at(-1);
    const before = counted.findLast(({ at }) => at < Number(last?.at) - 2 * AROUND_COUNT_MS);
    if (!last || !before) return [];
    const away = [before, last].map(({ at, adjusted_by }) => {
      const isOthers = ({ sender }: Leg) => sender !== adjusted_by;
      const left = there.filter((leg) => isOthers(leg) && isAround(leg, at - leg.leftAt));
      const cameBefore = back.filter((leg) => isAround(leg, at - Number(leg.came?.at)));
      const cameAfter = back.filter((leg) => isOthers(leg) && isAround(leg, Number(leg.came?.at) - at));
      const quantity = Math.min(quantityOf(left) - quantityOf(cameBefore), quantityOf(cameAfter));
      return { quantity, id: cameAfter[0]?.id ?? '', at: cameAfter[0]?.came?.at ?? 0 };
    });
    const met = Math.max(0, ...there.filter(wereMet).map(({ quantity }) => quantity));
    const quantity = Math.min(...away.map((each) => each.quantity)) - met;
    return quantity > TOLERANCE ? away.slice(1).map((each) => ({ ...each, quantity })) : [];
  });
}

/** By the movements with which they were last sent on. */
export function missingOnTheMove(cloud: Cloud, storeIds: string[]): Map<string, { quantity: number; at: string }> {
  const since = toIso(cloud.now() - SELDOM_COUNTED_MS);
  const sellers = cloud.db.all<{ id: string; days: string }>(VANS, since);
  const vans: Vans = new Map(sellers.map(({ id, days }) => [id, JSON.parse(days)]));
  const products = cloud.db.column<string>(MOVED, { stores: JSON.stringify(storeIds), since });
  const leaders = cloud.db.column<string>(LEADERS, storeIds[0] ?? '');
  const withTimes = (rows: Movement[]) => rows.map((row) => ({ ...row, at: Date.parse(row.created_at) }));
  const isolated = Map.groupBy(withTimes(cloud.db.all<Movement>(ASIDE, JSON.stringify(storeIds))), (row) =>
    [row.product_id, row.place].join(),
  );
  const aside = [...isolated.values()].flatMap((rows) => leftAsideOf(rows, cloud.now()));
  const missing = products.flatMap((id) => {
    const all = withTimes(cloud.db.all<Movement>(MOVEMENTS, id, since));
    const movements = all.filter(({ at }) => at > cloud.now() - OLDEST_MS);
    // Two friends could count for each other what neither has.
    const byLeaders = movements.filter(
      ({ reference_type, adjusted_by }) => reference_type !== 'count' || leaders.includes(adjusted_by ?? ''),
    );
    const unseenByLeaders = byLeaders.length < movements.length ? missingOf(byLeaders, vans, cloud.now(), true) : [];
    const gone = [...unseenByLeaders, ...missingOf(movements, vans, cloud.now()), ...awayAtCountsOf(all, vans)]
      // What lies in isolation is named already.
      .filter(({ place }) => !isolated.has([id, place].join()))
      .sort(mostFirst);
    // They may have come with any of several transfers.
    return gone.slice(0, 1);
  });
  return new Map([...aside, ...missing].map(({ id, quantity, at }) => [id, { quantity, at: toIso(at) }]));
}
