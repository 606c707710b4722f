// What the host says of a printer that took no job. Its errors carry the code; older hosts send the words alone.
export const HOST_PRINTER_TROUBLES = {
  no_paper: 'No paper',
  lid_open: 'The lid is open',
  offline: 'The printer is offline',
  /** Before a job. It begins like the next one, by which older pages know it, and so it stands first. */
  busy: 'The printer takes no more data: it is busy, or has stopped',
  stalled: 'The printer takes no more data',
  hung_up: 'TCP socket not connected',
  no_serial_support: 'serial port library not installed',
} as const;

export type HostPrinterTrouble = keyof typeof HOST_PRINTER_TROUBLES;

export const printerTrouble = (code: HostPrinterTrouble): Error =>
  Object.assign(new Error(HOST_PRINTER_TROUBLES[code]), { code });
