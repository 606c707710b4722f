import { useEffect, useState } from 'react';
import { SECOND_MS } from '#lib/time.ts';
import { hearOtherTabs } from '#platform/tabs/download-news.ts';
import { getLocalStoreStatus, type LocalStoreStatus } from '#services/sync/download/store/local-status.ts';
import { useLocalQuery } from './use-local-query.ts';

/** What this device holds of an outlet, whose download may end while the screen is open. Undefined at first. */
export const useLocalStatus = (storeId: string): LocalStoreStatus | undefined =>
  useLocalQuery((db) => getLocalStoreStatus(storeId, undefined, db), [storeId]).data;

/** A tab that was closed meanwhile does not say so. */
const LONGEST_SILENCE_MS = 30 * SECOND_MS;

/** This tab or another is downloading the outlet. */
export function useIsArriving(storeId: string): boolean {
  const [isArriving, setArriving] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = hearOtherTabs((message, subject) => {
      if (subject !== storeId) return;
      clearTimeout(timer);
      setArriving(message !== null);
      timer = setTimeout(setArriving, LONGEST_SILENCE_MS, false);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [storeId]);
  return isArriving;
}

/** How every list of outlets says it. */
export function savedBadge(isSaved: boolean, isArriving: boolean) {
  if (isSaved) return { label: 'Offline ready', tone: 'success' } as const;
  return isArriving
    ? ({ label: 'Downloading', tone: 'primary' } as const)
    : ({ label: 'Online only', tone: 'warning' } as const);
}
