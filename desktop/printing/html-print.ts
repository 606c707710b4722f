import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, type WebContentsPrintOptions } from 'electron';
import { log } from '../diagnostics/file-log.ts';
import { messageOf } from '../values.ts';
import { resolvePrintJob } from './print-options.ts';

const print = (window: BrowserWindow, options: WebContentsPrintOptions): Promise<boolean> =>
  new Promise((resolve) => window.webContents.print(options, resolve));

/** Chromium refuses a longer address. */
const MAX_ADDRESS_LENGTH = 2 * 1024 * 1024;

/** A page that is loaded from a file could otherwise embed other files of this computer. */
const FILE_PREAMBLE = `<!DOCTYPE html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data: http: https:; font-src data:">`;

/** A long report does not fit into a data address, and goes through a private file that is removed once loaded. */
async function load(window: BrowserWindow, html: string): Promise<void> {
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(html.toWellFormed())}`;
  if (address.length < MAX_ADDRESS_LENGTH) return window.loadURL(address);
  const folder = await mkdtemp(join(tmpdir(), 'vuno-print-'));
  try {
    const file = join(folder, 'document.html');
    await writeFile(file, FILE_PREAMBLE + html);
    await window.loadFile(file);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** True once the job is with the printing system. Each job has a hidden window of its own, without a bridge. */
export async function printHtml(html: unknown, optionsOrJobName: unknown): Promise<boolean> {
  if (typeof html !== 'string' || !html.trim()) return false;
  const { jobName, options } = resolvePrintJob(optionsOrJobName);
  const window = new BrowserWindow({ show: false, webPreferences: { sandbox: true, contextIsolation: true } });
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  try {
    await load(window, html);
    if (await print(window, options)) return true;
    // The named printer is gone: the cashier picks another in the system's dialog.
    return options.silent ? await print(window, { ...options, silent: false, deviceName: '' }) : false;
  } catch (error) {
    // A failed load quotes its address, which is the whole document.
    log('error', 'print-html', `${messageOf(error).replace(/data:text\/html\S*/, 'the document')} job=${jobName}`);
    return false;
  } finally {
    if (!window.isDestroyed()) window.close();
  }
}
