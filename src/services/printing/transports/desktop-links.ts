// Printers that the desktop host reaches for the page.
import { sleep } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import type { DesktopHostApi } from '#platform/bridge/api.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { PrinterError, troubleOf } from '../advice.ts';
import { recordPrinterDiag } from '../diagnostics.ts';
import { toBytes } from '../escpos/text.ts';
import { escposToHtml } from '../html/roll-page.ts';
import { DEFAULT_BAUD_RATE, WIFI_PRINTER_CONFIG } from '../settings.ts';
import type { Printer } from '../types.ts';
import { ensure, type Link } from './link.ts';

export const queueNameOf = ({ metadata, address, name }: Printer) => firstText(metadata?.systemName, address, name);

/** A Windows queue that passes bytes on as they are. */
export async function openRawQueue(printer: Printer): Promise<Link> {
  const host = getDesktopHostApi();
  ensure(host?.rawPrintWrite, 'Windows RAW printing is not available on this computer');
  const systemName = queueNameOf(printer);
  ensure(systemName, 'Windows printer queue name is missing');

  const listQueues = () => attempt('[Connection] Failed to list RAW queues:', () => host.rawPrintList?.());
  const isOurs = (queue: { name: string }) => queue.name === systemName;
  const listed = await listQueues();
  if (listed?.reason === 'not_windows') {
    // macOS and Linux take no raw bytes from the host, but the same queue prints the job as a page.
    const known = (await host.getPrinters()).some(isOurs);
    ensure(known, `This computer no longer lists the printer ${systemName}`);
    return openSystemPrinter({ name: systemName });
  }
  if (listed?.supported && listed.queueCount && !listed.printers.some(isOurs)) {
    console.warn('[Connection] RAW queue not in current list:', systemName);
  }

  return {
    async send(job) {
      const answer = await host.rawPrintWrite({ printerName: systemName, data: toBytes(job) });
      if (answer.ok) return;
      const { code = 'raw_write_failed', win32Error = null, stage = null } = answer;
      const message = answer.error || 'Windows RAW print failed';
      recordPrinterDiag('error', `raw.print.${code}`, message, {
        printerId: printer.id,
        systemName,
        win32Error,
        stage,
      });
      throw new PrinterError(message, troubleOf(answer));
    },
    async isAlive() {
      const list = await listQueues();
      return !list || (list.supported && (list.printers.length === 0 || list.printers.some(isOurs)));
    },
  };
}

/** An office printer, which gets the job as a page and without a dialog. */
export async function openSystemPrinter({ name }: Pick<Printer, 'name'>): Promise<Link> {
  const host = getDesktopHostApi();
  ensure(host?.printHtml, 'Desktop print bridge is unavailable');
  return {
    drawsQrItself: true,
    async send(job, { paperSize }) {
      const printed = await host.printHtml(escposToHtml(job, paperSize), {
        jobName: `POS Receipt - ${name}`,
        deviceName: name,
        silent: true,
        paperSize,
        marginsType: 'none',
      });
      ensure(printed, 'Desktop print request failed');
    },
    isAlive: () => true,
  };
}

/** A silent job for an office printer that the system no longer lists would bring up the print dialog. */
export async function isMissingSystemPrinter({ name, metadata }: Printer): Promise<boolean> {
  if (metadata?.transport !== 'desktop-host-system') return false;
  const listed = await attempt('[Connection] Failed to list system printers:', () =>
    getDesktopHostApi()?.getPrinters(),
  );
  return listed?.every((printer) => printer.name !== name) ?? false;
}

/** Most slips with their copies are out by then. */
const BUSY_MS = 6 * SECOND_MS;
const TRY_AGAIN_MS = 200;
/** Printers that turned this till away for all that time: until they answer, nobody waits for them again. */
const keptShut = new Set<string>();

/** Many network printers serve one till at a time and turn others away. For work that has then sent nothing yet. */
async function onceFree<T>(printerId: string, work: () => Promise<T>): Promise<T> {
  const started = nowMs();
  for (let tries = 1; ; tries++) {
    try {
      const result = await work();
      keptShut.delete(printerId);
      return result;
    } catch (error) {
      const code = troubleOf(error);
      if (code !== 'refused' && code !== 'hung_up') throw error;
      if (nowMs() - started > BUSY_MS) keptShut.add(printerId);
      if (tries > 1 && keptShut.has(printerId)) throw error;
    }
    // The first time, it may only have hung up on a quiet line.
    if (tries > 1) await sleep(TRY_AGAIN_MS);
  }
}

export async function openTcp(printer: Printer): Promise<Link> {
  const host = getDesktopHostApi();
  ensure(host?.tcpConnect, 'Wi‑Fi printing is not available in the browser. Use the desktop or Android app.');
  const dial = () => host.tcpConnect({ host: printer.address, port: printer.port ?? WIFI_PRINTER_CONFIG.DEFAULT_PORT });
  let line: string | undefined;
  const hangUp = async () => {
    const id = line;
    line = undefined;
    if (id) await attempt('[Connection] Failed to close the line:', () => host.tcpClose(id));
  };
  line = await onceFree(printer.id, dial);
  await hangUp();
  return {
    async send(job) {
      const data = toBytes(job);
      const written = await onceFree(printer.id, async () => {
        line ??= await dial();
        return host.tcpWrite({ id: line, data }).catch(async (error) => {
          if (troubleOf(error) === 'hung_up') await hangUp();
          throw error;
        });
      });
      ensure(written, 'Desktop TCP print write failed', 'unreachable');
    },
    isAlive: () => true,
    close: hangUp,
    rest: hangUp,
  };
}

type SerialTarget = Pick<Printer, 'address' | 'metadata'>;

export const serialPathOf = ({ metadata, address }: SerialTarget): string | undefined =>
  metadata?.path || (/^(COM\d|\/dev\/)/i.test(address) ? address : undefined);

async function findSerialPath(host: DesktopHostApi, { metadata = {} }: SerialTarget): Promise<string> {
  const { supported, ports } = await host.serialListPorts();
  ensure(supported || ports.length > 0, 'desktop_host_serial_unavailable', 'no_serial_support');
  const is = (hex: string | null | undefined, id?: number) => Number.parseInt(hex ?? '', 16) === id;
  const { usbVendorId, usbProductId } = metadata;
  const own = ports.find(
    (port) => is(port.vendorId, usbVendorId) && (!usbProductId || is(port.productId, usbProductId)),
  );
  // Another maker's port may be a scale or a display, which would swallow the receipt.
  const path = (usbVendorId ? own : ports[0])?.path;
  ensure(path, 'No USB/serial ports found. Plug in the printer and try again.');
  return path;
}

export async function openDesktopSerial(host: DesktopHostApi, printer: SerialTarget): Promise<Link> {
  const path = serialPathOf(printer) ?? (await findSerialPath(host, printer));
  const open = () => host.serialOpen({ path, baudRate: printer.metadata?.baudRate ?? DEFAULT_BAUD_RATE });
  await open();
  return {
    async send(job) {
      // Sleep or a pulled cable closes the port without telling the page. Opening an open port is harmless.
      await open();
      ensure(await host.serialWrite({ path, data: toBytes(job) }), 'Desktop serial print write failed', 'unplugged');
    },
    async isAlive() {
      if (printer.metadata?.transport !== 'desktop-host-serial') return true;
      const list = await attempt('[Connection] Failed to list serial ports:', () => host.serialListPorts());
      return !list?.supported || list.ports.length > 0;
    },
    close: () => host.serialClose(path),
  };
}
