// Finds printers that a till can add. One search runs at a time; a second caller joins it.
import { withTimeoutOr } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { chunk, isRecord } from '#lib/values.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { printerEvents } from '../events.ts';
import { getPrinters } from '../printer-list.ts';
import { DISCOVERY_CONFIG, STORAGE_KEYS, WIFI_PRINTER_CONFIG } from '../settings.ts';
import { transportOf } from '../transports/open-link.ts';
import type { FoundPrinter } from '../types.ts';
import { isBluetoothEnabled, radios } from './radios.ts';
import { byRank, matchesPrinterPatterns, ofAdvertisement, ofNetworkPrinter, ofSystemPrinter } from './records.ts';

type Kind = 'bluetooth' | 'wifi' | 'device';
type OnFound = (printer: FoundPrinter) => void;

/**
 * The object also identifies its search: a task compares it with running to learn whether its
 * search is still on.
 */
interface Search {
  callbacks: Set<OnFound>;
  stopped: PromiseWithResolvers<'stopped'>;
}

const TAG = '[Discovery]';
const { DEFAULT_PORT } = WIFI_PRINTER_CONFIG;
const PROBES_AT_ONCE = 10;

/**
 * Kept between searches until it is cleared. A printer found again replaces its entry, as the id
 * is the key.
 */
const discoveredPrinters = new Map<string, FoundPrinter>();
let running: Search | null = null;

function notifyPrinterFound(printer: FoundPrinter | null): void {
  if (!printer) return;
  discoveredPrinters.set(printer.id, printer);
  // A callback that throws is logged and does not keep the others from being told. Without a
  // search there are no callbacks, but the find is still stored and announced.
  for (const callback of running?.callbacks ?? []) attemptSync(`${TAG} Callback error:`, () => callback(printer));
  printerEvents.emitDiscoveryFound(printer);
}

const isFind = (value: unknown): value is FoundPrinter => isRecord(value) && typeof value.id === 'string';

function loadCache(onFound: OnFound): void {
  const stored = keyValueStorage.getJson(STORAGE_KEYS.DISCOVERY_CACHE);
  for (const entry of Array.isArray(stored) ? stored.filter(isFind) : []) {
    if (nowMs() - entry.lastSeen >= DISCOVERY_CONFIG.DEVICE_CACHE_TTL) continue;
    const known = discoveredPrinters.get(entry.id);
    // Stored fields win over those in memory, and the source becomes "cached". A printer still in
    // memory counts as just seen, while another keeps its stored time, so reading the cache does
    // not prolong its life.
    const printer: FoundPrinter = { ...known, ...entry, source: 'cached', lastSeen: known ? nowMs() : entry.lastSeen };
    discoveredPrinters.set(printer.id, printer);
    onFound(printer);
  }
}

/** Whatever accepts a connection counts as a printer. Nothing is sent. */
async function testWiFiPrinter(
  host: string,
  port: number = DEFAULT_PORT,
  timeoutMs = 3 * SECOND_MS,
  { isNew = false } = {},
) {
  const bridge = getDesktopHostApi();
  if (!bridge) return null;
  // The connection that is opened goes straight to tcpClose. A refusal, or a failure to close,
  // ends as null instead of an error.
  const knock = bridge
    .tcpConnect({ host, port, isNew })
    .then(bridge.tcpClose)
    .then(
      () => ofNetworkPrinter(host, port),
      () => null,
    );
  // Running out of time does not cancel the knock. A connection accepted late is still closed, but
  // no longer reported.
  const found = await withTimeoutOr(knock, timeoutMs, null);
  notifyPrinterFound(found);
  return found;
}

async function discoverWiFiPrinters(search: Search): Promise<void> {
  // Saved network printers are listed without a knock, and before the address is looked up, so
  // they appear even when the device is not on Wi-Fi.
  for (const { name, address, port = DEFAULT_PORT } of getPrinters().filter((one) => transportOf(one) === 'wifi')) {
    notifyPrinterFound({ ...ofNetworkPrinter(address, port), name, source: 'cached' });
  }
  const own = await radios.wifiAddress();
  if (!own) return console.info(`${TAG} Not connected to WiFi or no IP address`);
  const hosts = Array.from({ length: 254 }, (_, index) => own.replace(/\d+$/, String(index + 1)));
  // Ten at a time makes 26 groups of up to about a second each. The search may end sooner, so a
  // new group starts only while this search is still running.
  for (const group of chunk(hosts, PROBES_AT_ONCE)) {
    if (running !== search) return;
    await Promise.all(group.map((host) => host !== own && testWiFiPrinter(host, DEFAULT_PORT, SECOND_MS)));
  }
}

