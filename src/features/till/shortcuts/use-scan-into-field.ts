import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { createScanReader, type ScanReader } from './barcode-scanner.ts';

/**
 * A scanner types into whatever field has the focus, and its Enter would confirm the code as an amount. That Enter is
 * kept from everybody; `onScan` gets the `value` from before the scan, to put back, and may answer false to let it be.
 */
export function useScanIntoField<Value>(
  within: RefObject<Element | null>,
  value: Value,
  onScan: (before: Value, code: string) => unknown,
): void {
  const before = useRef(value);
  const onKeyDown = useEffectEvent((event: KeyboardEvent, reader: ScanReader) => {
    const { key, target, timeStamp } = event;
    if (event.ctrlKey || event.altKey || event.metaKey || event.repeat) return;
    const { begins, code } = reader.read(key, timeStamp);
    if (begins) before.current = value;
    const isOurs = target instanceof HTMLInputElement && within.current?.contains(target);
    if (code === undefined || !isOurs || onScan(before.current, code) === false) return;
    event.preventDefault();
    event.stopPropagation();
  });
  useEffect(() => {
    const reader = createScanReader();
    const listener = (event: KeyboardEvent) => onKeyDown(event, reader);
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, []);
}
