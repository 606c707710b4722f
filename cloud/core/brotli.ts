import { Duplex } from 'node:stream';
import { constants, createBrotliCompress } from 'node:zlib';
import type { MiddlewareHandler } from 'hono';

/** At this level it takes less time than gzip does. */
const SETTINGS = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };

/**
 * For callers that take it. A snapshot is half as large as with gzip, which doesn't look back far enough to find an order
 * of one list again in the next.
 */
export const brotli: MiddlewareHandler = async (context, next) => {
  await next();
  const { req, res } = context;
  const isTaken = /\bbr\b/.test(req.header('Accept-Encoding') ?? '') && !res.headers.has('Content-Encoding');
  if (!isTaken || !res.body || !/^(application\/json|text\/plain)/.test(res.headers.get('Content-Type') ?? '')) return;
  const packed = res.body.pipeThrough(Duplex.toWeb(createBrotliCompress(SETTINGS)) as ReadableWritablePair);
  context.res = new Response(packed, res);
  context.res.headers.delete('Content-Length');
  context.res.headers.set('Content-Encoding', 'br');
  context.res.headers.append('Vary', 'Accept-Encoding');
};
