import { getLocalStoreStatus, type LocalStoreStatus } from '#services/sync/download/local-status.ts';
import { useLocalQuery } from './use-local-query.ts';

/** What this device holds of an outlet, whose download may end while the screen is open. Undefined at first. */
export const useLocalStatus = (storeId: string): LocalStoreStatus | undefined =>
  useLocalQuery(['stores'], () => getLocalStoreStatus(storeId), [storeId]).data;

/** How every list of outlets says it. */
export const savedBadge = (isSaved: boolean) =>
  isSaved
    ? ({ label: 'Offline ready', tone: 'success' } as const)
    : ({ label: 'Online only', tone: 'warning' } as const);
