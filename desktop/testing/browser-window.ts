/*
 * Drives a Chromium window by DevTools commands and keeps its mode, bounds and focus on the host's
 * side, so getters can answer without waiting. Commands wait for `webContents.page`, which
 * supplies the target's id. Closing has two halves: `requestClose` asks the listeners and then
 * Chromium, and `#onClosed` runs when Chromium reports the target gone. Until then the window
 * stays in `app.windows`.
 */
import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron';
import { app, emitCancelable } from './app.ts';
import { devTools, post, send } from './chromium.ts';
import { WebContents } from './web-contents.ts';

type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export class BrowserWindow extends EventEmitter {
  /**
   * The host's own record: `focus` sets it and `minimize` clears it.
   */
  static focused: BrowserWindow | null = null;
  static getAllWindows = () => [...app.windows] as BrowserWindow[];

  readonly webContents: WebContents;
  mode: WindowMode = 'normal';
  isShown: boolean;
  #bounds: Rectangle;
  #isClosing = false;
  #isDestroyed = false;

  constructor(options: BrowserWindowConstructorOptions) {
    super();
    const { x = 40, y = 40, width = 800, height = 600, show = true, fullscreen, webPreferences } = options;
    this.#bounds = { x, y, width, height };
    this.isShown = show;
    this.webContents = new WebContents(webPreferences?.preload);
    this.webContents.once('did-finish-load', () => this.emit('ready-to-show'));
    // A close by the user takes the same path as one by the host, so 'close' listeners can veto
    // both.
    this.webContents.on('user-close', () => this.close());
    app.windows.add(this);
    this.#setMode(fullscreen ? 'fullscreen' : 'normal');

    // Target events cover the whole browser, hence the comparison. Listening here also catches a
    // window that went without `requestClose`.
    void this.webContents.page.then(({ targetId }) =>
      devTools.on('Target.targetDestroyed', (gone) => gone.targetId === targetId && this.#onClosed()),
    );
  }

  /** Chromium takes bounds only in the normal mode, and passes through it between any two others. */
  #setMode(mode: WindowMode): void {
    this.mode = mode;
    const { x: left, y: top, width, height } = this.#bounds;
    this.webContents.page
      .then(({ targetId }) => send<{ windowId: number }>('Browser.getWindowForTarget', { targetId }))
      .then(({ windowId }) => {
        // The commands go out in this order without waiting for each other. From maximized to
        // fullscreen that means normal, then the bounds, then fullscreen.
        for (const bounds of [{ windowState: 'normal' }, { left, top, width, height }, { windowState: mode }]) {
          post('Browser.setWindowBounds', { windowId, bounds });
        }
      })
      .catch((error) => this.#isClosing || console.warn('[Stand-in] Could not place a window:', error));
  }

  #onClosed(): void {
    // The guard lets 'closed' fire once. `forgetWindow` comes last because it may end the process,
    // and until then listeners still find the window in the set.
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.webContents.emit('destroyed');
    this.emit('closed');
    app.forgetWindow(this);
  }

  /** False when a listener holds the window back. */
  requestClose(): boolean {
    // A window already on its way out agrees again without asking its listeners twice.
    if (this.#isClosing) return true;
    if (!emitCancelable(this, 'close')) return false;
    this.#isClosing = true;
    void this.webContents.page.then(({ targetId }) => post('Target.closeTarget', { targetId }));
    return true;
  }

  close(): void {
    this.requestClose();
  }

  showInactive(): void {
    this.isShown = true;
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  focus(): void {
    BrowserWindow.focused = this;
    void this.webContents.page.then((page) => page.post('Page.bringToFront'));
  }

  setBounds(bounds: Rectangle): void {
    // Copied here and in `getBounds`, so that a caller who changes its own object doesn't move the
    // window's record.
    this.#bounds = { ...bounds };
    // Applying the current mode again puts the new bounds in during the pass through normal: a
    // maximized window ends maximized, with the new bounds beneath.
    this.#setMode(this.mode);
    this.emit('move');
    this.emit('resize');
  }

  minimize(): void {
    BrowserWindow.focused = null;
    this.#setMode('minimized');
  }

  maximize(): void {
    this.#setMode('maximized');
    this.emit('maximize');
  }

  setFullScreen(isOn: boolean): void {
    this.#setMode(isOn ? 'fullscreen' : 'normal');
    this.emit(isOn ? 'enter-full-screen' : 'leave-full-screen');
  }

  restore = () => this.#setMode('normal');
  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile = (path: string) => this.loadURL(pathToFileURL(path).href);
  getBounds = () => ({ ...this.#bounds });
  /**
   * Has to stand below `getBounds`, since fields are set in order. Both can give the same answer
   * because a change of mode leaves `#bounds` alone.
   */
  getNormalBounds = this.getBounds;
  isMinimized = () => this.mode === 'minimized';
  isMaximized = () => this.mode === 'maximized';
  isFullScreen = () => this.mode === 'fullscreen';
  isDestroyed = () => this.#isDestroyed;
}
