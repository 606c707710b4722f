import { closeSync, constants, openSync, readSync } from 'node:fs';

const { O_RDWR, O_NOCTTY, O_NONBLOCK } = constants;

interface PseudoTerminal {
  path: string;
  received: number[];
  /** While it is on, the printer reads nothing, as without paper. */
  stall(on: boolean): void;
  unplug(): void;
}

/**
 * A serial printer without a cable. Fails on Windows, and where the optional native packages are missing. `onData` is
 * called after each read.
 */
export async function openPseudoTerminal(onData?: () => void): Promise<PseudoTerminal> {
  const [koffi] = await Promise.all([import('koffi'), import('serialport')]);
  const printer = openSync('/dev/ptmx', O_RDWR | O_NOCTTY | O_NONBLOCK);
  const libc = koffi.load(null);
  for (const step of ['grantpt', 'unlockpt']) libc.func(`int ${step}(int fd)`)(printer);
  const path: string = libc.func('const char *ptsname(int fd)')(printer);

  const received: number[] = [];
  let isStalled = false;
  const buffer = Buffer.alloc(4096);
  const reading = setInterval(() => {
    if (isStalled) return;
    try {
      received.push(...buffer.subarray(0, readSync(printer, buffer)));
    } catch {
      // Nothing has come, or nobody has the port open.
      return;
    }
    onData?.();
  }, 5);

  let isPlugged = true;
  function unplug(): void {
    clearInterval(reading);
    if (isPlugged) closeSync(printer);
    isPlugged = false;
  }
  function stall(on: boolean): void {
    isStalled = on;
  }
  return { path, received, stall, unplug };
}
