import { BrowserWindow, type WebContentsPrintOptions } from 'electron';
import { log } from '../diagnostics/file-log.ts';
import { messageOf } from '../values.ts';
import { resolvePrintJob } from './print-options.ts';

const print = (window: BrowserWindow, options: WebContentsPrintOptions): Promise<boolean> =>
  new Promise((resolve) => window.webContents.print(options, resolve));

/** True once the job is with the printing system. Each job has a hidden window of its own, without a bridge. */
export async function printHtml(html: unknown, optionsOrJobName: unknown): Promise<boolean> {
  if (typeof html !== 'string' || !html.trim()) return false;
  const { jobName, options } = resolvePrintJob(optionsOrJobName);
  const window = new BrowserWindow({ show: false, webPreferences: { sandbox: true, contextIsolation: true } });
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  try {
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html.toWellFormed())}`);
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
