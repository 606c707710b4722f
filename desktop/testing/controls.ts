/*
 * Lets a parent process work the host by messages. Each message names a control and carries an id;
 * `obeyControls` runs the control and sends its result or error back under that id. The controls
 * act on the same windows, menu, screen and boxes that the host uses, so the host's own listeners
 * respond.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock } from 'node:test';
import type { Rectangle } from 'electron';
import type { PowerEvent } from '#platform/bridge/payloads.ts';
import { app } from './app.ts';
import { BrowserWindow } from './browser-window.ts';
import { PROFILE_FOLDER } from './chromium.ts';
import { handedOver, Menu, openBoxes, powerMonitor, screen } from './machine.ts';
import { printJobs } from './pdf-printer.ts';

/**
 * Windows are kept in the order they were opened, so this is the oldest still open. With none, the
 * throw reaches the caller as an error message.
 */
function firstWindow(): BrowserWindow {
  const [window] = BrowserWindow.getAllWindows();
  if (!window) throw new Error('No window is open.');
  return window;
}

/** What a test can do and see in place of the user and the machine. The window meant is the first one. */
const controls = {
  /** Answers, once the first window shows, where its Chromium can be reached. */
  async devToolsAddress() {
    await app.whenReady();
    if (!firstWindow().isShown) await new Promise((resolve) => firstWindow().once('ready-to-show', resolve));
    // Chromium writes the port on the file's first line and a path on the second.
    const [port] = readFileSync(join(PROFILE_FOLDER, 'DevToolsActivePort'), 'utf8').split('\n');
    return `http://127.0.0.1:${port}`;
  },
  windows: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      bounds: window.getBounds(),
      mode: window.mode,
      isShown: window.isShown,
      isFocused: window === BrowserWindow.focused,
    })),
  closeWindow: () => firstWindow().close(),
  quit: () => app.quit(),
  minimize: () => firstWindow().minimize(),
  maximize: () => firstWindow().maximize(),
  moveWindow: (bounds: Rectangle) => firstWindow().setBounds(bounds),
  reportPage: (state: 'unresponsive' | 'responsive') => void firstWindow().emit(state),
  crashPage: () => firstWindow().webContents.forcefullyCrashRenderer(),
  chooseMenuItem: (label: string) => Menu.application?.choose(label),
  power: (event: PowerEvent) => void powerMonitor.emit(event),
  setOtherDisplays: (displays: Rectangle[]) => screen.setOtherDisplays(displays),
  // Only the options are returned, since an `answer` function can't be sent to another process.
  messageBoxes: () => openBoxes.map(({ options }) => options),
  pressButton(label: string) {
    // The oldest box is answered first and leaves the list. Of the buttons ['OK', 'Cancel'],
    // 'Cancel' answers 1; a box without buttons gets 0.
    const box = openBoxes.shift();
    box?.answer(box.options.buttons?.indexOf(label) ?? 0);
  },
  handedOver: () => handedOver,
  printJobs: () => printJobs,
  /** From here on the host's time moves only by `advanceClock`. */
  holdClock: () => mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() }),
  // Needs `holdClock` first. It moves `setTimeout` and `Date`; other timers, such as
  // `setInterval`, keep real time.
  advanceClock: (ms: number) => mock.timers.tick(ms),
};

export type Controls = typeof controls;

export function obeyControls(): void {
  process.on('message', async ({ id, name, args }: { id: number; name: keyof Controls; args: unknown[] }) => {
    try {
      // `await` serves plain and async controls alike. They are called without a `this`, so a
      // control must not rely on one.
      process.send?.({ id, result: await Reflect.apply(controls[name], undefined, args) });
    } catch (error) {
      // As JSON an Error would arrive as an empty object, so its text is sent.
      process.send?.({ id, error: String(error) });
    }
  });
}
