import { type DependencyList, useMemo, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useAction } from '#ui/index.ts';
import { useLocalQuery } from './use-local-query.ts';

type Cursor = { name: string; id: string };

interface KeyedPage {
  items: unknown[];
  nextCursor: Cursor | null;
  totalMatching: number;
}

/** The pages of a list that have been scrolled through. */
export function useLocalPages<Page extends KeyedPage>(
  load: (page: { cursor?: Cursor; limit?: number }, db?: LocalDb) => Promise<Page>,
  deps: DependencyList,
) {
  // Reading again after a change takes as many rows as are shown, so that the list stays where it was scrolled to.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what `load` depends on
  const shown = useMemo((): { limit?: number } => ({}), deps);
  const first = useLocalQuery((db) => load(shown, db), [shown]);
  const [grown, setGrown] = useState<{ from: Page; page: Page }>();
  const page = grown && grown.from === first.data ? grown.page : first.data;

  const more = useAction(async () => {
    if (!first.data || first.loading || !page?.nextCursor) return;
    try {
      const next = await load({ cursor: page.nextCursor });
      const items = [...page.items, ...next.items];
      shown.limit = items.length;
      setGrown({ from: first.data, page: { ...next, items, totalMatching: page.totalMatching } });
    } catch (error) {
      console.error('[LocalPages] load more failed', error);
    }
  });
  return { ...first, data: page, loadMore: more.run, loadingMore: more.busy };
}
