import { closeSync, constants, openSync, readSync } from 'node:fs';

const { O_RDWR, O_NOCTTY, O_NONBLOCK } = constants;

/** A serial printer without a cable. Fails on Windows, and where the optional native packages are missing. */
export async function openPseudoTerminal(): Promise<{ path: string; received: number[]; unplug(): void }> {
  const [koffi] = await Promise.all([import('koffi'), import('serialport')]);
  const printer = openSync('/dev/ptmx', O_RDWR | O_NOCTTY | O_NONBLOCK);
  const libc = koffi.load(null);
  for (const step of ['grantpt', 'unlockpt']) libc.func(`int ${step}(int fd)`)(printer);
  const path: string = libc.func('const char *ptsname(int fd)')(printer);

  const received: number[] = [];
  const buffer = Buffer.alloc(4096);
  const reading = setInterval(() => {
    try {
      received.push(...buffer.subarray(0, readSync(printer, buffer)));
    } catch {
      // Nothing has come, or nobody has the port open.
    }
  }, 5);

  let isPlugged = true;
  function unplug(): void {
    clearInterval(reading);
    if (isPlugged) closeSync(printer);
    isPlugged = false;
  }
  return { path, received, unplug };
}
