// A USB scanner is a keyboard that types a code faster than anybody can, and ends it with Enter.

export const SCAN_MAX_GAP_MS = 80;

const SHORTEST_SCAN = 4;

/** This many fast keys in a row are a scanner, not a person. */
const BURST_KEYS = 3;

/** Longer than a quantity that a quick hand types in one go. */
const SHORTEST_IN_FIELD = 6;
/** No hand is this quick, however short the code. */
const SCANNER_GAP_MS = 25;

export interface ScanOptions {
  minLength?: number;
  maxDelay?: number;
  /** Ends a scan, as Enter always does. */
  suffix?: string;
  /** Taken off the start of the code. */
  prefix?: string;
}

interface ScanStep {
  /** The key belongs to a scan: keep it from shortcuts and buttons. */
  swallow: boolean;
  code?: string;
  /** The code can't have been typed either where typing is what one does. */
  isSureInField?: boolean;
}

export function createScanReader() {
  let buffer = '';
  let beganAt = 0;
  let lastKeyAt = 0;
  return {
    /** How many characters have come without a pause. */
    get length(): number {
      return buffer.length;
    },
    read(key: string, at: number, options: ScanOptions = {}): ScanStep {
      const { minLength = SHORTEST_SCAN, maxDelay = SCAN_MAX_GAP_MS, suffix = 'Enter', prefix = '' } = options;
      // Either way: a clock that was set back must not join this key to an old one.
      if (Math.abs(at - lastKeyAt) > maxDelay) buffer = '';
      lastKeyAt = at;
      if (key !== suffix && key !== 'Enter') {
        if (key.length !== 1) return { swallow: false };
        if (!buffer) beganAt = at;
        buffer += key;
        return { swallow: buffer.length >= BURST_KEYS };
      }
      const typed = buffer;
      buffer = '';
      const code = typed.startsWith(prefix) ? typed.slice(prefix.length) : typed;
      if (code.length < minLength || typed.length < BURST_KEYS) return { swallow: false };
      // Words are typed in bursts too, but have no digits.
      const isFast = typed.length >= SHORTEST_IN_FIELD || at - beganAt <= typed.length * SCANNER_GAP_MS;
      return { swallow: true, code: code.trim(), isSureInField: isFast && /^\S*\d\S*$/.test(code) };
    },
  };
}
