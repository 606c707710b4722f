// A USB scanner is a keyboard that types a code faster than anybody can. Behind it come Enter, two Enters, Tab or nothing.

import { isPrintedBarcode } from '#lib/barcode.ts';

export const SCAN_MAX_GAP_MS = 80;

/** Some scanners take a moment before Enter. Nobody presses a key this soon after a scan. */
const LATE_END_MS = 200;

export const SHORTEST_SCAN = 4;

/** With no key behind it, a shorter one may be a quantity. */
export const SHORTEST_WITHOUT_END = 8;

/** This many fast keys in a row are a scanner, not a person. */
export const BURST_KEYS = 3;

/** Longer than a quantity that a quick hand types in one go. */
const SHORTEST_IN_FIELD = 6;
/** No hand is this quick, however short the code. */
const SCANNER_GAP_MS = 25;

/** Words are typed in bursts too, but have no digits. */
const looksLikeCode = (text: string): boolean => /^\S*\d\S*$/.test(text);

export interface ScanOptions {
  minLength?: number;
  maxDelay?: number;
  /** Ends a scan, as Enter and Tab always do. */
  suffix?: string;
  /** Taken off the start of the code. */
  prefix?: string;
  /** Where typing is what one does, only what can't have been typed is a scan. */
  inField?: boolean;
  /** Whether the shop sells goods with this code. */
  isKnown?(code: string): boolean;
}

interface ScanStep {
  /** The key belongs to a scan: keep it from shortcuts, fields and buttons. */
  swallow: boolean;
  code?: string;
}

export function createScanReader() {
  let buffer = '';
  /** What came before the last pause. A busy device hands over the rest of a code late, but with its own time. */
  let cutOff = '';
  let beganAt = 0;
  let lastKeyAt = 0;
  /** How soon an end key must follow the last code to belong to it. */
  let endsWithinMs = -1;

  function end(endKey: string, at: number, options: ScanOptions): string | undefined {
    const { minLength = SHORTEST_SCAN, maxDelay = SCAN_MAX_GAP_MS, prefix = '', inField } = options;
    const typed = buffer;
    buffer = '';
    const code = typed.startsWith(prefix) ? typed.slice(prefix.length) : typed;
    if (code.length < minLength || typed.length < BURST_KEYS) return;
    const gapMs = (at - beganAt) / typed.length;
    const isFast = typed.length >= SHORTEST_IN_FIELD || gapMs <= SCANNER_GAP_MS;
    const isOnGoods = () =>
      isPrintedBarcode(code) || (code.length >= SHORTEST_WITHOUT_END && !!options.isKnown?.(code));
    // People and their programs leave a field by Tab, or by nothing, all the time.
    const isScan = endKey === 'Enter' ? isFast && looksLikeCode(code) : isOnGoods();
    if (inField && !isScan) return;
    endsWithinMs = endKey ? maxDelay : LATE_END_MS;
    return code.trim();
  }

  return {
    /** How many characters have come without a pause. */
    get length(): number {
      return buffer.length;
    },
    read(key: string, at: number, options: ScanOptions = {}): ScanStep {
      const { maxDelay = SCAN_MAX_GAP_MS, suffix = 'Enter' } = options;
      const isEnd = key === suffix || key === 'Enter' || key === 'Tab';
      // Either way: a clock that was set back must not join this key to an old one.
      const gapMs = Math.abs(at - lastKeyAt);
      lastKeyAt = at;
      if (isEnd && gapMs <= endsWithinMs) return { swallow: true };
      if (gapMs > maxDelay) buffer = cutOff = '';
      if (isEnd || key.length === 1) {
        buffer ||= cutOff;
        cutOff = '';
        endsWithinMs = -1;
      }
      if (isEnd) {
        const code = end(key, at, options);
        return { swallow: code !== undefined, code };
      }
      if (key.length !== 1) return { swallow: false };
      if (!buffer) beganAt = at;
      buffer += key;
      return { swallow: !options.inField && buffer.length >= BURST_KEYS };
    },
    /** The keys have paused: the code of a scanner that sends nothing behind it. */
    pause(options: ScanOptions = {}): string | undefined {
      if (buffer.length < SHORTEST_WITHOUT_END || !looksLikeCode(buffer)) return;
      cutOff = buffer;
      return end('', lastKeyAt, options);
    },
  };
}
