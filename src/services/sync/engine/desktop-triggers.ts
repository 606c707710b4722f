// The desktop window also syncs when it gets the focus and when the computer wakes.

import { attempt } from '#lib/attempt.ts';
import type { PowerEvent } from '#platform/bridge/payloads.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { addBreadcrumb } from '../signals.ts';
import { socketService } from '../socket/socket-service.ts';
import { engineHooks } from './hooks.ts';
import { EVENT_THROTTLE_MS, syncByItself } from './page-triggers.ts';

const TAG = '[desktop-host-sync-adapter]';

/**
 * Every sync that this module asks for goes through here and so has the same throttle.
 */
const fire = (trigger: string) => syncByItself(EVENT_THROTTLE_MS, trigger);

/**
 * None of the three waits for another, so a socket or printer that is slow to come back does not
 * delay the sync.
 */
function wake(): void {
  void attempt(`${TAG} Failed to recover the socket`, () => socketService.recoverFromWake('desktop-host-wake'));
  void attempt(`${TAG} Failed to reconnect the printer`, engineHooks.forceReconnectPrinter);
  fire('desktop-wake');
}

/**
 * The Record type demands a handler for each PowerEvent, so a new event does not compile until it
 * is given one. Waking and unlocking are treated alike.
 */
const POWER: Record<PowerEvent, () => unknown> = {
  suspend: () => getDesktopHostApi()?.closeAllPeripherals(),
  'lock-screen': () => useSessionLockStore.getState().lock('system-lock'),
  resume: wake,
  'unlock-screen': wake,
};

function onPowerEvent(event: PowerEvent): void {
  addBreadcrumb({ category: 'lifecycle', message: `desktop-host-${event}` });
  void attempt(`${TAG} Failed to handle ${event}`, POWER[event]);
}

function onOnline(): void {
  addBreadcrumb({ category: 'network', message: 'desktop-host-online' });
  fire('desktop-online');
}

/** Does nothing in a browser. Returns the function that removes the listeners. */
export function attachDesktopTriggers(): () => void {
  const host = getDesktopHostApi();
  if (!host) return () => {};
  // One abort removes both window listeners, which is why they are given its signal. The power
  // monitor knows nothing of it and has its own function for that, so the returned function must
  // call both.
  const removal = new AbortController();
  window.addEventListener('focus', () => fire('desktop-focus'), { signal: removal.signal });
  window.addEventListener('online', onOnline, { signal: removal.signal });
  const unsubscribe = host.onPowerMonitorEvent(onPowerEvent);
  return () => {
    removal.abort();
    unsubscribe();
  };
}
