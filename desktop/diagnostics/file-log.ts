import { appendFileSync, existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

const MAX_BYTES = 1024 * 1024;
const KEEP_ROTATED = 5;

let logPath: string | null = null;

export const getLogPath = (): string | null => logPath;

export function initLog(): void {
  if (logPath) return;
  try {
    const folder = app.getPath('logs');
    mkdirSync(folder, { recursive: true });
    logPath = join(folder, 'main.log');
  } catch (error) {
    console.warn('[Log] Running without a log file:', error);
  }
  log('info', 'main', `Process start pid=${process.pid} version=${app.getVersion()} platform=${process.platform}`);
  process.on('uncaughtException', (error) => log('error', 'uncaughtException', error));
  process.on('unhandledRejection', (reason) => log('error', 'unhandledRejection', reason));
}

function textOf(value: unknown): string {
  if (value instanceof Error) return `${value.message}\n${value.stack ?? ''}`.trim();
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

function rotateWhenFull(path: string): void {
  try {
    if (statSync(path).size < MAX_BYTES) return;
    for (let age = KEEP_ROTATED - 1; age >= 1; age--) {
      if (existsSync(`${path}.${age}`)) renameSync(`${path}.${age}`, `${path}.${age + 1}`);
    }
    renameSync(path, `${path}.1`);
  } catch {
    // No file yet, or a viewer holds it open: the line goes to the file as it is.
  }
}

/** The line is in the file when this returns, so the last ones before a crash survive. */
export function log(level: string, source: string, ...values: unknown[]): void {
  if (!logPath) return;
  rotateWhenFull(logPath);
  try {
    appendFileSync(logPath, `[${new Date().toISOString()}] [${level}] [${source}] ${values.map(textOf).join(' ')}\n`);
  } catch {
    // There is nowhere left to say it, and a full disk must not stop a sale.
  }
}
