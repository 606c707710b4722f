// One connection for each printer: opened, written to in order, watched, and opened again when it is lost.
import { createChain, sleep } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { asPrinterError, noteOf, PrinterError, troubleOf } from './advice.ts';
import { recordPrinterDiag } from './diagnostics.ts';
import { drawForeignLines } from './escpos/line-picture.ts';
import { paperOf } from './escpos/paper.ts';
import { largestImageBytes, rasterizeEscposQr } from './escpos/qr-raster.ts';
import { printerEvents } from './events.ts';
import { AUTO_CONNECT_CONFIG } from './settings.ts';
import type { Link } from './transports/link.ts';
import { needsChooser, openLink, transportOf } from './transports/open-link.ts';
import type { ConnectionStatus, Printer, PrinterStatus } from './types.ts';

/**
 * Connecting puts a new object in the map, while failures change the present one in place. Code
 * that has awaited can therefore compare objects to learn whether its connection has been replaced
 * or removed.
 */
interface Connection {
  printer: Printer;
  status: ConnectionStatus;
  link: Link | null;
  lastHealthCheck: number;
  consecutiveFailures: number;
  /** The last one, until it is connected again. */
  failure?: unknown;
}

interface ConnectionResult {
  success: boolean;
  printerId: string;
  status: 'connected' | 'error';
  error?: string;
}

const TAG = '[Connection]';

const connections = new Map<string, Connection>();
/**
 * Keyed by printer id, except that Bluetooth printers share one chain.
 */
const chains = new Map<string, ReturnType<typeof createChain>>();
/** A job that broke off in an image left the printer waiting for these bytes. White dots fill it; elsewhere they print nothing. */
const unfinishedImages = new Map<string, number>();
const NOTHING = '\0';
let healthTimer: ReturnType<typeof setInterval> | undefined;

const sharesLink = (printer: Printer): boolean => transportOf(printer) === 'bluetooth';

/** Opening, sending and closing take turns, so that two jobs never mix on the paper. */
function inTurn<T>(printer: Printer, work: () => Promise<T>): Promise<T> {
  // Two Bluetooth printers wait for each other because they share a link. Printers of other kinds
  // hold up only jobs for the same id.
  const key = sharesLink(printer) ? 'bluetooth' : printer.id;
  const chain = chains.get(key) ?? createChain();
  chains.set(key, chain);
  return chain(work);
}

const problemOf = (failure: unknown) => (failure === undefined ? undefined : noteOf(failure, 'Connection failed'));

/**
 * Leaving out the failure clears the one remembered before. The event goes out even when no
 * connection is stored, which disconnect relies on after deleting it.
 */
function announce(printerId: string, status: ConnectionStatus, failure?: unknown): void {
  const connection = connections.get(printerId);
  if (connection) connection.failure = failure;
  printerEvents.emitStatusChanged(printerId, status, problemOf(failure));
}

/**
 * Replaces the whole record, so an earlier failure is forgotten and the count starts again from
 * zero unless one is passed.
 */
function store(printer: Printer, status: ConnectionStatus, link: Link | null, consecutiveFailures = 0): void {
  connections.set(printer.id, { printer, status, link, consecutiveFailures, lastHealthCheck: nowMs() });
}

/**
 * Changes the record in place, so that reconnect still recognises it after its wait.
 */
function countFailure(connection: Connection, status: ConnectionStatus, failure?: unknown): void {
  connection.status = status;
  connection.consecutiveFailures += 1;
  announce(connection.printer.id, status, failure);
}

/**
 * No answer, as with a null link, counts as not alive.
 */
const isAlive = async ({ link }: Connection): Promise<boolean> =>
  (await attempt(`${TAG} Failed to verify the connection:`, () => link?.isAlive())) ?? false;

const closeLink = ({ link }: Connection) => attempt(`${TAG} Disconnect error:`, () => link?.close?.());

/**
 * Must run inside the printer's turn, as connect does. A link that still answers is kept, and
 * nothing is announced. Otherwise the old link is closed before the new one opens, and the record
 * is replaced only once opening has succeeded.
 */
