/*
 * Reads the rep's van from the local database and rereads it with the cloud's answer merged into
 * the query's inputs.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { askForMyVan, type RemoteVan, readMyVan } from '#services/field/van/my-van.ts';
import { useOnShown } from '#ui/index.ts';
import { useFieldIds } from './gate/field-actor.ts';

/** The device's copy at once, and the cloud's word each time the screen is shown. */
export function useMyVan({ quiet = true } = {}) {
  const { storeId, userId } = useFieldIds();
  const [remote, setRemote] = useState<{ van?: RemoteVan }>({});
  const query = useLocalQuery((db) => readMyVan(storeId, userId, remote.van, db), [storeId, userId, remote]);

  async function refresh(): Promise<void> {
    // The new wrapper object changes the query's dependency, so the local copy is reread even if
    // the same answer comes back.
    if (storeId) setRemote({ van: await askForMyVan(storeId, { suppressPermissionDenied: quiet }) });
  }
  useOnShown(() => void refresh());
  return { ...query, remoteVan: remote.van, refresh };
}
