// What tills move for an order or a sale may be more or less than it comes to. These movements put it right.

import { withoutDust } from '#lib/quantity.ts';
import { clamp, sumBy } from '#lib/values.ts';

interface Place {
  location: string;
  created_at: string;
}

export interface Moved extends Place {
  /** Below 0 have left. */
  quantity: number;
}

const changeOf = (moved: Moved[]): number => withoutDust(sumBy(moved, ({ quantity }) => quantity));

const keyOf = ({ location, created_at }: Place): string => `${created_at} ${location}`;

export interface Goods {
  /** By people, in the order in which it counts. */
  told: Moved[];
  /** What has been put right until now. */
  before: Moved[];
  /** What all of it has to come to. */
  due: number;
  /** So many go back, or leave, of which nobody has said so. */
  rest(quantity: number): Moved[];
  /** Goods have just been said to have left then. */
  leftAt?: string | undefined;
}

/**
 * What evens a movement out bears its time, and is no more than that had moved: whoever has counted since has seen both. So
 * what was put back for want of a word gives way to what came back, and whatever came back beyond that counts at no time.
 */
export function putRight({ told, before, due, rest, leftAt }: Goods): Moved[] {
  const known = [...Map.groupBy(before, keyOf).values()]
    .flatMap((same) => same.slice(0, 1).map((first) => ({ ...first, quantity: changeOf(same) })))
    .sort((a, b) => a.created_at.localeCompare(b.created_at));
  const evened = new Map(known.map((moved) => [keyOf(moved), Math.max(0, -moved.quantity)]));
  const stillCounts = told.map((moved) => {
    const left = evened.get(keyOf(moved)) ?? 0;
    const part = clamp(left, 0, Math.max(0, moved.quantity));
    evened.set(keyOf(moved), left - part);
    return { ...moved, quantity: moved.quantity - part };
  });
  let over = withoutDust(changeOf([...told, ...before]) - due);
  // What had come back too much counts after all, once it is heard that it had left before.
  const undone =
    over > 0
      ? [...known, ...stillCounts.reverse()]
      : known.filter(({ created_at }) => leftAt !== undefined && created_at >= leftAt);
  const changes = undone.map((moved) => {
    const quantity = withoutDust(-clamp(moved.quantity, Math.min(0, over), Math.max(0, over)));
    over = withoutDust(over + quantity);
    return { ...moved, quantity };
  });
  return [...changes, ...rest(0 - over)].filter(({ quantity }) => quantity !== 0);
}

/** Since when so many have been away beyond those that `stay` there. What has come back is below 0. */
export function awaySince(
  newestFirst: readonly Pick<Moved, 'quantity' | 'created_at'>[],
  quantity: number,
  stay: number,
): string | undefined {
  let away = sumBy(newestFirst, (row) => row.quantity) - stay;
  let since: string | undefined;
  for (const row of newestFirst) {
    if (withoutDust(away - quantity) < 0) break;
    since = row.created_at;
    away -= row.quantity;
  }
  return since;
}
