// Goods that were elsewhere at each count. Some always are, by chance: they are told apart by asking whether they would have been
// elsewhere as well if people had counted on other days.

import { createDice, type Dice } from '#lib/dice.ts';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { TOLERANCE } from '../sales/lines.ts';

interface Count {
  place: string;
  at: number;
  /** Somebody has looked at some time in these, and left it at the record. */
  openMs?: number;
}

/** What went from one place to another. */
export interface Leg {
  id: string;
  quantity: number;
  sender: string | null;
  source: string;
  leftAt: number;
  /** Null until they arrive. */
  place: string | null;
  cameAt: number;
}

/** What a place held from then on. */
interface Level {
  at: number;
  left: number;
}

/** Of one product. */
export interface Course {
  legs: Leg[];
  levels: Map<string, Level[]>;
  counts: Count[];
  /** Where goods lie for weeks, others ask for them anyway. Whoever hides some there takes them away between two counts. */
  isAskedFor: (place: string) => boolean;
}

/** Goods that nobody would ever miss, by the movement with which they were last sent on. */
export interface Missing {
  id: string;
  quantity: number;
  at: number;
}

/** Where the part begins of which this holds, in a list that is in order by it. */
export function beginOf<Item>(list: readonly Item[], isIn: (item: Item) => boolean): number {
  let [from, until] = [0, list.length];
  while (from < until) {
    const middle = (from + until) >> 1;
    if (isIn(list[middle] as Item)) until = middle;
    else from = middle + 1;
  }
  return from;
}

/**
 * Nobody has typed what lay there, so goods that came or left while the line stood on the sheet may not have been seen. It counts as
 * if somebody had looked when the fewest of them were there.
 */
export function lookedAt<Seen extends Count>(legs: readonly Leg[], counts: readonly Seen[]): Seen[] {
  const open = counts.filter(({ openMs = 0 }) => openMs > 0);
  const since = open.reduce((first, { at, openMs = 0 }) => Math.min(first, at - openMs), Infinity);
  const until = open.reduce((last, { at }) => Math.max(last, at), 0);
  const isMeanwhile = (time: number) => time > since && time <= until;
  const [sent, came] = [legs.filter((leg) => isMeanwhile(leg.leftAt)), legs.filter((leg) => isMeanwhile(leg.cameAt))];
  const moved = [
    ...sent.map(({ source: place, leftAt: time, quantity }) => ({ place, time, change: -quantity })),
    ...came.map(({ place, cameAt: time, quantity }) => ({ place, time, change: quantity })),
  ];
  const movedAt = Map.groupBy(
    moved.sort((a, b) => b.time - a.time),
    ({ place }) => place,
  );
  const looked = counts.map((count) => {
    const { place, at, openMs = 0 } = count;
    if (openMs === 0) return count;
    const own = movedAt.get(place) ?? [];
    const meanwhile = own.slice(
      beginOf(own, ({ time }) => time <= at),
      beginOf(own, ({ time }) => time <= at - openMs),
    );
    let [seenAt, fewest, left] = [at, 0, 0];
    for (const { time, change } of meanwhile) {
      left -= change;
      if (left < fewest - TOLERANCE) [seenAt, fewest] = [time - 1, left];
    }
    return { ...count, at: seenAt };
  });
  return looked.sort((a, b) => a.at - b.at);
}

/** How often somebody counted at a place between two times. */
type Met = (place: string, from: number, until: number) => number;

function metBy(legs: readonly Leg[], counts: readonly Count[]): Met {
  const own = Map.groupBy(lookedAt(legs, counts), ({ place }) => place);
  return (place, from, until) => {
    const there = own.get(place) ?? [];
    return Math.max(0, beginOf(there, ({ at }) => at > until) - beginOf(there, ({ at }) => at > from));
  };
}

interface Edge {
  to: number;
  /** It depends on when people counted. */
  most: (met: Met) => number;
  left: number;
  back: number;
}

/** How much can get from the first node to the second. */
class Network {
  readonly #nodes: Edge[][] = [[], []];
  readonly #edges: Edge[] = [];

  node(): number {
    return this.#nodes.push([]) - 1;
  }

