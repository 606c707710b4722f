/*
 * Plays the part of Electron's `app`: it owns the process from start to exit. `start` launches
 * Chromium with the switches gathered so far, runs the given preparation and then resolves
 * `whenReady`. Open windows share the `windows` set; `quit` asks them to close, and `forgetWindow`
 * ends the process once the last has gone.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { devTools, startChromium, stopChromium } from './chromium.ts';
import { settings } from './settings.ts';

export const manifest: { name: string; version: string; main: string } = JSON.parse(
  readFileSync(join(settings.appFolder, 'package.json'), 'utf8'),
);

/** Emits an event that listeners can veto, and says whether it may go ahead. */
export function emitCancelable(emitter: EventEmitter, name: string): boolean {
  // Listeners run inside `emit`, so a veto counts only if it's made synchronously; one made after
  // an await comes too late.
  const event = new Event(name, { cancelable: true });
  emitter.emit(name, event);
  return !event.defaultPrevented;
}

function isHeldByLiveProcess(lockFile: string): boolean {
  try {
    // Signal 0 delivers nothing and only tests for the process. A missing file and a dead process
    // both throw, and both mean that the lock is free.
    return process.kill(Number(readFileSync(lockFile, 'utf8')), 0);
  } catch {
    return false;
  }
}

class App extends EventEmitter {
  readonly isPackaged = settings.isPackaged;
  readonly windows = new Set<{ requestClose(): boolean }>();
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) => this.#switches.push(value ? `--${name}=${value}` : `--${name}`),
  };
  readonly #switches: string[] = [];
  readonly #ready = Promise.withResolvers<void>();
  #isQuitting = false;
  #isExiting = false;

  getName = () => manifest.name;
  getVersion = () => manifest.version;
  whenReady = () => this.#ready.promise;

  getPath(name: string): string {
    const folder = join(settings.dataFolder, name);
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /** The first process leaves its id in a file; a later one knocks by writing another beside it. */
  requestSingleInstanceLock(): boolean {
    const folder = this.getPath('instance');
    const lockFile = join(folder, 'lock');
    if (isHeldByLiveProcess(lockFile)) {
      writeFileSync(join(folder, 'knock'), String(process.pid));
      return false;
    }
    writeFileSync(lockFile, String(process.pid));
    process.on('exit', () => rmSync(lockFile, { force: true }));
    // The folder is watched because the knock file needn't exist yet.
    watch(folder, (change, file) => change === 'change' && file === 'knock' && this.emit('second-instance'));
    return true;
  }

  async start(prepare: () => Promise<void>): Promise<void> {
    if (this.#isExiting) return;
    await startChromium(this.#switches);
    devTools.on('exit', () => this.exit());
    await prepare();
    // Comes last, so that whoever awaits `whenReady` finds Chromium running and the preparation
    // done.
    this.#ready.resolve();
  }

  /** A window that refuses to close calls the quit off. */
  quit(): void {
    if (this.#isQuitting || !emitCancelable(this, 'before-quit')) return;
    this.#isQuitting = true;
    // `map` asks every window even after one has refused; `every` alone would stop there. A
    // refusal resets the flag, so a later quit can try again.
    this.#isQuitting = [...this.windows].map((window) => window.requestClose()).every(Boolean);
    if (this.windows.size === 0) this.exit();
  }

  forgetWindow(window: { requestClose(): boolean }): void {
    this.windows.delete(window);
    if (this.windows.size > 0) return;
    if (this.#isQuitting) this.exit();
    else this.emit('window-all-closed');
  }

  exit(code = 0): void {
    if (this.#isExiting) return;
    // Set before Chromium stops, as its exit event calls this method again; the first caller's
    // code is the one that counts.
    this.#isExiting = true;
    void stopChromium().then(() => process.exit(code));
  }
}

export const app = new App();
