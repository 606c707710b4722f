// What goods cost is for those who may set their prices. A till's own copy of the catalog carries it all the same: a
// manager who approves a price there must see whether it lies below cost.

import { SEES_COST, tellsCost } from '#lib/trade/money/costs.ts';
import { isRecord } from '#lib/values.ts';
import { type Actor, can } from './access.ts';

/** A record or a list without the fields that tell what goods cost, however deep they lie. */
export function withoutCosts<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutCosts) as T;
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([name]) => !tellsCost(name));
  return Object.fromEntries(kept.map(([name, each]) => [name, withoutCosts(each)])) as T;
}

/** What this reader may learn of it. */
export const costsFor = <T>(actor: Actor, value: T): T => (can(actor, SEES_COST) ? value : withoutCosts(value));
