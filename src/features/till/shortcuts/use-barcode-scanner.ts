import { useSessionLockStore } from '#state/session-lock-store.ts';
import { type ScanReceiver, useScans } from '#ui/index.ts';

/** For a screen that takes goods by their barcode. Nothing is rung up behind the lock. */
export function useUSBBarcodeScanner({ enabled = true, ...receiver }: ScanReceiver & { enabled?: boolean }): void {
  const isLocked = useSessionLockStore((session) => session.isLocked);
  useScans(receiver, enabled && !isLocked);
}
