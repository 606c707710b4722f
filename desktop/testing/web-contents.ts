/*
 * Plays Electron's `webContents` on top of a Chromium page driven by protocol commands. The
 * constructor opens the page once, and methods that need it wait on that same promise, so a call
 * made too early is carried out when the page is there. Protocol events are turned into Electron's
 * event names and into the state flags. Messages from the page come in through a binding and go to
 * `ipcMain` or the window-open handler, while replies and host messages go back as a DOM event
 * fired by evaluated script.
 */
import { EventEmitter, once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { WebContentsPrintOptions } from 'electron';
import { forChromium, forHost } from './addresses.ts';
import { type ChromiumPage, openChromiumPage } from './chromium-page.ts';
import { ipcMain } from './ipc-main.ts';
import { type FromPage, PORT, pageScript, type ToPage } from './page-side.ts';
import { PRINTERS, printToFile } from './pdf-printer.ts';

/**
 * Compared with the whole address: a `data:text/html,` page with any content after the comma
 * counts as a real page.
 */
const EMPTY_PAGES = ['about:blank', 'data:text/html,'];
const NET_ERRORS = { aborted: -3, failed: -2 };

export class WebContents extends EventEmitter {
  /**
   * Resolves after the listeners are attached and the preload script is installed, so no `loadURL`
   * can navigate before them.
   */
  readonly page: Promise<ChromiumPage>;
  /**
   * Origin by execution context id. A binding call names just its context, and this map turns that
   * into the sender's origin.
   */
  readonly #origins = new Map<number, string>();
  #openHandler?: (details: { url: string }) => unknown;
  #isLoading = false;
  #isNavigating = false;
  #isDestroyed = false;
  #isCrashed = false;

  constructor(preload?: string) {
    super();
    this.page = openChromiumPage().then(async (page) => {
      this.#follow(page);
      if (preload) await this.#connect(page, preload);
      return page;
    });
    // Nothing in this class emits `destroyed`; it has to be emitted on the object from outside,
    // and from then on `send` throws.
    this.once('destroyed', () => {
      this.#isDestroyed = true;
    });
  }

  #follow(page: ChromiumPage): void {
    page.on('Page.frameStartedNavigating', ({ frameId }: { frameId: string }) => {
      // Child frames raise these events too. The main frame is the one whose id equals the
      // target's id.
      if (frameId === page.targetId) this.#isNavigating = true;
    });
    page.on('Page.frameRequestedNavigation', ({ frameId }: { frameId: string }) => {
      if (frameId === page.targetId) this.#isNavigating = true;
    });
    page.on('Page.frameStoppedLoading', ({ frameId }: { frameId: string }) => {
      if (frameId === page.targetId) this.#isNavigating = false;
    });
    // The page objects to every unload. One that is no navigation is the user closing the window.
    page.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
      // Alerts, confirms and prompts are left alone here.
      if (type !== 'beforeunload') return;
      // Accepting lets a reload or navigation go on; refusing keeps the page, and `user-close`
      // leaves the decision to the listener.
      page.post('Page.handleJavaScriptDialog', { accept: this.#isNavigating });
      if (!this.#isNavigating) this.emit('user-close');
    });
    // The empty page that a window starts with can finish loading late, and is none of the host's.
    let isEmptyPage = true;
    page.on('Page.frameNavigated', ({ frame }: { frame: { id: string; url: string } }) => {
      if (frame.id !== page.targetId) return;
      isEmptyPage = EMPTY_PAGES.includes(frame.url);
      if (!isEmptyPage) this.emit('did-navigate');
    });
    page.on('Page.loadEventFired', () => {
      // Without this, the late load of the empty page would end the `once` wait in `loadURL`
      // before the real page is there.
      if (isEmptyPage) return;
      this.#isLoading = false;
      this.#isCrashed = false;
      this.emit('did-finish-load');
    });
    page.on('Page.windowOpen', ({ url }: { url: string }) => this.#openHandler?.({ url: forHost(url) }));
    page.on('Inspector.targetCrashed', () => {
      this.#isCrashed = true;
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
    });
  }

  /**
   * Both commands must be done before the first navigation, because the script runs in documents
   * created after it is added.
   */
  async #connect(page: ChromiumPage, preload: string): Promise<void> {
    page.on('Runtime.executionContextCreated', ({ context }: { context: { id: number; origin: string } }) =>
      this.#origins.set(context.id, forHost(context.origin)),
    );
    page.on('Runtime.bindingCalled', (call: { name: string; payload: string; executionContextId: number }) => {
      if (call.name === PORT) void this.#receive(JSON.parse(call.payload), call.executionContextId);
    });
    await page.send('Runtime.addBinding', { name: PORT });
    await page.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(readFileSync(preload, 'utf8')) });
  }

  /**
   * An `open` or `send` message gets no reply. Any other kind waits for the `ipcMain` answer,
   * which goes back under the message's id to the context that asked, so a frame doesn't receive
   * another frame's reply.
   */
  async #receive(message: FromPage, contextId: number): Promise<void> {
    const event = { sender: this, senderFrame: { origin: this.#origins.get(contextId) } };
    if (message.kind === 'open') this.#openHandler?.({ url: message.url });
    else if (message.kind === 'send') ipcMain.emit(message.channel, event, ...message.args);
    else this.#deliver({ id: message.id, ...(await ipcMain.answer(message.channel, event, message.args)) }, contextId);
  }

  #deliver(message: ToPage, contextId?: number): void {
    // The JSON text doubles as a JavaScript literal, so quotes in the message can't end the
    // expression early. Without a `contextId` the script runs in the page's default context.
    const expression = `dispatchEvent(new CustomEvent('${PORT}', { detail: ${JSON.stringify(message)} }))`;
    void this.page.then((page) => page.post('Runtime.evaluate', { expression, contextId }));
  }

  async loadURL(url: string): Promise<void> {
    this.#isLoading = true;
    const page = await this.page;
    this.emit('did-start-loading');
    const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url: forChromium(url) });
    // A navigation that starts well is not yet a loaded page, so the promise waits for the load
    // event.
    if (!errorText) return void (await once(this, 'did-finish-load'));
    const description = errorText.replace('net::', '');
    // For example, `net::ERR_ABORTED` gives -3, while `net::ERR_CONNECTION_REFUSED` gives -2 with
    // its own description kept.
    const code = description === 'ERR_ABORTED' ? NET_ERRORS.aborted : NET_ERRORS.failed;
    // Failure is told twice, as in Electron: first to listeners such as a retry, then to the
    // caller through the rejected promise.
    this.emit('did-fail-load', {}, code, description, url, true);
    throw new Error(`${description} (${code}) loading '${url}'`);
  }

  send(channel: string, ...args: unknown[]): void {
    // Thrown at once to the caller, not later inside the page promise.
    if (this.#isDestroyed) throw new Error('Object has been destroyed');
    this.#deliver({ channel, args });
  }

  reload(): void {
    void this.page.then((page) => page.post('Page.reload'));
  }

  forcefullyCrashRenderer(): void {
    void this.page.then((page) => page.post('Page.crash'));
  }

  print(options: WebContentsPrintOptions, done: (success: boolean) => void): void {
    void this.page.then((page) => printToFile(page, options)).then(done);
  }

  setWindowOpenHandler(handler: (details: { url: string }) => unknown): void {
    this.#openHandler = handler;
  }

  openDevTools(): void {
    console.info('[Stand-in] F12 opens the developer tools.');
  }

  getPrintersAsync = async () => PRINTERS;
  isLoading = () => this.#isLoading;
  isCrashed = () => this.#isCrashed;
  isDestroyed = () => this.#isDestroyed;
}
