// What a search needs of the device. A browser and the desktop host may not scan for Bluetooth devices or learn their
// own address, so these answer no; a runtime that can puts its own in their place.
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';

export interface Advertisement {
  id: string;
  name?: string;
  localName?: string;
  rssi?: number;
  serviceUUIDs?: string[];
}

interface BleCentral {
  /** Reports the present state at once, such as "PoweredOn" or "Unknown". Answers how to stop listening. */
  onStateChange(listener: (state: string) => void): () => void;
  /** Every advertisement, repeats too, until the answer is called. */
  scan(listener: (error: unknown, device?: Advertisement) => void): () => void;
}

interface Radios {
  requestBluetoothPermissions(): Promise<boolean>;
  bleCentral: BleCentral | null;
  /** This device's IPv4 address, while it is on Wi-Fi. */
  wifiAddress(): Promise<string | null>;
}

export const radios: Radios = {
  requestBluetoothPermissions: async () => false,
  bleCentral: null,
  wifiAddress: async () => null,
};

const ADAPTER_WAIT_MS = 5000;

export async function isBluetoothEnabled(): Promise<boolean> {
  const { bleCentral } = radios;
  if (!bleCentral) return false;
  let stop = () => {};
  const known = new Promise<string>((resolve) => {
    stop = bleCentral.onStateChange((state) => state !== 'Unknown' && resolve(state));
  });
  const state = await attempt('[Discovery] Bluetooth state error:', () =>
    withTimeoutOr(known, ADAPTER_WAIT_MS, 'Unknown'),
  );
  stop();
  return state === 'PoweredOn';
}
