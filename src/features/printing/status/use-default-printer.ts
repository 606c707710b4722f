import { useCallback, useEffect, useState } from 'react';
import { watchPrinters } from '#services/printing/events.ts';
import { hasPrinter, loadPrinterService } from '#services/printing/triggers.ts';

export interface DefaultPrinterState {
  status: 'connecting' | 'connected' | 'disconnected' | 'error' | 'no_printer';
  name: string;
  queued: number;
  /** Of a printer that is connected and prints nothing. */
  problem?: string;
}

/** A till without a printer never loads the printer service. */
async function read(): Promise<DefaultPrinterState> {
  const service = hasPrinter() ? await loadPrinterService() : null;
  service?.initialize();
  const printer = service?.getDefaultPrinter();
  if (!service || !printer) return { status: 'no_printer', name: '', queued: 0 };
  const online = printer.type === 'device' || service.isConnected(printer.id);
  // Also what was given up: nobody has got those slips.
  const { total: queued } = service.getQueueStats();
  if (!online) return { status: 'disconnected', name: printer.name, queued };
  return { status: 'connected', name: printer.name, queued, problem: service.whyQueueWaits() };
}

/** How the default printer stands. Another tab sends no events, so it is also read every `everyMs`. */
export function useDefaultPrinter(everyMs: number, failureLabel: string) {
  const [state, setState] = useState<DefaultPrinterState>({ status: 'connecting', name: '', queued: 0 });
  const setStatus = useCallback((status: DefaultPrinterState['status']) => setState((now) => ({ ...now, status })), []);
  const refresh = useCallback(
    () =>
      read().then(setState, (error) => {
        console.warn(failureLabel, error);
        setStatus('error');
      }),
    [failureLabel, setStatus],
  );
  useEffect(() => {
    void refresh();
    const timer = setInterval(refresh, everyMs);
    const unwatch = watchPrinters(refresh);
    return () => {
      clearInterval(timer);
      unwatch();
    };
  }, [refresh, everyMs]);
  return { ...state, refresh, setStatus };
}