  join(from: number, to: number, most: (met: Met) => number): Edge {
    const [there, back] = [this.#nodes[from] ?? [], this.#nodes[to] ?? []];
    const edge = { to, most, left: 0, back: back.length };
    const undone = { to: from, most: () => 0, left: 0, back: there.length };
    there.push(edge);
    back.push(undone);
    this.#edges.push(edge, undone);
    return edge;
  }

  flow(met: Met): number {
    for (const edge of this.#edges) edge.left = edge.most(met);
    let total = 0;
    for (;;) {
      const more = this.#push(0, Infinity, new Set());
      if (more <= TOLERANCE) return total;
      total += more;
    }
  }

  #push(node: number, most: number, seen: Set<number>): number {
    if (node === 1) return most;
    seen.add(node);
    for (const edge of this.#nodes[node] ?? []) {
      if (edge.left <= TOLERANCE || seen.has(edge.to)) continue;
      const pushed = this.#push(edge.to, Math.min(most, edge.left), seen);
      if (pushed <= TOLERANCE) continue;
      edge.left -= pushed;
      const back = this.#nodes[edge.to]?.[edge.back];
      if (back) back.left += pushed;
      return pushed;
    }
    return 0;
  }
}

/** What has lain at a place all the time. */
function lowestBetween(levels: readonly Level[], from: number, until: number): number {
  let lowest = Infinity;
  for (let index = beginOf(levels, ({ at }) => at >= until) - 1; index >= 0; index--) {
    const { at = 0, left = 0 } = levels[index] ?? {};
    lowest = Math.min(lowest, left);
    if (at <= from) break;
  }
  return Math.max(0, lowest);
}

/** Of goods that somebody moves one by one, from place to place, the report would keep everybody waiting for minutes. */
const MOST_LEGS = 400;

/**
 * How much could have been there all the time though no count has found it, and with what it last moved. Goods get from one time
 * to the next where they lie, as long as nobody counts there, and from one place to another with what was sent.
 */
function unmetBetween({ legs, levels, counts, isAskedFor }: Course, since: number, until: number) {
  const network = new Network();
  const counted = metBy(legs, counts);
  const all = legs.filter(({ leftAt }) => leftAt > since && leftAt <= until);
  const largest = new Set(all.toSorted((a, b) => b.quantity - a.quantity).slice(0, MOST_LEGS));
  const moved = all.filter((leg) => largest.has(leg));
  const [leaving, coming] = [new Map<Leg, number>(), new Map<Leg, number>()];
  for (const [place, level] of levels) {
    const [sent, came] = [moved.filter((leg) => leg.source === place), moved.filter((leg) => leg.place === place)];
    if (isAskedFor(place)) {
      for (const next of sent) leaving.set(next, network.node());
      for (const leg of came) {
        const node = network.node();
        coming.set(leg, node);
        const stayUntil = (time: number, to: number) => {
          // Nor would they have been there on other days.
          if (counted(leg.source, leg.leftAt, time) > 3) return;
          const most = Math.min(leg.quantity, lowestBetween(level, leg.cameAt, time));
          network.join(node, to, (met) => (met(leg.source, leg.leftAt, time) < 2 ? most : 0));
        };
        stayUntil(until, 1);
        for (const next of sent) if (leg.leftAt < next.leftAt) stayUntil(next.leftAt, leaving.get(next) ?? 0);
      }
      continue;
    }
    const moments = [since, ...sent.map((leg) => leg.leftAt), ...came.map((leg) => leg.cameAt)];
    const times = [...new Set(moments)].filter((at) => at <= until).sort((a, b) => a - b);
    const nodes = new Map(times.map((at) => [at, network.node()]));
    for (const leg of sent) leaving.set(leg, nodes.get(leg.leftAt) ?? 0);
    // Nobody counts what is on the road.
    for (const leg of came) coming.set(leg, nodes.get(leg.cameAt) ?? 1);
    times.forEach((from, index) => {
      const to = times[index + 1] ?? until;
      const held = lowestBetween(level, from, to);
      network.join(nodes.get(from) ?? 0, nodes.get(to) ?? 1, (met) => (met(place, from, to) > 0 ? 0 : held));
    });
    network.join(0, nodes.get(since) ?? 0, () => Infinity);
  }
  const carried = moved.map((leg) => ({
    leg,
    edge: network.join(leaving.get(leg) ?? 0, coming.get(leg) ?? 0, () => leg.quantity),
  }));
  return (met: Met) => {
    const quantity = network.flow(met);
    return { quantity, last: carried.findLast(({ leg, edge }) => leg.quantity - edge.left > TOLERANCE)?.leg };
  };
}

const TRIALS = 300;
/** So many of them may leave the goods unmet as well: one in a hundred. */
const BY_CHANCE = 3;

/** The same counts on other days, each at its time of the day and in its turn. */
function onOtherDays(counts: readonly Count[], since: number, until: number, dice: Dice): Count[] {
  return [...Map.groupBy(counts, ({ place }) => place).values()].flatMap((own) =>
    own.map((count, index) => {
      const [before, after] = [own[index - 1]?.at ?? since, own[index + 1]?.at ?? until];
      const step = after - before < 4 * DAY_MS ? HOUR_MS : DAY_MS;
      const earliest = Math.ceil((before - count.at) / 2 / step);
      const latest = Math.floor((after - count.at) / 2 / step);
      return { ...count, at: count.at + dice.between(earliest, latest) * step };
    }),
  );
}

const SHIFTS = 28;
/** Whoever goes by the counts is met on half of the days at least, where goods go out and back in a rhythm of their own. */
const BY_RHYTHM = 0.75;

/** The whole plan of counts so much later: what falls behind the end stands at the beginning. */
function shifted(counts: readonly Count[], since: number, until: number, share: number): Count[] {
  const days = Math.ceil((until - since) / DAY_MS);
  const by = Math.round(days * share) * DAY_MS;
  return counts.map((count) => ({ ...count, at: since + ((count.at - since + by) % (days * DAY_MS)) }));
}

/** Each earlier by a seventh of the time since the last one there: a weekly one by a day. */
const somewhatEarlier = (counts: readonly Count[], since: number): Count[] =>
  [...Map.groupBy(counts, ({ place }) => place).values()].flatMap((own) =>
    own.map((count, index) => ({ ...count, at: count.at - (count.at - (own[index - 1]?.at ?? since)) / 7 })),
  );

/** Elsewhere they hardly ever do. */
function countEachWeekAtOnePlace(counts: readonly Count[], since: number, until: number): boolean {
  const often = [...Map.groupBy(counts, ({ place }) => place).values()].filter((own) => own.length > 2);
  return often.length < 2 && until - since < (counts.length + 1) * 7 * DAY_MS;
}

/** As far back as it takes to be sure: of a few counts, or of many. */
const LAST_COUNTS = [6, 12, 24];

function unmetUntil(course: Course, until: number) {
  const counts = course.counts.filter(({ at }) => at < until);
  for (const last of LAST_COUNTS) {
    const since = counts.at(-last - 1)?.at ?? (course.legs[0]?.leftAt ?? until) - 1;
    const lately = counts.filter(({ at }) => at > since);
    const places = new Set(lately.map(({ place }) => place));
    const unmetBy = unmetBetween(course, since, until);
    const found = unmetBy(metBy(course.legs, lately));
    // Where nobody counts, nobody has to hide anything.
    const uncounted = found.last ? unmetBy((place) => (places.has(place) ? Infinity : 0)).quantity : 0;
    const quantity = found.quantity - uncounted;
    if (!found.last || quantity <= TOLERANCE) return null;
    const isMet = (on: Count[]) => unmetBy(metBy(course.legs, on)).quantity - uncounted <= quantity / 2;
    // On the same day of each week, they miss what is elsewhere on that day. Whoever hides goods sends them off just before.
    if (countEachWeekAtOnePlace(lately, since, until) && !isMet(somewhatEarlier(lately, since))) return null;
    const shifts = Array.from({ length: SHIFTS }, (_, index) => (index + 1) / (SHIFTS + 1));
    const unmet = shifts.filter((share) => !isMet(shifted(lately, since, until, share)));
    if (unmet.length > SHIFTS * BY_RHYTHM) return null;
    const isMetOnOtherDays = (trial: number) => isMet(onOtherDays(lately, since, until, createDice(trial)));
    let [trial, escaped] = [0, 0];
    for (; trial < TRIALS && escaped <= BY_CHANCE; trial++) if (!isMetOnOtherDays(trial)) escaped++;
    if (escaped <= BY_CHANCE) return { quantity, id: found.last.id };
    if (counts.length <= last) return null;
  }
  return null;
}

/** Goods that go on from place to place do so a few times while nobody counts. */
const MOST_TURNS = 4;

/**
 * What goes to and fro between two places while nobody counts is as good as one way there and one back, and so is what goes round
 * between many, time and again.
 */
function joined(legs: readonly Leg[], counts: readonly Count[]): Leg[] {
  const all: Leg[] = [];
  let [pair, turns, counted, own] = ['', 0, -Infinity, new Map<string, number>()];
  for (const leg of legs) {
    const places = [leg.source, leg.place].sort().join();
    const isCounted = leg.cameAt >= counted;
    if (isCounted || (places !== pair && turns < MOST_TURNS)) {
      [pair, turns, own] = [places, isCounted ? 1 : turns + 1, new Map()];
      counted = counts[beginOf(counts, ({ at }) => at >= leg.leftAt)]?.at ?? Infinity;
    }
    const way = [leg.source, leg.place].join();
    const index = own.get(way) ?? all.length;
    const { leftAt = leg.leftAt, quantity = 0 } = all[index] ?? {};
    all[index] = { ...leg, leftAt, quantity: quantity + leg.quantity };
    own.set(way, index);
  }
  return all;
}

/** Of somebody who counts every hour, some counts will do to say since when goods are missing. */
const MOST_JUDGED = 50;

/** Since which count it was sure, too. What has come on top of the first is missing since it did. */
export function elsewhereAtCounts({ legs, ...others }: Course, now: number): Missing[] {
  const course = { ...others, legs: joined(legs, lookedAt(legs, others.counts)) };
  const missing: Missing[] = [];
  let [found, at] = [unmetUntil(course, now), course.counts.at(-1)?.at ?? now];
  let still = found?.quantity ?? 0;
  const step = Math.ceil(course.counts.length / MOST_JUDGED);
  for (const count of course.counts.toReversed().filter((_, index) => index % step === 0)) {
    if (!found) break;
    const before = unmetUntil(course, count.at + 1);
    const held = before?.id === found.id ? still : Math.min(still, before?.quantity ?? 0);
    if (still - held > TOLERANCE) missing.push({ id: found.id, quantity: still - held, at });
    [found, still, at] = [before, held, count.at];
  }
  if (found && still > TOLERANCE) missing.push({ id: found.id, quantity: still, at });
  return missing;
}