async function discoverDesktopHostSystemPrinters(): Promise<void> {
  for (const queue of (await getDesktopHostApi()?.getPrinters()) ?? []) notifyPrinterFound(ofSystemPrinter(queue));
}

async function discoverBluetoothPrinters(search: Search, durationMs: number): Promise<void> {
  if (!(await radios.requestBluetoothPermissions())) {
    return console.info(`${TAG} Bluetooth permissions not granted - cannot scan`);
  }
  if (!(await isBluetoothEnabled())) return console.info(`${TAG} Bluetooth is not enabled`);
  const stopScan = radios.bleCentral?.scan((error, device) => {
    if (device) notifyPrinterFound(ofAdvertisement(device));
    else console.warn(`${TAG} Scan error:`, error);
  });
  // Waits for the scan time to pass or for the search to be stopped, whichever comes first. The
  // scan is ended in both cases.
  const ending = await withTimeoutOr(search.stopped.promise, durationMs, 'finished');
  stopScan?.();
  // A stopped search leaves the old cache in place. One that runs its time saves the whole list,
  // with network printers and system queues too.
  if (ending === 'stopped') return;
  attemptSync(`${TAG} Failed to save printers to cache:`, () =>
    keyValueStorage.setJson(STORAGE_KEYS.DISCOVERY_CACHE, [...discoveredPrinters.values()]),
  );
}

function stopDiscovery(): void {
  if (!running) return;
  // Resolving the promise ends both the Bluetooth wait and startDiscovery's own. With no search
  // running, nothing is announced.
  running.stopped.resolve('stopped');
  running = null;
  printerEvents.emitDiscoveryCompleted(discoveredPrinters.size);
}

/** Ends when the search has stopped, and never fails. No runtime here has a built-in printer to find. */
async function startDiscovery(onFound: OnFound, options: { types?: Kind[]; timeout?: number } = {}): Promise<void> {
  // A joining caller's options are ignored and its promise resolves at once, not at the end of the
  // search. It hears of printers found from then on.
  if (running) return void running.callbacks.add(onFound);
  const { types = ['bluetooth', 'wifi', 'device'], timeout = DISCOVERY_CONFIG.BLE_SCAN_DURATION } = options;
  const search: Search = { callbacks: new Set([onFound]), stopped: Promise.withResolvers() };
  // Set before the tasks start, because finds are passed on through running and the Wi-Fi task
  // checks it.
  running = search;
  printerEvents.emitDiscoveryStarted(types);
  attemptSync(`${TAG} Failed to load cached printers:`, () => loadCache(onFound));

  // Asking for "bluetooth" also lists the computer's print queues, while "device" starts no task.
  const bluetooth = types.includes('bluetooth');
  const tasks = Promise.all([
    bluetooth && attempt(`${TAG} Desktop printer listing error:`, discoverDesktopHostSystemPrinters),
    bluetooth && attempt(`${TAG} Bluetooth discovery error:`, () => discoverBluetoothPrinters(search, timeout)),
    types.includes('wifi') && attempt(`${TAG} WiFi discovery error:`, () => discoverWiFiPrinters(search)),
  ]);
  // The extra second lets a Bluetooth scan reach its own end and save the cache before the search
  // is closed.
  await withTimeoutOr(Promise.race([tasks, search.stopped.promise]), timeout + SECOND_MS, null);
  // If this search was stopped and another has begun meanwhile, the new one must be left running.
  if (running === search) stopDiscovery();
}

export const printerDiscovery = {
  startDiscovery,
  stopDiscovery,
  // Sorts a fresh array, so callers can change the list without touching the stored finds.
  getDiscoveredPrinters: (): FoundPrinter[] => [...discoveredPrinters.values()].sort(byRank),
  clearDiscoveredPrinters: (): void => discoveredPrinters.clear(),
  testWiFiPrinter,
  matchesPrinterPatterns,
  isBluetoothEnabled,
};
