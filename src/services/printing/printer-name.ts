import { dotted } from '#lib/values.ts';

/** Without the address: a 58 in it would tell of narrow paper. */
export const NETWORK_PRINTER_NAME = 'Receipt printer';

interface Named {
  name?: unknown;
  address?: unknown;
}

/** For lists and messages. The set-up proposes one name for all printers in the network, so their addresses tell them apart. */
export const nameAmong = (printers: readonly Named[], { name, address }: Named): string =>
  dotted(String(name), printers.filter((printer) => printer.name === name).length > 1 && String(address));
