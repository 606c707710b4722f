import { useEffect } from 'react';
import { attachDesktopTriggers } from '#services/sync/engine/desktop-triggers.ts';
import { startSync } from '#services/sync/engine/start-sync.ts';
import { installCustomerDisplayMirror } from '#services/till/customer-display.ts';

/** Mounted while somebody is signed in. For as long as it stands, sync runs and the customer's monitor shows the cart. */
export function SyncProvider(): null {
  useEffect(startSync, []);
  useEffect(installCustomerDisplayMirror, []);
  return null;
}

/** Mounted from the sign-in on: the computer may be locked or sleep while the first screen is still on its way. */
export function DesktopTriggers(): null {
  useEffect(attachDesktopTriggers, []);
  return null;
}
