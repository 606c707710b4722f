import { createSignal } from '#lib/signal.ts';

export interface NetworkStatus {
  isOnline: boolean;
  /** Null while the platform does not say. */
  isConnected: boolean | null;
  /** Null where only the link is known: a browser cannot tell whether the link leads anywhere. */
  isInternetReachable: boolean | null;
  type: string;
}

const changes = createSignal<NetworkStatus>('[network]');
let forcedOnline: boolean | undefined;

export function getCachedNetworkStatus(): NetworkStatus {
  const platform: (Navigator & { connection?: { type?: string } }) | undefined = globalThis.navigator;
  const isConnected = forcedOnline ?? platform?.onLine ?? null;
  return {
    isOnline: isConnected !== false,
    isConnected,
    isInternetReachable: isConnected === false ? false : null,
    type: isConnected === false ? 'none' : (platform?.connection?.type ?? 'unknown'),
  };
}

export const isOnline = async (): Promise<boolean> => getCachedNetworkStatus().isOnline;

const announce = () => changes.emit(getCachedNetworkStatus());

/** Returns the function that ends the subscription. */
export function subscribeToNetworkStatus(listener: (status: NetworkStatus) => void): () => void {
  // Adding the same listener again changes nothing.
  globalThis.window?.addEventListener('online', announce);
  globalThis.window?.addEventListener('offline', announce);
  return changes.subscribe(listener);
}

/** Overrides what the platform says, for tests; without an argument the platform decides again. */
export function setNetworkOnline(online?: boolean): void {
  const before = getCachedNetworkStatus().isOnline;
  forcedOnline = online;
  if (getCachedNetworkStatus().isOnline !== before) announce();
}
