import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { useSessionLockStore } from '#stores/session-lock-store.ts';
import { hasOpenLayer } from '#ui/index.ts';
import {
  createScanReader,
  type ScanOptions,
  SHORTEST_CODE_IN_FIELD,
  shouldIgnoreScanTarget,
} from './barcode-scanner.ts';

interface ScannerOptions extends ScanOptions {
  onScan(code: string): void;
  enabled?: boolean;
  /** True also hands over what is scanned while a dialog is open. */
  inDialog?: boolean;
  /** False also detects scans inside text fields. */
  respectFocusGuards?: boolean;
  /** A field whose keys count as a scan all the same. */
  scanInputRef?: RefObject<HTMLInputElement | null>;
  /** Whether a code that was scanned into some other text field is meant for `onScan`. The field gets its text back. */
  isMisplaced?(code: string): boolean;
}

/** One for all screens: a scan's first key puts the receipt away, and the rest may arrive on another screen. */
const reader = createScanReader();

/** React hears of a new value only through the event, and only if its own setter was passed by. */
function retype(field: HTMLInputElement, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Hears a scanner anywhere on the screen, ahead of every shortcut. */
export function useUSBBarcodeScanner(options: ScannerOptions): void {
  const { onScan, enabled = true, inDialog = false, respectFocusGuards = true, scanInputRef, isMisplaced } = options;
  const textBefore = useRef('');

  function onFieldKey(event: KeyboardEvent, field: EventTarget | null) {
    if (!isMisplaced || !(field instanceof HTMLInputElement) || hasOpenLayer()) return reader.reset();
    const minLength = SHORTEST_CODE_IN_FIELD;
    const { begins, code } = reader.read(event.key, event.timeStamp, { ...options, minLength });
    if (begins) textBefore.current = field.value;
    if (code === undefined || !isMisplaced(code)) return;
    event.preventDefault();
    event.stopPropagation();
    retype(field, textBefore.current);
    onScan(code);
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.ctrlKey || event.altKey || event.metaKey || event.repeat) return;
    // The keys are then the passcode's, and nothing may be rung up behind the lock.
    if (useSessionLockStore.getState().isLocked) return reader.reset();
    if (respectFocusGuards && shouldIgnoreScanTarget(event.target, scanInputRef?.current)) {
      return onFieldKey(event, event.target);
    }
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
