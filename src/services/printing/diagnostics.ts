// The last things that went wrong with printers, kept for support.
import { createSignal } from '#lib/signal.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { truncate } from '#lib/values.ts';
import { getRuntimeTarget, isDesktopHost } from '#platform/runtime.ts';
import { APP_VERSION, BUILD_NUMBER } from '#platform/version.ts';

type Detail = Record<string, string | number | boolean | null | undefined>;

interface PrinterDiagEvent {
  at: string;
  level: 'info' | 'success' | 'warn' | 'error';
  code: string;
  message: string;
  detail?: Detail;
}

/**
 * The 41st event pushes out the oldest.
 */
const KEPT_EVENTS = 40;
const LONGEST_TEXT = 200;

/**
 * Fires for events of level "error" and no others.
 */
export const printerFailed = createSignal<PrinterDiagEvent>('[PrinterDiag]');

/**
 * The time in base 36 keeps the id short. It is not random, so two made in the same millisecond
 * are equal.
 */
const newSessionId = (): string => `prt_${nowMs().toString(36)}`;

let events: PrinterDiagEvent[] = [];
let sessionId = newSessionId();

const shortened = (value: Detail[string]) => (typeof value === 'string' ? truncate(value, LONGEST_TEXT) : value);

/**
 * Undefined entries are dropped while null ones stay, so a detail can still say that a value is
 * absent. Long strings are cut and other values pass unchanged.
 */
const tidy = (detail: Detail): Detail =>
  Object.fromEntries(
    Object.entries(detail).flatMap(([name, value]) => (value === undefined ? [] : [[name, shortened(value)]])),
  );

export function recordPrinterDiag(level: PrinterDiagEvent['level'], code: string, message: string, detail?: Detail) {
  const event = { at: nowIso(), level, code, message, detail: detail && tidy(detail) };
  events = [...events, event].slice(-KEPT_EVENTS);
  // The console has no "success" method, so that level is written as info.
  console[level === 'success' ? 'info' : level](`[PrinterDiag] ${code}: ${message}`, event.detail);
  if (level === 'error') printerFailed.emit(event);
}

export const getPrinterDiagEvents = (): PrinterDiagEvent[] => [...events];

/**
 * A new session id keeps later snapshots apart from those taken before the clearing.
 */
export function clearPrinterDiagEvents(): void {
  events = [];
  sessionId = newSessionId();
}

/**
 * A missing detail becomes null, because JSON would leave out an undefined one.
 */
export const getPrinterDiagSnapshot = () => ({
  sessionId,
  generatedAt: nowIso(),
  runtime: {
    os: 'web',
    isDesktopHost: isDesktopHost(),
    target: getRuntimeTarget(),
    appVersion: APP_VERSION,
    buildNumber: BUILD_NUMBER,
  },
  eventCount: events.length,
  events: events.map((event) => ({ ...event, detail: event.detail ?? null })),
});
