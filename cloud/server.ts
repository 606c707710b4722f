import { once } from 'node:events';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { getRequestListener, type HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { compress } from 'hono/compress';
import { API_PREFIX, createApi } from './api.ts';
import { brotli } from './core/brotli.ts';
import { Cloud } from './core/cloud.ts';
import { type Seed, seedCloud } from './demo/seed.ts';
import { startStamping } from './fiscal/stamping.ts';
import { followMediaUrl } from './media/files.ts';
import { noteEarlierMoney } from './messages/earlier-figures.ts';
import { attachSockets } from './realtime/sockets.ts';
import { ROUTES } from './routes.ts';
import { tellOfLostMoney } from './sales/lost-money.ts';
import { noteUnpaidGoods } from './sales/unpaid-goods.ts';
import { nameNewRoles } from './stores/outlets.ts';
import { forgetOldChanges } from './sync/feed.ts';
import { ConnectionDropped, withMisbehaviour } from './testing/misbehaviour.ts';

const DEFAULT_DATA_FILE = '.data/cloud.db';

export interface CloudOptions {
  /** Any free one by default. */
  port?: number;
  host?: string;
  /** ":memory:" keeps nothing. */
  dataFile?: string;
  /** Opens the switches under /test. By default they follow `CLOUD_TEST=1`. */
  test?: boolean;
  /** What a new data file starts with: the demo business by default. */
  seed?: Seed;
  /** False for a caller with a clock of its own, who then calls `settleDueDocuments`. */
  stampsByItself?: boolean;
  /** Stands around the answers that the cloud gives by itself. */
  around?: (answer: RunningCloud['fetch']) => RunningCloud['fetch'];
  /** Gets everything outside /api and /socket.io. Without it the API answers at the root too. */
  fallback?: RequestListener;
}

export interface RunningCloud {
  url: string;
  port: number;
  httpServer: Server;
  /** The data behind it, for tests and the bench. */
  cloud: Cloud;
  /** Answers in this process, without a socket. A dropped connection rejects as the global `fetch` does. */
  fetch(request: Request, address?: string): Promise<Response>;
  close(): Promise<void>;
}

/** Longer than a till waits between two polls, so that its line is not closed under its next request. */
const KEEP_ALIVE_MS = 75_000;

const api = createApi(ROUTES);

function nodeListener(handle: RunningCloud['fetch'], fallback?: RequestListener): RequestListener {
  // Only on the socket: the test switches and callers in this process read an answer as it is.
  const overSocket = new Hono<{ Bindings: HttpBindings }>().use(compress(), brotli).all('*', ({ req, env }) =>
    handle(req.raw, env.incoming.socket.remoteAddress).catch((error) => {
      if (!(error instanceof ConnectionDropped)) throw error;
      env.outgoing.destroy();
      return new Response();
    }),
  );
  const serveApi = getRequestListener(overSocket.fetch, { overrideGlobalObjects: false });
  return (request, response) => {
    if (fallback && !request.url?.startsWith(`${API_PREFIX}/`)) fallback(request, response);
    else void serveApi(request, response);
  };
}

function openCloud(options: CloudOptions, port: number): Cloud {
  const cloud = new Cloud({
    dataFile: options.dataFile ?? DEFAULT_DATA_FILE,
    isForTests: options.test ?? process.env.CLOUD_TEST === '1',
    // Clients cache pictures by the word "imagekit" in their host name.
    mediaUrl: `http://imagekit.localhost:${port}${API_PREFIX}/media/files`,
  });
  cloud.write(() => {
    seedCloud(cloud, options.seed ?? 'demo');
    nameNewRoles(cloud);
    followMediaUrl(cloud);
    forgetOldChanges(cloud);
  });
  cloud.db.whenMoneyChanged = () => {
    tellOfLostMoney(cloud);
    noteEarlierMoney(cloud);
    noteUnpaidGoods(cloud);
  };
  return cloud;
}

export async function startCloud(options: CloudOptions = {}): Promise<RunningCloud> {
  const { host = '127.0.0.1' } = options;
  const httpServer = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }).listen(options.port ?? 0, host);
  await once(httpServer, 'listening');
  const { port } = httpServer.address() as AddressInfo;

  let cloud: Cloud;
  try {
    cloud = openCloud(options, port);
  } catch (error) {
    httpServer.close();
    throw error;
  }
  const answer: RunningCloud['fetch'] = async (request, address = 'this process') =>
    api.fetch(request, { cloud, address });
  const behave = options.around?.(answer) ?? answer;
  const fetch = cloud.isForTests ? withMisbehaviour(cloud, behave) : behave;
  httpServer.on('request', nodeListener(fetch, options.fallback));
  const sockets = attachSockets(cloud, httpServer);
  const stopStamping = options.stampsByItself === false ? () => {} : startStamping(cloud);

  async function close(): Promise<void> {
    stopStamping();
    const closed = sockets.close();
    httpServer.closeAllConnections();
    await closed;
    cloud.db.close();
  }
  return { url: `http://${host.includes(':') ? `[${host}]` : host}:${port}`, port, httpServer, cloud, fetch, close };
}
