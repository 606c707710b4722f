import { useState } from 'react';
import { useOnShownAgain } from '#ui/index.ts';

/** What comes later stands at the end until the next visit: nothing moves under a finger. */
export function useSteadyOrder<Item extends { id: string }>(items: readonly Item[] | undefined): Item[] {
  const [order, setOrder] = useState<readonly string[]>([]);
  useOnShownAgain(() => setOrder([]));
  const added = items?.filter(({ id }) => !order.includes(id)) ?? [];
  if (added.length > 0) setOrder([...order, ...added.map(({ id }) => id)]);
  return items?.toSorted((a, b) => order.indexOf(a.id) - order.indexOf(b.id)) ?? [];
}