async function open(printer: Printer): Promise<void> {
  const known = connections.get(printer.id);
  if (known?.status === 'connected' && (await isAlive(known))) return;
  // Many network printers take one connection only. A Bluetooth link stays, as getting it back needs a tap.
  if (known && !sharesLink(known.printer)) await closeLink(known);
  store(printer, 'connected', await openLink(printer));
  announce(printer.id, 'connected');
  printerEvents.emitConnectionRestored(printer.id);
  console.info(`${TAG} Successfully connected to:`, printer.name);
}

function noteFailedConnect(printer: Printer, failure: unknown): void {
  const { id: printerId, name, type, address } = printer;
  const transport = printer.metadata?.transport ?? null;
  recordPrinterDiag('error', 'connect.failed', reportOf(failure), { printerId, name, type, address, transport });
  // The old count is read before the record is replaced, so a printer that had failed twice is
  // stored with three.
  store(printer, 'error', null, (connections.get(printerId)?.consecutiveFailures ?? 0) + 1);
  announce(printerId, 'error', failure);
}

/** Never throws. */
const connect = (printer: Printer): Promise<ConnectionResult> =>
  inTurn(printer, async () => {
    try {
      await open(printer);
      return { success: true, printerId: printer.id, status: 'connected' };
    } catch (failure) {
      noteFailedConnect(printer, failure);
      return { success: false, printerId: printer.id, status: 'error', error: problemOf(failure) };
    }
  });

async function disconnect(printer: Printer): Promise<void> {
  await inTurn(printer, async () => {
    const connection = connections.get(printer.id);
    if (!connection) return;
    // Waiting for its turn lets jobs queued earlier finish before the link closes. The record is
    // deleted before the announcement, so a listener that asks for the status already gets
    // "disconnected".
    await closeLink(connection);
    connections.delete(printer.id);
    announce(printer.id, 'disconnected');
  });
}

/** After the last of its copies, a job leaves the printer to other tills. */
const send = (printer: Printer, job: string, copiesLeft = 0): Promise<void> =>
  inTurn(printer, async () => {
    // Looked up inside the turn, since an earlier job in the queue may have lost or replaced the
    // connection.
    const connection = connections.get(printer.id);
    // The job before this one may have learned why.
    if (connection?.status !== 'connected' || !connection.link)
      throw connection?.failure ?? new PrinterError('Printer not connected', 'not_connected');
    const paperSize = paperOf(printer);
    // Other links get the QR codes and foreign lines turned into images at the width of this
    // printer's paper.
    const written = connection.link.drawsQrItself
      ? job
      : drawForeignLines(rasterizeEscposQr(job, paperSize), paperSize);
    const unfinished = unfinishedImages.get(printer.id) ?? 0;
    try {
      // If a job broke off and its largest image had 500 bytes, the next one starts with 500 zero
      // bytes. The printer takes them as the rest of the image instead of swallowing the new
      // receipt's text.
      await connection.link.send(NOTHING.repeat(unfinished) + written, { ...printer, paperSize });
      // Cleared only after the send has succeeded. If it fails again, the larger of the old and
      // new amounts is kept, because either image may be the one left open.
      unfinishedImages.delete(printer.id);
      connection.consecutiveFailures = 0;
      connection.lastHealthCheck = nowMs();
      if (copiesLeft === 0) await connection.link.rest?.();
    } catch (failure) {
      const error = asPrinterError(failure);
      // A printer that was busy has got nothing of it.
      if (troubleOf(error) !== 'busy')
        unfinishedImages.set(printer.id, Math.max(unfinished, largestImageBytes(written)));
      // Another window may reach it now, and many take one connection only.
      if (!sharesLink(printer)) await closeLink(connection);
      // The stored failure makes jobs already waiting for this printer fail with the same cause,
      // until a new connection is made. Throwing it as well tells this job's caller.
      countFailure(connection, 'error', error);
      throw error;
    }
  });

