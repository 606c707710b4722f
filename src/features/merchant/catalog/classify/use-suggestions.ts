import { type ReactNode, useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { type Suggestions, suggestCategories } from '#services/catalog/taxonomy/suggestions.ts';

const withOne = (ids: string[], id: string) => (ids.includes(id) ? ids : [...ids, id]);

/**
 * The suggestions for the products that `see` has named, which is told as they come into view, and with `readAll` those
 * for any others. Without suggestions a product is classified by hand.
 */
export function useSuggestions(storeId: string) {
  const { isOnline } = useNetworkStatus();
  const [known, setKnown] = useState<Suggestions>({});
  const [seen, see] = useReducer(withOne, []);
  const asked = useRef(new Set<string>()).current;
  const keep = (answer: Suggestions) => setKnown((before) => ({ ...before, ...answer }));

  const askForSeen = useEffectEvent(async () => {
    const ids = seen.filter((id) => !asked.has(id));
    if (!isOnline || ids.length === 0) return;
    for (const id of ids) asked.add(id);
    const ask = () => suggestCategories(storeId, ids);
    const answer = await attempt('[ClassifyProducts] suggestions failed', ask);
    if (answer) keep(answer);
    else for (const id of ids) asked.delete(id);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was missed while offline is asked for afterwards
  useEffect(() => void askForSeen(), [seen, isOnline]);

  async function readAll(ids: readonly string[]): Promise<Suggestions> {
    const missing = ids.filter((id) => !(id in known));
    if (!isOnline || missing.length === 0) return known;
    const answer = await suggestCategories(storeId, missing);
    keep(answer);
    return { ...known, ...answer };
  }

  return { known, see, readAll };
}

/** Tells when it is drawn: a long list draws only the rows near the view. */
export function InSight({ onSight, children }: { onSight(): void; children: ReactNode }): ReactNode {
  const tell = useEffectEvent(onSight);
  useEffect(() => tell(), []);
  return children;
}
