/*
 * Keeps the addresses of network printers in a JSON file in the user data folder. The stored list
 * and the function that writes a new one are both handed to rememberAnswering, so tcp.ts needs no
 * knowledge of the file.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { rememberAnswering } from './tcp.ts';

const filePath = () => join(app.getPath('userData'), 'network-printers.json');

function readFile(): string[] {
  try {
    const stored: unknown = existsSync(filePath()) ? JSON.parse(readFileSync(filePath(), 'utf8')) : [];
    // Entries that are not text are dropped, and anything but a list counts as empty.
    return Array.isArray(stored) ? stored.filter((address) => typeof address === 'string') : [];
  } catch (error) {
    console.warn('[Printers] Could not be read:', error);
    return [];
  }
}

function writeFile(addresses: string[]): void {
  try {
    writeFileSync(filePath(), JSON.stringify(addresses));
  } catch (error) {
    console.warn('[Printers] Could not be kept:', error);
  }
}

/** Which network printers answer, from one start of the program to the next. */
export const restoreKnownPrinters = (): void => rememberAnswering(readFile(), writeFile);
