import { useState } from 'react';
import { newSyncUuid } from '#lib/ids.ts';
import { seededUuid } from '#lib/seeded-ids.ts';

/** While a sheet is open the same request gets the same key, so pressing again after a lost answer moves nothing twice. */
export function useRequestKey(): (...request: (string | number)[]) => string {
  const [opening] = useState(newSyncUuid);
  return (...request) => seededUuid([opening, ...request].join(':'));
}
