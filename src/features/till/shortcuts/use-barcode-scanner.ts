import { type RefObject, useEffect, useEffectEvent } from 'react';
import { useSessionLockStore } from '#stores/session-lock-store.ts';
import { hasOpenLayer } from '#ui/index.ts';
import { createScanReader, type ScanOptions, shouldIgnoreScanTarget } from './barcode-scanner.ts';

interface ScannerOptions extends ScanOptions {
  onScan(code: string): void;
  enabled?: boolean;
  /** True also hands over what is scanned while a dialog is open. */
  inDialog?: boolean;
  /** False also detects scans inside text fields. */
  respectFocusGuards?: boolean;
  /** A field whose keys count as a scan all the same. */
  scanInputRef?: RefObject<HTMLInputElement | null>;
}

/** One for all screens: a scan's first key puts the receipt away, and the rest may arrive on another screen. */
const reader = createScanReader();

/** Hears a scanner anywhere on the screen, ahead of every shortcut. */
export function useUSBBarcodeScanner(options: ScannerOptions): void {
  const { onScan, enabled = true, inDialog = false, respectFocusGuards = true, scanInputRef } = options;
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.ctrlKey || event.altKey || event.metaKey || event.repeat) return;
    // The keys are then the passcode's, and nothing may be rung up behind the lock.
    if (useSessionLockStore.getState().isLocked) return reader.reset();
    if (respectFocusGuards && shouldIgnoreScanTarget(event.target, scanInputRef?.current)) return reader.reset();
    // Use the event's timestamp: a busy page gets keys late, and would split one scan in two.
    const { swallow, code } = reader.read(event.key, event.timeStamp, options);
    if (swallow) event.preventDefault();
    if (code === undefined) return;
    event.stopPropagation();
    if (inDialog || !hasOpenLayer()) onScan(code);
  });
  useEffect(() => {
    if (!enabled) return;
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener('keydown', listener, true);
    return () => document.removeEventListener('keydown', listener, true);
  }, [enabled]);
}
