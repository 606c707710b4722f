// Connects the default printer without the cashier's help: at the start, before a print, and after the computer slept.
import { sleep } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { enhancedPrinterService as service } from './printer-service.ts';
import { transportOf } from './transports/open-link.ts';
import type { Printer } from './types.ts';

interface PrinterConnectionState {
  isConnected: boolean;
  lastAttempt: number;
  /** Failures since the last success. */
  retryCount: number;
  currentPrinter: Printer | null;
  needsUserGesture: boolean;
}

const TAG = '[PrinterAutoConnect]';
const AUTO_CONNECT_RETRY_DELAY_MS = 60 * SECOND_MS;
const MAX_AUTO_CONNECT_ATTEMPTS = 2;
/**
 * Failures whose text matches this are taken to need the cashier's tap.
 */
const NEEDS_A_TAP = /user gesture|pair|authorized|NotFoundError|SecurityError/i;

/**
 * One state for the whole module. It tells how the last attempt ended, not whether the printer
 * still answers.
 */
const state: PrinterConnectionState = {
  isConnected: false,
  lastAttempt: 0,
  retryCount: 0,
  currentPrinter: null,
  needsUserGesture: false,
};
let isConnecting = false;
let isInitialized = false;

/**
 * Returns false so that a failed attempt can note its problem and end in one statement. Once set,
 * needsUserGesture survives later failures of another kind, until a connection succeeds.
 */
function noteFailure(problem: string): false {
  state.isConnected = false;
  state.retryCount += 1;
  state.needsUserGesture ||= NEEDS_A_TAP.test(problem);
  return false;
}

async function attemptConnection(): Promise<boolean> {
  // Nothing is awaited between this check and setting the flag, so two attempts cannot overlap.
  // The second caller gets false at once, even if the running attempt succeeds later.
  if (isConnecting) {
    console.info(`${TAG} Connection attempt already in progress`);
    return false;
  }
  isConnecting = true;
  try {
    service.initialize();
    const printer = service.getDefaultPrinter();
    // Having no printer is not a failure, so retryCount stays as it is.
    if (!printer) {
      console.info(`${TAG} No default printer configured`);
      return false;
    }
    // Noted before connecting, so that a failed attempt also leaves its printer and time.
    Object.assign(state, { currentPrinter: printer, lastAttempt: nowMs() });
    // A printer that is already connected skips the connecting but still resets the failures
    // below.
    if (!service.isConnected(printer.id) && !(await service.connect(printer.id))) {
      return noteFailure(service.getStatus(printer.id).errorMessage ?? 'Connection failed');
    }
    Object.assign(state, { isConnected: true, lastAttempt: nowMs(), retryCount: 0, needsUserGesture: false });
    return true;
  } catch (error) {
    return noteFailure(errorMessage(error));
  } finally {
    // Without this, one failure would block every later attempt.
    isConnecting = false;
  }
}

async function connectAtStart(): Promise<void> {
  attemptSync(`${TAG} Enhanced service init failed:`, () => service.initialize());
  const printer = service.getDefaultPrinter();
  if (!printer) return console.info(`${TAG} No default printer configured, skipping`);
  // No attempt is made here, so none is counted; the state only tells that a tap is needed.
  if (transportOf(printer) === 'bluetooth') {
    Object.assign(state, { needsUserGesture: true, currentPrinter: printer });
    console.info(`${TAG} Bluetooth on web needs user tap to reconnect`);
    return;
  }
  // At most two attempts: the first failure is followed by a wait of 60 s, the second ends the
  // sequence.
  for (let made = 1; !(await attemptConnection()); made++) {
    if (made >= MAX_AUTO_CONNECT_ATTEMPTS) {
      console.warn(`${TAG} Auto-connect sequence finished. Printer not connected.`);
      return;
    }
    console.info(`${TAG} Attempt ${made} failed, trying again in ${AUTO_CONNECT_RETRY_DELAY_MS / SECOND_MS} s`);
    await sleep(AUTO_CONNECT_RETRY_DELAY_MS);
    // A print or a forced reconnect may have connected the printer during the wait.
    if (state.isConnected) return;
  }
}

export function initializePrinterAutoConnect(): void {
  if (isInitialized) {
    console.info(`${TAG} Already initialized`);
    return;
  }
  // Set before the sequence starts, so a second call during the wait does not start another.
  isInitialized = true;
  void attempt(`${TAG} Auto-connect sequence error:`, connectAtStart);
}

/**
 * Only allows a later start. The connection and the state stay as they are.
 */
export function cleanupPrinterAutoConnect(): void {
  isInitialized = false;
}

/** True when the default printer is connected afterwards. Never throws. */
export async function ensurePrinterConnection(): Promise<boolean> {
  const printer = service.getDefaultPrinter();
  // The service is asked as well, about the printer that is the default now: the state may be out
  // of date or be about another one.
  if (state.isConnected && printer && service.isConnected(printer.id)) return true;
  console.info(`${TAG} Connection required for printing. Attempting to connect...`);
  return attemptConnection();
}

export async function forceReconnectPrinter(): Promise<boolean> {
  console.info(`${TAG} Force reconnect requested`);
  state.isConnected = false;
  const printer = service.getDefaultPrinter();
  // It drops an idle connection without a word: only a new one tells whether it is still there.
  if (printer && transportOf(printer) === 'wifi') await service.disconnect(printer.id);
  // With other transports, a connection that the service still reports counts as success and is
  // not made anew.
  return attemptConnection();
}

/**
 * A copy, so that changing its fields does not change the module's state.
 */
export const getPrinterConnectionState = (): PrinterConnectionState => ({ ...state });
