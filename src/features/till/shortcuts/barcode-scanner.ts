// A USB scanner is a keyboard that types a code faster than anybody can, and ends it with Enter.

export const SCAN_MAX_GAP_MS = 80;

export const SCAN_MIN_LENGTH = 4;

/** Longer than a quantity that a quick hand types in one go. */
export const SHORTEST_CODE_IN_FIELD = 6;

/** This many fast keys in a row are a scanner, not a person. */
const BURST_KEYS = 3;

export interface ScanOptions {
  minLength?: number;
  maxDelay?: number;
  /** Ends a scan, as Enter always does. */
  suffix?: string;
  /** Taken off the start of the code. */
  prefix?: string;
}

interface ScanStep {
  /** The key belongs to a scan: keep it from fields and shortcuts. */
  swallow: boolean;
  /** The first character after a pause. */
  begins?: boolean;
  code?: string;
}

export type ScanReader = ReturnType<typeof createScanReader>;

export function createScanReader() {
  let buffer = '';
  let lastKeyAt = 0;
  return {
    reset(): void {
      buffer = '';
    },
    read(key: string, at: number, options: ScanOptions = {}): ScanStep {
      const { minLength = SCAN_MIN_LENGTH, maxDelay = SCAN_MAX_GAP_MS, suffix = 'Enter', prefix = '' } = options;
      if (at - lastKeyAt > maxDelay) buffer = '';
      lastKeyAt = at;
      if (key !== suffix && key !== 'Enter') {
        if (key.length !== 1) return { swallow: false };
        buffer += key;
        return { swallow: buffer.length >= BURST_KEYS, begins: buffer.length === 1 };
      }
      const typed = buffer;
      buffer = '';
      const code = typed.startsWith(prefix) ? typed.slice(prefix.length) : typed;
      const counts = code.length >= minLength && typed.length >= BURST_KEYS;
      return counts ? { swallow: true, code: code.trim() } : { swallow: false };
    },
  };
}

const NOT_FOR_TYPING = ['button', 'checkbox', 'color', 'file', 'hidden', 'image', 'radio', 'range', 'reset', 'submit'];

/** True in a text field, where keys are typing and not a scan. */
export function shouldIgnoreScanTarget(target: EventTarget | null, scanInput?: Element | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (target.closest('[data-pos-ignore-scan="true"]') || target.isContentEditable) return true;
  if (target instanceof HTMLInputElement) return target !== scanInput && !NOT_FOR_TYPING.includes(target.type);
  return target instanceof HTMLTextAreaElement;
}
