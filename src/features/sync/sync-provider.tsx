import { useEffect } from 'react';
import { startSync } from '#services/sync/engine/start-sync.ts';
import { installCustomerDisplayMirror } from '#services/till/customer-display.ts';

/** Mounted while somebody is signed in. For as long as it stands, sync runs and the customer's monitor shows the cart. */
export function SyncProvider(): null {
  useEffect(startSync, []);
  useEffect(installCustomerDisplayMirror, []);
  return null;
}