/**
 * The wait doubles with the failures counted: one gives twice INITIAL_RETRY_DELAY, two give four
 * times, up to MAX_RETRY_DELAY. At MAX_RETRY_ATTEMPTS it gives up and leaves the status as it is.
 */
async function reconnect(connection: Connection): Promise<void> {
  const { MAX_RETRY_ATTEMPTS, INITIAL_RETRY_DELAY, MAX_RETRY_DELAY } = AUTO_CONNECT_CONFIG;
  const { printer, consecutiveFailures } = connection;
  if (consecutiveFailures >= MAX_RETRY_ATTEMPTS) {
    console.warn(`${TAG} Max reconnection attempts reached for:`, printer.name);
    return;
  }
  connection.status = 'connecting';
  announce(printer.id, 'connecting');
  // The wait is outside the printer's turn, so a print or a disconnect can go ahead meanwhile.
  await sleep(Math.min(INITIAL_RETRY_DELAY * 2 ** consecutiveFailures, MAX_RETRY_DELAY));
  // Meanwhile it may have been removed, or connected by a print.
  if (connections.get(printer.id) !== connection) return;
  // A printer that needs the chooser is not opened from here. It goes to "error" with a Bluetooth
  // failure to show.
  if (needsChooser(printer)) {
    const failure = new PrinterError('Failed to establish Bluetooth connection', 'no_bluetooth');
    countFailure(connection, 'error', failure);
  } else await connect(printer);
}

async function checkHealth(): Promise<void> {
  // Iterates over a copy, because connections can be added or removed while a check is awaited.
  for (const connection of [...connections.values()]) {
    const { id: printerId, name } = connection.printer;
    const lost = connection.status === 'connected' && !(await isAlive(connection));
    connection.lastHealthCheck = nowMs();
    // The check does not take a turn, so a disconnect or a new connection may have happened
    // meanwhile. A result for an outdated record is dropped.
    if (!lost || connections.get(printerId) !== connection) continue;
    console.warn(`${TAG} Lost connection to:`, name);
    countFailure(connection, 'disconnected');
    printerEvents.emitConnectionLost(printerId, 'Health check failed');
    // Not awaited, so that one printer's retry delay does not hold up the checks of the others.
    void reconnect(connection);
  }
}

/**
 * A printer without a record reads as disconnected, with lastChecked 0 and no error message.
 */
function getStatus(printerId: string): PrinterStatus {
  const { status = 'disconnected', lastHealthCheck = 0, failure } = connections.get(printerId) ?? {};
  const isOnline = status === 'connected';
  return { printerId, status, isOnline, lastChecked: lastHealthCheck, errorMessage: problemOf(failure) };
}

export const printerConnectionManager = {
  connect,
  disconnect,
  send,
  getStatus,
  isConnected: (printerId: string): boolean => getStatus(printerId).isOnline,

  getConnectedPrinters: (): Printer[] =>
    [...connections.values()].filter(({ status }) => status === 'connected').map(({ printer }) => printer),

  /** The desktop host closes its ports and sockets when the computer goes to sleep. */
  async dropHostLinks(): Promise<void> {
    // Bluetooth links are left open here, as the pattern names only the other transports.
    const held = [...connections.values()].filter(({ printer }) => /^(wifi|serial|usb)$/.test(transportOf(printer)));
    await Promise.all(held.map(({ printer }) => disconnect(printer)));
  },

  /** For a link that pairing has opened already. */
  markExternallyConnected(printer: Printer, link: Link): void {
    store(printer, 'connected', link);
    announce(printer.id, 'connected');
  },

  startHealthMonitoring(): void {
    // Starting twice keeps the one timer. Stopping resets the variable, without which a later
    // start would do nothing.
    healthTimer ??= setInterval(checkHealth, AUTO_CONNECT_CONFIG.HEALTH_CHECK_INTERVAL);
  },

  stopHealthMonitoring(): void {
    clearInterval(healthTimer);
    healthTimer = undefined;
  },
};
