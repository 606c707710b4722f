// From what the user picked or typed in the set-up to a connected printer. It becomes the default when the set-up ends.
import { reportOf } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { recordPrinterDiag } from '../diagnostics.ts';
import { NETWORK_PRINTER_NAME } from '../printer-name.ts';
import { enhancedPrinterService as service } from '../printer-service.ts';
import { ensure } from '../transports/link.ts';
import { transportOf } from '../transports/open-link.ts';
import type { Printer } from '../types.ts';
import type { UsbCandidate } from './usb-candidates.ts';
import { getUsbTestConfigs } from './usb-configs.ts';

async function pairCandidate(candidate: UsbCandidate | undefined, usbOnly: boolean): Promise<Printer | null> {
  const { profileId, paperSize, baudRate } = getUsbTestConfigs(candidate?.source ?? 'web_serial_paired')[0];
  const isDefault = false;
  const choose = () => service.pairUsbSerialPrinter({ usbOnly, paperSize, profileId, isDefault });
  if (!candidate) return choose();
  const { source, path, systemName, vendorId, productId } = candidate;
  const name = candidate.label.replace(/\s*—\s*(recommended|already allowed)$/i, '').trim();
  const options = { name, profileId, paperSize, baudRate, vendorId, productId, isDefault };
  if (source === 'desktop_host_raw' && systemName) return service.pairDesktopHostRawPrinter({ ...options, systemName });
  if (source === 'desktop_host' && path) return service.pairDesktopHostSerialPrinter({ ...options, path });
  return (await service.pairAuthorizedWebSerialPrinter(options)) ?? choose();
}

/** Nothing was picked in the browser's list, which may lack the printer. */
export class NoPrinterChosenError extends UserError {}

/** Without a candidate the browser's chooser opens. Throws what the user should read. */
export async function connectUsbPrinter(candidate?: UsbCandidate, { usbOnly = true } = {}): Promise<Printer> {
  const { source, path, systemName, rawKind, vendorId, productId, recommended } = candidate ?? {};
  const chosen = { source, path, systemName, rawKind, vendorId, productId, recommended };
  recordPrinterDiag('info', 'usb.connect.start', 'Connecting to USB printer', chosen);
  const printer = await pairCandidate(candidate, usbOnly).catch((error) => {
    recordPrinterDiag('error', 'usb.connect.error', reportOf(error));
    throw error;
  });
  if (!printer) {
    recordPrinterDiag('warn', 'usb.connect.no_selection', 'No USB printer selected from list');
    throw new NoPrinterChosenError('No printer was selected. Tap “Choose from list” or check the cable.');
  }
  const { id: printerId, name, address, metadata = {} } = printer;
  const { transport, baudRate, kind } = metadata;
  const paired = { printerId, name, address, transport, baudRate, systemName: metadata.systemName, kind };
  recordPrinterDiag('success', 'usb.connect.ok', 'USB printer connected', paired);
  return printer;
}

interface NetworkPrinter {
  name: string;
  address: string;
  port: number;
  paperSize: PaperSize;
}

/** Only a printer that answers is saved. One that is `known` gets the address, and stays what it is. */
export async function connectNetworkPrinter(fields: NetworkPrinter, known?: Printer): Promise<Printer> {
  const { address, port, paperSize } = fields;
  const there = service.getPrinters().find((printer) => printer.address === address && printer.port === port);
  // Many take one connection only.
  if (there) await service.disconnect(there.id);
  ensure(
    await service.testWiFiPrinter(address, port, undefined, { isNew: true }),
    `No printer answers at ${address}:${port}. Check that it is on and on this network. To print its address, hold its feed button while you switch it on.`,
  );
  const moved = known && (await service.updatePrinter(known.id, { address, port }));
  if (moved) return moved;
  const name = fields.name || there?.name || NETWORK_PRINTER_NAME;
  const settings = { ...fields, name, profileId: `xprinter_${paperSize}` };
  const updated = there && (await service.updatePrinter(there.id, settings));
  return updated ?? service.addPrinterManual({ ...settings, type: 'wifi', enabled: true });
}

/** The printer that receipts go to, where it has stopped answering: `added` may be the same one at a new address. */
export function lostPrinterLike(added: Printer): Printer | null {
  const known = service.getDefaultPrinter();
  if (!known || known.id === added.id || [known, added].some((printer) => transportOf(printer) !== 'wifi')) return null;
  return ['error', 'connecting'].includes(service.getStatus(known.id).status) ? known : null;
}

/** `known` keeps its name, its settings and what waits for it. */
export async function mergeIntoKnown(known: Printer, { id, address, port }: Printer): Promise<void> {
  await service.removePrinter(id);
  await service.updatePrinter(known.id, { address, port });
}
