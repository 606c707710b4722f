// Goods that were sent off, and that nobody has met since. Each place has what its record says, so none would miss them.

import { DAY_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';

/** Longer than goods take from one end of the country to the other. */
export const ARRIVED_BY = "strftime('%Y-%m-%dT%H:%M:%fZ', m.created_at, '+3 days')";

export const IS_SENT = "m.reference_type = 'transfer'";

/** A count corrects itself under the same reason. */
export const isFor = (m: string, reason: string) =>
  `coalesce(${m}.reason, '') LIKE '${reason} (%' AND ${m}.reference_type IS NOT 'count'`;

/** Into an outlet's isolation, or from there back to its floor. */
export const IS_SET_ASIDE = `(m.reference_type IS 'isolation_release' OR ${isFor('m', 'Floor removal')})`;

export const neverArrivedSql = (cloud: Cloud) => `${IS_SENT} AND ${ARRIVED_BY} < '${cloud.nowIso()}'
  AND EXISTS (SELECT 1 FROM transfers sent WHERE sent.id = m.reference_id AND sent.status = 'shipped')`;

/** Many outlets count once a month. Of what moved longer ago only that matters which went away or came back around a count. */
const LATELY_MS = 28 * DAY_MS;
const OLDEST_MS = 100 * DAY_MS;
const AROUND_COUNT_MS = 3 * DAY_MS;
/** Somebody works where goods lie for days. */
const SEEN_AFTER_MS = 3 * DAY_MS;
const LOST_AFTER_MS = 14 * DAY_MS;
/** Between the two movements of what is isolated or released. */
const AT_ONCE_MS = 15 * MINUTE_MS;

interface Movement {
  id: string;
  store_id: string;
  place: string;
  quantity_change: number;
  quantity_before: number;
  reference_type: string | null;
  reference_id: string | null;
  adjusted_by: string | null;
  created_at: string;
  is_set_aside: number;
  is_isolated: number;
  at: number;
}

const MOVED = `SELECT DISTINCT m.product_id FROM inventory_adjustments m JOIN json_each(@stores) store ON store.value = m.store_id
  WHERE m.created_at > @since AND m.quantity_change < 0 AND (${IS_SENT} OR ${IS_SET_ASIDE})`;

const MOVEMENTS = `SELECT m.id, m.store_id, m.quantity_change, m.quantity_before, m.reference_type, m.reference_id, m.adjusted_by,
    m.created_at, ${IS_SET_ASIDE} AS is_set_aside, ${isFor('m', 'Isolated from floor')} AS is_isolated,
    coalesce(m.location_id, (SELECT id FROM inventory_locations WHERE store_id = m.store_id AND location_type = 'floor'), m.id) AS place
  FROM inventory_adjustments m WHERE m.product_id = ? AND m.created_at > ? ORDER BY m.created_at`;

const dayOf = (at: number): number => Math.floor(at / DAY_MS);

/** The days on which each has sold something. */
type Vans = Map<string, number[]>;

const VANS = `SELECT id, (SELECT json_group_array(DISTINCT floor(unixepoch(created_at) / 86400)) FROM inventory_adjustments
    WHERE location_id = van.id AND created_at > ? AND reference_type = 'sale') AS days
  FROM inventory_locations van WHERE location_type = 'agent_bag'`;

/** What happened at a place up to each of its moments. */
class Course {
  readonly #times: number[] = [];
  readonly #sums: number[] = [0];

  add(at: number, quantity: number): void {
    this.#times.push(at);
    this.#sums.push((this.#sums.at(-1) ?? 0) + quantity);
  }

  before(time: number): number {
    let [low, high] = [0, this.#times.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (Number(this.#times[middle]) < time) low = middle + 1;
      else high = middle;
    }
    return this.#sums[low] ?? 0;
  }
}

class Place {
  readonly sold = new Course();
  /** What was sold, less what has come. */
  readonly gone = new Course();
  readonly counts: Movement[] = [];
  /** The days on which somebody counted there, and on which transfers came. */
  readonly countedOn = new Set<number>();
  readonly loadedOn = new Set<number>();
}

/** Whether somebody should have seen them on their way, and at how many counts they were away: two are enough. */
type Way = [wereSeen: boolean, timesAway: number];

/** What one transfer has sent of a product, or what was isolated or released, which takes none: the id is that of its movement. */
interface Leg {
  id: string;
  quantity: number;
  source: string;
  /** Null until they arrive. */
  place: string | null;
  leftAt: number;
  wereMet(until: number): boolean;
  wereSeen(until: number): boolean;
  wereAway(until: number): boolean;
  /** Those on which the goods had come to where it begins. */
  ways: Way[];
}

function placesOf(movements: Movement[]): Map<string, Place> {
  const places = new Map<string, Place>();
  for (const movement of movements) {
    const { place: id, at, quantity_change, reference_type } = movement;
    const place = places.get(id) ?? new Place();
    places.set(id, place);
    if (reference_type === 'count') {
      place.counts.push(movement);
      place.countedOn.add(dayOf(at));
    } else if (reference_type === 'sale' || quantity_change > 0) place.gone.add(at, -quantity_change);
    if (reference_type === 'sale') place.sold.add(at, -quantity_change);
    if (reference_type === 'transfer' && quantity_change > 0) place.loadedOn.add(dayOf(at));
  }
  return places;
}

function legsOf(movements: Movement[], vans: Vans, now: number): Leg[] {
  const places = placesOf(movements);
  const countedAt = movements.filter(({ reference_type }) => reference_type === 'count').map(({ at }) => at);
  const matters = ({ at }: Movement) =>
    now - at < LATELY_MS || countedAt.some((counted) => Math.abs(counted - at) < AROUND_COUNT_MS);

  function legOf(id: string, sent: [Movement, ...Movement[]], [came, ...rest]: Movement[]): Leg {
    const [{ place: source, at: leftAt, adjusted_by: sender }] = sent;
    const quantity = -sumBy(sent, ({ quantity_change }) => quantity_change);
    const isByOther = (count: Movement) => count.adjusted_by !== sender;
    // Whoever counts there then could not miss them.
    const countedWithout = places.get(source)?.counts.find((count) => count.at >= leftAt && isByOther(count));
    const wasCounted = (until: number) => countedWithout !== undefined && countedWithout.at <= until;
    const leg = { id, quantity, source, leftAt, ways: [] };
    const there = places.get(came?.place ?? '');
    if (!came || !there) {
      const wereMet = (until: number) => until - leftAt >= SEEN_AFTER_MS;
      return { ...leg, place: null, wereMet, wereSeen: () => false, wereAway: wasCounted };
    }

    const found = there.counts.find((count) => count.at > came.at && (count.quantity_change > 0 || isByOther(count)));
    const later = rest.filter(({ place, at }) => place === came.place && at > came.at);
    const needed = Math.max(0, came.quantity_before) + quantity + there.gone.before(came.at + 1);
    const soldBefore = there.sold.before(came.at);
    // Most days on which its outlet counts are like any other to such a van.
    const isUsual = vans.has(came.place) && there.loadedOn.size > 2 * (places.get(source)?.countedOn.size ?? 0);
    /** Whoever sells from a van for days knows what is in it. */
    const isOnTour = (until: number) =>
      (vans.get(came.place) ?? []).filter((day) => day >= dayOf(came.at) && day <= dayOf(until)).length > 2;
    return {
      ...leg,
      place: came.place,
      // Somebody else has counted them there, or sold more than lay beside them and has come since.
      wereMet(until) {
        if (found && found.at <= until) return true;
        const brought = sumBy(later, ({ at, quantity_change }) => (at <= until ? quantity_change : 0));
        return needed <= there.gone.before(Math.max(until, came.at) + 1) + brought;
      },
      // Whoever drives a van reads what is put into it.
      wereSeen: (until) => until - came.at >= SEEN_AFTER_MS || vans.has(came.place),
      // A van that is loaded each morning is often away when its outlet counts. Another sells some of them.
      wereAway: (until) =>
        !isUsual &&
        wasCounted(until) &&
        !isOnTour(until) &&
        quantity > 5 * Math.max(0, there.sold.before(until + 1) - soldBefore),
    };
  }

  const byReference = Map.groupBy(movements, ({ reference_id }) => reference_id ?? '');
  const sent = [...byReference].flatMap(([id, rows]) => {
    const lines = rows.filter(({ reference_type }) => reference_type === 'transfer');
    const [first, ...left] = lines.filter((line) => line.quantity_change < 0 && matters(line));
    const came = lines.filter((line) => line.quantity_change > 0);
    return first ? [legOf(id, [first, ...left], came)] : [];
  });
  const isolated = movements.filter(({ is_isolated }) => is_isolated);
  const setAside = movements.flatMap((left) => {
    if (!left.is_set_aside || left.quantity_change >= 0 || !matters(left)) return [];
    const isRelease = left.reference_type === 'isolation_release';
    const came = (isRelease ? (byReference.get(left.id) ?? []) : isolated).find(
      ({ store_id, quantity_change, at }) =>
        store_id === left.store_id &&
        quantity_change === -left.quantity_change &&
        (isRelease || Math.abs(at - left.at) < AT_ONCE_MS),
    );
    return came ? [legOf(left.id, [left], [came])] : [];
  });
  return [...sent, ...setAside].sort((a, b) => a.leftAt - b.leftAt);
}

/**
 * Of a product. The next transfer may leave before the last has come. Where the goods should have been seen on the way, they
 * still were not if they were away at one count after the other.
 */
function movedOnOf(movements: Movement[], vans: Vans, now: number): string[] {
  const legs = legsOf(movements, vans, now);
  const leaving = Map.groupBy(legs, ({ source }) => source);
  const arriving = Map.groupBy(legs, ({ place }) => place);
  const waysOn = (leg: Leg, until: number): Way[] => {
    if (leg.ways.length === 0 || leg.wereMet(until)) return [];
    const [isSeen, timesAway] = [leg.wereSeen(until), Number(leg.wereAway(until))];
    return leg.ways.map(([wereSeen, before]) => [wereSeen || isSeen, Math.min(2, before + timesAway)]);
  };

  for (const leg of legs) {
    const ways = new Map<string, Way>(now - leg.leftAt > LOST_AFTER_MS ? [['', [false, 0]]] : []);
    for (const before of arriving.get(leg.source) ?? []) {
      if (before.leftAt >= leg.leftAt) break;
      for (const way of waysOn(before, leg.leftAt)) ways.set(way.join(), way);
    }
    leg.ways = [...ways.values()];
  }

  const lost = legs.filter((leg) => {
    const isLost = waysOn(leg, now).some(([wereSeen, timesAway]) => !wereSeen || timesAway === 2);
    const next = isLost && leg.place ? (leaving.get(leg.place) ?? []) : [];
    return isLost && !next.some(({ leftAt, quantity }) => leftAt > leg.leftAt && quantity >= leg.quantity);
  });
  const ids = new Set<string | null>(lost.map(({ id }) => id));
  return movements
    .filter(({ id, reference_id, quantity_change }) => quantity_change < 0 && (ids.has(id) || ids.has(reference_id)))
    .map(({ id }) => id);
}

/**
 * The last movements of goods that have been sent from place to place for two weeks: somebody could receive them on record and
 * send them on for ever.
 */
export function movedOnAndOn(cloud: Cloud, storeIds: string[]): Set<string> {
  const since = toIso(cloud.now() - OLDEST_MS);
  const sellers = cloud.db.all<{ id: string; days: string }>(VANS, since);
  const vans: Vans = new Map(sellers.map(({ id, days }) => [id, JSON.parse(days)]));
  const products = cloud.db.column<string>(MOVED, { stores: JSON.stringify(storeIds), since });
  const moved = products.flatMap((id) => {
    const movements = cloud.db.all<Movement>(MOVEMENTS, id, since);
    return movedOnOf(
      movements.map((row) => ({ ...row, at: Date.parse(row.created_at) })),
      vans,
      cloud.now(),
    );
  });
  return new Set(moved);
}
