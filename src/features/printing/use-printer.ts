// The printer service as screen state.
import { useEffect, useState } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { watchPrinters } from '#services/printing/events.ts';
import { enhancedPrinterService as service } from '#services/printing/printer-service.ts';
import type { FoundPrinter, PrinterStatus, PrintResult } from '#services/printing/types.ts';

const DISCOVERY_MS = 15 * SECOND_MS;

/**
 * Builds one snapshot with a new object and a new Map each time, so that setting it as state makes
 * React render again.
 */
function readService() {
  const printers = service.getPrinters();
  return {
    printers,
    defaultPrinter: service.getDefaultPrinter(),
    printerStatus: new Map(printers.map(({ id }) => [id, service.getStatus(id)])),
    jobs: service.getAllJobs(),
    pendingJobs: service.getQueueStats().pending,
  };
}

/**
 * Counts running prints instead of keeping a flag: with two at once the count goes 1, 2, 1, 0, and
 * `isPrinting` stays true until the second has ended. A failed print is counted down too, and its
 * rejection still reaches the caller.
 */
export function usePrinting() {
  const [running, setRunning] = useState(0);
  const whilePrinting =
    <Args extends unknown[]>(print: (...args: Args) => Promise<PrintResult>) =>
    (...args: Args) => {
      setRunning((count) => count + 1);
      return print(...args).finally(() => setRunning((count) => count - 1));
    };
  return { isPrinting: running > 0, whilePrinting };
}

function useDiscovery() {
  const [discoveredPrinters, setDiscovered] = useState<FoundPrinter[]>([]);
  const [isDiscovering, setDiscovering] = useState(false);
  // Keyed by id, so a printer found twice stays one entry: the later find replaces the details but
  // keeps the first one's place in the list.
  const note = (found: FoundPrinter) =>
    setDiscovered((list) => [...new Map([...list, found].map((printer) => [printer.id, printer])).values()]);
  return {
    discoveredPrinters,
    isDiscovering,
    async startDiscovery(): Promise<void> {
      setDiscovering(true);
      setDiscovered([]);
      await service.startDiscovery(note, { timeout: DISCOVERY_MS });
      setDiscovering(false);
    },
    stopDiscovery(): void {
      service.stopDiscovery();
      setDiscovering(false);
    },
    clearDiscovered: () => setDiscovered([]),
  };
}

/** The service's operations, and its state, which follows every change. */
export function usePrinter() {
  const [state, setState] = useState(readService);
  const [isInitialized, setInitialized] = useState(false);
  const { isPrinting, whilePrinting } = usePrinting();

  useEffect(() => {
    const refresh = () => setState(readService());
    // `isInitialized` turns true only after both the start and the first read have gone through.
    attemptSync('[usePrinter] Initialize error:', () => {
      service.initialize();
      refresh();
      setInitialized(true);
    });
    return watchPrinters(refresh);
  }, []);

  // Later entries win: the discovery functions and the wrapped print functions replace those of
  // the same name spread from the service. The service's functions are passed on detached, so they
  // must work without `this`.
  return {
    ...service,
    ...state,
    ...useDiscovery(),
    isInitialized,
    isPrinting,
    printReceipt: whilePrinting(service.printReceipt),
    printTestPage: whilePrinting(service.printTestPage),
    openCashDrawer: whilePrinting(service.openCashDrawer),
    printRaw: whilePrinting(service.print),
    addWiFiPrinter: (name: string, address: string, port = 9100, paperSize: PaperSize = '80mm') =>
      service.addPrinterManual({ name, type: 'wifi', address, port, paperSize, enabled: true }),
    testWiFiPrinter: async (address: string, port?: number) => (await service.testWiFiPrinter(address, port)) !== null,
  };
}

export function usePrinterStatus(printerId?: string): PrinterStatus | null {
  const [status, setStatus] = useState(() => (printerId ? service.getStatus(printerId) : null));
  useEffect(() => {
    // The initial state is computed only for the first id, so a changed id needs a read of its
    // own. The subscription's return value serves as the effect's cleanup.
    setStatus(printerId ? service.getStatus(printerId) : null);
    if (printerId) return service.onStatusChange(printerId, setStatus);
  }, [printerId]);
  return status;
}
