/*
 * Provides Electron's `session`, `protocol` and `net` by pausing Chromium's requests over
 * DevTools. Host code leaves a scheme handler and a header rule in two module variables. Once
 * `applySessionRules` has run, a paused request for the app's own address is answered by the
 * handler, and another one passes through the rule. Addresses are translated on the way in by
 * `forHost`, and header values on the way out by `forChromium`.
 */
import { EventEmitter } from 'node:events';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { HeadersReceivedResponse } from 'electron';
import { getMimeType } from 'hono/utils/mime';
import { CHROMIUM_ORIGIN, forChromium, forHost } from './addresses.ts';
import { devTools, PROFILE_FOLDER, post, send } from './chromium.ts';

type Header = { name: string; value: string };
type HeaderRule = (received: object, deliver: (changes: HeadersReceivedResponse) => void) => void;
type PermissionRule = (page: null, permission: string, answer: (isGranted: boolean) => void, details: object) => void;

/**
 * The two response fields are filled only when a request is paused with its response in hand.
 */
interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

/** Chromium's name of a permission, and Electron's. */
const PERMISSIONS = {
  camera: 'media',
  microphone: 'media',
  geolocation: 'geolocation',
  notifications: 'notifications',
  'persistent-storage': 'persistent-storage',
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  'local-network-access': 'local-network-access',
  'local-network': 'local-network',
  'loopback-network': 'loopback-network',
};

/**
 * There is one handler for the whole host: the scheme's name isn't looked at, and a later `handle`
 * replaces the earlier.
 */
let schemeHandler: ((request: Request) => Promise<Response>) | undefined;
/**
 * Until a rule is set, empty changes let each response through with the status and headers it came
 * with.
 */
let headerRule: HeaderRule = (_received, deliver) => deliver({});

export const protocol = {
  // An HTTPS address has all the privileges already.
  registerSchemesAsPrivileged() {},
  handle(_scheme: string, handler: typeof schemeHandler) {
    schemeHandler = handler;
  },
};

export const net = {
  async fetch(fileUrl: string): Promise<Response> {
    // A file whose ending is unknown is served as plain bytes.
    const type = getMimeType(fileUrl) ?? 'application/octet-stream';
    return new Response(await readFile(new URL(fileUrl)), { headers: { 'Content-Type': type } });
  },
};

class Session extends EventEmitter {
  webRequest = {
    onHeadersReceived(rule: HeaderRule) {
      headerRule = rule;
    },
  };

  /** Chromium can't ask as the need arises, so the answers for the app's own pages are fetched beforehand. */
  setPermissionRequestHandler(rule: PermissionRule): void {
    // Needs a running Chromium, as a command sent earlier has no pipe to go into. Camera and
    // microphone both ask the rule about 'media' and so are put to it twice.
    for (const [name, electronName] of Object.entries(PERMISSIONS)) {
      const answer = (isGranted: boolean) =>
        post('Browser.setPermission', { permission: { name }, setting: isGranted ? 'granted' : 'denied' });
      rule(null, electronName, answer, { requestingUrl: forHost(`${CHROMIUM_ORIGIN}/`) });
    }
  }

  // Checks follow from the answers above, and for a serial port Chromium shows its own chooser.
  setPermissionCheckHandler(): void {}
  setDevicePermissionHandler(): void {}

  // Chromium can't be asked for this from outside.
  flushStorageData(): void {}

  async getCacheSize(): Promise<number> {
    const folder = join(PROFILE_FOLDER, 'Default', 'Cache');
    // The recursive listing names folders too, which is why the sum counts files alone. A file
    // that vanishes before its `stat` makes the whole call reject.
    const files = await Promise.all(
      (await readdir(folder, { recursive: true })).map((name) => stat(join(folder, name))),
    );
    return files.reduce((sum, file) => sum + (file.isFile() ? file.size : 0), 0);
  }
}

export const session = { defaultSession: new Session() };

/**
 * DevTools wants one entry per value, so `['Set-Cookie', ['a=1', 'b=2']]` becomes two. Wrapping
 * and flattening lets a single string take the same path as a list.
 */
const headerList = (headers: Iterable<[string, string | string[]]>): Header[] =>
  [...headers].flatMap(([name, values]) => [values].flat().map((value) => ({ name, value: forChromium(value) })));

async function answerFromScheme({ requestId, request }: PausedRequest): Promise<void> {
  try {
    if (!schemeHandler) throw new Error('The scheme has no handler.');
    // The paused request also serves as the options, which is how its method and headers reach the
    // handler.
    const response = await schemeHandler(new Request(forHost(request.url), request));
    // DevTools takes the body as base64, which keeps images and fonts intact. The whole body is
    // read first, so a streamed answer arrives in one piece.
    const body = Buffer.from(await response.arrayBuffer()).toString('base64');
    const responseHeaders = headerList(response.headers);
    post('Fetch.fulfillRequest', { requestId, responseCode: response.status, responseHeaders, body });
  } catch (error) {
    console.error(`[Stand-in] ${request.url}:`, error);
    // A paused request waits until it is told how to go on, so a failing handler has to end it
    // here or the page would hang.
    post('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  }
}

function applyHeaderRule({ requestId, request, responseStatusCode, responseHeaders = [] }: PausedRequest): void {
  // Addresses outside the app are paused at the response, so a missing status means that none
  // came, as when a connection fails. There are no headers to change then.
  if (!responseStatusCode) {
    post('Fetch.continueRequest', { requestId });
    return;
  }
  const received: Record<string, string[]> = {};
  // Gathers repeated headers into Electron's form: two `Set-Cookie` entries become one name with
  // two values.
  for (const { name, value } of responseHeaders) received[name] = [...(received[name] ?? []), value];
  // A rule has to call back, or the response stays paused. A `statusLine` of 'HTTP/1.1 204 No
  // Content' gives 204; without one the received status stays, and so do the headers if none are
  // returned.
  headerRule({ ...request, statusCode: responseStatusCode, responseHeaders: received }, (changes) =>
    post('Fetch.continueResponse', {
      requestId,
      responseCode: Number(changes.statusLine?.split(' ')[1] ?? responseStatusCode),
      responseHeaders: headerList(Object.entries(changes.responseHeaders ?? received)),
    }),
  );
}

/** For the whole browser, so that it holds for workers too. */
export async function applySessionRules(): Promise<void> {
  // Listens before pausing is switched on, so that no paused request goes unheard.
  devTools.on('Fetch.requestPaused', (paused: PausedRequest) =>
    paused.request.url.startsWith(`${CHROMIUM_ORIGIN}/`) ? answerFromScheme(paused) : applyHeaderRule(paused),
  );
  // The app's own address is caught before anything is sent, other HTTPS addresses once their
  // headers are in. Awaiting this keeps `whenReady` back until both are in force.
  await send('Fetch.enable', {
    patterns: [{ urlPattern: `${CHROMIUM_ORIGIN}/*` }, { urlPattern: 'https://*', requestStage: 'Response' }],
  });
}
