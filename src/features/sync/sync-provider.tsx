import { type ReactNode, useEffect } from 'react';
import { startSync } from '#services/sync/engine/start-sync.ts';

/** Mounted once, around the navigator: sync runs for as long as it stands. */
export function SyncProvider({ children }: { children: ReactNode }) {
  useEffect(startSync, []);
  return children;
}
