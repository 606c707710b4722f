import { useEffect } from 'react';
import { startSync } from '#services/sync/engine/start-sync.ts';

/** Mounted while somebody is signed in: sync runs for as long as it stands. */
export function SyncProvider(): null {
  useEffect(startSync, []);
  return null;
}
