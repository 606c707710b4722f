/** The name of the DevTools binding that carries messages out of a page, and of the event that carries them in. */
export const PORT = '__standInPort';

export type FromPage =
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'open'; url: string };

export type ToPage = { id: number; result?: unknown; error?: string } | { channel: string; args: unknown[] };

type Listener = (event: object, ...args: unknown[]) => void;
type Preload = (require: (name: string) => object, process: object, exports: object) => void;

/** Runs in the page, from its source text: it can use nothing of this file. */
function installInPage(port: string, versions: object, preload: Preload): void {
  const binding: (text: string) => void = Reflect.get(window, port);
  Reflect.deleteProperty(window, port);
  if (window !== window.top) return;

  const post = (message: FromPage) => binding(JSON.stringify(message));
  const replies = new Map<number, PromiseWithResolvers<unknown>>();
  let listeners: { channel: string; listener: Listener }[] = [];
  let lastId = 0;

  window.addEventListener(port, (event) => {
    const message = (event as CustomEvent<ToPage>).detail;
    if ('channel' in message) {
      for (const { channel, listener } of listeners) if (channel === message.channel) listener({}, ...message.args);
      return;
    }
    if (message.error) replies.get(message.id)?.reject(new Error(message.error));
    else replies.get(message.id)?.resolve(message.result);
    replies.delete(message.id);
  });

  // The only way to be asked before Chromium closes a window.
  window.addEventListener('beforeunload', (event) => event.preventDefault());
  window.open = (url = '') => {
    post({ kind: 'open', url: String(url) });
    return null;
  };

  const electron = {
    contextBridge: {
      exposeInMainWorld: (name: string, api: unknown) =>
        Object.defineProperty(window, name, { value: Object.freeze(api), enumerable: true }),
    },
    ipcRenderer: {
      invoke(channel: string, ...args: unknown[]) {
        const reply = Promise.withResolvers();
        replies.set(++lastId, reply);
        post({ kind: 'invoke', id: lastId, channel, args });
        return reply.promise;
      },
      send: (channel: string, ...args: unknown[]) => post({ kind: 'send', channel, args }),
      on(channel: string, listener: Listener) {
        listeners = [...listeners, { channel, listener }];
      },
      removeListener(channel: string, listener: Listener) {
        listeners = listeners.filter((entry) => entry.channel !== channel || entry.listener !== listener);
      },
    },
  };
  const sandboxedRequire = (name: string) => {
    if (name !== 'electron') throw new Error(`A sandboxed preload script can't load ${name}`);
    return electron;
  };
  preload(sandboxedRequire, { versions }, {});
}

/** Wraps a preload script in what a sandboxed renderer would offer it. */
export function pageScript(preloadSource: string): string {
  const versions = JSON.stringify({ chrome: process.versions.chrome, electron: 'stand-in' });
  return `(${installInPage})('${PORT}', ${versions}, (require, process, exports) => {\n${preloadSource}\n})`;
}
