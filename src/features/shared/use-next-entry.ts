import { useEffect, useEffectEvent, useState } from 'react';
import { newSyncUuid } from '#lib/ids.ts';

/**
 * The id of what the form beside a list adds, and how to begin the next one. What the list shows was added, also where
 * the answer was lost: `onListed` then empties the form, since with its id the next entry would rename that one.
 */
export function useNextEntry(rows: readonly { id: string }[] | undefined, onListed: () => void) {
  const [entryId, setEntryId] = useState(newSyncUuid);
  const begin = () => setEntryId(newSyncUuid());
  const isListed = rows?.some(({ id }) => id === entryId) ?? false;
  const end = useEffectEvent(() => {
    begin();
    onListed();
  });
  useEffect(() => {
    if (isListed) end();
  }, [isListed]);
  return [entryId, begin] as const;
}
